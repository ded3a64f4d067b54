// Tab stops of a Word document (ECMA-376, part 1, 17.3.1.37). CSS has none, so what stands before a stop gets
// a box that reaches there.
import { byName } from '../../../common/by-name'
import type { XmlElement } from '../../../common/xml-reader'
import { points } from './word-css'
import { all, first } from './word-xml'

interface Stop {
  /** From the left margin, in points. */
  at: number
  /** "left", "right", "center", "decimal" and so on. */
  side: string
  /** Dots or a line fill the gap. */
  leader: string
}

interface TabbedParagraph {
  /** All that applies to it, the strongest last. */
  properties: (XmlElement | undefined)[]
  hasLabel: boolean
  /** Of its column or cell. */
  width: number
}

/** Of a letter in text of the usual size: only drawing it would tell. */
const LETTER_WIDTH = 5
/** A paragraph with more is made to block whoever reads it. */
const MOST_TABS = 1000

/** Boxes that fill a line to its end would begin another one. */
const SLACK = 0.5

const LEADERS = byName<string>({
  dot: 'dotted',
  middleDot: 'dotted',
  hyphen: 'dashed',
  underscore: 'solid',
  heavy: 'solid'
})

function stopsOf(properties: TabbedParagraph['properties'], indent: number): Stop[] {
  const stops = new Map<number, Stop>()
  // A hanging first line has a stop where the others begin.
  if (indent > 0) stops.set(indent, { at: indent, side: 'left', leader: '' })
  for (const { attributes } of properties.flatMap(it => all(first(it, 'tabs'), 'tab'))) {
    const at = points(attributes.get('w:pos')) ?? 0
    const side = attributes.get('w:val') ?? 'left'
    if (side === 'clear') stops.delete(at)
    else if (side !== 'bar')
      stops.set(at, { at, side, leader: LEADERS.get(attributes.get('w:leader') ?? '') ?? '' })
  }
  return [...stops.values()].sort((a, b) => a.at - b.at)
}

/** The lines of a paragraph's markup, and what stands between their tabs. */
function partsOf(html: string): string[][] {
  const lines = [['']]
  const open: string[] = []
  const add = (text: string) => {
    const line = lines.at(-1)!
    line.push(line.pop() + text)
  }
  for (const [token] of html.matchAll(/<[^>]*>|[^<\t]+|\t/g)) {
    if (token === '\t' || token === '<br>') {
      // Elements that reach across are closed, and opened anew.
      add(
        open
          .map(tag => `</${/\w+/.exec(tag)![0]}>`)
          .toReversed()
          .join('')
      )
      if (token === '\t') lines.at(-1)!.push('')
      else lines.push([''])
      add(open.join(''))
      continue
    }
    add(token)
    if (token.startsWith('</')) open.pop()
    else if (token.startsWith('<') && !token.startsWith('<img')) open.push(token)
  }
  return lines
}

const widthOf = (html: string): number =>
  html.replace(/<[^>]*>/g, '').replace(/&\w+;/g, '.').length * LETTER_WIDTH

const box = (width: number, ...parts: string[]) =>
  `<span class="tab" style="min-width:${width.toFixed(1)}pt">${parts.join('')}</span>`

function lineWithStops(parts: string[], stops: Stop[], start: number): string {
  let at = start
  let line = ''
  let before = parts[0]!
  /** How far centered text reaches past its stop. */
  let overlap = 0
  let next = 0
  for (const part of parts.slice(1)) {
    const end = at + widthOf(before)
    while (stops[next] && stops[next]!.at <= end) next++
    const stop = stops[next]
    if (!stop) {
      line += `${before}\t`
      before = part
      at = end
      continue
    }
    const gap = `<span class="gap" style="border-bottom-style:${stop.leader || 'none'};margin-inline-start:${overlap}pt"></span>`
    overlap = 0
    const isCentered = stop.side === 'center'
    const isBefore = /^(right|end|decimal)$/.test(stop.side)
    line += box(stop.at - at, `<span>${before}</span>`, gap, isBefore ? `<span>${part}</span>` : '')
    if (isCentered) {
      line += `<span class="centered"><span>${part}</span></span>`
      overlap = widthOf(part) / 2
    }
    before = isBefore || isCentered ? '' : part
    at = stop.at
  }
  return line + before
}

/** The markup of a paragraph with its tabs as wide as its stops ask. */
export function withTabStops(
  html: string,
  { properties, hasLabel, width }: TabbedParagraph
): string {
  const tabs = html.split('\t', MOST_TABS + 1).length - 1
  if (!tabs || tabs === MOST_TABS) return html
  const indents = properties.flatMap(it => first(it, 'ind')?.attributes ?? [])
  const indent = (...names: string[]) =>
    points(indents.flatMap(it => names.map(name => it.get(`w:${name}`)).filter(Boolean)).at(-1)) ??
    0
  const left = indent('start', 'left')
  const hanging = indent('hanging')
  const stops = stopsOf(properties, hanging > 0 ? left : 0).map(stop => ({
    ...stop,
    at: Math.min(stop.at, width - SLACK)
  }))
  if (!stops.length) return html
  const textStart = hasLabel ? left : left + (hanging ? -hanging : indent('firstLine'))
  return partsOf(html)
    .map((parts, i) => lineWithStops(parts, stops, i ? left : textStart))
    .join('<br>')
}
