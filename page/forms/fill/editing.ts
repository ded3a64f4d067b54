// The field that is being edited in place. An answer is checked at once and stored in the background, so
// that the next field has the cursor before the next key arrives.
import { FIELD } from '../../../common/annot-subtypes'
import { FIELD_FLAGS, type FieldValue, type FormLogic } from '../../../common/forms/form-types'
import { readInput } from '../../../common/forms/formats'
import type { FieldWidget } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { stopTypingAhead, typingAhead } from '../../core/document/type-ahead'
import {
  dropTyping,
  endTyping,
  isUnstorable,
  leaveTyping,
  openTyping,
  type Typing,
  tellRefusal
} from '../../core/document/typing'
import { isQuiet } from '../../core/errors'
import { attempt } from '../../core/job'
import { fromE } from '../../core/util'
import { pictureVersion } from '../../viewer/drawing/pictures'
import { readLogic } from '../logic/form-logic'
import { fillFields } from '../logic/values'
import { FILL_FAILED, toggle } from './answers'
import { signField } from './hooks'
import { rememberAnswer } from './remembered'
import { hasEditor, labelOf, styleOf } from './widgets'

export interface FieldEdit {
  doc: Doc
  widget: FieldWidget
  logic: FormLogic
  /** Typing goes on behind the answer, not in its place; the first key of it, or "" for none. */
  goesOn?: string
  /** Missing while the field is untouched; such a field is never stored. */
  typed?: FieldValue
  typing?: Typing<FieldValue | undefined>
  /** The answer, once the editor has closed with one. */
  stored?: FieldValue
}

export const formEdit = {
  /** At most one editor in a document. With an answer that is refused, it stays open behind another tab. */
  open: new Map<Doc, FieldEdit>(),
  /** Closed editors stay on the page until its picture shows their answers. */
  settling: new Set<FieldEdit>(),
  listeners: new Set<() => void>()
}

/** At deep zooms the sharp tile follows the page's picture. */
const TILE_WAIT_MS = 300
const PICTURE_WAIT_MS = 2000

/** Redraws the fields now, without waiting for the window's next frame. */
function changed(): void {
  for (const listener of formEdit.listeners) listener()
}

export const isShownIn = (edit: FieldEdit, doc: Doc, page: number): boolean =>
  edit.doc === doc && edit.widget.pageIndex === page

/** What a click on a widget does. Answers whether it has opened the field's editor. */
export async function activateField(
  doc: Doc,
  widget: FieldWidget,
  goesOn?: string
): Promise<boolean> {
  if (!commitEdit(doc)) {
    // Its page may be out of sight.
    showEditor(doc)
    return false
  }
  const { pageIndex: page, field } = widget
  if (field.type === FIELD.BUTTON || field.type === FIELD.SIGNATURE) {
    // What is printed, sent or signed has the last answer in it.
    await endTyping(doc)
    if (field.type === FIELD.SIGNATURE) await signField(doc, page, widget)
    else await (await import('./buttons')).buttonClick(doc, page, widget)
    return false
  }
  await doc.mustEdit('fill')
  const logic = await readLogic(doc)
  const style = styleOf(logic, widget)
  if (!style) throw new Error(`${FILL_FAILED} It is damaged.`)
  if (hasEditor(widget)) openEditor({ doc, widget, logic, goesOn })
  else await attempt(() => toggle(doc, field.name, style.state), FILL_FAILED)
  return hasEditor(widget)
}

/** Leads back to the editor whose answer is refused: it takes the focus as soon as it is there. */
function showEditor(doc: Doc): void {
  const { pageIndex: page, rect } = formEdit.open.get(doc)!.widget
  doc.goTo({ page, rect: fromE(rect) })
}

/** The same by a key that is pressed while only the field's place on the page has the focus. */
export async function typeInto(
  doc: Doc,
  widget: FieldWidget,
  { first, goesOn }: { first?: KeyboardEvent; goesOn?: boolean } = {}
): Promise<void> {
  const open = () => activateField(doc, widget, goesOn ? (first?.key ?? '') : undefined)
  if (!(await typingAhead(open, { first, inForm: true }))) stopTypingAhead()
}

/** Closes the one that is open in the document, without its answer. */
export function openEditor(edit: FieldEdit): void {
  drop(edit.doc)
  formEdit.open.set(edit.doc, edit)
  edit.typing = typingIn(edit)
  openTyping(edit.typing)
  changed()
}

/** Closes the open editor without its answer. */
export function closeEditor(doc: Doc): void {
  drop(doc)
  changed()
}

function drop(doc: Doc): void {
  const edit = formEdit.open.get(doc)
  if (edit) dropTyping(edit.typing!)
  formEdit.open.delete(doc)
}

/** For an editor that can't stay on the page, such as when somebody goes on with another tool. */
export function leaveEditor(doc: Doc): void {
  const edit = formEdit.open.get(doc)
  if (!edit || commitEdit(doc)) return
  closeEditor(doc)
  tellLost(edit)
}

const isOpen = (edit: FieldEdit): boolean => formEdit.open.get(edit.doc) === edit

const typingIn = (edit: FieldEdit): Typing<FieldValue | undefined> => ({
  doc: edit.doc,
  text: () => edit.typed,
  refusal: () => refusalOf(edit),
  write: (into, typed) => store(edit, typed!, into),
  leave: () => isOpen(edit) && commitEdit(edit.doc),
  giveUp: () => isOpen(edit) && closeEditor(edit.doc),
  show: () => isOpen(edit) && showEditor(edit.doc)
})

export function setTyped(edit: FieldEdit, typed: FieldValue): void {
  edit.typed = typed
  changed()
}

/** The value that the typing stands for, or why the field refuses it. */
function answerOf({ logic, widget: { field } }: FieldEdit, typed: FieldValue) {
  const own = logic.fields.get(field.name)
  const isChosen = Array.isArray(typed) || own?.look.opts?.some(({ value }) => value === typed)
  return isChosen ? { raw: typed } : readInput(own, typed)
}

function refusalOf(edit: FieldEdit): string | undefined {
  const answer = answerOf(edit, edit.typed!)
  return 'error' in answer ? answer.error : undefined
}

export const isRefused = (edit: FieldEdit): boolean =>
  edit.typed !== undefined && (refusalOf(edit) !== undefined || isUnstorable(edit.typing!))

/** Closes the open editor with its answer. False when the field refuses it and the editor stays. */
export function commitEdit(doc: Doc): boolean {
  const edit = formEdit.open.get(doc)
  if (!edit) return true
  if (edit.typed !== undefined && !doc.closed) {
    const answer = answerOf(edit, edit.typed)
    if ('error' in answer) {
      tellRefusal(answer.error)
      return false
    }
    edit.stored = answer.raw
    formEdit.settling.add(edit)
    void leaveTyping(edit.typing!).then(
      () => settle(edit),
      failure => takeBack(edit, failure)
    )
  }
  closeEditor(doc)
  return true
}

/** An answer that can't be stored goes on in its field, unless somebody types in another one by now. */
function takeBack(edit: FieldEdit, failure: unknown): void {
  const { doc, typed } = edit
  formEdit.settling.delete(edit)
  app.error(failure, FILL_FAILED)
  if (isQuiet(failure) || doc.closed) changed()
  else if (formEdit.open.has(doc)) tellLost(edit)
  else {
    edit.typed = undefined
    openEditor(edit)
    setTyped(edit, typed!)
  }
}

function tellLost({ widget, typed }: FieldEdit): void {
  app.toast(`${labelOf(widget)} keeps the answer that it had, without “${typed}”.`, 'error')
  changed()
}

/** A copy of the document gets even what the field refuses. */
async function store(edit: FieldEdit, typed: FieldValue, into: Doc): Promise<void> {
  const { doc, widget } = edit
  const { name, type, flag } = widget.field
  const answer = answerOf(edit, typed)
  const values = new Map([[name, 'raw' in answer ? answer.raw : typed]])
  if (into !== doc) {
    await into.fillIn('Fill in field', () => into.engine.call('fillFields', into.id, values))
    return
  }
  await fillFields(doc, values)
  // The settings are not encrypted.
  if (type === FIELD.TEXT && !(flag & FIELD_FLAGS.PASSWORD) && !doc.info?.encrypted)
    await rememberAnswer(name, String(typed))
}

async function settle(edit: FieldEdit): Promise<void> {
  const { doc, widget } = edit
  const { pageIndex: page } = widget
  const [ver, step] = [pictureVersion(doc, page), doc.undoStack.at(-1)]
  const start = performance.now()
  let drawnAt = start + PICTURE_WAIT_MS
  const isUndone = () => !!step && doc.redoStack.includes(step)
  while (performance.now() < drawnAt + TILE_WAIT_MS && !doc.closed && !isUndone()) {
    await new Promise(requestAnimationFrame)
    if ((doc.bitmaps.get(page)?.ver ?? -1) >= ver) drawnAt = Math.min(drawnAt, performance.now())
  }
  formEdit.settling.delete(edit)
  changed()
}

/** The newest answer to this field that the page's widgets may not tell yet. */
export function answerOnItsWay(doc: Doc, name: string): FieldValue | undefined {
  const isMeant = (edit: FieldEdit) => edit.doc.id === doc.id && edit.widget.field.name === name
  return [...formEdit.settling].findLast(isMeant)?.stored
}
