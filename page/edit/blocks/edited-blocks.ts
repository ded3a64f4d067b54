// Blocks that were edited before: their text says which lines belong together (`common/line-marks.ts`).
import { type LineMark, readLineMark } from '../../../common/line-marks'
import type { PageObject } from '../../../engine/content/content-types'
import { type BlockLine, fromLeft, hasInk, lineOf, type TextObject } from './lines'

/** What an edited block tells of itself. */
export type KnownLayout = Pick<LineMark, 'align' | 'rtl'>

interface EditedBlock extends KnownLayout {
  lines: BlockLine[]
}

/** In ems. Lines that are further apart, or in another order, were moved one by one. */
const MAX_STEP = 4

const markOf = ({ marks }: PageObject) => readLineMark(marks?.findLast(({ tc }) => tc)?.tc)

/** Names the edited block that an object is part of. */
export const editedBlockOf = (object: PageObject): string | undefined => markOf(object)?.block

export function editedBlocks(objects: TextObject[]): EditedBlock[] {
  const blocks = new Map<string, Map<number, { mark: LineMark; objects: TextObject[] }>>()
  for (const object of objects) {
    const mark = markOf(object)
    if (!mark) continue
    const lines = blocks.get(mark.block) ?? new Map()
    blocks.set(mark.block, lines)
    if (!lines.get(mark.line)?.objects.push(object))
      lines.set(mark.line, { mark, objects: [object] })
  }
  return [...blocks.values()].flatMap(found => {
    const marked = [...found.values()]
      .filter(({ objects }) => objects.some(hasInk))
      .sort((a, b) => a.mark.line - b.mark.line)
    const first = marked[0]?.mark
    if (!first) return []
    const lines = marked.map(({ mark, objects }) => ({
      ...lineOf(objects.sort(fromLeft)),
      soft: mark.soft,
      joined: mark.joined,
      compound: mark.compound
    }))
    const isWhole = lines.every((line, i) => {
      const step = i ? (line.base[1] - lines[i - 1].base[1]) / line.size : 1
      return step > 0 && step < MAX_STEP && marked[i]!.mark.line === first.line + i
    })
    return isWhole ? [{ lines, align: first.align, rtl: first.rtl }] : []
  })
}
