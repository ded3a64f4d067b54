// Text that somebody is typing on a page. It reaches the document when they leave the field; until then
// recovery copies take it from here.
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

/** An editor that can be open without the focus, and whose text is no comment's. */
interface PageEditor {
  /** When it fails, so does what ended the typing. */
  commit(): Promise<void>
  hasTyping(doc: Doc): boolean
  /** The document's file with the typing in it. The document itself stays as it is. */
  addTyping(doc: Doc, file: Uint8Array): Promise<Uint8Array>
  /** The document was reopened from its latest recovery copy. */
  recovered(doc: Doc): void
}

const editors = new Set<PageEditor>()

export function setPageEditor(own: PageEditor): void {
  editors.add(own)
}

const editorOf = (doc: Doc) => [...editors].find(editor => editor.hasTyping(doc))

export const isTyping = (doc: Doc): boolean => typing?.doc === doc || !!editorOf(doc)

export function typingRecovered(doc: Doc): void {
  for (const editor of editors) editor.recovered(doc)
}

/** The document's file as if the field had been left now. Nothing else may change it meanwhile. */
export async function bytesWithTyping(doc: Doc): Promise<Uint8Array> {
  if (typing?.doc !== doc) {
    const file = await doc.saveBytes()
    return editorOf(doc)?.addTyping(doc, file) ?? file
  }
  const { page, annot, text } = typing
  const put = (as: Annot) => doc.engine.call('updateAnnot', doc.id, page, as)
  await put({ ...annot, contents: text })
  try {
    return await doc.saveBytes()
  } finally {
    await put(annot)
  }
}

/** Leaves the field on a page that has the focus, so that its text is in what follows. */
export async function endTyping(): Promise<void> {
  for (const editor of editors) await editor.commit()
  const field = document.activeElement?.closest<HTMLElement>(
    ':is(.viewer, .comment-row) :is(textarea, input, [contenteditable])'
  )
  if (!field) return
  field.blur()
  // The field's own change begins first.
  await new Promise(resolve => setTimeout(resolve))
}
