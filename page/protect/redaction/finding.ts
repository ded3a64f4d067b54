// Searching all pages for what is to be redacted.
import { joinedRanges } from '../../../common/text-readings'
import type { SearchedTexts } from '../../../engine/redaction/searched-texts'
import type { PageText } from '../../../engine/types'
import { ocrDoubts } from '../../convert/ocr/doubts'
import type { Doc } from '../../core/document/doc'
import { mustHaveFilePages } from '../../core/document/file-pages'
import { type TextRange, textOf } from '../../core/document/text-geometry'
import { noneUnread, readOrNote, type UnreadPages } from '../../core/document/unread-pages'
import { Refusal } from '../../core/errors'
import type { Job } from '../../core/job'
import { type Ask, withWorker } from '../../core/task-worker'
import type { Tasks } from './finding-tasks'
import { type BoxMatch, placedMisread } from './misread'
import type { RedactSearch } from './patterns'
import { noteUnclearPage, searchableText } from './searchable'

export interface FindResult {
  page: number
  ranges: TextRange[]
  /** Fields, text boxes and stamps that show a match. They are marked as a whole. Misread text is here too. */
  boxes: BoxMatch[]
  /** The texts of the first few. */
  samples: string[]
}

export interface Findings {
  found: FindResult[]
  unread: UnreadPages
  /** Matches that no page shows: in comments, and where links lead. */
  unseen: string[]
}

export const countOf = ({ ranges, boxes }: FindResult) => ranges.length + boxes.length

const SAMPLES = 3
/** A sound expression is through with a page in milliseconds. */
const PAGE_LIMIT_MS = 5000
const WORKER = { script: 'find-redact.js', crashed: 'The search stopped unexpectedly.' }

/** One page is matched in a worker while the engine reads the next one. */
export async function findForRedaction(
  doc: Doc,
  search: RedactSearch,
  job: Job
): Promise<Findings> {
  // The pages in the file only say "Please wait", and nothing would be found.
  mustHaveFilePages(doc, 'edit')
  const { list, options, lines, kinds, typed } = search
  const unread = noneUnread()
  const found: FindResult[] = []
  const unseen = new Set<string>()
  const doubts = ocrDoubts(doc)
  const read = <Result>(page: number, ask: () => Promise<Result>) =>
    readOrNote(doc, page, unread, ask)
  return withWorker(WORKER, job, async (ask: Ask<Tasks>) => {
    await ask('start', [list, options])
    const add = (page: number, text: PageText | null, ranges: TextRange[], boxes: BoxMatch[]) => {
      const samples = [
        ...ranges.slice(0, SAMPLES).map(range => textOf(text!, ...range)),
        ...boxes.map(box => box.text)
      ].slice(0, SAMPLES)
      if (samples.length) found.push({ page, ranges, boxes, samples })
    }
    let last: PageText | null = null
    const matchPage = async (page: number, text: PageText | null, texts: SearchedTexts) => {
      const own = doubts.filter(doubt => doubt.page === page)
      const answer = ask('match', [page, text, texts, own])
      // Only an expression of the user's may never come back. Very full pages take their time.
      const matches = await (list.custom.trim() ? inTime(answer) : answer)
      if (matches.before.length) {
        const known = found.at(-1)?.page === page - 1 ? found.pop() : undefined
        const ranges = joinedRanges([...(known?.ranges ?? []), ...matches.before])
        add(page - 1, last, ranges, known?.boxes ?? [])
      }
      last = text
      const misread = await read(page, () =>
        placedMisread(doc, page, matches.misread, text, matches.ranges)
      )
      const boxes = [...matches.boxes, ...(misread ?? [])]
      if (matches.isUnclear) noteUnclearPage(unread, page)
      for (const match of matches.unseen) unseen.add(match)
      add(page, text, matches.ranges, boxes)
    }
    let matching = Promise.resolve()
    for (let page = 0; page < doc.count; page++) {
      job.step(page, doc.count)
      const text = await searchableText(doc, page, unread)
      const plain = text?.chars.join('') ?? ''
      const needsParts =
        !!list.custom.trim() || (typed.length > 0 && doubts.some(doubt => doubt.page === page))
      const texts = doc.canDraw(page)
        ? await read(page, () =>
            doc.engine.call('searchedTexts', doc.id, page, plain, lines, kinds, needsParts)
          )
        : null
      await matching
      if (!texts) continue
      if (texts.hasFailed && !unread.failed.includes(page)) unread.failed.push(page)
      matching = matchPage(page, text, texts)
      // Whoever waits for it, after the next page, hears of a failure.
      matching.catch(() => {})
    }
    await matching
    return { found, unread, unseen: [...unseen] }
  })
}

/** Whoever refuses ends the worker. */
async function inTime<Result>(answer: Promise<Result>): Promise<Result> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<never>((_, reject) => {
    const tooLong = new Refusal('That pattern takes too long to search with. Try a simpler one.')
    timer = setTimeout(reject, PAGE_LIMIT_MS, tooLong)
  })
  try {
    return await Promise.race([answer, late])
  } finally {
    clearTimeout(timer)
  }
}
