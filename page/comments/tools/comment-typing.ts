// Typing a comment's text: in its note, in the pane, or on the page.
import type { RefObject } from 'preact'
import { useLayoutEffect, useRef } from 'preact/hooks'
import { FREE_TEXT } from '../../../common/annot-subtypes'
import type { Annot } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { typingAhead } from '../../core/document/type-ahead'
import { isPending, leaveTyping, openTyping, type Typing } from '../../core/document/typing'
import { attempt } from '../../core/job'
import type { NewComment } from '../records'
import { fittedToText } from './text-box-layout'

/** A comment's text as a field holds it: files end their lines with a carriage return as well. */
export const editableText = ({ contents = '' }: Annot): string => contents.replace(/\r\n?/g, '\n')

/** Gives any comment this text, for which a text box grows if it must. */
export function storeText(
  doc: Doc,
  comment: Annot,
  contents: string,
  label = 'Edit comment text'
): Promise<void> {
  const { type, pageIndex: page } = comment
  const typed = { ...comment, contents, modified: new Date() }
  // Text that can't be measured is stored all the same.
  const after = type === FREE_TEXT ? fittedToText(doc, page, typed).catch(() => typed) : typed
  return doc.updateAnnot(page, comment, after, label)
}

interface NewField {
  open(comment: Annot): void
  /** Whether it is still to open. */
  isOpening(comment: Annot): boolean
  /** Somebody has gone on to another field before this was open, and had typed this text for it. */
  leave(comment: Annot, text: string): Promise<unknown>
}

/** Adds a comment that is typed into next, also before it is there. */
export async function addToType(
  doc: Doc,
  page: number,
  comment: NewComment | Promise<NewComment>,
  label: string,
  { open, isOpening, leave }: NewField
): Promise<void> {
  let stored: Annot | undefined
  let typed: string | undefined
  const overtaken = (text: string) => {
    typed = text
    if (stored && isOpening(stored)) void attempt(() => leave(stored!, text))
  }
  const add = async () => doc.addAnnot(page, await comment, null, label)
  const added = await typingAhead(add, { overtaken })
  // Only a text box's editor needs the comment as it was stored. Until the page's comments were read, a click
  // would place another one.
  const isBox = added.type === FREE_TEXT
  const now = (isBox && (await doc.annots(page)).find(({ id }) => id === added.id)) || added
  stored = now
  if (typed === undefined) open(now)
  else await leave(now, typed)
}

/** A text area, or an element that can be edited. */
type Field = Pick<HTMLElement, 'textContent' | 'blur'> & { value?: string }

export const commentTyping = (
  doc: Doc,
  field: Field,
  comment: () => Annot,
  label?: string
): Typing<string> => ({
  doc,
  text: () => field.value ?? field.textContent!.replace(/\n$/, ''),
  async write(into, text) {
    await storeText(into, comment(), text, label)
    // What is typed next is compared with this.
    await into.annots(comment().pageIndex)
  },
  leave: () => field.blur(),
  giveUp() {
    const text = editableText(comment())
    // Setting the same text would move the caret.
    if (this.text() !== text)
      if ('value' in field) field.value = text
      else field.textContent = text
    openTyping(this)
  }
})

interface CommentField<Element> {
  field: RefObject<Element | null>
  /** From the first layout effect on. */
  typing: RefObject<Typing<string> | null>
  /** Gives up what was typed. */
  showStored: () => void
}

/** For a component whose field shows a comment's text. What is typed there is stored when it goes, at the latest. */
export function useCommentTyping<Element extends HTMLElement>(
  doc: Doc,
  comment: Annot,
  label?: string
): CommentField<Element> {
  const field = useRef<Element>(null)
  const typing = useRef<Typing<string>>(null)
  const newest = useRef(comment)
  newest.current = comment

  const showStored = () => {
    if (field.current) typing.current!.giveUp()
  }
  // The other fields, the properties and Undo change the text too. After a quick Undo the contents are those
  // that were last drawn, so every new reading of the comment counts.
  useLayoutEffect(() => {
    typing.current ??= commentTyping(doc, field.current!, () => newest.current, label)
    if (!isPending(typing.current)) showStored()
  }, [comment])
  // A page or row that is scrolled away takes its field along without its losing the focus first.
  useLayoutEffect(() => () => void attempt(() => leaveTyping(typing.current!)), [])
  return { field, typing, showStored }
}
