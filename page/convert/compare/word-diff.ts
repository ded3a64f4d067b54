// What changed between the words of two documents.

import { type DiffEdit, type DiffKind, diff, editOf, longestIncreasing } from '../../../common/diff'
import { groupBy } from '../../../common/group-by'
import { hyphenBetween } from '../../../common/hyphens'
import type { PageText, Point } from '../../../engine/types'
import { isLineEndHyphen, selRects, type TextPiece } from '../../core/document/text-geometry'

export interface DocWord {
  w: string
  page: number
  rects: TextPiece[]
  /** It ends a line or a page with a hyphen, so the next one may be the rest of it. */
  isOpen?: boolean
}

export interface WordChange {
  kind: DiffKind
  oldText: string
  newText: string
  oldPage: number
  newPage: number
  /** Where on its page the change sits on each side, also on one without words. */
  oldPlace: Point
  newPlace: Point
  oldWords: DocWord[]
  newWords: DocWord[]
}

const PAGE_LIMIT = 20_000
/** The part of a page's height, at its top and at its bottom, that counts as header and footer. */
const MARGIN = 0.07
/** So many words in a row are the same passage, not a coincidence. */
const SHINGLE = 8

/** Works its rectangles out when asked: few words change, and all of a book's cost more than the diff. */
export class PageWord implements DocWord {
  constructor(
    public w: string,
    readonly page: number,
    private readonly text: PageText,
    private readonly start: number,
    private readonly end: number,
    readonly isOpen: boolean
  ) {}

  get rects(): TextPiece[] {
    return selRects(this.text, this.start, this.end)
  }

  get size(): number {
    return this.text.sizes[this.start]!
  }

  /** How far down the page the middle of its first character is, as its line runs. */
  get middle(): number {
    const [x, y, w, h] = this.text.boxes.subarray(4 * this.start, 4 * this.start + 4)
    const angle = this.text.angles?.[this.start] ?? 0
    return Math.cos(angle) * (y! + h! / 2) - Math.sin(angle) * (x! + w! / 2)
  }
}

/** Programs write an accent and a hyphen in several ways that look the same. */
const asWritten = (text: string) =>
  /^[ -~]*$/.test(text) ? text : text.normalize('NFC').replace(/[\u2010\u2011]/g, '-')

/** A word that a line's end divides is two here, since a page number or a note may stand between them. */
export function pageWords(text: PageText, page: number): PageWord[] {
  const words: PageWord[] = []
  const last = text.chars.findLastIndex(char => char.trim())
  for (let [start, end] = [0, 0]; start <= last; start = ++end) {
    while (text.chars[end]?.trim()) end++
    if (end === start) continue
    const w = asWritten(text.chars.slice(start, end).join(''))
    const isCut = end < text.n && isLineEndHyphen(text, end)
    const isOpen = isCut || (end > last && /\p{L}-$/u.test(w))
    words.push(new PageWord(isCut ? `${w}-` : w, page, text, start, end, isOpen))
  }
  return words
}

/** A word with its parts on several lines. */
class DividedWord implements DocWord {
  constructor(
    public w: string,
    readonly parts: DocWord[],
    readonly isOpen?: boolean
  ) {}

  get page(): number {
    return this.parts[0]!.page
  }

  get rects(): TextPiece[] {
    return this.parts[0]!.rects
  }
}

const partsOf = (word: DocWord) => (word instanceof DividedWord ? word.parts : [word])

function withWholeWords(words: DocWord[]): DocWord[] {
  const whole: DocWord[] = []
  for (const word of words) {
    const before = whole.at(-1)
    const head = before?.isOpen ? before.w.slice(0, -1) : ''
    const hyphen = head && hyphenBetween(head, word.w)
    if (!before || !head || hyphen === '- ') whole.push(word)
    else {
      const parts = [...partsOf(before), word]
      whole[whole.length - 1] = new DividedWord(head + hyphen + word.w, parts, word.isOpen)
    }
  }
  return whole
}

export function isBodyWord({ rects: [first] }: DocWord, pageHeight: number): boolean {
  return !first || (first.y > MARGIN * pageHeight && first.y + first.h < (1 - MARGIN) * pageHeight)
}

const texts = (words: DocWord[]) => words.map(({ w }) => w)

export function compareWords(allOlder: DocWord[], allNewer: DocWord[]): WordChange[] {
  const [older, newer] = [withWholeWords(allOlder), withWholeWords(allNewer)]
  settleHyphens(older, newer)
  settleHyphens(newer, older)
  const edits = wholeEdits(older, newer) ?? betweenAnchors(older, newer)
  return edits.map(([kind, a0, a1, b0, b1]) => {
    const [oldWords, newWords] = [older.slice(a0, a1), newer.slice(b0, b1)]
    const [atOld, atNew] = [older[a0] ?? older.at(-1), newer[b0] ?? newer.at(-1)]
    return {
      kind,
      oldText: texts(oldWords).join(' '),
      newText: texts(newWords).join(' '),
      oldPage: atOld?.page ?? 0,
      newPage: atNew?.page ?? 0,
      oldPlace: placeOf(atOld),
      newPlace: placeOf(atNew),
      oldWords: oldWords.flatMap(partsOf),
      newWords: newWords.flatMap(partsOf)
    }
  })
}

function placeOf(word?: DocWord): Point {
  const { x, y } = word?.rects[0] ?? { x: 20, y: 20 }
  return { x, y }
}

/** Spells the divided words as the other version does, if it has them: their hyphen may belong to them. */
function settleHyphens(words: DocWord[], others: DocWord[]): void {
  const plain = ({ w }: DocWord) => (w.includes('-') ? w.replaceAll('-', '') : w)
  const divided = groupBy(
    words.filter(it => it instanceof DividedWord),
    plain
  )
  if (!divided.size) return
  for (const other of others)
    if (!(other instanceof DividedWord))
      for (const word of divided.get(plain(other)) ?? []) word.w = other.w
}

function wholeEdits(older: DocWord[], newer: DocWord[]): DiffEdit[] | null {
  const edits = diff(texts(older), texts(newer))
  return edits && compacted(edits, older, newer)
}

/**
 * Myers' search matches a word as early as it can, so that every "the" cuts an inserted passage in two.
 * This slides insertions and deletions over equal words, where that joins them to the edit before or lets
 * them begin with a sentence or a page. The script stays a shortest one.
 */
function compacted(edits: DiffEdit[], older: DocWord[], newer: DocWord[]): DiffEdit[] {
  const done: DiffEdit[] = []
  for (let edit = edits.pop(); edit; edit = edits.pop()) {
    const [kind, a0, a1, b0, b1] = edit
    if (kind === 'replace') {
      done.push(edit)
      continue
    }
    const [words, from, to] = kind === 'insert' ? [newer, b0, b1] : [older, a0, a1]
    const before = edits.at(-1)
    const gap = a0 - (before?.[2] ?? 0)
    let back = 0
    while (back < gap && words[from - back - 1]!.w === words[to - back - 1]!.w) back++
    if (before && back === gap) {
      edits[edits.length - 1] = editOf(before[1], a1 - gap, before[3], b1 - gap)
      continue
    }
    const next = done.at(-1)
    const room = next ? next[1] - a1 - 1 : older.length - a1
    let ahead = 0
    while (ahead < room && words[from + ahead]!.w === words[to + ahead]!.w) ahead++
    let best = 0
    for (let shift = -back; shift <= ahead; shift++) {
      const gain = beginning(words, from + shift) - beginning(words, from + best)
      if (gain > 0 || (!gain && Math.abs(shift) < Math.abs(best))) best = shift
    }
    done.push(shifted(edit, best, best))
  }
  return done.reverse()
}

/** How well a passage begins there: with a page, better with a sentence, best with both. */
function beginning(words: DocWord[], at: number): number {
  const before = words[at - 1]
  const beginsPage = before?.page !== words[at]?.page
  return (beginsPage ? 1 : 0) + (!before || /[.!?:]\W*$/.test(before.w) ? 2 : 0)
}

function shifted([kind, a0, a1, b0, b1]: DiffEdit, a: number, b: number): DiffEdit {
  return [kind, a0 + a, a1 + a, b0 + b, b1 + b]
}

/**
 * For documents that differ too much to be compared whole. Passages that both hold keep them in step, so
 * that a new or moved chapter doesn't make every later page look changed.
 */
function betweenAnchors(older: DocWord[], newer: DocWord[]): DiffEdit[] {
  const edits: DiffEdit[] = []
  let [fromA, fromB] = [0, 0]
  for (const [a, b] of [...anchors(older, newer), [older.length, newer.length] as const]) {
    // An anchor is only the first word of its run; the rest belongs to no edit either.
    while (fromA < a && fromB < b && older[fromA]!.w === newer[fromB]!.w) {
      fromA++
      fromB++
    }
    if (fromA < a || fromB < b) {
      const sides = [older.slice(fromA, a), newer.slice(fromB, b)] as const
      for (const edit of wholeEdits(...sides) ?? pageByPage(...sides))
        edits.push(shifted(edit, fromA, fromB))
    }
    fromA = a + 1
    fromB = b + 1
  }
  return edits
}

/** Where runs of words begin that each side has exactly once, in an order that both agree on. */
function anchors(older: DocWord[], newer: DocWord[]): [number, number][] {
  const [inOld, inNew] = [uniqueShingles(older), uniqueShingles(newer)]
  const oldStarts = new Map<number, number>()
  for (const [shingle, a] of inOld) {
    const b = inNew.get(shingle)
    if (b !== undefined) oldStarts.set(b, a)
  }
  return longestIncreasing([...oldStarts.keys()]).map(b => [oldStarts.get(b)!, b])
}

function uniqueShingles(words: DocWord[]): Map<string, number> {
  const starts = new Map<string, number>()
  const all = texts(words)
  for (let at = 0; at + SHINGLE <= words.length; at++) {
    const shingle = all.slice(at, at + SHINGLE).join(' ')
    starts.set(shingle, starts.has(shingle) ? -1 : at)
  }
  return new Map([...starts].filter(([, at]) => at >= 0))
}

function pageByPage(older: DocWord[], newer: DocWord[]): DiffEdit[] {
  const edits: DiffEdit[] = []
  for (let [page, a, b] = [0, 0, 0]; a < older.length || b < newer.length; page++) {
    const [fromA, fromB] = [a, b]
    while (a < older.length && older[a]!.page <= page) a++
    while (b < newer.length && newer[b]!.page <= page) b++
    const found = diff(texts(older.slice(fromA, a)), texts(newer.slice(fromB, b)), PAGE_LIMIT)
    if (!found) edits.push(editOf(fromA, a, fromB, b))
    for (const edit of found ?? []) edits.push(shifted(edit, fromA, fromB))
  }
  return edits
}
