// Pages with so much on them that they would keep the engine busy for longer than anybody waits. The window has
// another engine draw their content, and this one only adds the comments.
import { OBJECT } from '../../common/page-objects'
import { codedError } from '../coded-error'
import { objectsOf, objectsOfForm } from '../content/loaded-page'
import type { OpenDocument } from '../open-document'
import type { RenderOptions } from '../types'
import { withBarePage } from './hard-pages'
import { type Canvas, lookOf } from './rendering'

const MOST_OBJECTS = 100_000

type Draw<Rest extends unknown[], Result> = (
  doc: OpenDocument,
  page: number,
  options: RenderOptions,
  ...rest: Rest
) => Result

/** The same, but for pages that are better drawn elsewhere: there it fails with the code "heavy". */
export const unlessHeavy =
  <Rest extends unknown[], Result>(draw: Draw<Rest, Result>): Draw<Rest, Result> =>
  (doc, page, options, ...rest) => {
    if (!options.inPlace && !hasContent(doc, page, options) && isHeavy(doc, page))
      throw codedError('This page takes long to draw.', 'heavy')
    return draw(doc, page, options, ...rest)
  }

function isHeavy(doc: OpenDocument, page: number): boolean {
  const { engine } = doc
  let count = 0
  const add = (objects: number[]) => {
    count += objects.length
    for (const object of objects) {
      if (count >= MOST_OBJECTS) return
      if (engine.m.FPDFPageObj_GetType(object) === OBJECT.form) add(objectsOfForm(engine, object))
    }
  }
  doc.page(page)
  return doc.forReading().pageCache.borrow(page, ctx => {
    add(objectsOf(engine, ctx, 0, MOST_OBJECTS))
    return count >= MOST_OBJECTS
  })
}

type Look = Pick<RenderOptions, 'rect' | 'scale'>

function canvasOf(doc: OpenDocument, page: number, { rect, scale }: Look): Canvas {
  const { w, h } = doc.geo(page)
  return { area: rect ?? { x: 0, y: 0, w, h }, scale }
}

/** Whether the picture of the page's content is there for this. */
export const hasContent = (doc: OpenDocument, page: number, look: Look): boolean =>
  doc.hardPages.has(doc, page) &&
  doc.hardPages.picture(page, lookOf(canvasOf(doc, page, look))) !== undefined

/** Takes that picture from another engine. False for a page that has to be drawn as a whole. */
export function keepContent(
  doc: OpenDocument,
  page: number,
  look: Look,
  pixels: Uint8Array
): boolean {
  const { hardPages } = doc
  // Loading the page itself may take as long as drawing it.
  const canBeBare = withBarePage(doc.forReading(), page, () => {})
  if (!canBeBare || !hardPages.note(doc, page, Number.POSITIVE_INFINITY)) return false
  hardPages.keep(page, lookOf(canvasOf(doc, page, look)), pixels)
  return true
}
