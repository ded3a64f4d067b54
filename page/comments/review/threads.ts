// Replies, review states and ticks. Each is a hidden note that answers its comment; the newest record of a
// state model gives the present state (ISO 32000-1, 12.5.6.3).
import { NOTE } from '../../../common/annot-subtypes'
import { answersById, isGrouped } from '../../../common/threads'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import type { MenuItem } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { dropTyping, leaveTyping, openTyping, type Typing } from '../../core/document/typing'
import { attempt } from '../../core/job'
import { annotBase, author } from '../records'

export const REVIEW_STATES = ['Accepted', 'Rejected', 'Cancelled', 'Completed', 'None']

/** The subjects of measurements. */
export const MEASUREMENTS = ['Distance', 'Perimeter', 'Area', 'Angle', 'Circle', 'Count']

/** A top-level comment with what its records say. */
export interface Thread {
  comment: Annot
  /** Every record that answers the comment itself. */
  records: Annot[]
  replies: Annot[]
  /** "" when none was ever set. */
  status: string
  ticked: boolean
}

export const timeOf = ({ modified, created }: Annot): number =>
  (modified ?? created)?.getTime() || 0

export function quoteOf({ custom }: Annot): string {
  return typeof custom?.quote === 'string' ? custom.quote : ''
}

export const colorOf = ({ strokeColor, color }: Annot): string =>
  (strokeColor || color || '').toLowerCase()

/** The comment's colour where it has one that can be painted. */
export function paintOf(comment: Annot, fallback: string): string {
  const color = colorOf(comment)
  return /^#[0-9a-f]{6}$/.test(color) ? color : fallback
}

export const pageLabel = (doc: Doc, page: number): string =>
  doc.pages[page]?.label || String(page + 1)

/** Dates count in seconds: of two records of the same second, the later in the file is the newer. */
function newestState(records: Annot[]): string {
  return records.toSorted((a, b) => timeOf(a) - timeOf(b)).at(-1)?.state ?? ''
}

/** In reading order: by page, then from the top. */
export function threadsOf(comments: Annot[]): Thread[] {
  const answers = answersById(comments)
  return comments
    .filter(({ inReplyToId }) => !inReplyToId)
    .sort((a, b) => a.pageIndex - b.pageIndex || a.rect.origin.y - b.rect.origin.y)
    .map(comment => {
      // The caret of a replacement is part of the comment, and only repeats its words.
      const records = (answers.get(comment.id) ?? []).filter(
        record => !isGrouped(record) || (record.contents && record.contents !== comment.contents)
      )
      const states = new Set(records.filter(({ state }) => state))
      // The standard has a reviewer's later state answer their earlier one.
      for (const { id } of states)
        for (const later of answers.get(id) ?? []) if (later.state) states.add(later)
      return {
        comment,
        records,
        replies: records.filter(({ state }) => !state),
        status: newestState([...states].filter(({ stateModel }) => stateModel !== 'Marked')),
        ticked:
          newestState([...states].filter(({ stateModel }) => stateModel === 'Marked')) === 'Marked'
      }
    })
}

export async function readThreads(doc: Doc): Promise<Thread[]> {
  return threadsOf(await doc.engine.call('allComments', doc.id))
}

const ICON_SIZE = 20

async function addRecord(
  doc: Doc,
  page: number,
  comment: Annot,
  says: Partial<Annot>,
  label: string
): Promise<void> {
  const rect = { ...comment.rect.origin, w: ICON_SIZE, h: ICON_SIZE }
  const record = annotBase(NOTE, rect, {
    inReplyToId: comment.id,
    flags: ['print', 'noZoom', 'noRotate', 'hidden'],
    color: '#ffd400',
    opacity: 1,
    ...says
  })
  await doc.addAnnot(page, record, null, label)
}

/** What stands in the dialog for a reply. There is one at a time. */
let typedReply = ''
const noteReply = (text: string) => {
  typedReply = text
}

function closeReply(): void {
  const dialog = app.dialogs.find(({ props }) => props.onText === noteReply)
  if (dialog) app.closeDialog(dialog)
}

export async function reply(doc: Doc, page: number, comment: Annot): Promise<void> {
  // Before the question, so that nobody types an answer that can't be kept.
  await doc.mustEdit('annotate')
  typedReply = ''
  // The window's own close button works while the dialog is open.
  const typing: Typing<string> = {
    doc,
    text: () => typedReply.trim() && typedReply,
    write: (into, contents) => addRecord(into, page, comment, { contents }, 'Reply'),
    leave: closeReply,
    giveUp: closeReply,
    closesWhenWritten: true
  }
  openTyping(typing)
  const label = `Reply to ${comment.author || 'this comment'}`
  const contents = await app.prompt('Reply', label, '', { multiline: true, onText: noteReply })
  if (contents === null) return dropTyping(typing)
  noteReply(contents)
  await leaveTyping(typing)
}

export function setStatus(doc: Doc, page: number, comment: Annot, state: string): Promise<void> {
  const says = { contents: `${state} set by ${author()}`, state, stateModel: 'Review' }
  return addRecord(doc, page, comment, says, 'Set status')
}

export function setMarked(doc: Doc, page: number, comment: Annot, on: boolean): Promise<void> {
  const state = on ? 'Marked' : 'Unmarked'
  const says = { contents: state, state, stateModel: 'Marked' }
  return addRecord(doc, page, comment, says, on ? 'Tick comment' : 'Untick comment')
}

/** The review states as a menu, the present one checked. */
export function statusMenu(doc: Doc, { comment, status }: Thread): MenuItem[] {
  return REVIEW_STATES.map(state => ({
    label: state,
    checked: state === (status || 'None'),
    run: () => attempt(() => setStatus(doc, comment.pageIndex, comment, state))
  }))
}

export function deleteComment(doc: Doc, comment: Annot): Promise<void> {
  doc.sel = null
  doc.touch()
  return doc.deleteAnnots(comment.pageIndex, [comment])
}
