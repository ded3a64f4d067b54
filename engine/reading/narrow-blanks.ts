// Blanks of tight lines that PDFium misses: "a newparagraph". How much room it asks of one depends on the letters beside
// it, and justified lines may leave less. The blanks that it sees in the same line tell how wide they are.
import type { PdfEngine } from '../pdf-engine'
import type { DrawnLine } from './drawn-lines'

/** The scripts whose words have blanks between them, and letters that touch. */
const BEFORE = /[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{N}.,;:!?)\]’”»]/u
const AFTER = /[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{N}([‘“«]/u

/** In parts of the next blank: another one is hardly narrower, and the letters beside it are closer. */
const [NARROW, CLOSE] = [0.9, 0.3]

/** In heights of a character: PDFium misses no blank that is wider. Those of a line are alike. */
const TIGHT = 0.22

const SPACE = 32

/** The characters before which a blank is missing. `all` is the page's text. */
export function narrowBlanks(
  { m, mem }: PdfEngine,
  textPage: number,
  all: string,
  lines: DrawnLine[]
): number[] {
  const found: number[] = []
  mem.with(32, ptr => {
    const isTight = (blank: number) => {
      m.FPDFText_GetLooseCharBox(textPage, blank - 1, ptr)
      m.FPDFText_GetLooseCharBox(textPage, blank + 1, ptr + 16)
      const height = mem.f32(ptr, 1) - mem.f32(ptr, 3)
      return mem.f32(ptr, 4) - mem.f32(ptr, 2) < TIGHT * height
    }
    const baseOf = (i: number) => {
      m.FPDFText_GetCharOrigin(textPage, i, ptr, ptr + 8)
      return mem.f64(ptr, 1)
    }
    for (const { from, to } of lines) {
      // Where one blank was typed, all were.
      const blank = all.indexOf(' ', from)
      if (blank < 0 || blank >= to || m.FPDFText_IsGenerated(textPage, blank) !== 1) continue
      if (!isTight(blank) || m.FPDFText_GetCharAngle(textPage, from) !== 0) continue
      const line = all.slice(from, to)
      /** Before each letter; that of a blank stands at the blank. */
      const gaps: number[] = Array(line.length).fill(Number.NaN)
      let [left, right, narrowest] = [0, Number.NaN, Number.POSITIVE_INFINITY]
      for (let i = 0; i < line.length; i++) {
        if (line.charCodeAt(i) === SPACE) continue
        m.FPDFText_GetLooseCharBox(textPage, from + i, ptr)
        const isLigature = mem.f32(ptr) === left
        left = mem.f32(ptr)
        const gap = isLigature ? 0 : left - right
        right = mem.f32(ptr, 2)
        const isBehindBlank = line.charCodeAt(i - 1) === SPACE
        gaps[isBehindBlank ? i - 1 : i] = gap
        if (isBehindBlank && gap > 0 && gap < narrowest) narrowest = gap
      }
      /** Whether two words part here, and not the letters of one that is set wide. */
      const isMissing = (i: number) => {
        const blanks = [line.lastIndexOf(' ', i), line.indexOf(' ', i)].map(at => gaps[at])
        const usual = Math.min(...blanks.filter(gap => gap > 0))
        const isInWord = (at: number) => line.charCodeAt(at) !== SPACE && !Number.isNaN(gaps[at])
        const beside = [i - 1, i + 1].filter(isInWord)
        return (
          gaps[i] > NARROW * usual &&
          beside.length > 0 &&
          beside.every(at => Math.abs(gaps[at]) < CLOSE * usual) &&
          baseOf(from + i - 1) === baseOf(from + i)
        )
      }
      for (let i = 1; i < line.length; i++)
        if (
          gaps[i] > NARROW * narrowest &&
          BEFORE.test(line[i - 1]) &&
          AFTER.test(line[i]) &&
          isMissing(i)
        )
          found.push(from + i)
    }
  })
  return found
}
