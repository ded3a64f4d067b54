/*
 * Builds small pages from placed lines of text, has `sourcesOf` turn them into page sources, and
 * checks what becomes of them. Most tests run `toEpub`, unzip the bytes and search the parts'
 * markup with patterns; the last asks `headingsOf` directly. The options, the filler prose and the
 * `page` helper are shared.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { strFromU8, unzipSync } from 'fflate'
import { readXml } from '../../../../common/xml-reader'
import { type Placed, sourcesOf, stacked } from '../../../../tests/laid-out'
import { EXPORT_DEFAULTS, type WriterOptions } from '../kinds'
import { toEpub } from './epub'
import { headingsOf } from './headings'

/**
 * The title holds markup characters, so a part that took it in unescaped would fail to parse.
 */
const OPTIONS: WriterOptions = { ...EXPORT_DEFAULTS, title: 'A & <b>', author: 'Ann', lang: 'de' }
const all = (text: string, pattern: RegExp) => [...text.matchAll(pattern)].map(match => match[1])

const PROSE = stacked(
  Array.from({ length: 12 }, () => 'some words & more of them'),
  72,
  200
)
const page = (heading: string): Placed[] => [[heading, 72, 130, { size: 24 }], ...PROSE]

test('an e-book has a chapter for each large heading, and every part is listed', async () => {
  // A zip entry's header has 30 bytes, `PK` and 28 more, before its name. The pattern thus demands
  // `mimetype` as first entry, uncompressed and with no extra field; name and content end at byte
  // 58. Decoding as Latin-1 keeps one character per byte.
  const bytes = toEpub(await sourcesOf([page('One'), PROSE, page('Two <2>')]), OPTIONS)
  // A reader tells the type by the first bytes.
  assert.match(strFromU8(bytes.subarray(0, 60), true), /^PK.{28}mimetypeapplication\/epub\+zip/s)
  const parts = unzipSync(bytes)
  for (const [name, part] of Object.entries(parts))
    if (/(xml|xhtml|opf)$/.test(name)) assert.ok(readXml(part), name)
  const text = (name: string) => strFromU8(parts[`OEBPS/${name}`]!)
  assert.deepEqual(all(text('nav.xhtml'), /<a[^>]*>([^<]*)/g), ['One', 'Two &lt;2&gt;'])
  const listed = all(text('content.opf'), /href="([^"]*)/g).map(name => `OEBPS/${name}`)
  // The lookahead leaves out `content.opf`, which does not list itself.
  const stored = Object.keys(parts).filter(name => /^OEBPS.(?!content)/.test(name))
  assert.deepEqual(listed.sort(), stored.sort())
})

test('without headings a chapter spans at most eleven pages', async () => {
  const pages = Array.from({ length: 25 }, (_, i): Placed[] => [[`on ${i + 1}`, 72, 300]])
  const parts = unzipSync(toEpub(await sourcesOf(pages), OPTIONS))
  // First and last page number in each chapter: 25 pages split into 11, 11 and 3.
  const ends = [1, 2, 3].map(number => {
    const html = strFromU8(parts[`OEBPS/ch${number}.xhtml`]!)
    return [all(html, /on (\d+)/g)[0], all(html, /on (\d+)/g).at(-1)]
  })
  assert.deepEqual(ends, [
    ['1', '11'],
    ['12', '22'],
    ['23', '25']
  ])
})

test("no page's end interrupts a sentence, whatever stands there", async () => {
  const pages = [
    ['The committee that met in May has re-', 'viewed the new proposal for the bridge,'],
    ['but it put off its decision for a year.', 'It will meet again']
  ].map((lines, i): Placed[] => [
    ['The Bridge', 250, 40],
    ...stacked(lines, 72, 500),
    ['1 See the appendix.', 72, 700, { size: 7 }],
    [String(i + 4), 300, 760]
  ])
  // The second page's first line moves ahead of the first page's note, while the repeated head and
  // the numbers 4 and 5 vanish.
  const parts = unzipSync(toEpub(await sourcesOf(pages), OPTIONS))
  assert.deepEqual(all(strFromU8(parts['OEBPS/ch1.xhtml']!), /<p>(.*?)<\/p>/g), [
    'The committee that met in May has reviewed the new proposal for the bridge, but it put off its decision for a year.',
    '1 See the appendix.',
    'It will meet again',
    '1 See the appendix.'
  ])
})

test('running heads, numbers and single characters are no headings', async () => {
  const pages = ['A', '12', 'First part', 'Last part'].map((heading): Placed[] => [
    ['My report', 72, 40, { size: 24 }],
    ...page(heading)
  ])
  // Pages count from 0, so the third has index 2. `My report` is as large as the real headings, so
  // size alone cannot decide.
  const found = headingsOf(await sourcesOf(pages)).map(({ title, level, page }) => [
    title,
    level,
    page
  ])
  assert.deepEqual(found, [
    ['First part', 1, 2],
    ['Last part', 1, 3]
  ])
})
