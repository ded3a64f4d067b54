import { asSuperscript } from '../../common/raised-digits'
import { CUT, GENERATED, HAS_BOX, HYPHEN, RAISED } from '../../common/text-flags'
import { shownPart } from '../content/clipped-text'
import type { LoadedPage } from '../content/loaded-page'
import { pdfRectToPage } from '../geometry'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { PDFIUM_HYPHEN } from '../pdfium'
import type { Bounds } from '../polygons'
import type { PackedPageText, PageGeometry, PageText, Rect, WebLink } from '../types'
import { charBox, highCells } from './char-boxes'
import { hasCutCharacters } from './cut-characters'
import { hasRepeated } from './doubled-letters'
import { lowerDropCaps } from './drop-caps'
import { hiddenTexts } from './hidden-text'
import { raisedMarks } from './raised-marks'
import { LINE_END_HYPHEN, readInOrder } from './reading-order'
import { countScattered } from './scattered-text'
import { addDirections } from './text-directions'
import { countUnreadable } from './unreadable-text'

/** The share of a character from which on rounding may have taken the rest. */
const WHOLE = 0.95
/** In radians. */
const SAME_ANGLE = 0.02

/** Letters and the like, which PDFium never makes up. */
const isInk = (code: number) => code > 32 && code < 0xfffe

/** Runs `read` with the page's text page and its number of characters. */
export function withText<T>(
  doc: OpenDocument,
  page: number,
  read: (textPage: number, count: number, geo: PageGeometry, loaded: LoadedPage) => T
): T {
  const geo = doc.geo(page)
  return doc.forReading().pageCache.borrow(page, ctx => {
    const textPage = ctx.pagePtr ? ctx.getTextPage() : 0
    return read(
      textPage,
      textPage ? Math.max(0, doc.engine.m.FPDFText_CountChars(textPage)) : 0,
      geo,
      ctx
    )
  })
}

export function pageText(doc: OpenDocument, page: number): PageText {
  const { engine } = doc
  const { m, mem } = engine
  return withText(doc, page, (textPage, count, geo, loaded) => {
    const { order, clips } = readInOrder(engine, loaded, geo.rot)
    const n = order?.length ?? count
    const text: PageText = {
      n,
      chars: new Array(n),
      boxes: new Float32Array(n * 4),
      sizes: new Float32Array(n),
      flags: new Uint8Array(n),
      unreadable: 0
    }
    const reachOfHigh = highCells(engine, textPage)
    mem.with(16, box => {
      for (let i = 0; i < n; i++) {
        if (order?.[i].endsCell || order?.[i].isAdded) {
          text.chars[i] = order[i].endsCell ? '\t' : ' '
          text.flags[i] = GENERATED
          continue
        }
        const index = order ? order[i].index : i
        const endsLine = order?.[i].text === LINE_END_HYPHEN
        const own =
          order && !endsLine
            ? order[i].text.codePointAt(0)!
            : m.FPDFText_GetUnicode(textPage, index)
        // PDFium doesn't know all of them.
        const isHyphen = endsLine && own !== PDFIUM_HYPHEN
        const code = isHyphen ? PDFIUM_HYPHEN : own
        text.chars[i] =
          code === 13 || code === 10
            ? '\n'
            : code >= 32 && code <= 0x10ffff
              ? String.fromCodePoint(code)
              : ' '
        if (!isInk(code)) {
          if (m.FPDFText_IsGenerated(textPage, index) === 1) text.flags[i] |= GENERATED
          if (isHyphen || m.FPDFText_IsHyphen(textPage, index) === 1) text.flags[i] |= HYPHEN
        }
        text.sizes[i] = m.FPDFText_GetFontSize(textPage, index)
        const cell = order?.[i].span?.cell
        if (!cell && !m.FPDFText_GetLooseCharBox(textPage, index, box)) continue
        // No arrays here: this runs for every character of a document.
        const left = cell ? cell.left : mem.f32(box)
        let top = cell ? cell.top : mem.f32(box, 1)
        const right = cell ? cell.right : mem.f32(box, 2)
        let bottom = cell ? cell.bottom : mem.f32(box, 3)
        if (right <= left || top <= bottom) continue
        const reach = cell ? null : reachOfHigh(index, top - bottom, text.sizes[i])
        if (reach && m.FPDFText_GetCharOrigin(textPage, index, box, box + 8)) {
          top = mem.f64(box, 1) + reach.ascent
          bottom = mem.f64(box, 1) - reach.descent
        }
        const accents = order?.[i].accents
        const clip = clips.size && clips.get(m.FPDFText_GetTextObject(textPage, index))
        if (clip) {
          const shown = shownPart({ left, bottom, right, top }, clip)
          const { x, y, w, h } = pdfRectToPage(
            geo,
            shown.left,
            shown.bottom,
            shown.right,
            shown.top
          )
          setBox(text, i, x, y, w, h)
          // Some programs clip each line to its own ink, which ends within the cells of its letters.
          const ink = charBox(engine, textPage, index)
          if (ink && isCutOff(ink, clip, m.FPDFText_GetCharAngle(textPage, index)))
            text.flags[i] |= CUT
          continue
        }
        const { x, y, w, h } = accents
          ? pdfRectToPage(
              geo,
              Math.min(left, accents.left),
              Math.min(bottom, accents.bottom),
              Math.max(right, accents.right),
              Math.max(top, accents.top)
            )
          : pdfRectToPage(geo, left, bottom, right, top)
        setBox(text, i, x, y, w, h)
      }
    })
    const indexOf = (i: number) => (order ? order[i].index : i)
    lowerDropCaps(engine, textPage, geo, text, indexOf)
    addDirections(engine, textPage, geo.rot, text, indexOf)
    raiseBlanks(text)
    restoreBreaks(text)
    const marks = raisedMarks(engine, textPage, text.chars, indexOf)
    for (const i of marks.digits) text.flags[i] |= RAISED
    for (const [i, char] of marks.breaks) text.chars[i] = char
    text.unreadable =
      countUnreadable(engine, loaded, text.chars.join('')) ||
      countScattered(text) ||
      Number(hasRepeated(text) || hasCutCharacters(doc, page))
    const hidden = doc.forReading().pageCache.borrow(page, ctx => hiddenTexts(doc, page, ctx))
    if (hidden.size) {
      text.hidden = new Uint8Array(n)
      for (let i = 0; i < n; i++) {
        const object = m.FPDFText_GetTextObject(textPage, order ? order[i].index : i)
        // Spaces and line breaks that nobody has drawn go with what stands before them.
        const isOff = text.flags[i] & GENERATED ? text.hidden[i - 1] : hidden.has(object)
        text.hidden[i] = isOff ? 1 : 0
      }
    }
    return text
  })
}

/** Whether a clipping path takes a part of a character away, along its line. */
function isCutOff(ink: Bounds, clip: Bounds, angle: number): boolean {
  const shown = shownPart(ink, clip)
  return Math.abs(Math.sin(angle)) > 0.7
    ? shown.top - shown.bottom < WHOLE * (ink.top - ink.bottom)
    : shown.right - shown.left < WHOLE * (ink.right - ink.left)
}

function setBox({ boxes, flags }: PageText, i: number, x: number, y: number, w: number, h: number) {
  boxes[i * 4] = x
  boxes[i * 4 + 1] = y
  boxes[i * 4 + 2] = w
  boxes[i * 4 + 3] = h
  flags[i] |= HAS_BOX
}

export function packedPageText(doc: OpenDocument, page: number): PackedPageText {
  const text = pageText(doc, page)
  return { ...text, chars: text.chars.join('\0') }
}

/** A font that has a blank alone may say that it is flat. A mark over two words is to cover it as high as these. */
function raiseBlanks({ n, chars, boxes, flags, angles }: PageText): void {
  for (let i = 1; i < n; i++) {
    if (chars[i] !== ' ' || angles?.[i - 1] || !(flags[i - 1] & flags[i] & HAS_BOX)) continue
    const at = 4 * i
    const [y, h, before, height] = [boxes[at + 1], boxes[at + 3], boxes[at - 3], boxes[at - 1]]
    const middle = y + h / 2
    if (h > FLAT * height || middle < before || middle > before + height) continue
    boxes[at + 1] = before
    boxes[at + 3] = height
  }
}

/** On a scan that lies this much askew, the next line begins hardly lower than a line ends. It is a slope. */
const TILT = 0.03
/** The part of a letter's height. */
const FLAT = 0.3
/** In heights of a line: no word of the same line lies so much lower, nor so far back behind a space that was typed. */
const [NEXT_LINE, FAR_BACK] = [0.2, 5]

/**
 * On a page with text in two directions, such as a table lying across it under an upright heading,
 * PDFium ends lines with a space. On a tilted page, it takes the end of a line for one. Where the next
 * character lies back to the left on another row, a line has ended.
 */
function restoreBreaks({ n, chars, boxes, flags, angles, heights }: PageText): void {
  for (let i = 1; i < n - 1; i++) {
    if (chars[i] !== ' ' || flags[i] & HYPHEN) continue
    if (!(flags[i - 1] & flags[i + 1] & HAS_BOX)) continue
    const at = i * 4
    const [x, y, w, h] = [boxes[at - 4], boxes[at - 3], boxes[at - 2], boxes[at - 1]]
    const [nextX, nextY, nextW, nextH] = [
      boxes[at + 4],
      boxes[at + 5],
      boxes[at + 6],
      boxes[at + 7]
    ]
    const angle = angles?.[i - 1]
    if (angle || angles?.[i + 1]) {
      const [right, down] = [nextX + nextW / 2 - x - w / 2, nextY + nextH / 2 - y - h / 2]
      const [cos, sin] = [Math.cos(angle!), Math.sin(angle!)]
      const isBack = right * cos + down * sin < 0
      const isBeside = Math.abs(down * cos - right * sin) >= heights![i - 1] / 2
      if (Math.abs(angles![i + 1] - angle!) > SAME_ANGLE || (isBack && isBeside)) chars[i] = '\n'
      continue
    }
    if (nextX + nextW > x - (flags[i] & GENERATED ? 0 : FAR_BACK * h)) continue
    const below = Math.max(NEXT_LINE * h, h / 2 - TILT * (x - nextX))
    if (nextY >= y + below || nextY + nextH <= y + h / 2) chars[i] = '\n'
  }
}

/** As PDFium has it. */
export function readText(engine: PdfEngine, textPage: number, count: number): string {
  if (count <= 0) return ''
  // The count includes the terminating NUL; a character may take two UTF-16 code units.
  return engine.mem.with((count * 2 + 1) * 2, ptr => {
    const written = engine.m.FPDFText_GetText(textPage, 0, count, ptr)
    return written > 1 ? engine.m.pdfium.UTF16ToString(ptr) : ''
  })
}

/** A page's characters in logical order, without looks: raised digits have signs of their own. */
export const plainCharacters = (doc: OpenDocument, page: number): string[] =>
  withText(doc, page, (textPage, count, { rot }, loaded) => {
    const { text, order } = readInOrder(doc.engine, loaded, rot)
    // The two halves of an emoji mostly are characters of their own in PDFium's text page.
    const own = text.length === count ? text.split('') : Array.from(text)
    const chars = order ? order.map(({ text }) => text) : own
    const indexOf = (i: number) => (order ? order[i].index : i)
    const { digits, breaks } = raisedMarks(doc.engine, textPage, chars, indexOf)
    for (const i of digits) chars[i] = asSuperscript(chars[i])
    for (const [i, char] of breaks) chars[i] = char
    return chars
  })

export const extractText = (doc: OpenDocument, pages: number[]): string[] =>
  pages.map(page => plainCharacters(doc, page).join('').replaceAll('\0', ''))

/** Rectangles that PDFium gives as four 64-bit floats: left, top, right, bottom. */
export function readRects(
  engine: PdfEngine,
  geo: PageGeometry,
  count: number,
  get: (index: number, at: [number, number, number, number]) => boolean
): Rect[] {
  const { mem } = engine
  const rects: Rect[] = []
  mem.with(32, ptr => {
    for (let i = 0; i < count; i++) {
      if (!get(i, [ptr, ptr + 8, ptr + 16, ptr + 24])) continue
      rects.push(
        pdfRectToPage(geo, mem.f64(ptr), mem.f64(ptr, 3), mem.f64(ptr, 2), mem.f64(ptr, 1))
      )
    }
  })
  return rects
}

export function webLinks(doc: OpenDocument, page: number): WebLink[] {
  const { m, mem } = doc.engine
  return withText(doc, page, (textPage, _, geo) => {
    const list = textPage ? m.FPDFLink_LoadWebLinks(textPage) : 0
    if (!list) return []
    try {
      return Array.from({ length: Math.max(0, m.FPDFLink_CountWebLinks(list)) }, (_, link) => ({
        // PDFium counts this text in characters, not in bytes.
        url: mem.readUtf16((buffer, size) => 2 * m.FPDFLink_GetURL(list, link, buffer, size / 2)),
        rects: readRects(doc.engine, geo, m.FPDFLink_CountRects(list, link), (i, at) =>
          m.FPDFLink_GetRect(list, link, i, at[0], at[1], at[2], at[3])
        )
      }))
    } finally {
      m.FPDFLink_CloseWebLinks(list)
    }
  })
}
