// Blocks that were edited before: their text says which lines belong together (`common/line-marks.ts`).
import { type LineMark, readLineList, readLineMark } from '../../../common/line-marks'
import { OBJECT } from '../../../common/page-objects'
import type { PageObject } from '../../../engine/content/content-types'
import { type BlockLine, fromLeft, hasInk, lineOf, type TextObject } from './lines'

/** What an edited block tells of itself. */
export type KnownLayout = Pick<LineMark, 'align' | 'rtl' | 'pushed' | 'measure'>

interface EditedBlock extends KnownLayout {
  lines: BlockLine[]
}

/** In ems. Lines that are further apart, or in another order, were moved one by one. */
const MAX_STEP = 4

/** To which line of which edited block the texts of a page belong. Takes all objects of the page. */
export function lineMarksOf(objects: PageObject[]): Map<number, LineMark> {
  const marks = new Map<number, LineMark>()
  const lists = new Map<string, number[]>()
  const note = (k: number, text?: string) => {
    const mark = readLineMark(text)
    if (mark) marks.set(k, mark)
  }
  for (const { k, type, marks: own } of objects) {
    const text = own?.findLast(({ tc }) => tc)?.tc
    if (type !== OBJECT.text || !text) continue
    if (!text.startsWith('lines ')) note(k, text)
    else if (!lists.get(text)?.push(k)) lists.set(text, [k])
  }
  for (const [text, ks] of lists)
    for (const [i, mark] of readLineList(text, ks.length).entries()) note(ks[i]!, mark)
  return marks
}

/** The blocks that these marks make of some texts. */
export function editedBlocks(objects: TextObject[], marks: Map<number, LineMark>): EditedBlock[] {
  const blocks = new Map<string, Map<number, { mark: LineMark; objects: TextObject[] }>>()
  for (const object of objects) {
    const mark = marks.get(object.k)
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
      const step = i ? (line.base - lines[i - 1].base) / line.size : 1
      return step > 0 && step < MAX_STEP && marked[i]!.mark.line === first.line + i
    })
    const { align, rtl, pushed, measure } = first
    return isWhole ? [{ lines, align, rtl, pushed, measure }] : []
  })
}
