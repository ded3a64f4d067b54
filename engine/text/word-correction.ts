// Correcting a word that OCR misread, in the invisible text layer or in the page's visible text.
import { inVisualOrder } from '../../common/bidi'
import { OBJECT } from '../../common/page-objects'
import type { OcrWord } from '../content/content-types'
import { changeText, objectsOf, removeObject } from '../content/loaded-page'
import { deleteObjects } from '../content/objects/object-edits'
import { boxOf, textOf } from '../content/objects/object-reading'
import { objects } from '../content/objects/objects'
import { editPage, withPage } from '../content/page-edit'
import type { OpenDocument } from '../open-document'
import type { Rect } from '../types'
import { STD_FONTS } from './fonts'
import { GlyphCheck } from './glyph-check'
import { isOneGlyphEach } from './text-fonts'
import { INVISIBLE, layerWords, makeWords } from './text-layer'
import { typeset } from './typeset'

/** The smallest part of a word's box that an object must cover to be that word. */
const MIN_COVER = 0.3

/** Corrects a word in place, or writes it anew when it is invisible; answers 1 when it was found. */
export function replaceWord(
  doc: OpenDocument,
  page: number,
  rect: Omit<OcrWord, 'text'>,
  oldText: string,
  newText: string
): number {
  const { engine } = doc
  const { m } = engine
  const geo = doc.geo(page)
  const found = withPage(doc, page, ctx => {
    const objects = objectsOf(engine, ctx)
    for (let k = objects.length - 1; k >= 0; k--) {
      const object = objects[k]
      if (m.FPDFPageObj_GetType(object) !== OBJECT.text) continue
      const box = boxOf(engine, geo, object)
      if (!box || overlap(box, rect) < MIN_COVER * rect.w * rect.h) continue
      const text = textOf(engine, ctx, object)
      const invisible = m.FPDFTextObj_GetTextRenderMode(object) === INVISIBLE
      const isSpaced = text !== text.trimEnd()
      if (invisible && text.trim() === oldText) return { k, text: null, isSpaced }
      if (text.includes(oldText)) return { k, text: text.replace(oldText, () => newText), isSpaced }
    }
    return null
  })
  if (!found) return 0
  if (found.text !== null) {
    replaceObjectText(doc, page, found.k, found.text)
    return 1
  }
  const { base, angle = 0, size } = objects(doc, page)[found.k]
  // On the line of the old word, and as high as that.
  const length = Math.round(angle / 90) % 2 ? rect.h : rect.w
  const baseline =
    base && size ? { x: base[0], y: base[1], angle: -angle, length, size } : undefined
  const word = layerWords([{ ...rect, text: newText, baseline }])
  editPage(doc, page, ctx => {
    const object = objectsOf(engine, ctx)[found.k]
    // At the old object's index, so that the reading order stays.
    if (word.length)
      makeWords(
        engine,
        geo,
        ctx.docPtr,
        word,
        made => m.FPDFPage_InsertObjectAtIndex(ctx.pagePtr, made, found.k),
        [found.isSpaced]
      )
    removeObject(engine, ctx, object)
  })
  return 1
}

function replaceObjectText(doc: OpenDocument, page: number, k: number, text: string) {
  const { engine } = doc
  const shown = inVisualOrder(text)
  const fitsOwnFont = withPage(doc, page, ctx => {
    const font = engine.m.FPDFTextObj_GetFont(objectsOf(engine, ctx)[k])
    return isOneGlyphEach(text) && new GlyphCheck(engine).hasAll(font, shown)
  })
  if (fitsOwnFont) {
    editPage(doc, page, ctx => changeText(engine, ctx, objectsOf(engine, ctx)[k], shown))
    return
  }
  // Word by word, each in the text's own font or else in one like it.
  const old = objects(doc, page)[k]
  const family = old.mono ? 'Courier' : old.serif ? 'Times' : 'Helvetica'
  const first = STD_FONTS.findIndex(name => name.startsWith(family))
  typeset(doc, page, {
    x: old.base![0],
    y: old.base![1],
    size: old.size!,
    sx: old.sx,
    angle: -old.angle!,
    color: old.color,
    opacity: old.opacity,
    font: STD_FONTS[first + (old.bold ? 1 : 0) + (old.italic ? 2 : 0)],
    likeK: k,
    // So that the reading order stays.
    beforeK: k + 1,
    text
  })
  deleteObjects(doc, page, [k])
}

/** The area that two rectangles share; below 0 or 0 when they don't. */
function overlap(a: Rect, b: Rect): number {
  const w = Math.min(a.x + a.w, b.x + b.w) - Math.max(a.x, b.x)
  const h = Math.min(a.y + a.h, b.y + b.h) - Math.max(a.y, b.y)
  return w > 0 && h > 0 ? w * h : -1
}
