// Headers and footers: lines that most pages have at their top or bottom.
import { bottomOf } from '../../../common/rects'
import type { PageSource } from '../../../engine/layout/source-types'
import { noteCompounds } from './compounds'
import { bodySize, linesOf } from './lines'
import type { RepeatedLine, RichModel, TextLine } from './model'
import { pageModel } from './page-model'
import { settingOf, textBlock } from './paragraphs'

/** The share of a page's height in which they are looked for. */
const BAND = 0.09

type Band = (line: TextLine, pageHeight: number) => boolean

/** The pages without their header and footer, which are given once. */
export function richModel(sources: PageSource[]): RichModel {
  const body = bodySize(sources)
  noteCompounds(sources)
  const pages = sources.map(source => ({ ...source }))
  const header = takeRepeated(pages, body, (line, h) => bottomOf(line) < BAND * h)
  const footer = takeRepeated(pages, body, (line, h) => line.y > (1 - BAND) * h)
  return { body, header, footer, pages: pages.map(source => pageModel(source, body)) }
}

const normalForm = (text: string) => text.replace(/\d+/g, '#').replace(/\s+/g, ' ').toLowerCase()
const numbersOf = (text: string) => (text.match(/\d+/g) ?? []).map(Number)

function takeRepeated(pages: PageSource[], body: number, isInBand: Band): RepeatedLine | undefined {
  const byForm = new Map<string, Map<PageSource, TextLine>>()
  for (const page of pages) {
    const level = page.phrases.filter(
      ({ angle, y }) => !angle && Math.abs(y / page.h - 0.5) > 0.48 - BAND
    )
    for (const line of linesOf(level).filter(line => isInBand(line, page.h))) {
      const form = normalForm(line.text)
      byForm.set(form, (byForm.get(form) ?? new Map()).set(page, line))
    }
  }
  const [found = []] = [...byForm.values()]
    .map(lines => [...lines])
    .sort((a, b) => b.length - a.length)
  if (found.length < Math.max(3, 0.6 * pages.length)) return undefined
  const [[firstPage, first]] = found
  const numbers = numbersOf(first.text)
  const rises = (k: number, step: number) =>
    found.every(([{ i }, { text }]) => numbersOf(text)[k] === numbers[k] + step * (i - firstPage.i))
  const field = numbers.findIndex((_, k) => rises(k, 1))
  // Other numbers that change, such as an invoice's, would be lost in a header that is given once.
  if (numbers.some((_, k) => k !== field && !rises(k, 0))) return undefined
  const setting = settingOf(
    firstPage,
    linesOf(firstPage.phrases.filter(({ angle }) => !angle)),
    body
  )
  for (const [page, line] of found)
    page.phrases = page.phrases.filter(phrase => !line.phrases.includes(phrase))
  return {
    block: textBlock([first], { ...setting, body: Number.POSITIVE_INFINITY }),
    field,
    below: firstPage.h - bottomOf(first)
  }
}
