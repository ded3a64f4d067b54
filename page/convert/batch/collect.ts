// Reading the same places from many like files into one table.
import { holdsCentre } from '../../../common/rects'
import type { PageText, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { mustHaveFilePages } from '../../core/document/file-pages'
import { mustAllow } from '../../core/document/permissions'
import { box } from '../../core/document/text-geometry'
import { openAction } from '../../core/files/results'
import { withFile } from '../../core/files/unattended'
import { attempt, type Job, runJob } from '../../core/job'
import { type Table, toCsv } from '../../core/tables/csv'
import { basename, plural } from '../../core/util'
import { velm } from '../../core/velm'
import { readArea } from '../../pages/areas/word-area'

/** A column of the table, and where its values are on the page. */
export interface CollectBox extends Rect {
  name: string
}

export interface CollectSpec {
  boxes: CollectBox[]
  page: number
  files: string[]
  /** Read scanned pages with text recognition. */
  ocr: boolean
}

/** The boxes last drawn on each document. */
export const collectBoxes = new WeakMap<Doc, CollectBox[]>()

/** In parts of a character's height: what begins a new line, and a new word. */
const NEXT_LINE = 0.6
const NEXT_WORD = 0.25
/** A scan may still carry a page number or a stamp. */
const MOST_CHARS_OF_A_SCAN = 9

/** The characters whose centres lie in the area, as one line. */
function textInBox(text: PageText, area: Rect): string {
  let found = ''
  let last: Rect | undefined
  text.chars.forEach((char, i) => {
    const { x, y, w, h } = box(text, i)
    if (w <= 0) {
      if (last && !char.trim()) found += ' '
      return
    }
    if (!holdsCentre(area, { x, y, w, h })) return
    const isApart =
      last && (Math.abs(y - last.y) > NEXT_LINE * h || x - last.x - last.w > NEXT_WORD * h)
    found += isApart ? ` ${char}` : char
    last = { x, y, w, h }
  })
  return oneLine(found)
}

const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()

/** What each box holds on the page, or on the document's last one when it has fewer. */
export async function valuesOf(doc: Doc, page: number, boxes: Rect[], ocr?: Job) {
  mustAllow(doc, 'copy')
  mustHaveFilePages(doc, 'form')
  const index = Math.min(page, doc.count - 1)
  const text = await doc.engine.call('pageText', doc.id, index)
  // Answers in fields and typed text aren't part of the page's own text.
  const others = await doc.engine.call('annotTexts', doc.id, index)
  const isScan = text.chars.filter(char => char.trim()).length <= MOST_CHARS_OF_A_SCAN
  const values: string[] = []
  for (const area of boxes) {
    const inArea = others.filter(({ rect }) => holdsCentre(area, rect))
    const value = oneLine([textInBox(text, area), ...inArea.map(({ text }) => text)].join(' '))
    const read = !value && isScan && ocr && (await readArea(doc, index, area, undefined, ocr))
    values.push(read ? oneLine(read) : value)
  }
  return values
}

/**
 * A heading and a row for each file, and how many files could not be read. The active document is read as it
 * is now.
 */
export async function collect(spec: CollectSpec, job: Job, active?: Doc) {
  const { boxes, page, files } = spec
  const table: Table = [['File', ...boxes.map(({ name }) => name)]]
  let unread = 0
  const ocr = spec.ocr ? { signal: job.signal, step() {} } : undefined
  const read = (doc: Doc) => valuesOf(doc, page, boxes, ocr)
  for (const [i, path] of files.entries()) {
    job.step(i, files.length)
    const name = basename(path)
    try {
      const isActive = active?.path && (await velm.isSameFile(active.path, path))
      const values = await (isActive ? read(active) : withFile(path, '', job.signal, read))
      table.push([name, ...values])
    } catch {
      job.signal.throwIfAborted()
      table.push([`${name} (could not be read)`, ...boxes.map(() => '')])
      unread++
    }
  }
  return { table, unread }
}

export async function collectDataCommand(doc: Doc): Promise<void> {
  const spec = await app.dialog<CollectSpec>('collect', { doc })
  if (!spec) return
  const path = await velm.saveDialog({
    title: 'Save the data',
    defaultPath: 'Collected data.csv',
    filters: [{ name: 'CSV (opens in Excel)', extensions: ['csv'] }]
  })
  if (!path) return
  await attempt(async () => {
    const { table, unread } = await runJob('Collecting the data', job => collect(spec, job, doc))
    await velm.writeFile(path, new TextEncoder().encode(toCsv(table)))
    const empty = table.slice(1).filter(([, ...values]) => !values.some(Boolean))
    const blank = empty.length - unread
    const note =
      (blank ? ` ${plural(blank, 'file')} had nothing in the boxes.` : '') +
      (unread ? ` ${plural(unread, 'file')} could not be read.` : '')
    const rows = plural(spec.files.length, 'row')
    app.toast(`Saved ${rows} to ${basename(path)}.${note}`, 'ok', openAction(path))
  }, 'Vellumora could not collect the data.')
}
