// Building the pages of an XFA form, and telling the reader what kind of form it is.
import { noteFault } from '../../../common/faults'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import type { Doc } from '../../core/document/doc'
import { buildsOwnPages, type XfaState } from '../../core/document/file-pages'
import { addMessage, dismiss, messagesOf } from '../../core/document/messages'
import { buildForm } from './renderer'
import { fieldsOn } from './xfa-fields'
import { XfaForm } from './xfa-form'

/** Null for a form that can't be built. */
export async function openXfa(doc: Doc): Promise<XfaState | null> {
  const unbound = await doc.engine.call('unboundXfaAnswers', doc.id)
  const built = await buildForm(await doc.inTurn(() => doc.saveBytes()), doc.protection.password)
  const fields = fieldsOn(built?.pages ?? [])
  const typed = Array.from(fields.values(), ({ on, path }) => (on === undefined ? path : []))
  const stored = await doc.engine.call('xfaStored', doc.id, typed.flat())
  for (const [path, value] of unbound) stored.set(path, { ...stored.get(path), value })
  // The document may have been closed meanwhile, or its form built by a second request.
  if (doc.closed || doc.xfa) built?.close()
  else if (built) doc.xfa = new XfaForm(doc, built, fields, stored)
  doc.touch()
  return doc.xfa ?? null
}

export async function showXfa(doc: Doc, show: boolean): Promise<void> {
  if (show && !doc.xfa)
    await app.working('Building the form’s pages', () => openXfa(doc).catch(noteFault))
  if (doc.xfa) doc.xfa.show = show
  else if (show && !doc.closed)
    app.toast('Vellumora could not build the pages of this form.', 'error')
  doc.touch()
}

export async function buildAndTell(doc: Doc): Promise<void> {
  const form = await openXfa(doc).catch(noteFault)
  if (doc.closed) return
  // Redacting and sanitizing can remove the form.
  doc.listeners.add(() => {
    if (!buildsOwnPages(doc) && messagesOf(doc).some(({ id }) => id === 'xfa')) dismiss(doc, 'xfa')
  })
  if (!form)
    return addMessage(doc, {
      id: 'xfa',
      rank: 2,
      kind: 'warn',
      icon: 'triangle-alert',
      text: 'This is an Adobe LiveCycle (XFA) form that builds its pages while it opens, and Vellumora could not build them. Open it in Adobe Acrobat Reader, or ask the sender for an ordinary PDF form.',
      actions: []
    })
  const pages = form.pages.length === 1 ? 'page' : `${form.pages.length} pages`
  addMessage(doc, {
    id: 'xfa',
    rank: 2,
    kind: 'info',
    icon: 'file-text',
    text: `This is an Adobe LiveCycle (XFA) form. Vellumora builds its ${pages} so you can fill it in, save and print it. A normal copy of it works in every PDF program.`,
    actions: [{ label: 'Make a normal copy', run: () => run('xfa-normal-copy') }]
  })
}
