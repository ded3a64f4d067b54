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

/** Called with every key: the comment's text so far. */
export function typed(doc: Doc, page: number, annot: Annot, text: string): void {
  typing = { doc, page, annot, text }
  doc.edits++
}

/** The field was left; its text is on its way into the document. */
export function typingEnded(): void {
  typing = null
}

export const isTyping = (doc: Doc): boolean => typing?.doc === doc

/** Runs a task on the document as if the field had been left now. Nothing else may change it meanwhile. */
export async function withTyped<Result>(doc: Doc, task: () => Promise<Result>): Promise<Result> {
  if (typing?.doc !== doc) return task()
  const { page, annot, text } = typing
  const put = (as: Annot) => doc.engine.call('updateAnnot', doc.id, page, as)
  await put({ ...annot, contents: text })
  try {
    return await task()
  } finally {
    await put(annot)
  }
}

const enders: (() => Promise<void>)[] = []

/** For an editor that can be open without the focus. When it fails, so does what ended the typing. */
export function onEndTyping(commit: () => Promise<void>): void {
  enders.push(commit)
}

/** Leaves the field on a page that has the focus, so that its text is in what follows. */
export async function endTyping(): Promise<void> {
  for (const commit of enders) await commit()
  const field = document.activeElement?.closest<HTMLElement>(
    ':is(.viewer, .comment-row) :is(textarea, input, [contenteditable])'
  )
  if (!field) return
  field.blur()
  // The field's own change begins first.
  await new Promise(resolve => setTimeout(resolve))
}
