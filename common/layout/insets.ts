// What stands beside the lines of a text, which leave room for it: pictures with their captions, and large
// titles beside an address.
import { listMarkerOf } from '../list-markers'
import { bottomOf, clusters, holdsCentre, padRect, type Rect, rightOf, unionRects } from '../rects'
import { isMidSentence } from '../text-lines'
import { fitsAfter, SAME_START, WIDEST_PITCH } from './line-flow'
import { textOfWords } from './lines'
import type { Inset, PageBlock, PictureBlock, TextLine } from './model'
import type { Phrase } from './source-types'

/** What an inset holds, and the lines beside it. */
export interface FoundInset extends Inset {
  picture?: PictureBlock
  phrases: Phrase[]
  /** It stands in the margin, or where a scan's paper has a picture: the lines keep their own places. */
  isNote?: boolean
  beside: Set<TextLine>
}

// Distances are in ems.
/** A caption is no further from its picture. */
const CAPTION_GAP = 2.5
/** So much larger than the usual text are titles that stand beside several lines. */
const LARGE = 1.35
/** So much smaller than a text are the notes in its margin. */
const SMALL = 0.85
const LEAST_TEXT = 15
/** So many texts may be begun and go on later, since others stand within them. */
const MOST_OPEN = 4
/** The lines around an inset keep so far from it. */
const [LEAST_GAP, WIDEST_GAP] = [0.75, 3]

const isBeside = (a: Rect, b: Rect) => rightOf(a) <= b.x + 1 || a.x >= rightOf(b) - 1

const sharedHeight = (a: Rect, b: Rect) => Math.min(bottomOf(a), bottomOf(b)) - Math.max(a.y, b.y)

/** Whether two boxes share more than half the height of the lower one. */
const isLevel = (a: Rect, b: Rect) => sharedHeight(a, b) > Math.min(a.h, b.h) / 2

const inset = (phrases: Phrase[], around: Phrase[], boxes: Rect[] = []): FoundInset => {
  const box = unionRects([...boxes, ...phrases])
  const side = around.some(({ x }) => x < box.x) ? 'right' : 'left'
  return { ...box, side, gaps: { side: 0, top: 0, bottom: 0 }, phrases, beside: new Set() }
}

export function findInsets(
  phrases: Phrase[],
  boxes: (PageBlock | FoundInset)[],
  body: number
): FoundInset[] {
  const insets = boxes.flatMap((box): FoundInset[] => {
    if ('phrases' in box) return [box]
    const around = phrases.filter(other => isLevel(other, box.bb))
    if (box.kind !== 'img' || !around.length || !around.every(other => isBeside(other, box.bb)))
      return []
    return [{ ...inset(captionOf(box.bb, phrases), around, [box.bb]), picture: box }]
  })
  for (const find of [smallNotes, besideTitles]) {
    const taken = new Set(insets.flatMap(other => other.phrases))
    const rest = phrases.filter(phrase => !taken.has(phrase))
    insets.push(...find(rest, body))
  }
  return insets
}

/** Tables that a text leaves room for. They are none of its insets, but its lines go on below them. */
export function tablesInText(phrases: Phrase[], boxes: PageBlock[]): FoundInset[] {
  return boxes.flatMap(({ kind, bb }) => {
    const around = kind === 'table' ? phrases.filter(phrase => isLevel(phrase, bb)) : []
    around.sort((a, b) => a.base - b.base)
    const goesOn = (phrase: Phrase, i: number) =>
      i > 0 && isMidSentence(textOf([around[i - 1]]), textOf([phrase]))
    return around.filter(goesOn).length < 2 ? [] : inset([], around, [bb])
  })
}

const hasWord = ({ words }: Phrase) => words.some(({ text }) => /\p{L}{3}/u.test(text))

const isSameSize = (a: Phrase, b: Phrase) => Math.abs(a.size - b.size) < 0.05 * a.size

/** What the file writes line by line. */
function textsOf(phrases: Phrase[]): Phrase[][] {
  const texts: Phrase[][] = []
  for (const phrase of phrases.toSorted((a, b) => a.words[0].order - b.words[0].order)) {
    const isNext = (text: Phrase[]) => {
      const last = text.at(-1)!
      const step = (phrase.base - last.base) / phrase.size
      return isSameSize(last, phrase) && step > 0 && step < WIDEST_PITCH && !isBeside(last, phrase)
    }
    const open = texts.slice(-MOST_OPEN).findLast(isNext)
    if (open) open.push(phrase)
    else texts.push([phrase])
  }
  return texts
}

const textOf = (lines: Phrase[]) => lines.map(({ words }) => textOfWords(words)).join(' ')

/** Boxes, quotes and captions of several lines, beside which another text goes on that has lines across both. */
export function setIn(phrases: Phrase[]): FoundInset[] {
  const texts = textsOf(phrases)
  const goesOn = (phrase: Phrase, i: number, text: Phrase[]) =>
    i > 0 && isMidSentence(textOf(text.slice(Math.max(0, i - 3), i)), textOf([phrase]))
  const around = texts.filter(text => text.some(goesOn))
  return texts.flatMap(text => {
    if (text.length < 2 || !text.some(hasWord)) return []
    const box = unionRects(text)
    const gapTo = (phrase: Phrase) =>
      Math.max(box.x - rightOf(phrase), phrase.x - rightOf(box)) / phrase.size
    const isNear = (phrase: Phrase) => isLevel(phrase, box) && gapTo(phrase) < WIDEST_GAP
    const isAcross = (phrase: Phrase) => !isBeside(phrase, box) && box.w < 0.8 * phrase.w
    const other = around.find(lines => lines.some(isNear) && lines.some(isAcross))
    const isCell = ({ base, size }: Phrase) =>
      other!.some(phrase => Math.abs(phrase.base - base) < 0.1 * size)
    const isClose = (phrase: Phrase) =>
      isLevel(phrase, box) && gapTo(phrase) < LEAST_GAP && !text.includes(phrase)
    if (!other || text.every(isCell) || phrases.some(isClose)) return []
    // A paragraph in the next column looks the same.
    if (isSameSize(text[0], other[0])) return []
    return inset(text, other.filter(isNear))
  })
}

const lengthOf = ({ words }: Phrase) => words.reduce((sum, { text }) => sum + text.length, 0)

/** Notes in the margin, and captions of pictures that only a scan's paper has: small lines beside running text. */
function smallNotes(phrases: Phrase[], body: number): FoundInset[] {
  const small = phrases.filter(phrase => phrase.size < SMALL * body && hasWord(phrase))
  const text = phrases.filter(phrase => phrase.size > 0.9 * body && lengthOf(phrase) > LEAST_TEXT)
  // The cells of a table stand below each other, too, but no sentence goes on from one to the next.
  const isRunning = (line: Phrase) =>
    text.some(other => {
      const step = Math.abs(other.base - line.base) / line.size
      if (step < 0.8 || step > 2 || !sharesEdge(line, other)) return false
      const [above, below] = [line, other].sort((a, b) => a.base - b.base)
      return isMidSentence(textOfWords(above.words), textOfWords(below.words))
    })
  const beside = (note: Phrase) => text.filter(line => isLevel(note, line) && isRunning(line))
  return clusters(small, 0.7 * SMALL * body).flatMap(({ box, members }) => {
    const around = members.flatMap(beside)
    // The footnotes of a column have its text above them.
    const isInColumn = (line: Phrase) => around.every(phrase => isBeside(line, phrase))
    if (!around.length || text.some(isInColumn)) return []
    const reach = padRect(box, body)
    const notes = phrases.filter(phrase => !text.includes(phrase) && holdsCentre(reach, phrase))
    const isBelow = (line: Phrase) => {
      const step = line.base - bottomOf(box)
      return step > 0 && step < 2 * line.size && !isBeside(line, box)
    }
    // Lines that go on below a sign, such as "Caution", leave room for it.
    return { ...inset(notes, around), isNote: !text.some(isBelow) }
  })
}

/** The lines right below a picture, beside which the text goes on. */
function captionOf(picture: Rect, phrases: Phrase[]): Phrase[] {
  const isBelow = (phrase: Phrase) =>
    phrase.base > bottomOf(picture) &&
    phrase.x > picture.x - phrase.size &&
    rightOf(phrase) < rightOf(picture) + phrase.size
  const isNear = ([{ y, size }]: Phrase[]) => y - bottomOf(picture) < CAPTION_GAP * size
  const hasText = (phrase: Phrase) =>
    phrases.some(other => isLevel(phrase, other) && isBeside(other, picture))
  return textsOf(phrases.filter(isBelow)).find(isNear)?.filter(hasText) ?? []
}

/** Large titles that stand beside several lines: of the two, what is on the right. */
function besideTitles(phrases: Phrase[], body: number): FoundInset[] {
  const large = new Set(phrases.filter(({ size }) => size > LARGE * body))
  const small = phrases.filter(phrase => !large.has(phrase))
  const taken = new Set<Phrase>()
  return clusters([...large], body).flatMap(({ box, members }) => {
    // A large letter at the beginning of a text belongs to it.
    if (members.every(({ words }) => words.length === 1 && words[0].text.length < 2)) return []
    const isWithin = ({ base, size }: Phrase) =>
      base > box.y - size / 4 && base < bottomOf(box) + size / 2
    const level = small.filter(phrase => isWithin(phrase) && !taken.has(phrase))
    const before = level.filter(phrase => rightOf(phrase) < box.x - phrase.size)
    const after = level.filter(phrase => phrase.x > rightOf(box) + phrase.size)
    const isAfter = isStack(before)
    if (!isAfter && !isStack(after)) return []
    const [aside, around] = isAfter ? [members, before] : [after, members]
    for (const phrase of aside) taken.add(phrase)
    return inset(aside, around)
  })
}

const sharesEdge = (a: Rect, b: Rect) =>
  Math.abs(a.x - b.x) < 1 || Math.abs(rightOf(a) - rightOf(b)) < 1

/** Whether some phrases are lines below each other that begin or end at one edge. */
function isStack(phrases: Phrase[]): boolean {
  const isBelow = (a: Phrase, b: Phrase) => b.base - a.base > a.size / 2 && sharesEdge(a, b)
  return phrases.some(a => phrases.some(b => isBelow(a, b)))
}

/**
 * Lines as they would be without what stands beside them, so that a paragraph has one left and one right
 * margin all the way down.
 */
export function withoutInsets(
  lines: TextLine[],
  insets: FoundInset[],
  { left, right }: { left: number; right: number }
): TextLine[] {
  const freed = [...lines]
  for (const inset of insets) {
    if (inset.isNote) continue
    const level = [...lines.keys()].filter(i => sharedHeight(lines[i], inset) > 1)
    const beside = level.map(i => lines[i])
    if (!beside.length) continue
    const isRight = inset.side === 'right'
    const { size } = beside[0]
    // Bullets may hang in the gap.
    const plain = beside.filter(line => !listMarkerOf(line.text))
    const starts = (plain.length ? plain : beside).map(({ x }) => x)
    const widest = isRight ? Math.max(...beside.map(rightOf)) : Math.min(...starts)
    const gap = isRight ? inset.x - widest : widest - rightOf(inset)
    const edge = gap < WIDEST_GAP * size ? widest : isRight ? inset.x - size : rightOf(inset) + size
    // The room around an inset may reach beyond it.
    const isNarrow = (i: number) => {
      const [line, next] = [lines[i], lines[i + 1]]
      if (!line) return false
      // Where a line begins shows it, also that of a paragraph's last one.
      if (!isRight) return Math.abs(line.x - edge) < SAME_START * size
      const isNear = !!next && next.base - line.base < 2 * size
      return isNear && rightOf(line) < edge + 1 && !fitsAfter(line, next, edge)
    }
    while (isNarrow(level[0] - 1)) level.unshift(level[0] - 1)
    while (isNarrow(level.at(-1)! + 1)) level.push(level.at(-1)! + 1)
    const [before, after] = isRight ? [0, right - edge] : [edge - left, 0]
    if (Math.max(before, after) < size) continue
    const middleOf = ({ y, h }: Rect) => y + h / 2
    inset.gaps = {
      side: Math.max(0, isRight ? inset.x - edge : edge - rightOf(inset)),
      top: Math.max(0, inset.y - middleOf(lines[level[0]])),
      bottom: Math.max(0, middleOf(lines[level.at(-1)!]) - bottomOf(inset))
    }
    for (const i of level) {
      inset.beside.add(lines[i])
      freed[i] = widened(freed[i], before, after)
    }
  }
  return freed
}

/** Whether its lines are those of a paragraph, which may have others above or below. */
export const isInText = ({ beside }: FoundInset, paragraphs: TextLine[][]): boolean =>
  paragraphs.some(
    lines => lines.length > 1 && lines.some(({ shown }) => !!shown && beside.has(shown))
  )

function widened(line: TextLine, before: number, after: number): TextLine {
  const { x, w, cells, shown = line } = line
  const moved = cells.map(cell => ({
    ...cell,
    x: cell.x - before,
    words: cell.words.map(word => ({ ...word, x: word.x - before }))
  }))
  return { ...line, x: x - before, w: w + before + after, cells: moved, shown }
}
