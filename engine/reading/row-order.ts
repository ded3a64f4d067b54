// PDFium sorts text objects that begin level with each other from left to right. That reverses the words of
// upside-down lines, and the lines of text that runs down the page.
import type { EngineHost } from '../host'
import { charAngle } from './text-directions'

/** Every how many characters the text's direction is looked at, before anything is sorted. */
const SAMPLE = 5

/** The characters of one text object and what PDFium put between them; `end` is the index behind the last. */
interface Run {
  start: number
  end: number
  angle: number
  /** Where it begins on the displayed page, and about how large its text is. */
  x: number
  y: number
  size: number
}

/** PDFium's indices in the order in which the text reads; null where that is its own order. */
export function rowOrder(host: EngineHost, textPage: number, turns: number): number[] | null {
  const { m } = host
  const count = m.FPDFText_CountChars(textPage)
  const angleOf = (i: number) => charAngle(host, textPage, i, turns)
  let isSorted = true
  for (let i = 0; i < count && isSorted; i += SAMPLE) isSorted = !runsAgainstRows(angleOf(i))
  if (isSorted) return null
  const runs = textRuns(host, textPage, count, turns, angleOf)
  const order = Array.from({ length: count }, (_, i) => i)
  for (let from = 0, to = 1; from < runs.length; from = to++) {
    while (to < runs.length && isSortedBehind(runs[to - 1], runs[to])) to++
    if (to - from > 1) reverse(order, runs.slice(from, to))
  }
  return order
}

/** Whether text at this angle has its words, or else its lines, from right to left. */
function runsAgainstRows(angle: number): boolean {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  return Math.abs(sin) < 0.5 ? cos < 0 : sin > 0
}

function textRuns(
  { m, mem }: EngineHost,
  textPage: number,
  count: number,
  turns: number,
  angleOf: (index: number) => number
): Run[] {
  const runs: Run[] = []
  let object = 0
  for (let i = 0; i < count; i++) {
    if (m.FPDFText_IsGenerated(textPage, i) === 1) continue
    const own = m.FPDFText_GetTextObject(textPage, i)
    const last = runs.at(-1)
    if (last && own === object) {
      last.end = i + 1
      continue
    }
    object = own
    mem.with(32, ptr => {
      m.FPDFText_GetCharOrigin(textPage, i, ptr, ptr + 8)
      const [right, up] = [mem.f64(ptr), mem.f64(ptr, 1)]
      const [x, y] = [
        [right, -up],
        [up, right],
        [-right, up],
        [-up, -right]
      ][turns]
      m.FPDFText_GetLooseCharBox(textPage, i, ptr)
      const size = Math.max(mem.f32(ptr, 2) - mem.f32(ptr), mem.f32(ptr, 1) - mem.f32(ptr, 3))
      runs.push({ start: i, end: i + 1, angle: angleOf(i), x, y, size })
    })
  }
  return runs
}

function isSortedBehind(run: Run, next: Run): boolean {
  return (
    runsAgainstRows(run.angle) &&
    Math.abs(next.angle - run.angle) < 0.01 &&
    Math.abs(next.y - run.y) < 0.3 * run.size &&
    next.x > run.x
  )
}

/** The characters that PDFium put between the runs stay between them. */
function reverse(order: number[], runs: Run[]): void {
  const indices = runs.toReversed().flatMap((run, i) => {
    const gap = runs.at(i + 1) && { start: runs[i].end, end: runs[i + 1].start }
    return [run, gap ?? { start: 0, end: 0 }]
  })
  let at = runs[0].start
  for (const { start, end } of indices) for (let i = start; i < end; i++) order[at++] = i
}
