// Note popups: which are open, and how one looks.
import { useEffect, useRef, useState } from 'preact/hooks'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import { IconButton } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { goOnTyping } from '../../core/document/type-ahead'
import { storeField } from '../../core/document/typing'
import { isQuiet } from '../../core/errors'
import { fmtDate, fromE } from '../../core/util'
import { place } from '../../viewer/overlay/place'
import { isTextLocked } from '../../viewer/tools/comment-picking'
import { storeText, useCommentTyping } from './comment-typing'
import './notes.css'

/** One text for each open popup: document id, colon, comment id. */
export const openNotes = new Set<string>()

/** Those that somebody has just opened to write in. One that comes back with Undo or Redo leaves the focus. */
const justOpened = new Set<string>()

export function openNote(doc: Doc, { id }: Pick<Annot, 'id'>): void {
  const key = `${doc.id}:${id}`
  if (!openNotes.has(key)) justOpened.add(key)
  openNotes.add(key)
  doc.touch()
}

/** The note of a comment that is being added. */
export const newNote = (doc: Doc) => ({
  open: (comment: Annot) => openNote(doc, comment),
  isOpening: ({ id }: Annot) => justOpened.has(`${doc.id}:${id}`),
  async leave(comment: Annot, text: string) {
    openNote(doc, comment)
    // The next one has the keys.
    justOpened.delete(`${doc.id}:${comment.id}`)
    if (text) await storeText(doc, comment, text)
  }
})

const WIDTH_PX = 230
const GAP_PX = 6

interface NoteProps {
  doc: Doc
  page: number
  annot: Annot
  ppp: number
}

export function NotePopup({ doc, page, annot, ppp }: NoteProps) {
  const { field: text, typing, showStored } = useCommentTyping<HTMLTextAreaElement>(doc, annot)
  const [dragged, setDragged] = useState({ x: 0, y: 0 })
  const grip = useRef<{ x: number; y: number } | null>(null)

  const save = () =>
    void storeField(typing.current!).catch(error => {
      // Somebody has declined the change. What can't be stored stays.
      if (isQuiet(error)) showStored()
      app.error(error)
    })
  const close = () => {
    save()
    openNotes.delete(`${doc.id}:${annot.id}`)
    doc.touch()
  }
  useEffect(() => {
    if (justOpened.delete(`${doc.id}:${annot.id}`) && !annot.contents) goOnTyping(text.current!)
  }, [])

  const { x, y, w } = fromE(annot.rect)
  const left = Math.min((x + w + GAP_PX) * ppp, doc.pages[page]!.w * ppp - WIDTH_PX - GAP_PX)
  return (
    <div class="note-popup" data-own-presses style={place(left + dragged.x, y * ppp + dragged.y)}>
      <header
        onPointerDown={e => {
          // Capturing the pointer would take the click from the Close button.
          if ((e.target as Element).closest('button')) return
          grip.current = { x: e.clientX - dragged.x, y: e.clientY - dragged.y }
          e.currentTarget.setPointerCapture(e.pointerId)
        }}
        onPointerMove={e => {
          const from = grip.current
          if (from) setDragged({ x: e.clientX - from.x, y: e.clientY - from.y })
        }}
        onPointerUp={() => {
          grip.current = null
        }}
      >
        <b translate={!annot.author}>{annot.author || 'Comment'}</b>
        <small>{fmtDate(annot.modified ?? annot.created)}</small>
        <IconButton icon="x" label="Close" onClick={close} />
      </header>
      <textarea
        ref={text}
        translate
        readOnly={isTextLocked(annot)}
        dir="auto"
        placeholder={isTextLocked(annot) ? 'This comment is locked.' : 'Type your comment'}
        aria-label="Comment"
        rows={5}
        onBlur={save}
        onKeyDown={e => {
          e.stopPropagation()
          if (e.key === 'Escape' && !e.isComposing) close()
        }}
      />
    </div>
  )
}
