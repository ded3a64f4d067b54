// What the export worker can do with the pages that it was sent. All of it is pure.
import type { PackedSource, PageSource } from '../../../engine/layout/source-types'
import { unpack } from '../layout/unpack'
import type { WriterOptions } from './kinds'
import { toDocx } from './writers/docx'
import { toHtml } from './writers/html'
import { toMarkdown } from './writers/markdown'
import { toPptx } from './writers/pptx'
import { toRtf } from './writers/rtf'
import { toCsv, toXlsx } from './writers/spreadsheets'
import { linedUpText, toText } from './writers/text'
import { type TiffImage, tiff } from './writers/tiff'

const TASKS = {
  word: toDocx,
  rtf: toRtf,
  excel: toXlsx,
  csv: toCsv,
  ppt: toPptx,
  html: toHtml,
  markdown: toMarkdown,
  text: (sources: PageSource[]) => toText(sources.map(linedUpText)),
  tiff
}

export type Tasks = typeof TASKS

/** What a task is given for each page: its content, with its picture for a slide, or its pixels. */
export type Page = (PackedSource & { jpeg?: Uint8Array }) | TiffImage

/** Pages come one by one, so that no message keeps the window busy; a task uses them up. */
export type TaskRequest = { page: Page } | { task: keyof Tasks; options: WriterOptions }
export type TaskReply = { result: unknown } | { error: string }

export function serveTasks(reply: (message: TaskReply) => void): (request: TaskRequest) => void {
  const pages: unknown[] = []
  return request => {
    if ('page' in request)
      return void pages.push('texts' in request.page ? unpack(request.page) : request.page)
    const run = TASKS[request.task] as (pages: unknown[], options: WriterOptions) => unknown
    try {
      reply({ result: run(pages.splice(0), request.options) })
    } catch (failure) {
      reply({ error: failure instanceof Error ? failure.message : String(failure) })
    }
  }
}
