// Work on many comments at once: flattening, deleting, opening their notes.
import { CARET, NOTE, REDACTION, TEXT_MARKUP } from '../../../common/annot-subtypes'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { plural } from '../../core/util'
import { openNotes } from '../tools/notes'
import { keptComments } from './kept-comments'
import { readThreads } from './threads'

const MARKS_STAY =
  'Redaction marks are not flattened. Apply redactions (Protect tab) to remove the words under them.'

const isMark = ({ type }: Annot) => type === REDACTION

async function topLevel(doc: Doc): Promise<Annot[]> {
  return (await readThreads(doc)).map(({ comment }) => comment)
}

/** Makes these comments of a page, or all of the document, part of the page content. */
export async function flatten(
  doc: Doc,
  label: string,
  only?: { page: number; ids: string[] }
): Promise<void> {
  const work = () =>
    app.working('Flattening comments', () => doc.engine.call('flattenComments', doc.id, only))
  const { kept } = await doc.change(label, work, only ? [only.page] : 'all', 'modify')
  doc.sel = null
  doc.touch()
  if (kept) app.toast(keptComments(kept))
}

export async function flattenSelected(doc: Doc): Promise<void> {
  const { sel } = doc
  if (sel?.kind !== 'annots') return app.toast('Select the comments to flatten first.')
  const { page } = sel
  const selected = (await doc.annots(page)).filter(({ id }) => sel.ids.includes(id))
  const ids = selected.filter(comment => !isMark(comment)).map(({ id }) => id)
  if (ids.length) {
    const [which, they] =
      ids.length === 1 ? ['this comment', 'It'] : [`these ${ids.length} comments`, 'They']
    const text = `Make ${which} part of the page? ${they} can then no longer be moved or edited (Undo still works until you close the file).`
    if (!(await app.confirm('Flatten comments?', text, 'Flatten'))) return
    await flatten(doc, 'Flatten comments', { page, ids })
  }
  if (selected.some(isMark)) app.toast(MARKS_STAY)
}

export async function flattenAll(doc: Doc): Promise<void> {
  const comments = await topLevel(doc)
  if (!comments.length) return app.toast('This document has no comments.')
  if (!comments.every(isMark)) {
    const text =
      'Comments will become part of the page content and can no longer be edited. Form fields are not changed.'
    if (!(await app.confirm('Flatten comments?', text, 'Flatten'))) return
    await flatten(doc, 'Flatten comments')
  }
  if (comments.some(isMark)) app.toast(MARKS_STAY)
}

export async function deleteAll(doc: Doc): Promise<void> {
  const comments = await doc.engine.call('allComments', doc.id)
  if (!comments.length) return app.toast('This document has no comments.')
  const text = 'Remove every comment and markup in this document? Form fields and links stay.'
  if (!(await app.confirm('Delete all comments?', text, 'Delete all', 'Cancel', true))) return
  const remove = () => doc.engine.call('removeAllComments', doc.id)
  await doc.change('Delete all comments', remove, 'all', 'annotate')
  doc.sel = null
  doc.touch()
  // As the pane counts them: pop-ups and hidden records are no comments of their own.
  app.toast(
    `Deleted ${plural(comments.filter(({ inReplyToId }) => !inReplyToId).length, 'comment')}.`
  )
}

/** Closes all pop-up notes when any is open, else opens them all. True when they are open now. */
export async function togglePopups(doc: Doc): Promise<boolean> {
  const keys = (await topLevel(doc))
    .filter(({ type }) => type === NOTE || type === CARET || TEXT_MARKUP.has(type))
    .map(({ id }) => `${doc.id}:${id}`)
  const open = !keys.some(key => openNotes.has(key))
  for (const key of keys) open ? openNotes.add(key) : openNotes.delete(key)
  doc.touch()
  return open
}
