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
import { apply, IDENTITY, type Matrix, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { holdsCentre, intersection, overlaps, padRect, unionRects } from '../../common/rects'
import { eachAnnot } from '../annots/annotations'
import { objectsOf, objectsOfForm } from '../content/loaded-page'
import { marksOf, nameOf } from '../content/marks'
import { drawModeOf, matrixOf } from '../content/objects/object-reading'
import { readableFile } from '../file/document-edit'
import type { LoadedFile } from '../file/loaded-file'
import { pageToPdf, pdfRectToPage } from '../geometry'
import type { OpenDocument } from '../open-document'
import type { CachedPage } from '../pages/page-cache'
import { render } from '../reading/rendering'
import type { PageGeometry, Rect } from '../types'

/** Text rendering modes that paint nothing (ISO 32000-1, 9.3.6). */
const UNPAINTED = [3, 7]
/** Colours that differ by less in each component may be one to the eye, so the pixels decide. */
const LEAST_CONTRAST = 48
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
/** In points: nobody can read lower text, whose ink is no more than a hairline. */
const LOWEST_TEXT = 0.8
/** In points: smaller things cover no text. */
const LEAST_COVER = 3

interface Cover extends Rect {
  /** Red, green and blue; null for pictures and shadings, which have many colours. */
  color: number[] | null
}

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
  const covered = commentAreas(doc, page)
  const objects = objectsOf(doc.engine, ctx)
  const found = findSuspects(doc, { objects, covered, onlyFaint }, textPageOf, geo)
  if (!found.suspects.length) return []
  const unseen = withoutInk(doc, page, found, geo)
  // Some scans have their text painted, under the picture. Among other text it was covered up.
  const isUnderScan = 2 * unseen.length > found.count
  const isRecognised = (char: Unseen) =>
    char.isOnInk &&
    (char.isUnpainted || isUnderScan) &&
    found.images.some(image => holdsCentre(image, char))
  return unseen.filter(char => !isRecognised(char))
}

/** Opening the file for every page would take long; any change of its layers loads it anew. */
const layered = new WeakMap<LoadedFile, boolean>()

function mayHideLayers(doc: OpenDocument): boolean {
  const { loaded } = doc
  if (!layered.has(loaded)) layered.set(loaded, readableFile(doc).catalog.has('OCProperties'))
  return layered.get(loaded)!
}

/** Comments that may paint over text. An icon or a highlight doesn't hide what somebody wrote it for. */
const COVERING = [FREE_TEXT, LINE, SQUARE, CIRCLE, POLYGON, POLYLINE, STAMP, INK, REDACTION]

/** The boxes of such comments, in the page's user space. */
function commentAreas(doc: OpenDocument, page: number): Rect[] {
  const { m, mem } = doc.engine
  const areas: Rect[] = []
  eachAnnot(doc.engine, doc.forReading().docPtr, page, (annot, subtype) => {
    if (!COVERING.includes(subtype)) return
    mem.with(16, ptr => {
      if (!m.FPDFAnnot_GetRect(annot, ptr)) return
      const [left, top, right, bottom] = [0, 1, 2, 3].map(i => mem.f32(ptr, i))
      areas.push(boxBetween([left, bottom], [right, top]))
    })
  })
  return areas.filter(({ w, h }) => Math.min(w, h) >= LEAST_COVER)
}

const NONE: Found = { suspects: [], images: [], hasCovers: false, count: 0 }

/**
 * Looks at whole text objects first, as nearly all pages show all their text. Boxes are in the page's user
 * space, and numbers are read one by one: this runs over every object of every page.
 */
function findSuspects(
  doc: OpenDocument,
  { objects, covered, onlyFaint }: { objects: number[]; covered: Rect[]; onlyFaint: boolean },
  textPageOf: () => number,
  geo: PageGeometry
): Found {
  const { engine } = doc
  const { m, mem } = engine
  const hasLayers = mayHideLayers(doc)
  const sheet = boxBetween(pageToPdf(geo, 0, 0), pageToPdf(geo, geo.w, geo.h))
  const covers: Cover[] = []
  const images: Rect[] = []
  const suspected = new Set<number>()
  const unpainted = new Set<number>()
  /** Of about the colour of what lies behind them. */
  const faint = new Set<number>()
  /** The other texts, as long as something may still cover them. */
  const texts: { object: number; box: Rect }[] = []
  const find = (ptr: number) => {
    const boxOf = (object: number, outer: Matrix): Rect | null => {
      if (!m.FPDFPageObj_GetBounds(object, ptr, ptr + 4, ptr + 8, ptr + 12)) return null
      const [x, y] = [mem.f32(ptr), mem.f32(ptr, 1)]
      const box = { x, y, w: mem.f32(ptr, 2) - x, h: mem.f32(ptr, 3) - y }
      return outer === IDENTITY ? box : mapped(box, outer)
    }
    const clipOf = (object: number, outer: Matrix): Rect | null => {
      const clip = m.FPDFPageObj_GetClipPath(object)
      let box: Rect | null = sheet
      for (let path = m.FPDFClipPath_CountPaths(clip) - 1; box && path >= 0; path--) {
        const count = m.FPDFClipPath_CountPathSegments(clip, path)
        if (count < 1 || count > 100) continue
        const area = [Infinity, Infinity, -Infinity, -Infinity]
        for (let i = 0; i < count; i++) {
          m.FPDFPathSegment_GetPoint(m.FPDFClipPath_GetPathSegment(clip, path, i), ptr, ptr + 4)
          const [x, y] = [mem.f32(ptr), mem.f32(ptr, 1)]
          area[0] = Math.min(area[0], x)
          area[1] = Math.min(area[1], y)
          area[2] = Math.max(area[2], x)
          area[3] = Math.max(area[3], y)
        }
        const [left, bottom, right, top] = area
        const inner = { x: left, y: bottom, w: right - left, h: top - bottom }
        box = intersection(box, outer === IDENTITY ? inner : mapped(inner, outer))
      }
      return box
    }
    const fillOf = (object: number): number[] | null =>
      m.FPDFPageObj_GetFillColor(object, ptr, ptr + 4, ptr + 8, ptr + 12)
        ? [mem.u32(ptr), mem.u32(ptr, 1), mem.u32(ptr, 2), mem.u32(ptr, 3)]
        : null
    const heightOf = (text: number, outer: Matrix): number => {
      const [, , c, d] = multiply(matrixOf(engine, text), outer)
      return m.FPDFTextObj_GetFontSize(text, ptr) ? mem.f32(ptr) * Math.hypot(c, d) : 0
    }
    const mayHide = (object: number, box: Rect | null, outer: Matrix): boolean => {
      if (!box) return true
      // Spaces alone have no box.
      if (!box.w || !box.h) return false
      if (UNPAINTED.includes(m.FPDFTextObj_GetTextRenderMode(object))) {
        unpainted.add(object)
        return true
      }
      if (Math.min(box.w, box.h) < LOWEST_TEXT && heightOf(object, outer) < LOWEST_TEXT) return true
      const isOnLayer = () =>
        outer !== IDENTITY || marksOf(engine, object).some(mark => nameOf(engine, mark) === 'OC')
      const color = fillOf(object)
      const paper = covers.findLast(cover => holdsCentre(cover, box))?.color ?? WHITE
      if (color && (color[3] < LEAST_CONTRAST || isFaint(color, paper))) {
        faint.add(object)
        return true
      }
      if (hasLayers && isOnLayer()) return true
      const clip = clipOf(object, outer)
      const seen = clip && intersection(clip, box)
      return !seen || seen.w < 0.9 * box.w || seen.h < 0.5 * box.h
    }
    const visit = (object: number, outer: Matrix) => {
      if (m.FPDFPageObj_GetIsActive(object, ptr) && !mem.i32(ptr)) return
      const type = m.FPDFPageObj_GetType(object)
      if (type === OBJECT.form) {
        const matrix = multiply(matrixOf(engine, object), outer)
        for (const inner of objectsOfForm(engine, object)) visit(inner, matrix)
        return
      }
      const box = boxOf(object, outer)
      if (type === OBJECT.text) {
        if (mayHide(object, box, outer)) suspected.add(object)
        else texts.push({ object, box: box! })
        return
      }
      if (!box || box.w < LEAST_COVER || box.h < LEAST_COVER) return
      const isPath = type === OBJECT.path
      const fill = isPath && drawModeOf(engine, object)?.fill ? fillOf(object) : null
      if (isPath && !fill?.[3]) return
      const clip = clipOf(object, outer)
      const area = clip && intersection(box, clip)
      if (!area) return
      if (type === OBJECT.image) images.push(area)
      covers.push({ ...area, color: fill && fill[3] === 255 ? fill : null })
      for (const text of texts) if (overlaps(text.box, area)) suspected.add(text.object)
    }
    for (const object of objects) visit(object, IDENTITY)
    for (const { object, box } of texts)
      if (covered.some(area => overlaps(area, box))) suspected.add(object)
  }
  mem.with(16, find)
  const looked = onlyFaint ? faint : suspected
  if (!looked.size) return NONE
  const textPage = textPageOf()
  const count = textPage ? m.FPDFText_CountChars(textPage) : 0
  const suspects: Suspect[] = []
  mem.with(16, ptr => {
    for (let index = 0; index < count; index++) {
      const code = m.FPDFText_GetUnicode(textPage, index)
      const text = code > LAST_CODE_POINT ? '' : String.fromCodePoint(code)
      const object = m.FPDFText_GetTextObject(textPage, index)
      if (!text.trim() || !looked.has(object)) continue
      if (!m.FPDFText_GetLooseCharBox(textPage, index, ptr)) continue
      const [left, top, right, bottom] = [0, 1, 2, 3].map(i => mem.f32(ptr, i))
      const isSign = !/[\p{L}\p{N}]/u.test(text)
      suspects.push({
        ...pdfRectToPage(geo, left, bottom, right, top),
        index,
        isSign,
        isUnpainted: unpainted.has(object)
      })
    }
  })
  const areas = images.map(area => pageRect(geo, area))
  return { suspects, images: areas, hasCovers: covered.length > 0, count }
}

const isFaint = (color: number[], on: number[]) =>
  [0, 1, 2].every(i => Math.abs(color[i] - on[i]) < LEAST_CONTRAST)

const boxBetween = ([x1, y1]: [number, number], [x2, y2]: [number, number]): Rect => ({
  x: Math.min(x1, x2),
  y: Math.min(y1, y2),
  w: Math.abs(x2 - x1),
  h: Math.abs(y2 - y1)
})

function mapped({ x, y, w, h }: Rect, matrix: Matrix): Rect {
  const corners = [x, x + w].flatMap(px =>
    [y, y + h].map(py => {
      const [x, y] = apply(matrix, px, py)
      return { x, y, w: 0, h: 0 }
    })
  )
  return unionRects(corners)
}

const pageRect = (geo: PageGeometry, { x, y, w, h }: Rect) => pdfRectToPage(geo, x, y, x + w, y + h)

const LAST_CODE_POINT = 0x10ffff
const WHITE = [255, 255, 255]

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
