// Where letters are set apart, PDFium takes some of the gaps between them for blanks: "Pe trosyants and othe rs". In
// justified lines of Chinese and Japanese it puts one behind each character, and where a program also stretches a line
// at its hyphens, one behind these: "Smith- Jones".
import { LEFT_OPEN } from '../../common/hyphens'
import type { PdfEngine } from '../pdf-engine'
import { gapBetween, readCell } from './char-gaps'
import type { DrawnLine } from './drawn-lines'
import type { RowOrder } from './row-order'

/** In heights of a character: letters that are set apart have such gaps, and gaps differ by so much. */
const LEAST_APART = 0.03
const UNEVEN = 0.03
/** The gap between two words is that much wider than between two letters. */
const WIDER = 1.4
/** In a justified line, ideographs are no farther from each other. */
const WIDEST_GAP = 0.5

/** Behind these a line may break, and so some programs stretch it there. */
const HAS_BREAK = /[-‐–/] /
const BREAK_IN_WORD = /(?<=\S[-‐–/]) (?=[\p{L}\p{N}])/gu
const OTHER_BLANK = /(?<=[^\s‐–/-]) (?=\S)/gu
/** In parts of the narrowest blank of the line: what is stretched from nothing is narrower than that. */
const NARROWER = 0.9

const NEXT_LETTER = /(?<=\p{L})\p{L}/gu
const IDEOGRAPH = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}，。、：；！？「」（）]/u

/** The blanks that nobody has typed; null where there are none. `all` is the page's text. */
export function madeUpBlanks(
  engine: PdfEngine,
  textPage: number,
  all: string,
  lines: DrawnLine[]
): RowOrder['spaces'] | null {
  const { m, mem } = engine
  const madeUp: RowOrder['spaces'] = new Map()
  mem.with(16, ptr => {
    const gapAcross = (a: number, b: number) =>
      gapBetween(readCell(engine, textPage, a, 0, ptr), readCell(engine, textPage, b, 0, ptr))
    /** Whether a blank that nobody has typed is narrower than all that were. */
    const isStretched = (line: string, from: number, blank: number) => {
      const isMadeUp = (i: number) => m.FPDFText_IsGenerated(textPage, from + i) === 1
      const gapAt = (i: number) => gapAcross(from + i - 1, from + i + 1)
      if (!isMadeUp(blank)) return false
      const others = Array.from(line.matchAll(OTHER_BLANK), ({ index }) => index)
      const typed = others.filter(i => !isMadeUp(i))
      // Not every word of a line ends with a hyphen.
      return (
        !others.length ||
        (typed.length > 0 && gapAt(blank) < NARROWER * Math.min(...typed.map(gapAt)))
      )
    }
    const hasMadeUp = ({ from, to }: DrawnLine) => {
      let i = all.indexOf(' ', from)
      while (i >= 0 && i < to && m.FPDFText_IsGenerated(textPage, i) !== 1)
        i = all.indexOf(' ', i + 1)
      return i >= 0 && i < to
    }
    for (const drawn of lines) {
      if (!hasMadeUp(drawn)) continue
      const { from, to } = drawn
      const line = all.slice(from, to)
      if (HAS_BREAK.test(line))
        for (const { index } of line.matchAll(BREAK_IN_WORD))
          if (!LEFT_OPEN.test(line.slice(index + 1)) && isStretched(line, from, index))
            madeUp.set(from + index, '')
      /** Between the letters of the line's first words. */
      let usual: number | undefined
      for (
        let i = line.indexOf(' ', 1);
        i > 0 && i + 1 < line.length;
        i = line.indexOf(' ', i + 1)
      ) {
        const at = from + i
        if (line[i - 1] === ' ' || line[i + 1] === ' ') continue
        const isDense = IDEOGRAPH.test(line[i - 1]) && IDEOGRAPH.test(line[i + 1])
        if (!isDense && usual === undefined) usual = letterGap(line, from, gapAcross)
        if (!isDense && !(usual! > LEAST_APART)) break
        if (m.FPDFText_IsGenerated(textPage, at) !== 1) continue
        if (m.FPDFText_GetCharAngle(textPage, at - 1) !== 0) break
        const gap = gapAcross(at - 1, at + 1)
        if (gap > 0 && gap < (isDense ? WIDEST_GAP : WIDER * usual! + UNEVEN)) madeUp.set(at, '')
      }
    }
  })
  return madeUp.size ? madeUp : null
}

/** The least of a few: none of them may part two words. */
function letterGap(
  line: string,
  from: number,
  gapAcross: (a: number, b: number) => number
): number {
  const gaps: number[] = []
  NEXT_LETTER.lastIndex = 0
  for (let next = NEXT_LETTER.exec(line); next; next = NEXT_LETTER.exec(line)) {
    gaps.push(gapAcross(from + next.index - 1, from + next.index))
    if (gaps.length > 3 || gaps.at(-1)! < LEAST_APART) break
  }
  return gaps.length ? Math.min(...gaps) : 0
}
