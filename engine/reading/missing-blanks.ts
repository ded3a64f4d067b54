// Blanks that PDFium misses: "a newparagraph", "13 201", "62.55%62550". How much room it asks of one depends on the letters
// beside it, and it takes the least gap between the letters of a text object for one that character spacing makes.
import type { PdfEngine } from '../pdf-engine'
import { type Cell, distanceBetween, LEAST_SPACE, readCell } from './char-gaps'
import type { DrawnLine } from './drawn-lines'
import { lineAngle, onLevelLine } from './text-directions'

const SPACE = 32
/** PDFium's sign for a hyphen and the line's end behind it. */
const LINE_END = 0xfffe

/** In heights of a character: most blanks are wider, and letters that are set close are no farther apart. */
const [BLANK, CLOSE] = [0.2, 0.1]
/** In parts of the narrowest blank of a tight line: another one is hardly narrower. */
const NARROW = 0.9
/** In parts of a blank between two words: the letters beside it are closer. */
const CLOSER = 0.3
/** In heights, where the whole line may be set wide: no word or number has its characters so far apart. */
const WIDEST_SPACING = 0.5
/** So many letters that are as far from each other are a word that is set wide, unless they are much farther. */
const [FEWEST_SET_WIDE, WIDEST, EVEN] = [4, 2, 0.05]
/** In heights: the cells of two rows overlap by less, and figures of a number that runs down are closer. */
const ROW_GAP = 0.25
/** In points: the letters of one line are as high as each other. */
const SAME_LINE = 0.1
/** The sine of twice the angle of a line that is neither level nor upright: the cells of its letters aren't known. */
const SLANTED = 0.01

/** No blank stands before or behind other signs, and other scripts have gaps of their own. A minus belongs to its figure. */
const ENDS = /[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{Nd}.,;:!?%)\]’”»]/u
const BEGINS =
  /^(?:[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{Nd}\p{Sc}([‘“«]|[+−–-]\p{Nd})/u
/** Where two cells may meet. Justified lines draw words and figures in pieces. */
const MEETING = /(?!\p{Ll}{2}|\d{2})[\p{L}\d)%][\p{L}\d(+\p{Sc}]/u

/** The characters before which a blank is missing. `all` is the page's text. */
export function missingBlanks(
  engine: PdfEngine,
  textPage: number,
  all: string,
  lines: DrawnLine[]
): Set<number> {
  const { m, mem } = engine
  const missing = new Set<number>()
  /** Those that may begin another cell, though they nearly touch the one before. */
  const closeCells = new Set<number>()
  /** The text object that was last found to have its letters close together. */
  let closeObject = 0
  const isInk = (i: number) => all.charCodeAt(i) > SPACE && all.charCodeAt(i) !== LINE_END
  const isDigit = (i: number) => all.charCodeAt(i) >= 0x30 && all.charCodeAt(i) <= 0x39
  const begins = (i: number) => BEGINS.test(all.slice(i, i + 2))
  const mayPart = (i: number) => ENDS.test(all[i - 1]) && begins(i)
  const objectAt = (i: number) => m.FPDFText_GetTextObject(textPage, i)
  mem.with(16, ptr => {
    /** That of the line. */
    let angle = 0
    const cellAt = (i: number) => readCell(engine, textPage, i, angle, ptr)
    const gapBefore = (i: number) => distanceBetween(cellAt(i - 1), cellAt(i))
    const baseOf = (i: number) => {
      m.FPDFText_GetCharOrigin(textPage, i, ptr, ptr + 8)
      return onLevelLine(angle, [0, 0, 0, 0], [mem.f64(ptr), mem.f64(ptr, 1)]).base
    }

    /** Whether PDFium has made up narrow blanks in a line. Where one was typed, all were. */
    const isTight = ({ from, to }: DrawnLine) => {
      const blank = all.indexOf(' ', from + 1)
      if (blank < 0 || blank + 1 >= to || m.FPDFText_IsGenerated(textPage, blank) !== 1)
        return false
      return distanceBetween(cellAt(blank - 1), cellAt(blank + 1)) < BLANK / NARROW
    }

    const isInOtherRow = (i: number, least: number) => {
      const [last, next] = [cellAt(i - 1), cellAt(i)]
      const isUnder = last.bottom - next.top > least * (last.top - last.bottom)
      return (isUnder || next.bottom > last.top) && next.left < last.right
    }
    /** Whether another row begins over or under the character before. Letters may also stand below each other. */
    const beginsRow = (word: number, i: number) =>
      isDigit(i - 1) && isDigit(i)
        ? isInOtherRow(i, ROW_GAP)
        : i > word + 1 && isInOtherRow(i, -ROW_GAP) && !isInOtherRow(i - 1, -ROW_GAP)

    const isCloseCell = (i: number, objects: [number, number]) => {
      if (!MEETING.test(all.slice(i - 1, i + 1))) return false
      // An italic word is farther from the upright one behind it.
      const [font, next] = objects.map(object => m.FPDFTextObj_GetFont(object))
      return (
        font === next &&
        gapBefore(i) > LEAST_SPACE &&
        Math.abs(cellAt(i).top - cellAt(i - 1).top) < SAME_LINE
      )
    }

    /** Looks at one pair of letters of each text object, and at where the next begins. Tells whether all gaps of the line matter. */
    const readObjects = (line: DrawnLine) => {
      let isLoose = false
      const hasDigits = /\d/.test(all.slice(line.from, line.to))
      for (let start = line.from, end = start; end < line.to; start = ++end) {
        // The rest of the line is drawn with it.
        if (closeObject && closeObject === line.object && !hasDigits) break
        while (end < line.to && isInk(end)) end++
        if (end - start < 2) continue
        // Some programs draw a figure, and then the name that stands before it.
        if (isDigit(start) || isDigit(end - 1))
          isLoose ||= cellAt(end - 1).left < cellAt(start).left
        let last = line.object || objectAt(start)
        if (last === closeObject && (line.object || objectAt(end - 1)) === closeObject) continue
        for (let i = start + 1; i < end; i++) {
          const object = line.object || objectAt(i)
          if (object === last) {
            if (object === closeObject) continue
            if (gapBefore(i) > BLANK) isLoose = true
            else closeObject = object
          } else if (m.FPDFText_GetCharAngle(textPage, i)) {
            // PDFium puts the objects of turned lines in another order.
          } else if (angle) {
            // A level text behind a turned one, whose cells say nothing of how its letters stand.
            if (m.FPDFText_GetCharAngle(textPage, i - 1)) missing.add(i)
          } else if (begins(i) && beginsRow(start, i)) {
            // These may read the other way round: each has a blank before it.
            missing.add(start).add(i)
          } else if (isCloseCell(i, [last, object])) {
            closeCells.add(i)
            isLoose = true
          }
          last = object
        }
      }
      return isLoose
    }

    /** Finds the blanks of a line by all of its gaps. In a tight line, those that PDFium sees tell how narrow they are. */
    const partWords = ({ from, to }: DrawnLine, isNarrow: boolean) => {
      const gaps: number[] = []
      let [least, leastSpaced] = [BLANK, WIDEST_SPACING]
      let last: Cell | undefined
      for (let i = from; i < to; i++) {
        const cell = isInk(i) ? cellAt(i) : undefined
        // The letters of a ligature share a cell.
        const isLigature = !!cell && cell.left === last?.left
        const gap = !last || !cell ? Number.NaN : isLigature ? 0 : distanceBetween(last, cell)
        // Behind a letter that is drawn on the way back, as in TeX's logos, the room isn't empty.
        if (cell && !(gap < -CLOSE && cell.right < last!.right)) last = cell
        if (isInk(i - 1)) {
          if (gap < CLOSE) leastSpaced = BLANK
          gaps.push(gap)
        } else {
          if (isNarrow && gap > LEAST_SPACE) least = Math.min(least, NARROW * gap)
          gaps.push(Number.NaN)
        }
      }
      const isSetWide = (i: number) =>
        gaps[i] > BLANK && objectAt(from + i) === objectAt(from + i - 1)
      const isBetweenWords = (i: number) => {
        const beside = [gaps[i - 1], gaps[i + 1]].filter(Number.isFinite)
        return (
          beside.length > 0 &&
          beside.every(gap => Math.abs(gap) < CLOSER * gaps[i]) &&
          Math.abs(baseOf(from + i) - baseOf(from + i - 1)) < SAME_LINE
        )
      }
      for (let i = 1; i < gaps.length && !angle; i++) {
        // Nearly all letters touch.
        if (!(gaps[i] > LEAST_SPACE)) continue
        const at = from + i
        if (
          gaps[i] > (closeCells.has(at) ? LEAST_SPACE : least) &&
          mayPart(at) &&
          isBetweenWords(i)
        )
          missing.add(at)
      }
      for (let start = 0, end = 1; start < gaps.length; start = end++) {
        if (!isSetWide(end)) continue
        while (isSetWide(end)) end++
        const inside = gaps.slice(start + 1, end)
        const isEven = Math.max(...inside) < Math.min(WIDEST, Math.min(...inside) + EVEN)
        const isWord =
          end - start >= FEWEST_SET_WIDE && !/\d/.test(all.slice(from + start, from + end))
        if (isWord && isEven && !(gaps[start] < CLOSE) && !(gaps[end] < CLOSE)) continue
        for (let i = start + 1; i < end; i++)
          if (gaps[i] > leastSpaced && mayPart(from + i)) missing.add(from + i)
      }
    }

    for (const line of lines) {
      let first = line.from
      while (first < line.to - 1 && !isInk(first)) first++
      angle = lineAngle(engine, textPage, first)
      if (Math.abs(Math.sin(2 * angle)) > SLANTED) continue
      const isNarrow = !angle && isTight(line)
      if (readObjects(line) || isNarrow) partWords(line, isNarrow)
    }
  })
  return missing
}
