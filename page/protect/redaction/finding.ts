// Searching all pages for what is to be redacted.
import { FIELD, FREE_TEXT, WIDGET } from '../../../common/annot-subtypes'
import type { PageText, Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { type Engine, EngineError, withEngine } from '../../core/document/engine-client'
import { type TextRange, textOf } from '../../core/document/text-geometry'
import { Refusal } from '../../core/errors'
import type { Job } from '../../core/job'
import { fromE } from '../../core/util'
import { matchedRanges, readingsOf } from './readings'

/** Text that stands on a page without being part of its content. */
interface TextBox {
  rect: Rect
  text: string
}

export interface FindResult {
  page: number
  ranges: TextRange[]
  /** Form fields and text boxes that hold a match. They are marked as a whole. */
  boxes: TextBox[]
  /** The texts of the first few. */
  samples: string[]
}

export interface Findings {
  found: FindResult[]
  /** Pages that show something but have no text to search, such as scans, and damaged ones. */
  unsearched: number[]
}

export const countOf = ({ ranges, boxes }: FindResult) => ranges.length + boxes.length

const SAMPLES = 3
/** A sound expression is through with a page in milliseconds. */
const PAGE_LIMIT_MS = 5000

/** The expressions must be global. They run in a worker of their own, which can be ended. */
export function findForRedaction(doc: Doc, expressions: RegExp[], job: Job): Promise<Findings> {
  return withEngine(async matcher => {
    const findings: Findings = { found: [], unsearched: [] }
    for (let page = 0; page < doc.count; page++) {
      job.step(page, doc.count)
      const text = await searchableText(doc, page)
      if (!text) findings.unsearched.push(page)
      if (!doc.canDraw(page)) continue
      const readings = text ? readingsOf(text) : []
      const allBoxes = await textBoxes(doc, page)
      const texts = [...readings, ...allBoxes].map(({ text }) => text)
      const matches = await matchInTime(matcher, texts, expressions, job.signal)
      const ranges = matchedRanges(readings, matches)
      const boxes = allBoxes.filter((_, i) => matches[readings.length + i]!.length)
      const samples = [
        ...ranges.slice(0, SAMPLES).map(range => textOf(text!, ...range)),
        ...boxes.map(box => box.text)
      ].slice(0, SAMPLES)
      if (samples.length) findings.found.push({ page, ranges, boxes, samples })
    }
    return findings
  })
}

/** Asked of the engine itself: the document would keep the text of every page. */
async function searchableText(doc: Doc, page: number): Promise<PageText | null> {
  try {
    const text = await doc.engine.call('pageText', doc.id, page)
    if (text.chars.some(char => char.trim())) return text
    const isBlank = !(await doc.engine.call('objects', doc.id, page)).length
    return isBlank ? text : null
  } catch (failure) {
    if (failure instanceof EngineError && failure.code === 'refused') return null
    throw failure
  }
}

const TEXT_FIELDS: number[] = [FIELD.TEXT, FIELD.COMBO, FIELD.LIST]

async function textBoxes({ engine, id }: Doc, page: number): Promise<TextBox[]> {
  const annots = await engine.call('annots', id, page)
  const hasFields = annots.some(({ type }) => type === WIDGET)
  const answers = (hasFields ? await engine.call('pageFields', id, page) : [])
    .filter(({ field }) => TEXT_FIELDS.includes(field.type))
    .map(({ rect, field }) => ({ rect, contents: field.value }))
  return [...annots.filter(({ type }) => type === FREE_TEXT), ...answers].flatMap(
    ({ rect, contents }) => (contents ? { rect: fromE(rect), text: contents } : [])
  )
}

async function matchInTime(
  matcher: Engine,
  texts: string[],
  expressions: RegExp[],
  signal: AbortSignal
) {
  signal.throwIfAborted()
  // Ending the worker fails its request quietly.
  const stop = () => matcher.terminate()
  let isTooSlow = false
  const timer = setTimeout(() => {
    isTooSlow = true
    stop()
  }, PAGE_LIMIT_MS)
  signal.addEventListener('abort', stop)
  try {
    return await matcher.call('matchTexts', texts, expressions)
  } catch (failure) {
    throw isTooSlow
      ? new Refusal('That pattern takes too long to search with. Try a simpler one.')
      : failure
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', stop)
  }
}
