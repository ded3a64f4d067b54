// Highlights, underlines, strike-outs and links stay on their words, wherever an edit moves these.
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
    const words = new MovedWords(lettersOf(before), lettersOf(after))
    // Those on text that has made room for the edit have moved with it.
    const places = new Map(
      (await engine.call('annots', id, page)).map(({ id, rect }) => [id, rect.origin.y])
    )
    for (const mark of marks) {
      if (Math.abs(places.get(mark.id)! - mark.rect.origin.y) > STILL) continue
      const moved = mark.type === LINK ? linkOnWords(mark, words) : markOnWords(mark, words)
      if (moved) await engine.call('updateAnnot', id, page, moved)
    }
  }
  return result
}

/** Those on level lines. */
const isFollowing = ({ type, segmentRects, segmentCorners, flags }: Annot) =>
  (type === LINK || (TEXT_MARKUP.has(type) && !!segmentRects?.length && !segmentCorners)) &&
  !flags?.includes('locked')

interface Letter extends Rect {
  char: string
}

const textOf = (letters: Letter[]) => letters.map(({ char }) => char).join('\0')

function lettersOf({ chars, boxes }: PageText): Letter[] {
  return chars.flatMap((char, i) => {
    const [x, y, w, h] = boxes.subarray(4 * i, 4 * i + 4)
    return char.trim() ? { char, x, y, w, h } : []
  })
}

/** Finds the words of a page again after an edit, which leaves their order as it was. */
class MovedWords {
  /** How many letters at the start and at the end of the page are the same. */
  private readonly head: number
  private readonly tail: number

  constructor(
    readonly old: Letter[],
    readonly now: Letter[]
  ) {
    const shorter = Math.min(old.length, now.length)
    let head = 0
    while (head < shorter && old[head].char === now[head].char) head++
    let tail = 0
    while (tail < shorter - head && old.at(-1 - tail)!.char === now.at(-1 - tail)!.char) tail++
    this.head = head
    this.tail = tail
  }

  /** The letters that some area held, as they were and as they are; undefined when they have changed. */
  within(areas: Rect[]): [old: Letter[], now: Letter[]] | undefined {
    const { old, now } = this
    const isIn = ({ x, y, w, h }: Rect) => areas.some(area => inRect(area, x + w / 2, y + h / 2))
    const first = old.findIndex(isIn)
    const end = old.findLastIndex(isIn) + 1
    const found = old.slice(first, end)
    if (first < 0 || !found.every(isIn)) return undefined
    // What is written between marked words is marked, too.
    if (first < this.head && end > old.length - this.tail)
      return [found, now.slice(first, end + now.length - old.length)]
    const start = this.startOf(first, end)
    return start === undefined ? undefined : [found, now.slice(start, start + found.length)]
  }

  private startOf(first: number, end: number): number | undefined {
    const { old, now, head, tail } = this
    if (end <= head) return first
    if (first >= old.length - tail) return first + now.length - old.length
    const words = textOf(old.slice(first, end))
    const startsIn = (letters: Letter[]) =>
      letters.flatMap(({ char }, i) =>
        char === old[first].char && textOf(letters.slice(i, i + end - first)) === words ? i : []
      )
    const [had, has] = [old, now].map(startsIn)
    return had.length === has.length ? has[had.indexOf(first)] : undefined
  }
}

/** What is closer, in points, than this has not moved. */
const STILL = 0.1

/** The link where its words are now; undefined when they are where they were, or are gone. */
function linkOnWords(link: Annot, words: MovedWords): Annot | undefined {
  const area = fromE(link.rect)
  const [from, to] = words.within([area])?.map(unionRects) ?? []
  if (!from || !to) return undefined
  const [x, y, w] = [to.x - from.x, to.y - from.y, to.w - from.w]
  // Words on two lines would need two links.
  const isOneLine = Math.abs(to.h - from.h) < 0.5 * from.h
  if (!isOneLine || Math.max(...[x, y, w].map(Math.abs)) < STILL) return undefined
  const moved = { x: area.x + x, y: area.y + y, w: area.w + w, h: area.h }
  return { ...link, rect: toE(moved) }
}

/** The mark where its words are now, with a piece for each line; undefined when none of them has moved. */
function markOnWords(mark: Annot, words: MovedWords): Annot | undefined {
  const old = mark.segmentRects!.map(fromE)
  const [had, has] = words.within(old) ?? []
  if (!had || !has) return undefined
  const isThere = ({ x, y }: Letter, i: number) =>
    Math.abs(x - had[i].x) < STILL && Math.abs(y - had[i].y) < STILL
  if (has.length === had.length && has.every(isThere)) return undefined
  // A piece has the same margins around its words as before.
  const [piece] = old
  const line = unionRects(had.filter(({ x, y, w, h }) => inRect(piece, x + w / 2, y + h / 2)))
  const [left, top] = [piece.x - line.x, piece.y - line.y]
  const now = linesOf(has)
    .map(unionRects)
    .map(({ x, y, w }) => ({
      x: x + left,
      y: y + top,
      w: w + piece.w - line.w,
      h: piece.h
    }))
  // The rectangle has the same margin around the pieces, too.
  const [from, to] = [old, now].map(unionRects)
  const { x, y, w, h } = fromE(mark.rect)
  const rect = {
    x: x + to.x - from.x,
    y: y + to.y - from.y,
    w: w + to.w - from.w,
    h: h + to.h - from.h
  }
  return { ...mark, rect: toE(rect), segmentRects: now.map(toE) }
}

function linesOf(letters: Letter[]): Letter[][] {
  const lines: Letter[][] = []
  for (const letter of letters) {
    const last = lines.at(-1)?.at(-1)
    const isLevel = last && Math.abs(last.y + last.h / 2 - letter.y - letter.h / 2) < 0.5 * last.h
    if (isLevel) lines.at(-1)!.push(letter)
    else lines.push([letter])
  }
  return lines
}
