// Which characters of a page can't be seen. This one place decides it for every copy of the text.
import {
  CIRCLE,
  FREE_TEXT,
  INK,
  LINE,
  POLYGON,
  POLYLINE,
  REDACTION,
  SQUARE,
  STAMP
} from '../../common/annot-subtypes'
import { holdsCentre, intersection, overlaps, padRect, unionRects } from '../../common/rects'
import { eachAnnot } from '../annots/annotations'
import { objectsOf } from '../content/loaded-page'
import { pdfRectToPage } from '../geometry'
import type { OpenDocument } from '../open-document'
import type { CachedPage } from '../pages/page-cache'
import { render } from '../reading/rendering'
import type { PageGeometry, Rect } from '../types'
import { type Doubt, doubtfulTexts, LEAST_COVER, LOWEST_TEXT } from './doubtful-texts'

/** Ink that changes no component of a pixel by more can't be seen. */
const FAINTEST = 3
/** Printed letters differ by more from the paper of a scan, which has its grain. */
const LEAST_INK = 40
/** The share of a word's height that is left out at each side. */
const WORD_RIM = 0.25
/** In heights of a word: how much lower its ink may stand, or higher. */
const BESIDE = [0.6, 0.85, -0.6, -0.85]
/** The share of its box from the middle of a line to the paper above and below it. */
const LINE_SHARE = 0.7
const RENDER_SCALE = 1.5
const LONGEST_SIDE_PX = 2000

interface Suspect extends Rect {
  index: number
  /** No letter and no digit. */
  isSign: boolean
  /** Its text rendering mode paints nothing. */
  isUnpainted: boolean
}

interface Found {
  suspects: Suspect[]
  images: Rect[]
  /** Whether comments may cover some of the text. */
  hasCovers: boolean
  count: number
}

/**
 * The indices of a page's characters that are invisible, hidden behind something or under a comment, of
 * the colour of what is behind them, clipped away or on a hidden layer. The recognised words of a scan
 * aren't among them, as long as its picture shows them.
 */
export function unseenText(doc: OpenDocument, page: number, ctx: CachedPage): ReadonlySet<number> {
  return new Set(unseenCharacters(doc, page, ctx).map(({ index }) => index))
}

/** The boxes of those characters that nobody sees because of their colour, such as white ones on white paper. */
export function blendedText(doc: OpenDocument, page: number, ctx: CachedPage): Rect[] {
  return unseenCharacters(doc, page, ctx, true)
}

function unseenCharacters(
  doc: OpenDocument,
  page: number,
  ctx: CachedPage,
  onlyFaint = false
): Unseen[] {
  if (!ctx.pagePtr) return []
  const geo = doc.geo(page)
  const textPageOf = () => ctx.getTextPage()
  const covered = commentAreas(doc, page, geo)
  const objects = objectsOf(doc.engine, ctx)
  const doubts = findSuspects(doc, { objects, covered, onlyFaint }, textPageOf, geo)
  if (!doubts.suspects.length) return []
  const unseen = withoutInk(doc, page, doubts, geo)
  // Some scans have their text painted, under the picture. Among other text it was covered up.
  const isUnderScan = 2 * unseen.length > doubts.count
  const isRecognised = (char: Unseen) =>
    char.isOnInk &&
    (char.isUnpainted || isUnderScan) &&
    doubts.images.some(image => holdsCentre(image, char))
  return unseen.filter(char => !isRecognised(char))
}

/** Comments that may paint over text. An icon or a highlight doesn't hide what somebody wrote it for. */
const COVERING = [FREE_TEXT, LINE, SQUARE, CIRCLE, POLYGON, POLYLINE, STAMP, INK, REDACTION]

/** The boxes of such comments. */
function commentAreas(doc: OpenDocument, page: number, geo: PageGeometry): Rect[] {
  const { m, mem } = doc.engine
  const areas: Rect[] = []
  eachAnnot(doc.engine, doc.forReading().docPtr, page, (annot, subtype) => {
    if (!COVERING.includes(subtype)) return
    mem.with(16, ptr => {
      if (!m.FPDFAnnot_GetRect(annot, ptr)) return
      const [left, top, right, bottom] = [0, 1, 2, 3].map(i => mem.f32(ptr, i))
      areas.push(pdfRectToPage(geo, left, bottom, right, top))
    })
  })
  return areas.filter(({ w, h }) => Math.min(w, h) >= LEAST_COVER)
}

const NONE: Found = { suspects: [], images: [], hasCovers: false, count: 0 }

/** Looks at whole text objects first, as nearly all pages show all their text. */
function findSuspects(
  doc: OpenDocument,
  { objects, covered, onlyFaint }: { objects: number[]; covered: Rect[]; onlyFaint: boolean },
  textPageOf: () => number,
  geo: PageGeometry
): Found {
  const { texts, images } = doubtfulTexts(doc, objects, geo, covered)
  const isWanted = (doubt: Doubt | undefined) => !!doubt && (!onlyFaint || doubt === 'faint')
  if (![...texts.values()].some(isWanted)) return NONE
  const { m, mem } = doc.engine
  const textPage = textPageOf()
  const count = textPage ? m.FPDFText_CountChars(textPage) : 0
  const suspects: Suspect[] = []
  mem.with(16, ptr => {
    for (let index = 0; index < count; index++) {
      const code = m.FPDFText_GetUnicode(textPage, index)
      const text = code > LAST_CODE_POINT ? '' : String.fromCodePoint(code)
      const doubt = texts.get(m.FPDFText_GetTextObject(textPage, index))
      if (!text.trim() || !isWanted(doubt)) continue
      if (!m.FPDFText_GetLooseCharBox(textPage, index, ptr)) continue
      const [left, top, right, bottom] = [0, 1, 2, 3].map(i => mem.f32(ptr, i))
      const isSign = !/[\p{L}\p{N}]/u.test(text)
      const isUnpainted = doubt === 'unpainted'
      suspects.push({ ...pdfRectToPage(geo, left, bottom, right, top), index, isSign, isUnpainted })
    }
  })
  return { suspects, images, hasCovers: covered.length > 0, count }
}

const LAST_CODE_POINT = 0x10ffff

interface Unseen extends Suspect {
  /** What lies behind its word has more than one colour. */
  isOnInk: boolean
}

/** Those characters whose places look the same without any text. */
function withoutInk(
  doc: OpenDocument,
  page: number,
  { suspects: chars, hasCovers }: Found,
  { w, h }: PageGeometry
): Unseen[] {
  const sheet = { x: 0, y: 0, w, h }
  const rect = intersection(sheet, padRect(unionRects(chars), 1))
  if (!rect) return chars.map(char => ({ ...char, isOnInk: false }))
  const scale = Math.min(RENDER_SCALE, LONGEST_SIDE_PX / Math.max(rect.w, rect.h))
  const draw = (hideText: boolean) =>
    render(doc, page, { rect, scale, forms: false, annots: hasCovers, hideText })
  const bare = draw(true)
  // Invisible text leaves the page as it is.
  const shown = chars.every(({ isUnpainted }) => isUnpainted) ? bare : draw(false)
  /** The bytes in which the pixels of a part begin, without this share of it at each side. */
  const pixelsOf = ({ x, y, w, h }: Rect, [across, down]: [number, number]) => {
    const left = Math.max(0, Math.floor((x + across * w - rect.x) * scale))
    const right = Math.min(shown.w, Math.ceil((x + (1 - across) * w - rect.x) * scale))
    const top = Math.max(0, Math.floor((y + down * h - rect.y) * scale))
    const bottom = Math.min(shown.h, Math.ceil((y + (1 - down) * h - rect.y) * scale))
    return { left: 4 * left, right: 4 * right, top, bottom, row: 4 * shown.w }
  }
  const hasInk = (char: Suspect) => {
    // Some fonts don't tell how large their characters are.
    if (!char.w || !char.h) return true
    if (Math.max(char.w, char.h) < LOWEST_TEXT) return false
    // The edges of a character's box may have its neighbours' ink.
    const { left, right, top, bottom, row } = pixelsOf(char, [0.15, 0.15])
    for (let y = top; y < bottom; y++)
      for (let at = y * row + left; at < y * row + right; at++)
        if (Math.abs(shown.data[at] - bare.data[at]) > FAINTEST) return true
    return false
  }
  const isOnInk = (word: Rect) => {
    // What covers a word may leave the rim of its box free.
    const rim: [number, number] = word.w < word.h ? [WORD_RIM, 0.1] : [0.1, WORD_RIM]
    const { left, right, top, bottom, row } = pixelsOf(word, rim)
    const [least, most] = [
      [255, 255, 255, 255],
      [0, 0, 0, 0]
    ]
    for (let y = top; y < bottom; y++)
      for (let at = y * row + left; at < y * row + right; at++) {
        least[at % 4] = Math.min(least[at % 4], bare.data[at])
        most[at % 4] = Math.max(most[at % 4], bare.data[at])
      }
    return most.some((value, i) => value - least[i] > LEAST_INK)
  }
  const seen = chars.map(hasInk)
  // A full stop may have its ink outside of the middle of its box, so signs go with the letters beside them.
  for (const [i, { isSign, index }] of chars.entries())
    if (isSign && !seen[i]) seen[i] = chars[i - 1]?.index === index - 1 ? seen[i - 1] : seen[i + 1]
  const unseen = chars.filter((_, i) => !seen[i])
  const words = wordsOf(unseen).map(chars => {
    const box = unionRects(chars)
    return { chars, box, isOnInk: isOnInk(box) }
  })
  const onInk = words.filter(word => word.isOnInk)
  /** How many strokes a row of pixels crosses. */
  const strokesIn = (y: number, { left, right, row }: ReturnType<typeof pixelsOf>) => {
    let [count, lightest] = [0, 0]
    for (let at = y * row + left; at < y * row + right; at += 4)
      lightest = Math.max(lightest, bare.data[at + 1])
    const isInk = (at: number) => bare.data[at + 1] < lightest - LEAST_INK
    for (let at = y * row + left + 4; at < y * row + right; at += 4)
      if (isInk(at) && !isInk(at - 4)) count++
    return count
  }
  /** Beyond what was drawn, nothing shows that there is paper. */
  const UNKNOWN = 1
  /** Whether an area has a line of letters in its middle, with paper above and below. */
  const hasLine = (area: Rect, letters: number) => {
    const pixels = pixelsOf(area, [0, 0])
    const middle = Math.round((pixels.top + pixels.bottom) / 2)
    const reach = Math.round(LINE_SHARE * (pixels.bottom - pixels.top))
    const strokes = Array.from({ length: 2 * reach + 1 }, (_, i) => middle - reach + i).map(y =>
      y >= 0 && y < bare.h ? strokesIn(y, pixels) : UNKNOWN
    )
    const isPaper = (some: number[]) => some.some(count => !count)
    return (
      strokes[reach] >= Math.max(2, letters / 2) &&
      isPaper(strokes.slice(0, reach)) &&
      isPaper(strokes.slice(reach))
    )
  }
  /**
   * A text layer may set a cell's only line as high as the first of two beside it. Then its ink stands higher or lower,
   * where no other word is.
   */
  const isBesideInk = ({ chars, box }: (typeof words)[number]) =>
    chars[0].isUnpainted &&
    box.w > box.h &&
    BESIDE.some(share => {
      const area = { ...box, y: box.y + share * box.h }
      const core = padRect(area, -0.2 * area.h)
      return hasLine(area, chars.length) && !onInk.some(other => overlaps(other.box, core))
    })
  return words.flatMap(word => {
    const isWordOnInk = word.isOnInk || isBesideInk(word)
    return word.chars.map(char => ({ ...char, isOnInk: isWordOnInk }))
  })
}

/** A space, or anything else between them, parts two words. */
function wordsOf(chars: Suspect[]): Suspect[][] {
  const words: Suspect[][] = []
  for (const [i, char] of chars.entries())
    if (i && chars[i - 1].index === char.index - 1) words.at(-1)!.push(char)
    else words.push([char])
  return words
}
