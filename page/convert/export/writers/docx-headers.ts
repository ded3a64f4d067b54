// Headers and footers of a Word document: each run of pages that share them is a section of its own.

import { mostCounted, textOfRuns } from '../../../../common/layout/lines'
import type { PageNumber, RichPage, RunningLine, StyledRun } from '../../../../common/layout/model'
import { rightOf } from '../../../../common/rects'
import type { PackagePart, Relationship } from '../../../core/tables/ooxml'
import { type Frame, paragraphXml, textLayout } from './docx-blocks'
import { naturalLine } from './docx-lines'
import { runsXml, type Typography } from './docx-text'

const SIDES = ['header', 'footer'] as const
type Side = (typeof SIDES)[number]

/** Pages in a row with one header and footer, or with one for each side of a leaf. */
export interface HeaderRun {
  /** The pages whose running lines stand for those of the others. */
  odd?: RichPage
  even?: RichPage
  /** The number of its first page, if that isn't the one before it and one more. */
  start?: number
  style?: PageNumber['style']
}

export interface HeaderPlan {
  runs: Map<RichPage, HeaderRun>
  isTwoSided: boolean
}

/** Within this many points, lines are at the same place. */
const TOLERANCE = 3

function patternOf({ block, number }: RunningLine): string {
  const text = textOfRuns(block.runs)
  return number ? `${text.slice(0, number.from)}\0${text.slice(number.to)}` : text
}

function isSameLine(a: RunningLine, b: RunningLine): boolean {
  if (patternOf(a) !== patternOf(b) || Math.abs(a.block.base - b.block.base) > TOLERANCE)
    return false
  const [one, other] = [a.block.bb, b.block.bb]
  const shifts = [one.x - other.x, rightOf(one) - rightOf(other)]
  // A longer number moves one end of the line, or both by the same length.
  return [...shifts, (shifts[0] + shifts[1]) / 2].some(shift => Math.abs(shift) < TOLERANCE)
}

const isSame = (a: RunningLine[], b: RunningLine[]) =>
  a.length === b.length && a.every((line, i) => isSameLine(line, b[i]))

/** Where pages run on, none begins where it did, so all share the most usual header and footer. */
export function planHeaders(pages: RichPage[], pageBreaks: boolean): HeaderPlan {
  const counted = pages.findIndex(({ number }) => number)
  const first = counted < 0 ? 1 : Math.max(0, pages[counted].number!.value - counted)
  if (!pageBreaks) {
    const keyOf = (page: RichPage) =>
      SIDES.map(side => page[side].map(patternOf).join('\n')).join('\f')
    const tally = new Map<string, number>()
    for (const page of pages) tally.set(keyOf(page), (tally.get(keyOf(page)) ?? 0) + 1)
    const usual = mostCounted(tally)
    const odd = pages.find(page => keyOf(page) === usual)
    const run = { odd, start: first === 1 ? undefined : first, style: odd?.number?.style }
    return { runs: new Map(pages.map(page => [page, run])), isTwoSided: false }
  }
  const [plain, twoSided] = [false, true].map(isTwoSided => runsOf(pages, first, isTwoSided))
  const count = (runs: Map<RichPage, HeaderRun>) => new Set(runs.values()).size
  const isTwoSided = 2 * count(twoSided) < count(plain)
  return { runs: isTwoSided ? twoSided : plain, isTwoSided }
}

function runsOf(pages: RichPage[], first: number, isTwoSided: boolean): Map<RichPage, HeaderRun> {
  const runs = new Map<RichPage, HeaderRun>()
  let run: HeaderRun | undefined
  let due = 1
  for (const page of pages) {
    const value = page.number?.value ?? (run ? due : first)
    const side = isTwoSided && value % 2 === 0 ? 'even' : 'odd'
    const model = run?.[side]
    const isNext =
      value === due && (!page.number || [undefined, page.number.style].includes(run?.style))
    if (!run || !isNext || (model && !SIDES.every(one => isSame(model[one], page[one]))))
      run = { start: value === due ? undefined : value }
    run[side] ??= page
    run.style ??= page.number?.style
    runs.set(page, run)
    due = value + 1
  }
  return runs
}

/** The exact place of each line, from the top of the page. */
function placesOf(lines: RunningLine[]): { top: number; line: number }[] {
  return lines.map(({ block: { base, size } }, i) => {
    const pitch = (lines[i + 1]?.block.base ?? Number.POSITIVE_INFINITY) - base
    const line = Math.max(1, Math.min(1.2 * size, pitch))
    return { top: base - 0.8 * line, line }
  })
}

/** From the top of the first line to the bottom of the last; null without any. */
export function extentOf(lines: RunningLine[]): { top: number; bottom: number } | null {
  const places = placesOf(lines)
  const last = places.at(-1)
  return last ? { top: places[0].top, bottom: last.top + last.line } : null
}

/** Writes each header and footer once, and answers what a section says to have its own. */
export class HeaderParts {
  readonly parts: PackagePart[] = []
  private readonly known: { side: Side; lines: RunningLine[]; id: number }[] = []
  /** What the sections so far have handed down. */
  private readonly current = new Map<string, number>()

  constructor(
    private readonly plan: HeaderPlan,
    private readonly frameOf: (page: RichPage) => Frame,
    private readonly type: Typography,
    private readonly namespaces: string
  ) {}

  referencesOf(run: HeaderRun): string {
    const kinds = this.plan.isTwoSided
      ? ([
          ['default', run.odd],
          ['even', run.even]
        ] as const)
      : ([['default', run.odd]] as const)
    return SIDES.flatMap(side =>
      kinds.map(([kind, page]) => {
        const key = `${side} ${kind}`
        if (!page || (!page[side].length && !this.current.has(key))) return ''
        const id = this.idOf(side, page)
        if (this.current.get(key) === id) return ''
        this.current.set(key, id)
        return `<w:${side}Reference w:type="${kind}" r:id="rId${id}"/>`
      })
    ).join('')
  }

  private idOf(side: Side, page: RichPage): number {
    const lines = page[side]
    const same = this.known.find(one => one.side === side && isSame(one.lines, lines))
    if (same) return same.id
    const count = this.known.filter(one => one.side === side).length
    const name = `${side}${count || ''}`
    const relationships: Relationship[] = []
    const own = { ...this.type, relationships }
    const places = placesOf(lines)
    const paragraphs = lines.map((line, i) => {
      const above = places[i - 1]
      const { decoration, placing } = textLayout(line.block, this.frameOf(page), line.block.shade)
      return paragraphXml({
        decoration,
        placing,
        before: above ? Math.max(0, places[i].top - above.top - above.line) : 0,
        line: places[i].line,
        natural: naturalLine(line.block.runs, own.faces),
        content: contentXml(line, own)
      })
    })
    const tag = side === 'header' ? 'hdr' : 'ftr'
    const content = paragraphs.join('') || paragraphXml({ line: 1, content: '' })
    this.parts.push({
      path: `word/${name}.xml`,
      type: `wordprocessingml.${side}`,
      data: `<w:${tag} ${this.namespaces}>${content}</w:${tag}>`,
      relationships
    })
    const id = this.type.relationships.push([side, `${name}.xml`])
    this.known.push({ side, lines, id })
    return id
  }
}

/** The line's text, with a field for the page's number. */
function contentXml({ block, number }: RunningLine, type: Typography): string {
  const write = (runs: StyledRun[]) => runsXml(runs, 'Normal', !block.shade, type)
  if (!number) return write(block.runs)
  const part = (from: number, to: number) => {
    let at = 0
    return block.runs.flatMap(run => {
      const start = at
      at += run.text.length
      const text = run.text.slice(Math.max(0, from - start), Math.max(0, to - start))
      return text ? { ...run, text } : []
    })
  }
  const shown = write(part(number.from, number.to))
  // Every run of the field has the number's look, whichever one a program takes it from.
  const properties = /<w:rPr>.*?<\/w:rPr>/.exec(shown)?.[0] ?? ''
  const fieldRun = (content: string) => `<w:r>${properties}${content}</w:r>`
  const mark = (kind: string) => fieldRun(`<w:fldChar w:fldCharType="${kind}"/>`)
  return [
    write(part(0, number.from)),
    `${mark('begin')}${fieldRun('<w:instrText>PAGE</w:instrText>')}${mark('separate')}${shown}${mark('end')}`,
    write(part(number.to, Number.POSITIVE_INFINITY))
  ].join('')
}
