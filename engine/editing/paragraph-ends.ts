// Finds where one of several paragraphs ends whose last line was too full for the next word to follow it.
import { groupBy } from '../../common/group-by'
import { median } from '../../common/median'
import { endsSentence } from '../../common/text-lines'
import { type OldLine, type OldText, typedSpace, usualSpace } from './old-text'
import { type PictureBeside, roomAt } from './pictures-beside'

/** In ems: how exactly justified lines end at their edge, and by how much their spaces differ from others. */
const [FLUSH, STRETCHED] = [0.1, 0.015]
/** In ems: so far a full stop may hang over the edge. */
const HANGING = 0.3
/** In ems: how evenly lines are spaced, and how much more room a new paragraph has above it. */
const [EVEN, WIDER] = [0.02, 0.05]

const textOf = ({ clusters }: OldLine) => clusters.map(({ text }) => text).join('')

/** The lines that seem to flow on into the next one, and don't. */
export function endedLines({ lines, measure, rtl, pictures }: OldText): Set<OldLine> {
  const full = lines.flatMap((line, i) => (line.wraps ? { line, next: lines[i + 1]! } : []))
  const mayEnd = ({ line, next }: Flowing) =>
    endsSentence(textOf(line)) && /^\P{L}*\p{Lu}/u.test(textOf(next))
  if (measure || rtl || full.length < 3 || !full.some(mayEnd)) return new Set()
  const usual =
    median(lines.flatMap(line => (line.wraps ? [] : (usualSpace(line) ?? [])))) ?? typedSpace(lines)
  const found = [usual ? unstretched(full, usual, pictures) : [], aboveGaps(full)]
  return new Set(found.flatMap(some => (some.every(mayEnd) ? some.map(({ line }) => line) : [])))
}

/** A line with the one into which it seems to flow. */
interface Flowing {
  line: OldLine
  next: OldLine
}

/** All other lines of a justified text are stretched to the edge, or to the picture beside them. */
function unstretched(full: Flowing[], usual: number, pictures: PictureBeside[]): Flowing[] {
  const groups = groupBy(full, ({ line: { baseline, size } }) =>
    Number.isFinite(roomAt(pictures, baseline, size).end)
  )
  const short = Array.from(groups.values()).flatMap(some => {
    const edge = median(some.map(({ line }) => line.right))!
    return some.filter(({ line }) => {
      const missing = (edge - line.right) / line.size
      // There is nothing to stretch in a single word.
      return usualSpace(line) !== undefined && (missing > FLUSH || missing < -HANGING)
    })
  })
  const isStretched = ({ line }: Flowing) =>
    Math.abs((usualSpace(line) ?? usual) - usual) > STRETCHED
  const others = full.filter(one => !short.includes(one))
  return others.length > 1 && others.some(isStretched) && !short.some(isStretched) ? short : []
}

/** The lines of a paragraph are evenly spaced, and there may be a little more room below its last one. */
function aboveGaps(full: Flowing[]): Flowing[] {
  const step = ({ line, next }: Flowing) => (line.baseline - next.baseline) / line.size
  const least = Math.min(...full.map(step))
  const even = full.filter(one => step(one) < least + EVEN)
  const wide = full.filter(one => step(one) > least + WIDER)
  return even.length > 1 && even.length + wide.length === full.length ? wide : []
}
