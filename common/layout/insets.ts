// What stands beside the lines of a text, which leave room for it: pictures with their captions, and large
// titles beside an address.
import { listMarkerOf } from '../list-markers'
import { bottomOf, clusters, holdsCentre, padRect, type Rect, rightOf, unionRects } from '../rects'
import { isMidSentence } from '../text-lines'
import { fitsAfter } from './line-flow'
import { linesOf, textOfWords } from './lines'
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
/** A caption is no further from its picture, and its lines from each other. */
const CAPTION_GAP = { first: 2.5, later: 0.7 }
const MOST_CAPTION_LINES = 5
/** So much larger than the usual text are titles that stand beside several lines. */
const LARGE = 1.35
/** So much smaller than the usual text are notes beside it, whose lines have more characters than this. */
const SMALL = 0.85
const LEAST_TEXT = 15
/** Lines that begin at one edge differ by no more than this. */
const SAME_EDGE = 0.3
/** The lines around an inset keep no further from it. */
const WIDEST_GAP = 3

const isBeside = (a: Rect, b: Rect) => rightOf(a) <= b.x + 1 || a.x >= rightOf(b) - 1

/** Whether two boxes share more than half the height of the lower one. */
const isLevel = (a: Rect, b: Rect) =>
  Math.min(bottomOf(a), bottomOf(b)) - Math.max(a.y, b.y) > Math.min(a.h, b.h) / 2

const inset = (phrases: Phrase[], around: Phrase[], own: Rect[] = []): FoundInset => {
  const box = unionRects([...own, ...phrases])
  const side = around.some(({ x }) => x < box.x) ? 'right' : 'left'
  return { ...box, side, gaps: { side: 0, top: 0, bottom: 0 }, phrases, beside: new Set() }
}

export function findInsets(phrases: Phrase[], boxes: PageBlock[], body: number): FoundInset[] {
  const pictures = boxes.filter(block => block.kind === 'img')
  const framed = pictures.flatMap(picture => {
    const around = phrases.filter(one => isLevel(one, picture.bb))
    if (!around.length || !around.every(one => isBeside(one, picture.bb))) return []
    return { ...inset(captionOf(picture.bb, phrases), around, [picture.bb]), picture }
  })
  const found: FoundInset[] = [...framed]
  for (const find of [smallNotes, besideTitles]) {
    const taken = new Set(found.flatMap(one => one.phrases))
    const rest = phrases.filter(one => !taken.has(one))
    found.push(...find(rest, body))
  }
  return found
}

/** Tables that a text leaves room for. They are none of its insets, but its lines go on below them. */
export function tablesInText(phrases: Phrase[], boxes: PageBlock[]): FoundInset[] {
  const text = (one: Phrase) => textOfWords(one.words)
  return boxes.flatMap(({ kind, bb }) => {
    const around = kind === 'table' ? phrases.filter(one => isLevel(one, bb)) : []
    around.sort((a, b) => a.base - b.base)
    const goesOn = around.filter((one, i) => i && isMidSentence(text(around[i - 1]), text(one)))
    if (goesOn.length < 2 || !around.every(one => isBeside(one, bb))) return []
    return inset([], around, [bb])
  })
}

const lengthOf = ({ words }: Phrase) => words.reduce((sum, { text }) => sum + text.length, 0)

const hasWord = ({ words }: Phrase) => words.some(({ text }) => /\p{L}{3}/u.test(text))

/** Notes in the margin, and captions of pictures that only a scan's paper has: small lines beside running text. */
function smallNotes(phrases: Phrase[], body: number): FoundInset[] {
  const small = phrases.filter(one => one.size < SMALL * body && hasWord(one))
  if (!small.length) return []
  const text = phrases.filter(one => one.size > 0.9 * body && lengthOf(one) > LEAST_TEXT)
  // The cells of a table stand below each other, too, but no sentence goes on from one to the next.
  const isRunning = (line: Phrase) =>
    text.some(other => {
      const step = Math.abs(other.base - line.base) / line.size
      if (step < 0.8 || step > 2 || !sharesEdge(line, other)) return false
      const [above, below] = [line, other].sort((a, b) => a.base - b.base)
      return isMidSentence(textOfWords(above.words), textOfWords(below.words))
    })
  const beside = (note: Phrase) =>
    text.filter(line => isLevel(note, line) && isBeside(note, line) && isRunning(line))
  return clusters(small, CAPTION_GAP.later * SMALL * body).flatMap(({ box, members }) => {
    const around = members.flatMap(beside)
    // The footnotes of a column have its text above them.
    const isInColumn = (line: Phrase) =>
      !isBeside(line, box) && around.every(one => isBeside(line, one))
    if (!around.length || text.some(isInColumn)) return []
    const reach = padRect(box, body)
    const isOwn = (one: Phrase) => !text.includes(one) && holdsCentre(reach, one)
    const own = phrases.filter(one => members.includes(one) || isOwn(one))
    const isBelow = (line: Phrase) => {
      const step = line.base - bottomOf(box)
      return step > 0 && step < 2 * line.size && !isBeside(line, box)
    }
    // Lines that go on below a sign, such as "Caution", leave room for it.
    const isInText = text.some(line => isBelow(line) && around.some(one => !isBeside(line, one)))
    return { ...inset(own, around), isNote: !isInText }
  })
}

/** The lines right below a picture, beside which the text goes on. */
function captionOf(picture: Rect, phrases: Phrase[]): Phrase[] {
  const isBelow = (one: Phrase) =>
    one.base > bottomOf(picture) &&
    one.x > picture.x - one.size &&
    rightOf(one) < rightOf(picture) + one.size
  const below = phrases.filter(isBelow)
  const caption: TextLine[] = []
  for (const line of linesOf(below)) {
    const last = caption.at(-1)
    const gap = line.y - bottomOf(last ?? picture)
    if (gap > (last ? CAPTION_GAP.later : CAPTION_GAP.first) * line.size) break
    const hasText = phrases.some(one => !line.phrases.includes(one) && isLevel(one, line))
    if (!hasText) break
    caption.push(line)
  }
  return caption.length > MOST_CAPTION_LINES ? [] : caption.flatMap(line => line.phrases)
}

/** Large titles that stand beside several lines: of the two, what is on the right. */
function besideTitles(phrases: Phrase[], body: number): FoundInset[] {
  const large = new Set(phrases.filter(({ size }) => size > LARGE * body))
  const small = phrases.filter(one => !large.has(one))
  const taken = new Set<Phrase>()
  return clusters([...large], body).flatMap(({ box, members }) => {
    // A large letter at the beginning of a text belongs to it.
    if (members.every(({ words }) => words.length === 1 && words[0].text.length < 2)) return []
    const level = small.filter(
      one =>
        !taken.has(one) &&
        one.base > box.y - one.size / 4 &&
        one.base < bottomOf(box) + one.size / 2
    )
    const before = level.filter(one => rightOf(one) < box.x - one.size)
    const after = level.filter(one => one.x > rightOf(box) + one.size)
    const isAfter = isStack(before)
    if (!isAfter && !isStack(after)) return []
    const [own, around] = isAfter ? [members, before] : [after, members]
    for (const one of own) taken.add(one)
    return inset(own, around)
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
  const found = [...lines]
  for (const inset of insets) {
    if (inset.isNote) continue
    const level = [...lines.keys()].filter(
      i => Math.min(bottomOf(lines[i]), bottomOf(inset)) - Math.max(lines[i].y, inset.y) > 1
    )
    const beside = level.map(i => lines[i])
    if (!beside.length) continue
    const isRight = inset.side === 'right'
    if (
      !beside.every(line => (isRight ? rightOf(line) <= inset.x + 1 : line.x >= rightOf(inset) - 1))
    )
      continue
    const { size } = beside[0]
    // Bullets may hang in the gap.
    const plain = beside.filter(line => !listMarkerOf(line.text))
    const starts = (plain.length ? plain : beside).map(({ x }) => x)
    const widest = isRight ? Math.max(...beside.map(rightOf)) : Math.min(...starts)
    const gap = isRight ? inset.x - widest : widest - rightOf(inset)
    const edge = gap < WIDEST_GAP * size ? widest : isRight ? inset.x - size : rightOf(inset) + size
    // The room around an inset may reach beyond it.
    const isNarrow = (i: number) => {
      const [above, line, next] = [lines[i - 1], lines[i], lines[i + 1]]
      const isNear = (a?: TextLine, b?: TextLine) => !!a && !!b && b.base - a.base < 2 * size
      if (!line) return false
      // Where a line begins shows it, also that of a paragraph's last one.
      if (!isRight)
        return (
          (isNear(above, line) || isNear(line, next)) &&
          Math.abs(line.x - edge) < SAME_EDGE * size &&
          edge - left > size
        )
      return isNear(line, next) && rightOf(line) < edge + 1 && !fitsAfter(line, next!, edge)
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
      found[i] = widened(found[i], before, after)
    }
  }
  return found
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
