// Highlights, underlines and strike-outs stay on their words when an edit moves these along their line.
import { TEXT_MARKUP } from '../../../common/annot-subtypes'
import type { Annot, PageText, Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { fromE, toE, unionRects } from '../../core/util'

/** Runs what changes the text of these pages, and moves the comments that mark moved words. */
export async function withMarksOnWords<T>(
  doc: Doc,
  pages: number[],
  write: () => Promise<T>
): Promise<T> {
  const { engine, id } = doc
  const marked: { page: number; marks: Annot[]; before: PageText }[] = []
  for (const page of pages) {
    const marks = (await engine.call('annots', id, page)).filter(isFollowing)
    if (marks.length) marked.push({ page, marks, before: await engine.call('pageText', id, page) })
  }
  const result = await write()
  for (const { page, marks, before } of marked) {
    const after = await engine.call('pageText', id, page)
    for (const mark of marks) {
      const moved = markOnWords(mark, before, after)
      if (moved) await engine.call('updateAnnot', id, page, moved)
    }
  }
  return result
}

/** Those on level lines. */
const isFollowing = ({ type, segmentRects, segmentCorners, flags }: Annot) =>
  TEXT_MARKUP.has(type) && !!segmentRects?.length && !segmentCorners && !flags?.includes('locked')

/** The mark where its words are now; undefined when none of them has moved within its line. */
export function markOnWords(mark: Annot, before: PageText, after: PageText): Annot | undefined {
  const old = mark.segmentRects!.map(fromE)
  const now = old.map(piece => pieceOnWords(piece, before, after))
  if (now.every((piece, i) => piece === old[i])) return undefined
  // The rectangle has the same margin around the pieces as before.
  const [from, to] = [old, now].map(unionRects)
  const { x, y, w, h } = fromE(mark.rect)
  const rect = { x: x + to.x - from.x, y, w: w + to.w - from.w, h }
  return { ...mark, rect: toE(rect), segmentRects: now.map(toE) }
}

/** What is closer, in points, than this has not moved. */
const STILL = 0.1

function pieceOnWords(piece: Rect, before: PageText, after: PageText): Rect {
  const [old, now] = [before, after].map(text => lineAt(text, piece))
  const isMarked = ({ x, w }: Rect) => x + w / 2 > piece.x && x + w / 2 < piece.x + piece.w
  const first = old.findIndex(isMarked)
  const last = old.findLastIndex(isMarked)
  if (first < 0) return piece
  const textOf = (letters: Letter[]) => letters.map(({ char }) => char).join('\0')
  const words = textOf(old.slice(first, last + 1))
  const startsOf = (letters: Letter[]) =>
    letters.flatMap((_, i) => (textOf(letters.slice(i, i + last - first + 1)) === words ? i : []))
  const starts = startsOf(now)
  const isSameStart = textOf(old.slice(0, last + 1)) === textOf(now.slice(0, last + 1))
  // The same words may stand in the line twice.
  const start = isSameStart
    ? first
    : starts.length === 1 && startsOf(old).length === 1
      ? starts[0]
      : -1
  if (start < 0) return piece
  const [oldEnd, end] = [old[last], now[start + last - first]]
  const left = now[start].x - old[first].x
  const right = end.x + end.w - oldEnd.x - oldEnd.w
  if (Math.abs(left) < STILL && Math.abs(right) < STILL) return piece
  return { ...piece, x: piece.x + left, w: piece.w + right - left }
}

interface Letter extends Rect {
  char: string
}

/** The letters that stand at the height of a piece, as they read. */
function lineAt({ chars, boxes }: PageText, piece: Rect): Letter[] {
  return chars.flatMap((char, i) => {
    const [x, y, w, h] = boxes.subarray(4 * i, 4 * i + 4)
    const middle = y + h / 2
    return char.trim() && middle > piece.y && middle < piece.y + piece.h ? { char, x, y, w, h } : []
  })
}
