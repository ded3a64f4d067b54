/*
 * Runs the page search against a made-up document whose engine answers from a list of hit counts,
 * and notes which pages it was asked for. The search tests compare those requests with the state
 * left in `doc.search`: the order of pages, the total and the chosen hit. Some replace
 * `engine.call` to let a request crash or to hold answers back, which shows what happens between
 * two pages. The last tests need no document and check patterns, contexts and summaries by
 * themselves.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SearchHit } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc, SearchState } from '../../core/document/doc'
import { EngineError } from '../../core/document/engine-client'
import { clearSearch, hitAt, nextHit, runSearch, searchNotes } from './search'
import { contextOf, matchSummary, patternOf } from './search-places'

// Replaced for all the tests, so that none reaches the app's own `notify`.
app.notify = () => {}

/** A document whose pages hold this many hits; `asked` lists the pages searched. */
function docWith(hits: number[], page = 0) {
  // Filled by the engine below in the order of the calls, and returned so that a test can read it
  // after its search.
  const asked: number[] = []
  const doc = {
    id: 'a',
    count: hits.length,
    pages: hits.map(() => ({ w: 600, h: 800, rot: 0, label: '' })),
    pageVer: hits.map(() => 0),
    listeners: new Set<() => void>(),
    view: { page },
    search: null as SearchState | null,
    closed: false,
    goTo() {},
    // Calls the listeners at once, so a test sees their effect on the next line.
    touch() {
      for (const listener of this.listeners) listener()
    },
    engine: {
      async call(_op: string, _id: string, i: number): Promise<SearchHit[]> {
        asked.push(i)
        // A negative count stands for a page that can't be read. It is in `asked` all the same.
        // The count is looked up at each call, so a test can change `hits` between searches.
        if (hits[i]! < 0) throw new Error('This page is damaged.')
        // `start` is the number of the hit on its page, by which a test can tell one hit from
        // another.
        return Array.from({ length: hits[i]! }, (_, start) => ({
          start,
          count: 1,
          rects: [],
          context: ''
        }))
      }
    }
  }
  return { doc: doc as unknown as Doc, asked }
}

test('a search starts at the page being read and keeps its first hit there', async () => {
  const { doc, asked } = docWith([2, 0, -1, 1, 3], 2)
  await runSearch(doc, 'words')
  // From page 2 to the end, then around to the pages before it.
  assert.deepEqual(asked, [2, 3, 4, 0, 1])
  assert.deepEqual(
    doc.search?.results.map(({ page }) => page),
    [0, 3, 4]
  )
  // The hits of page 1 came in later and stand before it.
  assert.equal(hitAt(doc, doc.search!.index)?.page, 3)
  // 2 + 0 + 1 + 3: the damaged page adds nothing and doesn't stop the search.
  assert.equal(doc.search?.total, 6)
  // The sentence counts pages from 1, so index 2 is page 3.
  assert.deepEqual(searchNotes(doc), ['The text of page 3 could not be read. Look at it yourself.'])
  assert.ok(doc.search?.done && !doc.search.running)
})

test('after an edit the words are looked for again', async () => {
  const hits = [2, 3]
  const { doc } = docWith(hits)
  await runSearch(doc, 'words')
  // One step back from the first of five hits leads to the last, index 4.
  nextHit(doc, -1)
  // The page loses two hits and gets a new version, and only then do the listeners hear of it.
  hits[1] = 1
  doc.pageVer[1]!++
  doc.touch()
  assert.equal(doc.search?.done, false)
  // The renewed search gives the test no promise to wait for, so `done` is looked at every 10 ms.
  while (!doc.search?.done) await new Promise(resolve => setTimeout(resolve, 10))
  // Now there are 2 + 1 hits. Index 4 is gone, and the last one left, 2, is chosen.
  assert.deepEqual([doc.search.total, doc.search.index], [3, 2])
})

test('a page is searched again when the engine had to start anew', async () => {
  const { doc, asked } = docWith([1, 2])
  const { call } = doc.engine
  // Stands in for a new start of the engine: it puts the working `call` back, then runs the task
  // it was given.
  doc.inTurn = async task => {
    doc.engine.call = call
    return task()
  }
  doc.engine.call = async () => {
    throw new EngineError('The PDF engine stopped', 'crash')
  }
  await runSearch(doc, 'words')
  // The crashed request went to the replaced `call` and isn't in `asked`, so both pages are there
  // once.
  assert.deepEqual([asked, doc.search?.total], [[0, 1], 3])
})

test('the engine gets the next page before the window has taken the hits of the last', async () => {
  const { doc, asked } = docWith([1, 1, 1])
  const engine = doc.engine as unknown as { call(...request: unknown[]): unknown }
  const { call } = engine
  // Each request waits here until the test lets it go.
  const waiting: (() => void)[] = []
  engine.call = async (...request) => {
    await new Promise<void>(answer => waiting.push(answer))
    return call(...request)
  }
  const search = runSearch(doc, 'words')
  // Nothing has been awaited yet: both requests went out within the call of `runSearch`.
  assert.equal(waiting.length, 2)
  while (!doc.search?.done) {
    waiting.shift()?.()
    // A timer lets all promises that are ready run before the next answer is given.
    await new Promise(resolve => setTimeout(resolve))
  }
  await search
  assert.deepEqual([asked, doc.search.total], [[0, 1, 2], 3])
})

test('the hit that was chosen during a search stays chosen', async () => {
  const { doc } = docWith([4, 0, 3], 2)
  const search = runSearch(doc, 'words')
  // Waits no longer than needed, so that the step to the next hit falls between page 2 and the
  // pages still to come.
  while (!doc.search?.total) await Promise.resolve()
  nextHit(doc, 1)
  await search
  const { page, hit } = hitAt(doc, doc.search!.index)!
  // The second hit of page 2 had index 1. The four hits of page 0 came before it later, which
  // makes it 5.
  assert.deepEqual([page, hit.start], [2, 1])
})

test('blank words ask the engine nothing', async () => {
  const { doc, asked } = docWith([1, 1])
  await runSearch(doc, '  ')
  assert.deepEqual([doc.search?.done, doc.search?.running, asked.length], [true, false, 0])
})

test('a newer search, or none, stops the older one', async () => {
  const { doc, asked } = docWith(Array(50).fill(1))
  const old = runSearch(doc, 'old')
  await runSearch(doc, 'new')
  await old
  assert.equal(doc.search?.query, 'new')
  assert.equal(doc.search?.total, 50)
  // 50 requests for the new words, and at most two that the old search had already sent.
  assert.ok(asked.length <= 52)
  const cleared = runSearch(doc, 'again')
  clearSearch(doc)
  await cleared
  assert.equal(doc.search, null)
})

test('moving between hits goes around the ends', async () => {
  const { doc } = docWith([1, 2])
  // Without a search this must do nothing rather than throw.
  nextHit(doc, 1)
  await runSearch(doc, 'words')
  nextHit(doc, -1)
  assert.equal(doc.search?.index, 2)
  nextHit(doc, 1)
  assert.equal(doc.search?.index, 0)
})

/**
 * Flag 1 matches case and 2 asks for whole words. "caf" isn't a whole word in "café", though `\b`
 * would see an end before the "é". A dot in the words stands for itself.
 */
const PATTERNS: [words: string, flags: number, text: string, found: boolean][] = [
  ['cat', 0, 'Concatenate', true],
  ['cat', 2, 'concatenate', false],
  ['caf', 2, 'café', false],
  ['Cat', 1, 'cat', false],
  ['a.b (c)', 0, 'A.B (C)', true],
  ['a.b', 0, 'axb', false]
]
for (const [words, flags, text, found] of PATTERNS)
  test(`"${words}" with flags ${flags} in "${text}"`, () =>
    assert.equal(patternOf(words, flags).test(text), found))

test('the context of a match', () => {
  const text = `${'x'.repeat(50)} the\n word ${'y'.repeat(60)}`
  // "word" is at 56, so the cut goes from 26 to 100: 24 of the 50 x, and 39 y after the space.
  assert.equal(contextOf(text, /word/), `…${'x'.repeat(24)} the word ${'y'.repeat(39)}`)
  assert.equal(contextOf('the word', /word/), 'the word')
  // Of the first 80 characters, the line break and the space after it become one.
  assert.equal(contextOf(text, /none/).length, 79)
})

test('a summary counts in words', () => {
  const results = [{ page: 0, hits: [] }]
  assert.equal(matchSummary({ total: 1, results }), '1 match on 1 page')
  assert.equal(
    matchSummary({ total: 3, results: [...results, ...results] }),
    '3 matches on 2 pages'
  )
})
