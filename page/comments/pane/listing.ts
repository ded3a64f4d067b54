// Which comments the pane lists, in which order and under which headers.
import type { Annot } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { COMMENT_KINDS, kindOf } from '../records'
import {
  colorOf,
  MEASUREMENTS,
  pageLabel,
  quoteOf,
  REVIEW_STATES,
  type Thread,
  timeOf
} from '../review/threads'

/**
 * Works out the pane's filters, order and headers from its threads. A filter is a plain string
 * key: `filtersOf` offers the keys, `keysOf` gives those that a thread answers to, and `listed`
 * keeps a thread when the chosen key is among them. The two must therefore spell their keys alike.
 * `groupOf` follows the same sort key as `listed`, which brings rows with a common header
 * together.
 */
export type SortKey = 'page' | 'date' | 'author' | 'type'

export const SORTS: [SortKey, string][] = [
  ['page', 'By page'],
  ['date', 'Newest'],
  ['author', 'By author'],
  ['type', 'By type']
]

/**
 * Any other status, or none, leaves a thread under "Not completed".
 */
const SETTLED = ['Completed', 'Rejected', 'Cancelled']
const TELLING_SUBJECTS = [...MEASUREMENTS, 'Replace text']

export function labelOf({ subject = '', type }: Annot): string {
  return TELLING_SUBJECTS.includes(subject) ? subject : kindOf(type).name
}

/** The filter's keys with their labels. */
export function filtersOf(threads: Thread[]): [string, string][] {
  // A set keeps the order of first appearance, so these choices follow the threads.
  const distinct = <Value>(of: (comment: Annot) => Value) => [
    ...new Set(threads.map(({ comment }) => of(comment)))
  ]
  const entry = (key: string, label: string): [string, string] => [key, label]
  return [
    ['all', 'All'],
    ['open', 'Not completed'],
    ['ticked', 'Ticked'],
    ['unticked', 'Not ticked'],
    ...REVIEW_STATES.map(state => entry(`status:${state}`, `Status: ${state}`)),
    ...distinct(colorOf)
      .filter(color => color && color !== 'transparent')
      .map(color => entry(`color:${color}`, `Color: ${color}`)),
    ...distinct(({ author }) => author ?? '')
      .filter(Boolean)
      .map(name => entry(`author:${name}`, name)),
    ...distinct(({ type }) => type).map(type =>
      entry(`type:${type}`, COMMENT_KINDS[type]?.name ?? 'Other')
    )
  ]
}

/** The keys of the filters that keep this comment. */
function keysOf({ comment, status, ticked }: Thread): string[] {
  // A thread with no status answers to "status:None"; a completed, ticked one to "all", "ticked"
  // and "status:Completed", but not to "open".
  return [
    'all',
    SETTLED.includes(status) ? '' : 'open',
    ticked ? 'ticked' : 'unticked',
    `status:${status || 'None'}`,
    `color:${colorOf(comment)}`,
    `author:${comment.author ?? ''}`,
    `type:${comment.type}`
  ]
}

function wordsOf({ comment, replies }: Thread): string {
  const own = [comment.contents, comment.author, quoteOf(comment)]
  // `join` turns a missing text into an empty one, and the space keeps a search from matching
  // across two fields by accident.
  return [...own, ...replies.map(({ contents }) => contents)].join(' ').toLowerCase()
}

const collator = new Intl.Collator()

/** Threads come in page order, which the stable sort keeps among equals. */
const ORDERS: Record<SortKey, (a: Annot, b: Annot) => number> = {
  page: () => 0,
  date: (a, b) => timeOf(b) - timeOf(a),
  // Comments without an author compare as "" and come first.
  author: (a, b) => collator.compare(a.author ?? '', b.author ?? ''),
  // By the subtype's number, not by the name in the header.
  type: (a, b) => a.type - b.type
}

export function listed(threads: Thread[], filter: string, search: string, sort: SortKey): Thread[] {
  const wanted = search.toLowerCase()
  // `filter` makes a new array, so sorting in place leaves the caller's threads in page order. An
  // empty search is part of any text and keeps everything.
  return threads
    .filter(thread => keysOf(thread).includes(filter) && wordsOf(thread).includes(wanted))
    .sort((a, b) => ORDERS[sort](a.comment, b.comment))
}

/** The header that a comment stands under; "" where there are none. */
export function groupOf(doc: Doc, comment: Annot, sort: SortKey): string {
  if (sort === 'page') return `Page ${pageLabel(doc, comment.pageIndex)}`
  if (sort === 'author') return comment.author || 'No author'
  // Sorted by date there are no groups, and the list draws no header for an empty string.
  return sort === 'type' ? kindOf(comment.type).name : ''
}
