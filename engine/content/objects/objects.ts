// What a page is made of: its objects with their fonts, colours and paths, and the style of its text.

import { groupBy } from '../../../common/group-by'
import { OBJECT } from '../../../common/page-objects'
import { hexColor } from '../../colour/hex-color'
import { pdfToPage } from '../../geometry'
import type { OpenDocument } from '../../open-document'
import type { CachedPage } from '../../pages/page-cache'
import type { PdfEngine } from '../../pdf-engine'
import { PDFIUM_HYPHEN } from '../../pdfium'
import { type GlyphLetters, glyphLetters } from '../../reading/glyph-letters'
import type { PageGeometry } from '../../types'
import type { PageObject } from '../content-types'
import { objectsOf } from '../loaded-page'
import { readMarks } from '../marks'
import { withPage } from '../page-edit'
import {
  boxOf,
  drawModeOf,
  fillOf,
  fontSizeOf,
  isActive,
  lastFilterOf,
  matrixOf,
  pixelSizeOf,
  readingDirection,
  strokeOf,
  strokeWidthOf,
  textOf
} from './object-reading'

// TeX's fonts set no descriptor flags and have terse names: CMR10, CMBX12, SFTT1000.
const BOLD_NAME = /bold|black|heavy|semibold|demi|\b(CM|SF)(BX|SX|SSBX)|-Medi(Ital)?\b/i
/** PDFium guesses a weight from the stems, which many writers get wrong: a telling name holds. */
const PLAIN_NAME =
  /^(?!.*medi).*(?:regular|roman|italic|oblique|light|MT$|\b(CM|SF)(R|RM|TI|SL)\d)/i
const ITALIC_NAME = /italic|oblique/i
const SERIF_NAME =
  /times|serif|roman|garamond|georgia|cambria|book|minion|palat|NimbusRom|Pallad|Termes|Pagella|Libertine|Charter|Utopia|\b(CM|SF)(R|RM|BX|TI|SL|CSC|MI)\d/i
const MONO_NAME = /courier|mono|consol|NimbusMon|\b(CM|SF)(SL)?TT\d/i

/** Flags of a font descriptor. */
const FIXED_PITCH = 1
const SERIF = 2
const ITALIC = 64
const FORCE_BOLD = 262144

type FontFacts = Pick<
  PageObject,
  'font' | 'family' | 'bold' | 'italic' | 'serif' | 'mono' | 'embedded'
>

/** A page's objects, in order. */
export function objects(doc: OpenDocument, page: number, from = 0, to?: number): PageObject[] {
  const { engine } = doc
  if (!doc.pages[page]) return []
  const geo = doc.geo(page)
  const fonts = new Map<number, FontFacts>()
  const fontFacts = (font: number): FontFacts => {
    const known = fonts.get(font)
    if (known) return known
    const facts = readFont(engine, font)
    fonts.set(font, facts)
    return facts
  }
  return withPage(doc, page, ctx => {
    let letters: GlyphLetters | undefined
    // Of bitmap fonts that don't name their glyphs, PDFium gives the codes, and U+0002 for a hyphen at a line's end.
    const lettersOf = (object: number, text: string) => {
      const font = engine.m.FPDFTextObj_GetFont(object)
      if (fontFacts(font).font) return text
      return text.replace(/[^ -~]/g, char => {
        const code = char.charCodeAt(0)
        if (code === PDFIUM_HYPHEN) return char
        letters ??= glyphLetters(engine, ctx)
        return letters.letterIn(font, code) ?? char
      })
    }
    const items = objectsOf(engine, ctx, from, to).map((object, i) => {
      const k = from + i
      const type = engine.m.FPDFPageObj_GetType(object)
      const marks = readMarks(engine, object)
      const item: PageObject = {
        k,
        type,
        box: boxOf(engine, geo, object) ?? { x: 0, y: 0, w: 0, h: 0 },
        active: isActive(engine, object)
      }
      if (marks.length) item.marks = marks
      if (type === OBJECT.text)
        Object.assign(
          item,
          fontFacts(engine.m.FPDFTextObj_GetFont(object)),
          readText(engine, ctx, geo, object, lettersOf)
        )
      if (type === OBJECT.text || type === OBJECT.path) {
        const fill = fillOf(engine, object)
        if (fill) {
          item.color = hexColor(fill)
          item.opacity = fill[3] / 255
        }
      }
      if (type === OBJECT.path) readPath(engine, object, item)
      if (type === OBJECT.image) {
        const px = pixelSizeOf(engine, object)
        const filter = lastFilterOf(engine, object)
        if (px) item.px = px
        if (filter) item.filter = filter
      }
      return item
    })
    giveRepeatedTexts(items)
    return items
  })
}

/** In sizes of the text: a shadow that is drawn letter by letter, of which PDFium tells no text, is no further away. */
const SHADOW = 0.1
/** In points. */
const SAME_SIZE = 0.02

/** What PDFium takes for a letter that is printed twice says the same as that one. */
function giveRepeatedTexts(items: PageObject[]): void {
  const texts = items.filter(({ type }) => type === OBJECT.text)
  const isUntold = ({ text, box }: PageObject) => !text && box.w > SAME_SIZE && box.h > SAME_SIZE
  if (!texts.some(isUntold)) return
  const keyOf = ({ font, size, angle }: PageObject) => [font, size, angle].join()
  const told = groupBy(
    texts.filter(({ text }) => text),
    keyOf
  )
  for (const [i, item] of texts.entries()) {
    if (!isUntold(item)) continue
    const { box, size = 0 } = item
    const isTwin = ({ box: other }: PageObject) =>
      Math.abs(other.x - box.x) < SHADOW * size &&
      Math.abs(other.y - box.y) < SHADOW * size &&
      Math.abs(other.w - box.w) < SAME_SIZE &&
      Math.abs(other.h - box.h) < SAME_SIZE
    // What is drawn right before or after its letters is edited with them.
    if ([texts[i - 1], texts[i + 1]].some(other => other && isTwin(other))) continue
    item.text = told.get(keyOf(item))?.find(isTwin)?.text ?? ''
  }
}

/**
 * So many of a page's objects from this one on. A large drawing would keep the window busy for a while if it
 * came in one piece; the page stays loaded for the next part.
 */
export function objectsFrom(
  doc: OpenDocument,
  page: number,
  from: number,
  count: number
): PageObject[] {
  if (!doc.pages[page]) return []
  const ctx = doc.forReading().pageCache.acquire(page)
  try {
    return objects(doc, page, from, from + count)
  } finally {
    ctx.release()
  }
}

export function readFont({ m, mem }: PdfEngine, font: number): FontFacts {
  if (!font) return {}
  const name = mem.readUtf8((ptr, size) => m.FPDFFont_GetBaseFontName(font, ptr, size))
  const family = mem.readUtf8((ptr, size) => m.FPDFFont_GetFamilyName(font, ptr, size))
  const flags = Math.max(0, m.FPDFFont_GetFlags(font))
  const slanted = mem.with(4, ptr => m.FPDFFont_GetItalicAngle(font, ptr) && mem.i32(ptr) !== 0)
  const names = `${name} ${family}`
  const looksBold = m.FPDFFont_GetWeight(font) >= 600 || !!(flags & FORCE_BOLD)
  return {
    font: name,
    family,
    bold: BOLD_NAME.test(names) || (looksBold && !isPlain(name)),
    italic: slanted || !!(flags & ITALIC) || ITALIC_NAME.test(names),
    serif: !!(flags & SERIF) || (SERIF_NAME.test(names) && !/sans/i.test(names)),
    mono: !!(flags & FIXED_PITCH) || MONO_NAME.test(names),
    embedded: m.FPDFFont_GetIsEmbedded(font) === 1
  }
}

/** In whole words, as "Helvetica" and "Liberation-Serif" are: the other styles of a family have theirs behind that. */
const FAMILY_NAME = /^(?!.*Medi)[A-Z][a-z]{3,}(?:[ -]?[A-Z][a-z]+)*$/

/** Whether the name says so, or is that of its whole family. */
function isPlain(name: string): boolean {
  const own = name.replace(/^[A-Z]{6}\+/, '')
  return PLAIN_NAME.test(own) || FAMILY_NAME.test(own)
}

const round = (value: number, digits: number): number => {
  const unit = 10 ** digits
  return Math.round(value * unit) / unit
}

function readText(
  engine: PdfEngine,
  ctx: CachedPage,
  geo: PageGeometry,
  object: number,
  lettersOf: (object: number, text: string) => string
): Partial<PageObject> {
  const matrix = matrixOf(engine, object)
  const [a, b, c, d, e, f] = matrix
  const [x, y] = readingDirection(engine, object, matrix)
  const height = Math.hypot(c, d)
  const base = pdfToPage(geo, e, f)
  const end = pdfToPage(geo, e + x, f + y)
  const degrees = Math.round((Math.atan2(end[1] - base[1], end[0] - base[0]) * 180) / Math.PI)
  return {
    text: lettersOf(object, textOf(engine, ctx, object)).replace(/[\s\0]+$/, ''),
    size: round(fontSizeOf(engine, object, 0) * height, 2),
    sx: height ? round(Math.hypot(a, b) / height, 3) : 1,
    base,
    // Not -0 for upright text.
    angle: degrees || 0,
    mode: engine.m.FPDFTextObj_GetTextRenderMode(object)
  }
}

function readPath(engine: PdfEngine, path: number, item: PageObject): void {
  const stroke = strokeOf(engine, path)
  const mode = drawModeOf(engine, path)
  if (stroke) item.stroke = hexColor(stroke)
  item.strokeW = strokeWidthOf(engine, path)
  if (!mode) return
  item.filled = mode.fill !== 0
  // A path without fill and stroke is kept as one with an invisible stroke.
  item.stroked = mode.stroke && stroke?.[3] !== 0
}
