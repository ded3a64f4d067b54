// One comment in the pane, with its replies and what can be done with it.
import { useLayoutEffect } from 'preact/hooks'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import { Button, Icon, type MenuItem } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { mustAllow } from '../../core/document/permissions'
import { finishTyping } from '../../core/document/typing'
import { attempt } from '../../core/job'
import { listed } from '../../core/listed'
import { fmtDate } from '../../core/util'
import { velm } from '../../core/velm'
import { isLocked, isTextLocked } from '../../viewer/tools/comment-picking'
import { kindOf, selectComment } from '../records'
import * as Review from '../review/threads'
import { editableText, useCommentTyping } from '../tools/comment-typing'
import { openNote } from '../tools/notes'
import { labelOf } from './listing'

/**
 * Draws one thread of the pane as an article: badge, tick box, author, quote, text and replies,
 * with a row of buttons while it is selected. The row keeps no state of its own. Whether it is
 * selected, edited or reached by Tab comes in through the props, and it asks for a change through
 * `setEditing` or by selecting the comment in the document. Changes run inside `attempt` and go to
 * the functions of the review threads. Clicks and keys are handled on the article, which leaves
 * alone those that belong to a control inside it. `TextEditor` stands in for the text during
 * editing.
 */
const SHOWN_QUOTE = 200
/** Points of the page that show above a comment that is gone to. */
const LEAD = 60

/**
 * The page scrolls to a little above the comment but not past its top: a comment at 300 is shown
 * from 240, one at 40 from 0.
 */
export function goToComment(doc: Doc, { pageIndex, id, rect }: Annot): void {
  doc.goTo({ page: pageIndex, y: Math.max(0, rect.origin.y - LEAD), smooth: true })
  selectComment(doc, pageIndex, id)
}

/** White, except on colours as light as a highlighter's. */
function inkOn(color: string): string {
  // Expects "#rrggbb". Yellow, "#ffff00", comes to 76.5 + 150.45 = 226.95 and gets dark ink; the
  // grey "#888888" comes to 136 and gets white. If a part can't be parsed, the sum is NaN, the
  // comparison fails and the ink is white.
  const [r, g, b] = [1, 3, 5].map(at => Number.parseInt(color.slice(at, at + 2), 16))
  return 0.3 * r! + 0.59 * g! + 0.11 * b! > 170 ? '#1f1f1f' : '#ffffff'
}

interface RowProps {
  doc: Doc
  thread: Review.Thread
  selected: boolean
  /** The Tab key stops at this row. */
  tabStop: boolean
  /**
   * The list holds this, as the key of one row; the row only asks for it through `setEditing`.
   */
  editing: boolean
  showsPage: boolean
  setEditing: (on: boolean) => void
}

async function copyText(doc: Doc, comment: Annot): Promise<void> {
  // The quote is the document's own text.
  if (!comment.contents) mustAllow(doc, 'copy')
  // The same test as above: an empty text counts as none, so the quote is copied only after the
  // permission was asked for.
  await velm.writeClipboard({ text: comment.contents || Review.quoteOf(comment) })
}

export function CommentRow(props: RowProps) {
  const { doc, thread, selected, editing, setEditing } = props
  const { comment, replies, status, ticked } = thread
  const { id, pageIndex: page, author, contents } = comment
  const label = labelOf(comment)
  const quote = Review.quoteOf(comment)
  // The fallback is in the six-digit form that `inkOn` can read.
  const color = Review.paintOf(comment, '#888888')
  // Two separate locks: this one bars deleting, the next one bars editing the text. Replying,
  // ticking and setting a status stay open under both.
  const locked = isLocked(comment)
  const textLocked = isTextLocked(comment)
  const date = fmtDate(comment.modified ?? comment.created)

  const edit = () =>
    attempt(async () => {
      // The editor opens last. If the permission or the reading fails, `setEditing` isn't reached
      // and the row goes on showing its text.
      await doc.mustEdit('annotate')
      // What was typed into its note a moment ago is the text to go on from.
      await doc.inTurn(() => doc.annots(page))
      setEditing(true)
    })
  const reply = () => attempt(() => Review.reply(doc, page, comment))
  const tick = () => attempt(() => Review.setMarked(doc, page, comment, !ticked))
  const remove = () => attempt(() => Review.deleteComment(doc, comment))
  const menu = (): MenuItem[] => [
    { label: 'Edit text', icon: 'pencil', run: edit, disabled: textLocked },
    { label: 'Reply', icon: 'reply', run: reply },
    { label: 'Status', icon: 'circle-check', sub: Review.statusMenu(doc, thread) },
    { label: ticked ? 'Untick' : 'Tick', icon: 'square-check', run: tick },
    {
      label: 'Copy the text',
      icon: 'copy',
      disabled: !contents && !quote,
      run: () => attempt(() => copyText(doc, comment))
    },
    { label: 'Properties…', icon: 'sliders-horizontal', run: () => run('comment-props') },
    { sep: true },
    { label: 'Delete', icon: 'trash', run: remove, disabled: locked }
  ]
  // `closest` looks upwards from the target, so a click on something inside a button counts as the
  // button's too.
  const isOwn = ({ target }: Event) => !(target as Element).closest('button, input, textarea')

  return (
    <article
      class={selected ? 'comment-row on' : 'comment-row'}
      aria-label={`${listed([label])} on page ${page + 1}`}
      aria-current={selected}
      tabIndex={props.tabStop ? 0 : -1}
      onClick={event => isOwn(event) && goToComment(doc, comment)}
      onDblClick={event => {
        // The two clicks of a double-click have each gone to the comment by now; this adds its
        // note.
        if (!isOwn(event)) return
        openNote(doc, comment)
        goToComment(doc, comment)
      }}
      onContextMenu={event => {
        // In the editor the event is left alone, so the browser's own menu for text fields can
        // come up.
        if (event.target instanceof HTMLTextAreaElement) return
        event.preventDefault()
        event.stopPropagation()
        // The comment has to be selected before the menu opens: "Properties…" runs a command that
        // isn't told which comment is meant.
        goToComment(doc, comment)
        app.openMenu(event.clientX, event.clientY, menu())
      }}
      onKeyDown={event => {
        // The first Enter selects the row, the next one edits it. On a selected row with locked
        // text, Enter does nothing.
        const enter = () => (selected ? textLocked || edit() : goToComment(doc, comment))
        const action = { Enter: enter, ' ': tick, Delete: () => locked || remove() }[event.key]
        // Keys without an action here, such as the arrows, go on up to the list. Space on the tick
        // box or Enter on a button stays with that control.
        if (!action || !isOwn(event)) return
        event.preventDefault()
        event.stopPropagation()
        void action()
      }}
    >
      <header>
        <span class="comment-badge" style={{ background: color, color: inkOn(color) }}>
          <Icon name={kindOf(comment.type).icon} size={13} />
        </span>
        <input
          type="checkbox"
          checked={ticked}
          aria-label="Tick"
          data-tip={ticked ? 'Ticked' : 'Tick this comment'}
          tabIndex={selected ? 0 : -1}
          onClick={event => {
            // The box shows what the document says, also when the change is refused.
            event.preventDefault()
            void tick()
          }}
        />
        <div>
          <b translate={!author}>{author || label}</b>
          {author && ' · '}
          {author && label} {status && <span class="comment-status">{status}</span>}
          <small>{[date, props.showsPage && `page ${page + 1}`].filter(Boolean).join(' · ')}</small>
        </div>
      </header>
      {quote && (
        <blockquote dir="auto" translate={false}>
          “{quote.slice(0, SHOWN_QUOTE)}
          {quote.length > SHOWN_QUOTE && '…'}”
        </blockquote>
      )}
      {editing ? (
        <TextEditor
          doc={doc}
          comment={doc.cachedAnnots(page)?.find(annot => annot.id === id) ?? comment}
          done={() => setEditing(false)}
        />
      ) : (
        contents && (
          <p dir="auto" translate={false}>
            {editableText(comment)}
          </p>
        )
      )}
      {replies.map(answer => (
        <div class="comment-reply" key={answer.id}>
          <small>
            <b translate={!answer.author}>{answer.author || 'Reply'}</b> ·{' '}
            {fmtDate(answer.modified ?? answer.created)}
          </small>
          <p dir="auto" translate={false}>
            {editableText(answer)}
          </p>
        </div>
      ))}
      {selected && (
        <footer>
          <Button label="Edit" onClick={edit} disabled={textLocked} />
          <Button label="Reply" onClick={reply} />
          <button
            type="button"
            class="button button-plain"
            aria-haspopup="menu"
            onClick={({ currentTarget: button }) => {
              // The menu hangs just below the button, as a key press that triggers it has no
              // pointer position.
              const { left, bottom } = button.getBoundingClientRect()
              app.openMenu(left, bottom + 2, Review.statusMenu(doc, thread), button)
            }}
          >
            Status <span aria-hidden="true">▾</span>
          </button>
          <Button label="Delete" onClick={remove} disabled={locked} />
        </footer>
      )}
    </article>
  )
}

/**
 * Editing ends when the field loses the focus or is removed. `done` may therefore be called twice,
 * which does no harm: the list clears its editing key only if it still names this row.
 */
function TextEditor({ doc, comment, done }: { doc: Doc; comment: Annot; done: () => void }) {
  const { field, typing } = useCommentTyping<HTMLTextAreaElement>(doc, comment)
  // `typing.current` is read when the typing ends, not when the row is drawn.
  const finish = () => void finishTyping(typing.current!, done)
  useLayoutEffect(() => {
    const area = field.current!
    area.focus()
    // The caret goes to the end, so that typing carries on from the present text.
    area.setSelectionRange(area.value.length, area.value.length)
    // A row that is scrolled away, or whose pane closes, goes without losing the focus first.
    return done
  }, [])

  return (
    <textarea
      ref={field}
      aria-label="Comment"
      dir="auto"
      // Looking something up in another window doesn't end the typing.
      onBlur={event => document.activeElement === event.currentTarget || finish()}
      onKeyDown={event => {
        // Without this the list would take the arrows, Home and End as moves between rows. Escape
        // gives the focus to the row, and the blur that follows ends the typing.
        event.stopPropagation()
        if (event.key === 'Escape') event.currentTarget.closest('article')?.focus()
      }}
    />
  )
}
