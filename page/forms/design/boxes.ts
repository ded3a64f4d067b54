// The fields of a page as boxes to arrange, and which of them are selected. Boxes move at once; the
// document follows.
import type { Annot, FieldWidget, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { fromE, inRect } from '../../core/util'

export interface FieldBox {
  id: string
  widget: FieldWidget
  rect: Rect
}

/** The ids are in the order in which they were selected. */
let selection = { doc: '', page: -1, ids: [] as string[] }

/** Rectangles on their way into the document, by widget id. */
interface Move {
  doc: string
  page: number
  rects: Map<string, Rect>
  /** The engine has them, so no more can join. */
  isSent: boolean
}
const moves = new Set<Move>()

/** What each page had when it was last read: it stands in while a change is read back. */
const lastRead = new Map<string, Annot[]>()

/** While a form is designed its fields can't be filled in, and saving doesn't ask for required ones. */
export function setDesigning(isOn: boolean): void {
  selection = { doc: '', page: -1, ids: [] }
  if (!isOn) lastRead.clear()
  for (const doc of app.docs) doc.designForms = isOn
}

export function boxesOn(doc: Doc, page: number): FieldBox[] {
  const key = `${doc.id} ${page}`
  const annots = doc.cachedAnnots(page) ?? lastRead.get(key) ?? []
  lastRead.set(key, annots)
  const moved = new Map(
    [...moves].flatMap(move => (move.doc === doc.id && move.page === page ? [...move.rects] : []))
  )
  return annots
    .filter((annot): annot is FieldWidget => 'field' in annot)
    .map(widget => ({ id: widget.id, widget, rect: moved.get(widget.id) ?? fromE(widget.rect) }))
}

/** The smallest one, so that a check box on top of a large field can be reached. */
export function fieldAt(doc: Doc, page: number, x: number, y: number): FieldBox | undefined {
  return boxesOn(doc, page)
    .filter(({ rect }) => inRect(rect, x, y, 2))
    .sort((a, b) => a.rect.w * a.rect.h - b.rect.w * b.rect.h)[0]
}

export function select(doc: Doc, page: number, ids: string[]): void {
  selection = { doc: doc.id, page, ids }
  doc.touch()
}

/** -1 when the selection is in another document. */
export const selectedPage = (doc: Doc): number => (selection.doc === doc.id ? selection.page : -1)

/** Without those that undoing or deleting has taken away. */
export function selectedBoxes(doc: Doc, page: number): FieldBox[] {
  if (page < 0 || page !== selectedPage(doc)) return []
  const boxes = boxesOn(doc, page)
  return selection.ids.flatMap(id => boxes.find(box => box.id === id) ?? [])
}

/**
 * Gives the boxes these rectangles as one undo step. `continues`: a held key goes on with the step before,
 * and joins it when that is still waiting for the engine.
 */
export async function setFieldRects(
  doc: Doc,
  page: number,
  boxes: FieldBox[],
  wanted: Rect[],
  label: string,
  continues = false
): Promise<void> {
  const differs = (a: Rect, b: Rect) =>
    Math.hypot(a.x - b.x, a.y - b.y, a.w - b.w, a.h - b.h) > 0.01
  const rects = new Map(
    boxes.flatMap(({ id, rect }, i) => (differs(rect, wanted[i]) ? [[id, wanted[i]] as const] : []))
  )
  if (!rects.size) return
  doc.touch()
  const waiting = [...moves].at(-1)
  if (continues && waiting?.doc === doc.id && waiting.page === page && !waiting.isSent) {
    waiting.rects = new Map([...waiting.rects, ...rects])
    return
  }
  const move = { doc: doc.id, page, rects, isSent: false }
  const write = () => {
    move.isSent = true
    return doc.engine.call('setWidgetRects', doc.id, page, move.rects)
  }
  moves.add(move)
  try {
    await doc.change(label, write, [page])
    if (continues && doc.undoStack.at(-2)?.label === label) doc.mergeLastSteps()
    lastRead.set(`${doc.id} ${page}`, await doc.annots(page))
  } finally {
    moves.delete(move)
    doc.touch()
  }
}
