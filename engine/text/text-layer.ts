// Invisible text over scanned pages, one object a word, so that they can be searched and selected.

import { inVisualOrder } from '../../common/bidi'
import { median } from '../../common/median'
import { OBJECT } from '../../common/page-objects'
import type { OcrWord, WordBaseline } from '../content/content-types'
import { objectsOf, objectsOfForm, removeObject } from '../content/loaded-page'
import { ARTIFACT, marksOf, nameOf } from '../content/marks'
import { addToPage, editPage, withPage } from '../content/page-edit'
import { placeText, turn } from '../content/placing'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import type { PageGeometry } from '../types'
import { loadCidFont } from './cid-fonts'

/** The text rendering mode that neither fills nor strokes. */
export const INVISIBLE = 3
/** What stands for characters beyond 16 bits: the replacement character. */
const UNKNOWN = 0xfffd
const EMPTY_GLYPH = 1
/** What readers take for its extents, in ems. */
export const GLYPH = { advance: 0.5, ascent: 0.88, descent: 0.24 }

/** Spaces in ems, and how much wider than usual they may be. */
const [USUAL_SPACE, WIDEST] = [0.28, 1.7]
/**
 * Text recognition often parts an address before its "@" or behind a dot, where there is less paper than in a space.
 * In parts of a usual one; wider gaps than the second, in ems, lie between columns.
 */
const [NARROWEST, COLUMN_GAP] = [0.45, 1]
/** The gaps on either side that tell whether a line is justified. */
const AROUND = 3

let glyphless: Uint8Array | null = null

/** Hands over the font whose only glyph draws nothing and is half an em wide. */
export function setGlyphlessFont(bytes: Uint8Array | ArrayBuffer): void {
  glyphless = new Uint8Array(bytes)
}

/** Lays recognised words over the image of a page; answers how many. */
export function addOcrText(doc: OpenDocument, page: number, words: OcrWord[]): number {
  const geo = doc.geo(page)
  const set = layerWords(words)
  if (!set.length) return 0
  return addToPage(doc, page, {}, inserter => {
    makeWords(doc.engine, geo, inserter.docPtr, set, object => inserter.add(object))
    return inserter.count
  })
}

/** The words that can be laid over a page, as they are written there. */
export function layerWords(words: OcrWord[]): OcrWord[] {
  if (!glyphless) throw new Error('The text-layer font is missing.')
  return words
    .map(word => ({ ...word, text: inVisualOrder(word.text.replace(/\s+/g, '')) }))
    .filter(({ text, w, h }) => text && w > 0 && h > 0)
}

/** Makes an invisible text object of every word. `spaces`: after which of them there is one, if that is known. */
export function makeWords(
  engine: PdfEngine,
  geo: PageGeometry,
  docPtr: number,
  words: OcrWord[],
  add: (object: number, word: OcrWord) => void,
  spaces?: boolean[]
): void {
  const { m, mem } = engine
  const font = loadLayerFont(engine, docPtr, glyphless!, words)
  const places = words.map(word => word.baseline ?? baselineIn(word))
  const gaps = spaces ? [] : gapsAfter(words, places)
  try {
    for (const [i, word] of words.entries()) {
      const { angle, length, size, ...origin } = places[i]
      const object = m.FPDFPageObj_CreateTextObj(docPtr, font, size)
      if (!object) continue
      const letters = [...word.text].length
      const isSpaced = spaces?.[i] ?? gaps[i]?.isSpace
      const codes = Uint32Array.from(isSpaced ? `${word.text} ` : word.text, char => {
        const code = char.codePointAt(0)!
        return code > 0xffff ? UNKNOWN : code
      })
      mem.withBytes(new Uint8Array(codes.buffer), ptr =>
        m.FPDFText_SetCharcodes(object, ptr, codes.length)
      )
      const sx = (length + (gaps[i]?.toRest ?? 0)) / (letters * GLYPH.advance * size)
      placeText(engine, geo, object, origin, { mode: INVISIBLE, sx, angle })
      add(object, word)
    }
  } finally {
    m.FPDFFont_Close(font)
  }
}

interface Gap {
  /**
   * Whether the next word follows in the same sentence. Where the cell of another column does, there is no space:
   * readers of tables tell cells from words by that.
   */
  isSpace: boolean
  /** How far it is to the rest of the same word. Readers take any such gap for a space. */
  toRest: number
}

function gapsAfter(words: OcrWord[], places: WordBaseline[]): Gap[] {
  const gaps = places.map((place, i) => {
    const next = places[i + 1]
    return next ? gapBetween(place, next) : null
  })
  const isText = (i: number) =>
    /\p{L}{2}[^@.]*$/u.test(words[i].text) && /^[^@]*\p{L}{2}/u.test(words[i + 1].text)
  const texts = gaps.map((gap, i) => (gap !== null && isText(i) ? gap : null))
  const usual = median(texts.filter(gap => gap !== null)) ?? USUAL_SPACE
  const spaces = texts.filter(gap => gap !== null && gap < COLUMN_GAP)
  const narrow = NARROWEST * (median(spaces as number[]) ?? USUAL_SPACE)
  return gaps.map((gap, i) => {
    if (gap === null) return { isSpace: false, toRest: 0 }
    // "AnnLee" is two words, however close they stand.
    const isName = /\p{Ll}$/u.test(words[i].text) && /^\p{Lu}\p{Ll}/u.test(words[i + 1].text)
    if (Math.abs(gap) < narrow && !isName) return { isSpace: false, toRest: gap * places[i].size }
    // The spaces of a line that is justified are all wide.
    const near = texts.slice(Math.max(0, i - AROUND), i + AROUND + 1).filter(it => it !== null)
    const isJustified = near.length > AROUND && Math.max(...near) < WIDEST * Math.min(...near)
    const isSpace = gap < WIDEST * (isJustified ? Math.max(...near) : usual)
    return { isSpace, toRest: 0 }
  })
}

/** In ems; null unless the second word follows the first in its line. */
function gapBetween(first: WordBaseline, next: WordBaseline): number | null {
  if (Math.abs(first.angle - next.angle) > 1) return null
  const radians = (first.angle * Math.PI) / 180
  const [cos, sin] = [Math.cos(radians), Math.sin(radians)]
  const [dx, dy] = [next.x - first.x, next.y - first.y]
  const size = Math.max(first.size, next.size)
  const isOnLine = Math.abs(dx * sin + dy * cos) < size / 2
  const gap = (dx * cos - dy * sin - first.length) / size
  return isOnLine && gap > -0.5 ? gap : null
}

/** The line that a word's box would have. */
function baselineIn({ angle = 0, ...box }: OcrWord): WordBaseline {
  const [w, h] = angle % 180 ? [box.h, box.w] : [box.w, box.h]
  const centre = { x: box.x + box.w / 2, y: box.y + box.h / 2 }
  const start = turn({ x: centre.x - w / 2, y: centre.y + 0.3 * h }, centre, angle)
  return { ...start, angle, length: w, size: Math.max(1, 0.9 * h) }
}

/** The layer's font in this document: all its characters are the empty glyph. */
function loadLayerFont(
  engine: PdfEngine,
  docPtr: number,
  font: Uint8Array,
  words: OcrWord[]
): number {
  const codes = words.flatMap(({ text }) => Array.from(text, char => char.codePointAt(0)!))
  const highest = codes.reduce((max, code) => Math.max(max, Math.min(code, 0xffff)), 127)
  // The CIDToGIDMap ends after the last character that is needed, so that a page of Latin text stays small.
  const count = 256 * (Math.floor(highest / 256) + 1)
  const layerCodes = Array.from({ length: count - 1 }, (_, i) => ({
    cid: i + 1,
    text: String.fromCharCode(i + 1),
    glyph: EMPTY_GLYPH
  }))
  const handle = loadCidFont(engine, docPtr, font, layerCodes)
  if (!handle) throw new Error('Vellumora could not add the text layer.')
  return handle
}

/** Removes the page's invisible text; answers how many objects it was. */
export function dropHiddenText(doc: OpenDocument, page: number): number {
  const { engine } = doc
  return editPage(doc, page, ctx => {
    const hidden = objectsOf(engine, ctx).filter(object => isHiddenText(engine, object))
    for (const object of hidden.toReversed()) removeObject(engine, ctx, object)
    return hidden.length
  })
}

/** Whether the page has text that was recognized in a picture. */
export const hasTextLayer = (doc: OpenDocument, page: number): boolean =>
  withPage(doc, page, ctx =>
    objectsOf(doc.engine, ctx).some(object => isHiddenText(doc.engine, object))
  )

/** Other programs wrap their text layer in a form XObject. */
function isHiddenText(engine: PdfEngine, object: number): boolean {
  const type = engine.m.FPDFPageObj_GetType(object)
  if (type === OBJECT.text) return engine.m.FPDFTextObj_GetTextRenderMode(object) === INVISIBLE
  const inner = type === OBJECT.form ? objectsOfForm(engine, object) : []
  return inner.length > 0 && inner.every(part => isHiddenText(engine, part))
}

/**
 * Whether recognising text would help: the page's own characters, without those of stamped page numbers
 * and watermarks, and its images.
 */
export function needsOcr(doc: OpenDocument, page: number): { chars: number; images: number } {
  const { engine } = doc
  const { m } = engine
  return withPage(doc, page, ctx => {
    const objects = objectsOf(engine, ctx)
    const textPage = ctx.getTextPage()
    let chars = Math.max(0, m.FPDFText_CountChars(textPage))
    const marks = new Set(objects.flatMap(object => textOfArtifact(engine, object)))
    for (let i = marks.size ? chars - 1 : -1; i >= 0; i--) {
      const object = m.FPDFText_GetTextObject(textPage, i)
      // Generated spaces and line breaks belong to no object.
      if (!object || marks.has(object)) chars--
    }
    const images = objects.filter(object => m.FPDFPageObj_GetType(object) === OBJECT.image)
    return { chars, images: images.length }
  })
}

/** The visible text objects of an artifact (ISO 32000-1, 14.8.2.2). */
function textOfArtifact(engine: PdfEngine, object: number, isInside = false): number[] {
  const { m } = engine
  const type = m.FPDFPageObj_GetType(object)
  if (type !== OBJECT.text && type !== OBJECT.form) return []
  const isArtifact =
    isInside || marksOf(engine, object).some(mark => nameOf(engine, mark) === ARTIFACT)
  if (type === OBJECT.form)
    return objectsOfForm(engine, object).flatMap(inner => textOfArtifact(engine, inner, isArtifact))
  return isArtifact && !isHiddenText(engine, object) ? [object] : []
}
