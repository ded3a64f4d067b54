// The export worker: layout analysis and the writers run here, off the window's thread.
import type { PackedSource, PageSource } from '../../../common/layout/source-types'
import { serveTasks } from '../../core/task-server'
import { EarlyModels } from '../layout/early-models'
import { unpack } from '../layout/unpack'
import type { WriterOptions } from './kinds'
import { toDocx } from './writers/docx'
import { toEpub } from './writers/epub'
import { headingsOf } from './writers/headings'
import { toHtml } from './writers/html'
import { toMarkdown } from './writers/markdown'
import { toPptx } from './writers/pptx'
import { toRtf } from './writers/rtf'
import { toCsv, toXlsx } from './writers/spreadsheets'
import { linedUpText, toText } from './writers/text'
import { type TiffImage, tiff } from './writers/tiff'

/** What a writer is given for each page: its content, with its picture for a slide, or its pixels. */
type Page = (PackedSource & { jpeg?: Uint8Array }) | TiffImage

const pages: unknown[] = []
let early: EarlyModels | undefined

type Writer<Result> = (pages: never[], options: WriterOptions) => Result

/** A task that uses up the pages that were added. */
const writing =
  <Result>(write: Writer<Result>) =>
  (options: WriterOptions) =>
    write(pages.splice(0) as never[], options)

const TASKS = {
  /** Pages come one by one, so that no message keeps the window busy. */
  addPage(page: Page): void {
    pages.push('texts' in page ? { ...unpack(page), modelOf: early?.modelOf } : page)
    if ('texts' in page) early?.add(() => unpack(page))
  },
  /** Before the first page of a text that flows. `takesOwn`: see `richModel`. */
  flowing(takesOwn: boolean): void {
    early = new EarlyModels(takesOwn)
  },
  word: writing(toDocx),
  rtf: writing(toRtf),
  excel: writing(toXlsx),
  csv: writing(toCsv),
  ppt: writing(toPptx),
  html: writing(toHtml),
  epub: writing(toEpub),
  headings: () => headingsOf(pages.splice(0) as PageSource[]),
  markdown: writing(toMarkdown),
  text: writing((sources: PageSource[]) => toText(sources.map(linedUpText))),
  tiff: writing(tiff)
}

export type Tasks = typeof TASKS

serveTasks(TASKS)
