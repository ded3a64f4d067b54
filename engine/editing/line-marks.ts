// Writes the marked content that keeps the lines of an edited block together.
import { cached } from '../../common/cached'
import { groupBy } from '../../common/group-by'
import {
  OPENS_LINE,
  type Push,
  readLineList,
  writeLineList,
  writeLineMark
} from '../../common/line-marks'
import { OBJECT } from '../../common/page-objects'
import { type MarkedSequence, openMarks } from '../content/page-content'
import type { PageStream } from '../content/page-stream'
import { stringBytes } from '../file/pdf-syntax'
import type { BlockChange, BlockSource } from './editing-types'
import { type OldText, readsFromRight } from './old-text'
import type { PageGlyphs } from './page-glyphs'
import { edgesOf, type NewLine } from './reflow'

/** The operations that open the marked content of a block's new lines; none for text edited line by line. */
export function openLineMarks(
  old: OldText,
  source: BlockSource,
  change: BlockChange,
  lines: NewLine[],
  pushed: Push[]
): (string | undefined)[] {
  if (source.single) return []
  const align = change.align ?? source.align
  const rtl = readsFromRight(old, change.runs.map(run => run.text).join(''))
  // A cell that has wrapped is a block of its own. The rest of its table shows where it belongs.
  const cells = groupBy(
    lines.filter(({ cell }) => cell),
    ({ cell }) => cell
  )
  const blocks = cells.size ? [...cells.values()] : [lines]
  const marks = new Map<NewLine, string>()
  for (const own of blocks) {
    const [{ cell } = { cell: undefined }] = own
    const measure = cell ? cell.room / widthOf(own) : measureOf(old, source, change, lines)
    const block = Math.random().toString(36).slice(2, 8)
    let line = 0
    let end = ''
    for (const one of own) {
      const soft = cell ? line > 0 : one.soft
      const joined = soft && /[^\s\u00ad]$/.test(end)
      const pieces = one.placed.map(({ piece }) => piece).sort((a, b) => a.at - b.at)
      const last = pieces.findLast(({ text }) => text.trim())?.text
      end = pieces.at(-1)?.text ?? ''
      if (!last) continue
      const compound = last === '-'
      const ofBlock = line ? { pushed: [] } : { pushed, measure }
      const mark = { block, line: line++, align, rtl, soft, joined, compound, ...ofBlock }
      marks.set(one, openingOf(writeLineMark(mark)))
    }
  }
  return lines.map(line => marks.get(line))
}

/** How wide the lines may become, by how wide the widest is now. */
function measureOf(
  old: OldText,
  { align }: BlockSource,
  change: BlockChange,
  lines: NewLine[]
): number | undefined {
  const { left, right, isKnown } = edgesOf(old, align, change)
  if (!isKnown && !lines.some(({ soft }) => soft)) return undefined
  // A line that has wrapped for the first time filled all its room.
  const { room = 0, roomBeside = room } = change
  const measure = isKnown ? right - left : Math.max(right - left, Math.min(room, roomBeside))
  const width = widthOf(lines)
  return width > 0 ? measure / width : undefined
}

function widthOf(lines: NewLine[]): number {
  const inked = lines.flatMap(({ placed }) => placed).filter(({ piece }) => piece.text.trim())
  return Math.max(...inked.map(({ x, w }) => x + w)) - Math.min(...inked.map(({ x }) => x))
}

const openingOf = (mark: string) => `/Span <</TCVellumora (${mark})>> BDC`

/** The entry of a tagged sequence that lists the line marks of its text objects. */
export const LINE_LIST = 'TCVellumora'

/** The tags around these texts that list line marks, and the marks of the others in them. */
export function listedMarks(
  page: PageGlyphs,
  ks: number[]
): { tags: MarkedSequence[]; others: Map<number, string> } {
  const { objects } = page.stream.content
  const tags: MarkedSequence[] = []
  const others = new Map<number, string>()
  for (const tag of new Set(ks.map(k => page.tagOf(k)))) {
    const list = tag && page.propertiesOf(tag).properties.get(LINE_LIST)
    if (typeof list !== 'string') continue
    tags.push(tag!)
    const inside = [...objects.keys()].filter(
      k => objects[k].type === OBJECT.text && page.tagOf(k) === tag
    )
    for (const [i, mark] of readLineList(stringBytes(list), inside.length).entries())
      if (mark) others.set(inside[i], openingOf(mark))
  }
  for (const k of ks) others.delete(k)
  return { tags, others }
}

/**
 * Content in which tagged sequences list the line marks of their text instead of holding them. Some readers take
 * the end of an inner sequence for that of the tagged one, and no longer read what follows.
 */
export function withLineLists(stream: PageStream, text: string): string {
  const { objects } = stream.read(text)
  // A page has thousands of objects, but few sequences.
  const isTag = cached((at: MarkedSequence) =>
    stream.propertiesOf(textOf(at)).properties.has('MCID')
  )
  const textOf = ({ start, end }: MarkedSequence) => text.slice(start, end)
  const found = new Map<MarkedSequence, (string | undefined)[]>()
  const inner = new Set<MarkedSequence>()
  for (const { type, mark } of objects) {
    const around = type === OBJECT.text ? openMarks(mark) : []
    const tag = around.findLastIndex(isTag)
    if (tag < 0) continue
    const line = around.slice(tag + 1).find(one => OPENS_LINE.test(textOf(one)))
    if (line) inner.add(line)
    const marks = found.get(around[tag]) ?? []
    found.set(around[tag], marks)
    marks.push(line && OPENS_LINE.exec(textOf(line))![1])
  }
  if (!inner.size) return text
  const edits = [...inner].flatMap(({ start, end, close }) => [
    { start, end, operators: '' },
    ...(close ? [{ ...close, operators: '' }] : [])
  ])
  for (const [at, marks] of found)
    if (marks.some(Boolean)) {
      const { tag, properties } = stream.propertiesOf(textOf(at))
      const listed = new Map(properties).set(LINE_LIST, `(${writeLineList(marks)})`)
      edits.push({ start: at.start, end: at.end, operators: stream.opening(tag, listed) })
    }
  let from = 0
  const parts = edits
    .sort((a, b) => a.start - b.start)
    .map(({ start, end, operators }) => {
      const before = text.slice(from, start)
      from = end
      return before + operators
    })
  return parts.join('') + text.slice(from)
}
