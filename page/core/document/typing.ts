// Text that somebody is typing. It reaches the document when they leave the field, or earlier with a save,
// which leaves the field open. Until then recovery copies take it from here.
import type { Annot } from '../../../engine/types'
import type { Doc } from './doc'

interface Typing {
  doc: Doc
  page: number
  /** The comment as it is in the document. */
  annot: Annot
  text: string
}

let typing: Typing | null = null

/** A comment's text as a field holds it: files end their lines with a carriage return as well. */
export const editableText = ({ contents = '' }: Annot): string => contents.replace(/\r\n?/g, '\n')

/** Called with every key: the comment's text so far. */
export function typed(doc: Doc, page: number, annot: Annot, text: string): void {
  typing = { doc, page, annot, text }
  doc.edits++
}

/** The field was left; its text is on its way into the document. */
export function typingEnded(): void {
  typing = null
}

/** A field outside of those editors that stays open after a save. */
interface OpenField {
  doc: Doc
  /** Writes what stands in the field into the document. */
  store: () => Promise<unknown>
}

const fields = new Set<OpenField>()

/** Until the returned function is called, a save has the field store what stands in it. */
export function keepField(doc: Doc, store: OpenField['store']): () => void {
  const field = { doc, store }
  fields.add(field)
  return () => void fields.delete(field)
}

/** An editor that can be open without the focus, and whose text is no comment's. */
interface PageEditor {
  /** Writes what stands in it into the document and stays open. One that can't do so adds it to the file. */
  store?(doc: Doc): Promise<void>
  /** When it fails, so does what ended the typing. */
  commit(): Promise<void>
  hasTyping(doc: Doc): boolean
  /**
   * The document's file with the typing in it. The document itself stays as it is. With `asks`, what would
   * cost signatures is asked first.
   */
  addTyping(doc: Doc, file: Uint8Array, asks?: boolean): Promise<Uint8Array>
  /** A save has written a file with `addTyping` when the document's `edits` were these. */
  saved?(edits: number): void
  /** The document was reopened from its latest recovery copy. */
  recovered(doc: Doc): void
}

const editors = new Set<PageEditor>()

export function setPageEditor(own: PageEditor): void {
  editors.add(own)
}

const editorOf = (doc: Doc) => [...editors].find(editor => editor.hasTyping(doc))

export const isTyping = (doc: Doc): boolean => typing?.doc === doc || !!editorOf(doc)

/** The `edits` that a document had in its last save. */
const savedEdits = new WeakMap<Doc, number>()

/** Whether there is something to save, typing included: its editor may stay open after a save. */
export const isUnsaved = (doc: Doc): boolean =>
  doc.dirty || (isTyping(doc) && savedEdits.get(doc) !== doc.edits)

export function typingRecovered(doc: Doc): void {
  for (const editor of editors) editor.recovered(doc)
}

/**
 * Writes what is being typed into the document. The field keeps its caret, its selection and its own undo
 * history, and typing can go on. Fails when a field refuses what stands in it.
 */
export async function storeTyping(doc: Doc): Promise<void> {
  for (const field of fields) if (field.doc === doc) await field.store()
  for (const editor of editors) await editor.store?.(doc)
}

/** The document's file after `storeTyping`, with the text of an editor that can't store it. */
export async function bytesToSave(doc: Doc, date = new Date()): Promise<Uint8Array> {
  const file = await doc.saveBytes(date)
  return editorOf(doc)?.addTyping(doc, file, true) ?? file
}

/** What `bytesToSave` gave is on the disk now. */
export function typingSaved(doc: Doc, edits: number): void {
  savedEdits.set(doc, edits)
  editorOf(doc)?.saved?.(edits)
}

/** The document's file as if the field had been left now. Nothing else may change it meanwhile. */
export async function bytesWithTyping(doc: Doc): Promise<Uint8Array> {
  if (typing?.doc !== doc) {
    const file = await doc.saveBytes()
    // Text that can't be set mustn't cost the other changes their copy.
    return (
      editorOf(doc)
        ?.addTyping(doc, file)
        .catch(() => file) ?? file
    )
  }
  const { page, annot, text: contents } = typing
  return bytesWith(doc, () => doc.engine.call('updateAnnot', doc.id, page, { ...annot, contents }))
}

/** The document's file with a change in it that the document itself doesn't keep. */
export async function bytesWith(doc: Doc, change: () => Promise<unknown>): Promise<Uint8Array> {
  const before = await doc.engine.call('snapshot', doc.id)
  try {
    await change()
    return await doc.saveBytes()
  } finally {
    await doc.engine.call('restore', doc.id, before)
    await doc.engine.call('dropSnapshot', doc.id, before)
  }
}

/** Leaves the field that has the focus and belongs to the document, so that its text is in what follows. */
export async function endTyping(): Promise<void> {
  for (const editor of editors) await editor.commit()
  const field = document.activeElement?.closest<HTMLElement>(
    ':is(.viewer, .comment-row, .bookmarks) :is(textarea, input, [contenteditable])'
  )
  if (!field) return
  field.blur()
  // The field's own change begins first.
  await new Promise(resolve => setTimeout(resolve))
}
