// The words and figures of what Word draws itself. They stand in a box where the drawing would be.
import { escapeXml } from '../../../common/xml'
import { localName, textIn, type XmlElement } from '../../../common/xml-reader'
import { all, first } from './word-xml'

/** A table of more rows would hide the words. */
const MOST_ROWS = 60
const DAY_MS = 86_400_000
/** Spreadsheets count days from here. */
const DAY_ZERO = Date.UTC(1899, 11, 30)

function inside(parent: XmlElement | undefined, name: string): XmlElement[] {
  const found: XmlElement[] = []
  const look = (element: XmlElement) => {
    for (const child of element.content) {
      if (typeof child === 'string') continue
      if (localName(child) === name) found.push(child)
      else look(child)
    }
  }
  if (parent) look(parent)
  return found
}

/** The paragraphs of DrawingML text. */
export function drawnText(element: XmlElement | undefined): string {
  return inside(element, 'p')
    .map(paragraph => inside(paragraph, 't').map(textIn).join(''))
    .filter(text => text.trim())
    .map(text => `<div>${escapeXml(text)}</div>`)
    .join('')
}

/** The texts or numbers that a chart keeps of a row of cells. */
function cellsOf(row: XmlElement | undefined): string[] {
  // Of categories in several levels, the innermost ones come first.
  const level = inside(row, 'lvl')[0] ?? row
  const format = textIn(inside(level, 'formatCode')[0] ?? NOTHING)
  const cells: string[] = []
  for (const point of inside(level, 'pt')) {
    const at = Number(point.attributes.get('idx'))
    const value = textIn(first(point, 'v') ?? point)
    if (at < MOST_ROWS + 1)
      cells[at] = inside(row, 'numCache').length ? numberIn(value, format) : value
  }
  return Array.from(cells, cell => cell ?? '')
}

const NOTHING: XmlElement = { name: '', attributes: new Map(), content: [] }

function numberIn(value: string, format: string): string {
  const number = Number(value)
  if (!Number.isFinite(number)) return value
  if (format.includes('%')) return `${Number((100 * number).toPrecision(6))}%`
  const isDate = /[dmy]/i.test(format.replace(/"[^"]*"|\[[^\]]*\]|General/gi, ''))
  if (isDate) return new Date(DAY_ZERO + number * DAY_MS).toISOString().slice(0, 10)
  return String(Number(number.toPrecision(12)))
}

/** Its titles, and the figures behind it as a table. */
export function chartHtml(chart: XmlElement): string {
  const series = inside(chart, 'ser').map(one => ({
    name:
      cellsOf(first(one, 'tx')).join(' ') || textIn(inside(first(one, 'tx'), 'v')[0] ?? NOTHING),
    categories: cellsOf(first(one, 'cat') ?? first(one, 'xVal')),
    values: cellsOf(first(one, 'val') ?? first(one, 'yVal'))
  }))
  const titles = inside(chart, 'title').map(drawnText).join('')
  // Newer kinds, such as a waterfall, keep their texts in another way.
  if (!series.length) {
    const texts = ['v', 'pt'].flatMap(name => inside(chart, name).map(textIn))
    return titles + texts.map(text => `<div>${escapeXml(text)}</div>`).join('')
  }
  const [{ categories } = { categories: [] }] = series
  const count = Math.max(0, ...series.map(({ values }) => values.length), categories.length)
  const names = ['', ...series.map(({ name }) => name)]
  const rows = Array.from({ length: count }, (_, i) => [
    categories[i] ?? '',
    ...series.map(({ values }) => values[i] ?? '')
  ])
  const table = [names, ...(count > MOST_ROWS ? [] : rows)]
    .filter(row => row.some(Boolean))
    .map(row => `<tr>${row.map(cell => `<td>${escapeXml(cell)}</td>`).join('')}</tr>`)
  return `${titles}<table>${table.join('')}</table>`
}

/** The texts of a diagram's shapes, in their order. */
export const diagramHtml = (data: XmlElement): string =>
  all(first(data, 'ptLst'), 'pt').map(drawnText).join('')

export type Graphic = 'chart' | 'diagram' | 'drawn shape' | 'picture'
