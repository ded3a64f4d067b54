// Highlights, underlines and strike-outs stay on their words when an edit moves these along their line, and
// links wherever their words go.
import { LINK, TEXT_MARKUP } from '../../../common/annot-subtypes'
import type { Annot, PageText, Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { fromE, inRect, toE, unionRects } from '../../core/util'

/** Most pages of a manual have links, and reading all their text twice would slow a replacement down. */
const MOST_WITH_LINKS = 20

/** Runs what changes the text of these pages, and moves the comments that mark moved words. */
export async function withMarksOnWords<T>(
  doc: Doc,
  pages: number[],
  write: () => Promise<T>
): Promise<T> {
  const { engine, id } = doc
  const marked: { page: number; marks: Annot[]; before: PageText }[] = []
  for (const page of pages) {
    const marks = (await engine.call('annots', id, page)).filter(
      mark => isFollowing(mark) && (mark.type !== LINK || pages.length <= MOST_WITH_LINKS)
    )
    if (marks.length) marked.push({ page, marks, before: await engine.call('pageText', id, page) })
  }
  const result = await write()
  for (const { page, marks, before } of marked) {
    const after = await engine.call('pageText', id, page)
    const [old, now] = [before, after].map(lettersOf)
    // Those on text that has made room for the edit have moved with it.
    const places = new Map(
      (await engine.call('annots', id, page)).map(({ id, rect }) => [id, rect.origin.y])
    )
    for (const mark of marks) {
      if (Math.abs(places.get(mark.id)! - mark.rect.origin.y) > STILL) continue
      const moved =
        mark.type === LINK ? linkOnWords(mark, old, now) : markOnWords(mark, before, after)
      if (moved) await engine.call('updateAnnot', id, page, moved)
    }
  }
  return result
}

/** Those on level lines. */
const isFollowing = ({ type, segmentRects, segmentCorners, flags }: Annot) =>
  (type === LINK || (TEXT_MARKUP.has(type) && !!segmentRects?.length && !segmentCorners)) &&
  !flags?.includes('locked')

/** The link where its words are now; undefined when they are where they were, or are gone. */
function linkOnWords(link: Annot, old: Letter[], now: Letter[]): Annot | undefined {
  const area = fromE(link.rect)
  const isLinked = ({ x, y, w, h }: Rect) => inRect(area, x + w / 2, y + h / 2)
  const first = old.findIndex(isLinked)
  const length = old.findLastIndex(isLinked) + 1 - first
  if (first < 0 || !old.slice(first, first + length).every(isLinked)) return undefined
  const words = textOf(old.slice(first, first + length))
  const startsIn = (letters: Letter[]) =>
    letters.flatMap(({ char }, i) =>
      char === old[first].char && textOf(letters.slice(i, i + length)) === words ? i : []
    )
  // An edit doesn't change the order of words.
  const [had, has] = [old, now].map(startsIn)
  const start = has[had.indexOf(first)]
  if (had.length !== has.length || start === undefined) return undefined
  const [from, to] = [old.slice(first, first + length), now.slice(start, start + length)].map(
    unionRects
  )
  const [x, y, w] = [to.x - from.x, to.y - from.y, to.w - from.w]
  // Words on two lines would need two links.
  const isOneLine = Math.abs(to.h - from.h) < 0.5 * from.h
  if (!isOneLine || Math.max(...[x, y, w].map(Math.abs)) < STILL) return undefined
  const moved = { x: area.x + x, y: area.y + y, w: area.w + w, h: area.h }
  return { ...link, rect: toE(moved) }
}

const textOf = (letters: Letter[]) => letters.map(({ char }) => char).join('\0')

function lettersOf({ chars, boxes }: PageText): Letter[] {
  return chars.flatMap((char, i) => {
    const [x, y, w, h] = boxes.subarray(4 * i, 4 * i + 4)
    return char.trim() ? { char, x, y, w, h } : []
  })
}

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
function lineAt(text: PageText, piece: Rect): Letter[] {
  return lettersOf(text).filter(({ y, h }) => y + h / 2 > piece.y && y + h / 2 < piece.y + piece.h)
}
