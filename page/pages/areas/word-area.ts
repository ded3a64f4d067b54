// The words in a box on a page, read from its picture.
import type { Rect } from '../../../engine/types'
import { recognize } from '../../convert/ocr/recognize'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { mustAllow } from '../../core/document/permissions'
import { scaleFor } from '../../core/document/render-scale'
import { type Job, runJob } from '../../core/job'
import { velm } from '../../core/velm'

/** In pixels per point: enough for small print, and for a narrow box to be this wide. */
const LEAST_SCALE = 300 / 72
const MOST_SCALE = 6
const LEAST_WIDTH_PX = 1200

export async function readArea(
  doc: Doc,
  page: number,
  box: Rect,
  langs = [app.settings.ocrLang || 'eng'],
  job?: Job
): Promise<string> {
  mustAllow(doc, 'copy')
  const wanted = Math.max(LEAST_SCALE, LEAST_WIDTH_PX / Math.max(box.w, 1))
  const scale = scaleFor(box, 72 * Math.min(MOST_SCALE, wanted))
  const look = { scale, rect: box, annots: true }
  const { data } = await doc.engine.call('encodePage', doc.id, page, look, 'image/png')
  const progress = (share: number) => {
    if (!job?.signal.aborted) job?.step(Math.min(share, 0.99), 1)
  }
  const how = { anyWayUp: true, ppi: 72 * scale, progress, signal: job?.signal }
  const { text } = await recognize(data, langs, how)
  return text.replace(/\n{3,}/g, '\n\n').trim()
}

/** Reads the box, copies its words, and shows them for correction. */
export async function showWords(doc: Doc, page: number, box: Rect): Promise<void> {
  const text = await runJob('Reading the words', job => readArea(doc, page, box, undefined, job))
  if (!text) {
    app.toast('No words found there.')
    return
  }
  await velm.writeClipboard({ text })
  await app.dialog('ocr-text', { text })
}
