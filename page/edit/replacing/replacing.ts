// Find and replace in the text of the pages. Edited blocks are set as the text editor sets them.

import { asSuperscript, SMALL } from '../../../common/raised-digits'
import { holdsCentre } from '../../../common/rects'
import { needsShaping } from '../../../common/scripts'
import { bareLetters } from '../../../common/words-pattern'
import type { BlockSource, RichRun } from '../../../engine/editing/editing-types'
import type { Rect, SearchHit } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import {
  noneUnread,
  noteTextless,
  readOrNote,
  type UnreadPages
} from '../../core/document/unread-pages'
import { Refusal } from '../../core/errors'
import type { Job } from '../../core/job'
import { type Ask, withWorker } from '../../core/task-worker'
import { type ContentBlock, pageBlocks } from '../blocks/blocks'
import { isTurnedLetter, otherText } from '../blocks/other-text'
import { verticalText } from '../blocks/vertical-text'
import { withMarksOnWords } from '../text/marked-words'
import { pageOverrun } from '../text/overrun'
import { mergeRuns, runText } from '../text/rich-runs'
import { changePages, findAgain, type PageChanges, sourceOf } from '../text/set-text'
import type { FindSpec, Found } from './matching'
import type { Tasks } from './worker'

export type { FindSpec } from './matching'

export interface FindMatch {
  /** Page, block and number within the block, joined by ":". */
  key: string
  doc: Doc
  page: number
  text: string
  before: string
  after: string
  /** Why it can't be replaced. */
  fixed?: string
}

export interface ReplaceResult {
  count: number
  /** Those that were left, because their text can't be changed. */
  skipped: { page: number; reason: string }[]
  /** The words for which a similar font had to stand in. */
  substituted: string[]
  /** The pages on which the new text runs into something else. */
  overrun: number[]
  unread: UnreadPages
}

/** Texts to search, and what they are found to hold. */
export type Search = (texts: string[], spec: FindSpec, replace?: string) => Promise<Found[][]>

export const MOST_MATCHES = 2000
const CONTEXT = 32
/** A pattern that takes longer on one page would take for ever. */
const LIMIT_MS = 5000
const WORKER = { script: 'replace.js', crashed: 'The search stopped unexpectedly.' }

/** Lets `work` search in a worker that ends with it. */
export function withSearch<Result>(
  job: Job,
  work: (search: Search) => Promise<Result>
): Promise<Result> {
  return withWorker(WORKER, job, (ask: Ask<Tasks>) =>
    work(async (texts, spec, replace = '') => {
      let timer: ReturnType<typeof setTimeout> | undefined
      const late = new Promise<never>((_, reject) => {
        const tooLong = new Refusal('That pattern takes too long on this text. Try a simpler one.')
        timer = setTimeout(reject, LIMIT_MS, tooLong)
      })
      try {
        return await Promise.race([ask('search', [texts, spec, replace]), late])
      } finally {
        clearTimeout(timer)
      }
    })
  )
}

/** Glyphs of ligatures, for example, whose letters only an exact reading tells. */
const UNTOLD = /(?![\t\r\n])[\p{Cc}\ufffd\ufffe]/u

interface SearchedText {
  /** Unique on its page. */
  id: string
  text: string
  /** As it is searched, with the numbers of footnotes as superscript digits. */
  noted?: string
  /** None when the text can't be changed. */
  own?: { block: ContentBlock; runs: RichRun[] }
  /** Why the text at an offset can't be changed. */
  reasonAt?(offset: number): string
}

/** The texts in which the search may find something: reading one exactly takes time. */
async function pageTexts(
  doc: Doc,
  page: number,
  { find, regex }: FindSpec
): Promise<SearchedText[]> {
  const letters = bareLetters(find)
  const { objs, blocks: all } = await pageBlocks(doc, page)
  const vertical = verticalText(objs)
  const mayMatch = (block: ContentBlock) => {
    const { kind, text, ks, lines } = block
    return (
      kind === 'text' &&
      !isTurnedLetter(block) &&
      !vertical.has(ks[0]!) &&
      (regex ||
        needsShaping(text) ||
        UNTOLD.test(text) ||
        lines.some(({ isMixed }) => isMixed) ||
        bareLetters(text).includes(letters))
    )
  }
  const blocks = all.filter(mayMatch)
  const other = await otherText(doc, page)
  const others = other ? [{ id: 'other', ...other }] : []
  if (!blocks.length) return others
  const sources: BlockSource[] = []
  for (const block of blocks) sources.push(await sourceOf(doc, page, block))
  const read = await doc.engine.call('readBlocks', doc.id, page, sources)
  const texts = blocks.map((block, i): SearchedText => {
    const { id, text } = block
    const runs = read[i]!
    return typeof runs === 'string'
      ? { id, text, reasonAt: () => runs }
      : { id, text: runText(runs), noted: notedText(runs), own: { block, runs } }
  })
  return [...texts, ...others]
}

/** Digits that stand raised or small at a word are no part of it. */
const notedText = (runs: RichRun[]) =>
  runs
    .map(({ text, script, size }, i) => {
      const isSmall = [runs[i - 1], runs[i + 1]].some(other => other && size < SMALL * other.size)
      return script || isSmall ? asSuperscript(text) : text
    })
    .join('')

const NOT_AS_IT_READS =
  'This text cannot be replaced: the page does not store its letters as they are read.'

/** What only the engine finds can't be replaced. */
const asFixed = (hits: SearchHit[]): SearchedPage => ({
  texts: hits.map(({ context }, i) => ({
    id: `read${i}`,
    text: context,
    reasonAt: () => NOT_AS_IT_READS
  })),
  found: hits.map(({ context }) => [{ start: 0, end: context.length, by: '' }])
})

/** Whether all parts of a word lie in one block. */
const isWithin = ({ rects }: SearchHit, block: Rect) =>
  rects.every(rect => holdsCentre(block, rect))

interface SearchedPage {
  texts: SearchedText[]
  /** By text. */
  found: Found[][]
}

/** What the blocks of a page have of it; where that is nothing, what its text has, which can't be changed. */
async function searchPage(
  doc: Doc,
  page: number,
  unread: UnreadPages,
  search: Search,
  spec: FindSpec,
  replace?: string
): Promise<SearchedPage> {
  const searchIn = async (texts: SearchedText[]): Promise<SearchedPage> => ({
    texts,
    found: await search(
      texts.map(({ text, noted }) => (spec.regex ? text : (noted ?? text))),
      spec,
      replace
    )
  })
  const own = await searchIn(
    (await readOrNote(doc, page, unread, () => pageTexts(doc, page, spec))) ?? []
  )
  const asRead = async (): Promise<SearchedPage> => {
    const { find, matchCase, whole, regex } = spec
    const flags = (matchCase ? 1 : 0) + (whole ? 2 : 0)
    const hits = regex ? [] : await doc.engine.call('search', doc.id, page, find, flags)
    const left: SearchHit[] = []
    for (const [i, { text, own: edited }] of own.texts.entries()) {
      const inBlock = edited ? hits.filter(hit => isWithin(hit, edited.block.box)) : []
      if (inBlock.length <= own.found[i]!.length) continue
      const [parted] = await search([text], { ...spec, parted: true }, replace)
      if (parted!.length === inBlock.length) own.found[i] = parted!
      else if (!own.found[i]!.length) left.push(...inBlock)
    }
    if (own.found.some(({ length }) => length)) {
      const others = asFixed(left)
      return {
        texts: [...own.texts, ...others.texts],
        found: [...own.found, ...others.found]
      }
    }
    if (!regex && !hits.length) return own
    const { chars } = await doc.engine.call('pageText', doc.id, page)
    const text = chars.join('').replace(/\n+/g, '\n')
    const read = await searchIn([{ id: 'read', text, reasonAt: () => NOT_AS_IT_READS }])
    // Words that a table's cells have broken are found by the engine alone.
    return read.found[0]!.length ? read : asFixed(hits)
  }
  return (await readOrNote(doc, page, unread, asRead)) ?? own
}

const keyOf = (page: number, { id }: SearchedText, n: number) => `${page}:${id}:${n}`

/** The first matches on these pages, at most `limit`. Pages that can't be searched are noted in `unread`. */
export async function findMatches(
  doc: Doc,
  spec: FindSpec,
  pages: number[],
  search: Search,
  job: Job,
  limit = MOST_MATCHES,
  unread = noneUnread()
): Promise<FindMatch[]> {
  const matches: FindMatch[] = []
  for (const [done, page] of pages.entries()) {
    job.step(done, pages.length)
    const { texts, found } = await searchPage(doc, page, unread, search, spec)
    for (const [b, searched] of texts.entries())
      for (const [n, { start, end }] of found[b]!.entries()) {
        const { text, reasonAt } = searched
        matches.push({
          key: keyOf(page, searched, n),
          doc,
          page,
          text: oneLine(text.slice(start, end)),
          before:
            (start > CONTEXT ? '…' : '') + oneLine(text.slice(Math.max(0, start - CONTEXT), start)),
          after: oneLine(text.slice(end, end + CONTEXT)) + (end + CONTEXT < text.length ? '…' : ''),
          fixed: reasonAt?.(start)
        })
      }
    if (matches.length >= limit) break
  }
  if (!matches.length) await noteTextless(doc, pages, unread)
  return matches.slice(0, limit)
}

const oneLine = (text: string) => text.replace(/\u00ad/g, '').replace(/\s/g, ' ')

/** The pages that are written at once: Cancel works between them. */
const PAGES_AT_ONCE = 20

/** Replaces the matches of these keys, or all, as one undo step. */
export async function replaceMatches(
  doc: Doc,
  spec: FindSpec,
  replace: string,
  pages: number[],
  search: Search,
  job: Job,
  only?: ReadonlySet<string>
): Promise<ReplaceResult> {
  const unread = noneUnread()
  const result: ReplaceResult = { count: 0, skipped: [], substituted: [], overrun: [], unread }
  const chosen = only && new Set(Array.from(only, key => Number.parseInt(key, 10)))
  const visited = pages.filter(page => !chosen || chosen.has(page))
  if (!visited.length) return result
  const edits: PageChanges[] = []
  /** The pages whose text grows. */
  const grown = new Set<number>()
  for (const [done, page] of visited.entries()) {
    job.step(done, 2 * visited.length)
    const { texts, found } = await searchPage(doc, page, unread, search, spec, replace)
    const changes: PageChanges['changes'] = []
    for (const [b, searched] of texts.entries()) {
      const wanted = found[b]!.filter((_, n) => !only || only.has(keyOf(page, searched, n)))
      if (!wanted.length) continue
      const { own, reasonAt } = searched
      if (!own)
        result.skipped.push(...wanted.map(({ start }) => ({ page, reason: reasonAt!(start) })))
      else {
        result.count += wanted.length
        if (wanted.some(({ start, end, by }) => by.length > end - start)) grown.add(page)
        changes.push([own.block, { runs: withReplaced(own.runs, wanted) }])
      }
    }
    if (changes.length) edits.push({ page, changes, before: (await pageBlocks(doc, page)).objs })
  }
  if (!result.count && !result.skipped.length) await noteTextless(doc, visited, unread)
  if (!edits.length) return result
  const write = async () => {
    for (let at = 0; at < edits.length; at += PAGES_AT_ONCE) {
      job.step(edits.length + at, 2 * edits.length)
      const some = edits.slice(at, at + PAGES_AT_ONCE)
      result.substituted.push(...(await changePages(doc, withoutEmptied(some))))
      for (const { page, changes, before } of some)
        for (const [block] of changes.filter(isEmptied)) {
          const { ks } = findAgain(block, before, await doc.engine.call('objects', doc.id, page))
          await doc.engine.call('deleteObjects', doc.id, page, ks)
        }
    }
  }
  const changed = edits.map(({ page }) => page)
  await doc.change(`Replace "${spec.find}"`, () => withMarksOnWords(doc, changed, write), changed)
  for (const { page, before } of edits)
    if (grown.has(page) && (await pageOverrun(doc, page, before))) result.overrun.push(page)
  return result
}

/** Nothing is left of the text: the block goes. */
const isEmptied = ([, { runs }]: PageChanges['changes'][number]) =>
  !runs.some(({ text }) => text.trim())

const withoutEmptied = (pages: PageChanges[]) =>
  pages
    .map(one => ({ ...one, changes: one.changes.filter(change => !isEmptied(change)) }))
    .filter(({ changes }) => changes.length)

/** The runs with each match replaced; new text looks like the first character that it replaces. */
function withReplaced(runs: RichRun[], found: Found[]): RichRun[] {
  const made: RichRun[] = []
  const left = [...found]
  let at = 0
  for (const run of runs) {
    let text = ''
    for (const char of run.text) {
      if (left[0] && at >= left[0].end) left.shift()
      const match = left[0]
      if (match && at >= match.start) text += at === match.start ? match.by : ''
      else text += char
      at += char.length
    }
    if (text) made.push({ ...run, text })
  }
  return mergeRuns(made)
}
