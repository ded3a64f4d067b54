// The comments that show the changes in a copy of each version. Each holds the old and the new words, so that
// a summary or a table of comments tells the change without the other copy.
import { HIGHLIGHT, NOTE, STRIKEOUT } from '../../../common/annot-subtypes'
import { bottomOf, overlaps } from '../../../common/rects'
import type { Annot, Rect } from '../../../engine/types'
import { annotBase, MULTIPLY, type NewComment, segmentsOf } from '../../comments/records'
import type { Doc } from '../../core/document/doc'
import type { TextPiece } from '../../core/document/text-geometry'
import { unionRects } from '../../core/util'
import type { DocWord, WordChange } from './word-diff'

export interface Mark {
  page: number
  annot: NewComment
}

const [RED, YELLOW, GREEN] = ['#d13438', '#ffd966', '#a9e5a0']
const NOTE_SIDE = 16
/** The engine's number for the icon "Note". */
const NOTE_ICON = 2

const look = (color: string, contents: string): Partial<Annot> => ({
  color,
  strokeColor: color,
  contents,
  opacity: 1,
  author: 'Compare'
})

/** One comment for each page that the words lie on, since each carries the whole text of its change. */
function markup(subtype: number, words: DocWord[], entries: Partial<Annot>): Mark[] {
  const byPage = new Map<number, TextPiece[]>()
  for (const { page, rects } of words) {
    if (!rects.length) continue
    if (!byPage.has(page)) byPage.set(page, [])
    byPage.get(page)!.push(...rects)
  }
  return [...byPage].map(([page, rects]) => ({
    page,
    annot: annotBase(subtype, unionRects(rects), { ...segmentsOf(rects), ...entries })
  }))
}

export function olderMarks(changes: WordChange[]): Mark[] {
  return changes.flatMap(({ kind, oldWords, oldText, newText }) =>
    markup(
      STRIKEOUT,
      oldWords,
      look(
        RED,
        kind === 'replace' ? `Replaced with: ${newText}\nWas: ${oldText}` : `Deleted: ${oldText}`
      )
    )
  )
}

export function newerMarks(changes: WordChange[], newer: Doc): Mark[] {
  const highlights = changes.flatMap(({ kind, newWords, oldText, newText }) =>
    markup(HIGHLIGHT, newWords, {
      ...(kind === 'replace'
        ? look(YELLOW, `Was: ${oldText}\nNow: ${newText}`)
        : look(GREEN, `Inserted: ${newText}`)),
      blendMode: MULTIPLY
    })
  )
  return [...highlights, ...deletionNotes(changes, newer)]
}

/** A note stands by the word that now follows. */
function deletionNotes(changes: WordChange[], newer: Doc): Mark[] {
  const notes: Mark[] = []
  let last: { page: number; rect: Rect } | undefined
  for (const { kind, newPage: page, newPlace, oldText } of changes) {
    if (kind !== 'delete') continue
    const x = Math.max(0, newPlace.x - 18)
    const rect = { x, y: Math.max(0, newPlace.y - 4), w: NOTE_SIDE, h: NOTE_SIDE }
    // Notes that share a place would hide each other.
    if (last?.page === page && overlaps(last.rect, rect))
      rect.y = Math.min(bottomOf(last.rect) + 2, newer.pages[page]!.h - NOTE_SIDE)
    last = { page, rect }
    const annot = annotBase(NOTE, rect, {
      ...look(RED, `Deleted: ${oldText}`),
      name: NOTE_ICON,
      flags: ['print', 'noZoom', 'noRotate']
    })
    notes.push({ page, annot })
  }
  return notes
}
