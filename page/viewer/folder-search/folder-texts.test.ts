/*
 * Checks the finding of words and the keeping of texts on plain strings and invented file facts,
 * without a window or a real PDF. Each row of the table becomes a test of its own. The index tests
 * hand the bytes from `finished` to a new `FolderTexts`, as one search leaves them to the next.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { noneUnread } from '../../core/document/unread-pages'
import { FolderTexts, hitsIn, parsed } from './folder-texts'

const PLAIN = { matchCase: false, whole: false }
const FOUND: [
  what: string,
  text: string,
  words: Parameters<typeof hitsIn>[2],
  matches: string[]
][] = [
  ['over a line break', 'a red\r\n  Apple', { ...PLAIN, query: 'red apple' }, ['red Apple']],
  [
    'in a hyphenated word',
    'consec\ufffetetur',
    { ...PLAIN, query: 'consectetur' },
    ['consectetur']
  ],
  ['with signs of a pattern', 'a.b (c) axb', { ...PLAIN, query: 'a.b (' }, ['a.b (']],
  ['in its case only', 'Pear pear', { ...PLAIN, query: 'pear', matchCase: true }, ['pear']],
  ['as whole words', 'spears, pear; Pearé', { ...PLAIN, query: 'pear', whole: true }, ['pear']]
]
for (const [what, text, words, matches] of FOUND)
  test(`words are found ${what}`, () =>
    assert.deepEqual(
      hitsIn('a.pdf', [text], words).map(({ match }) => match),
      matches
    ))

test('a page gives 20 hits at most, each with the whole words around it', () => {
  const hits = hitsIn('a.pdf', ['', `${'x'.repeat(60)}${'pear '.repeat(30)}`], {
    ...PLAIN,
    query: 'pear'
  })
  assert.equal(hits.length, 20)
  const { page, before, after } = hits[0]!
  // The 50 characters before have no space, so nothing is cut there. Those after are ten times "
  // pear", and the last is dropped because the text goes on.
  assert.deepEqual([page, before, after], [1, 'x'.repeat(50), ' pear'.repeat(9)])
})

test('an index knows unchanged files only, and forgets those that are gone', () => {
  const facts = { size: 5, mtime: 7.25 }
  const texts = new FolderTexts('/docs', null)
  for (const file of ['/docs/a.pdf', '/docs/b.pdf', '/docs/in/c.pdf', '/docs/__proto__'])
    texts.keep(file, facts, { pages: [file], unread: noneUnread() })
  // The search isn't deep, so the missing b.pdf is forgotten, but c.pdf in the inner folder stays.
  const stored = texts.finished(['/docs/a.pdf', '/docs/__proto__'], false)!
  const { files, built } = parsed(stored)!
  assert.deepEqual(Object.keys(files), ['/docs/a.pdf', '/docs/in/c.pdf', '/docs/__proto__'])
  assert.match(built, /^\d{4}-\d\d-\d\dT.*\.\d{3}Z$/)

  const again = new FolderTexts('/docs', stored)
  assert.deepEqual(again.textOf('/docs/a.pdf', facts)?.pages, ['/docs/a.pdf'])
  assert.equal(again.textOf('/docs/a.pdf', { ...facts, mtime: 7.5 }), null)
  assert.equal(again.finished(Object.keys(files), true), null, 'nothing new to write')
  // A deep search that finds no files empties the index.
  assert.deepEqual(Object.keys(parsed(again.finished([], true))!.files), [])
})

test('a damaged index counts as none', () => {
  // The first two throw while being parsed or looked through; the third fails the check that pages
  // are strings.
  for (const text of ['', '{"folder":"/docs"}', '{"files":{"a":{"pages":[1]}}}'])
    assert.equal(parsed(new TextEncoder().encode(text)), null)
})
