/*
 * Tests the comparison from its smallest part upwards: the edit script, the changes between words,
 * whole versions with headers and notes, the pairing of pages and the drawn report. Some tests
 * make up bare words with just a text and a page, which is enough for compareWords. Others write a
 * PDF, open it in the engine and turn its packed text into words, because line ends, type sizes
 * and places matter there. Those read one version completely before they open the next under the
 * same id.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { deflateSync } from 'node:zlib'
import { diff } from '../../../common/diff'
import type { OpenDocuments } from '../../../engine/open-documents'
import { OPS } from '../../../engine/ops'
import { startDocuments } from '../../../engine/testing'
import { judge, needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { compareVersions } from './asides'
import { pairsByText } from './page-pairs'
import { drawReport } from './visual-report'
import { compareWords, pageWords } from './word-diff'

/**
 * An edit is its kind, then start and end in the old text, then start and end in the new, ends not
 * included. From "ab" to "abcd", "insert,2,2,2,4" takes nothing at 2 and adds the new letters 2
 * and 3.
 */
const EDITS: [string, string, string[]][] = [
  ['', '', []],
  ['abc', 'abc', []],
  ['abc', 'axc', ['replace,1,2,1,2']],
  ['ab', 'abcd', ['insert,2,2,2,4']],
  ['abcd', 'xbyzd', ['replace,0,1,0,1', 'replace,2,3,2,4']],
  ['abcd', 'bcde', ['delete,0,1,0,0', 'insert,4,4,3,4']]
]

for (const [a, b, edits] of EDITS)
  test(`"${a}" to "${b}"`, () => assert.deepEqual(diff([...a], [...b])?.map(String), edits))

test('the script is the shortest, and is refused beyond the limit', () => {
  const [a, b] = [[...'abcabba'], [...'cbabac']]
  // The longest common run of letters in order has 4, so 7 - 4 = 3 letters go and 6 - 4 = 2 come.
  // That is 5 edits: a limit of 4 gives null and 5 is just enough.
  assert.equal(diff(a, b, 4), null)
  const changed = [...a]
  // Applied from the last edit to the first, since each splice shifts the positions behind it.
  for (const [, a0, a1, b0, b1] of diff(a, b, 5)!.reverse())
    changed.splice(a0, a1 - a0, ...b.slice(b0, b1))
  assert.deepEqual(changed, b)
})

test('documents that differ too much are compared page by page', () => {
  const words = (page: number, stem: string, length: number) =>
    Array.from({ length }, (_, i) => ({ w: stem + i, page, rects: [] }))
  const older = [...words(0, 'a', 1100), ...words(1, 'b', 1100)]
  // The newer version has no words on page 2. Page 3 has no partner, so its words are an insertion
  // placed at page 1, the last of the older version.
  const newer = [...words(0, 'c', 1100), ...words(1, 'd', 1100), ...words(3, 'e', 2)]
  assert.deepEqual(
    compareWords(older, newer).map(it => [it.kind, it.oldPage, it.newPage, it.newWords.length]),
    [
      ['replace', 0, 0, 1100],
      ['replace', 1, 1, 1100],
      ['insert', 1, 3, 2]
    ]
  )
})

/** Pages are parted by "|". */
const wordsOf = (text: string) =>
  text.split('|').flatMap((it, page) => it.split(' ').map(w => ({ w, page, rects: [] })))
/**
 * Writes a change as "old>new"; an insertion has nothing before the sign and a removal nothing
 * after it.
 */
const changesOf = (older: string, newer: string) =>
  compareWords(wordsOf(older), wordsOf(newer)).map(it => `${it.oldText}>${it.newText}`)

/**
 * The inserted pages share words with the text around them, such as "the" and "of", or "Chapter
 * 1". Matching those would break one insertion into several pieces.
 */
const PASSAGES: [string, string, string, string[]][] = [
  [
    'amid other edits',
    'a b|the end of it z',
    'x b|see the top of all|the end of it y',
    ['a>x', '>see the top of all', 'z>y']
  ],
  [
    'that begins like the next',
    'a|Chapter 1 old',
    'a|Chapter 1 new|Chapter 1 old',
    ['>Chapter 1 new']
  ]
]

for (const [name, older, newer, changes] of PASSAGES)
  test(`a page ${name} comes and goes in one piece`, () => {
    assert.deepEqual(changesOf(older, newer), changes)
    // The way back must give the same pieces with their sides swapped: ">Chapter 1 new" becomes
    // "Chapter 1 new>".
    assert.deepEqual(
      changesOf(newer, older),
      changes.map(it => it.split('>').reverse().join('>'))
    )
  })

test('pages behind a long new chapter do not count as changed', () => {
  const run = (stem: string, length: number) => Array.from({ length }, (_, i) => stem + i).join(' ')
  // The chapter's 5000 words far outnumber the 100 that stay, yet only "old", the chapter and
  // "end" may be reported.
  const [first, chapter, last] = [run('a', 50), run('n', 5000), run('z', 50)]
  assert.deepEqual(changesOf(`old ${first}|${last} end`, `new ${first}|${chapter}|${last}`), [
    'old>new',
    `>${chapter}`,
    'end>'
  ])
})

test('a long chapter that moved is one removal and one addition', () => {
  const run = (stem: string, length: number) => Array.from({ length }, (_, i) => stem + i).join(' ')
  // Moving the chapter costs 4500 words twice, moving the rest 6000 twice, so the chapter is the
  // one to be reported.
  const [first, chapter, rest] = [run('a', 50), run('n', 4500), run('z', 6000)]
  const changes = changesOf(`${first}|${chapter}|${rest}`, `${first}|${rest}|${chapter}`)
  assert.deepEqual(changes, [`${chapter}>`, `>${chapter}`])
})

test('an accent and a hyphen that are written in another way are the same', () => {
  const words = (line: string) => {
    const chars = [...line]
    // Boxes and sizes are all zero here: only the characters are to decide. A box takes four
    // numbers for each character, a size one.
    const rows = (each: number) => new Float32Array(each * chars.length)
    const flags = new Uint8Array(chars.length)
    const page = { n: chars.length, chars, boxes: rows(4), sizes: rows(1), flags, unreadable: 0 }
    return pageWords(page, 0)
  }
  // The second line has the accent as a character of its own and another hyphen sign, so it is one
  // character longer.
  assert.deepEqual(compareWords(words('café co-op'), words('cafe\u0301 co\u2010op')), [])
})

test('a word that another line end divides is the same word', async () => {
  const docs = await startDocuments()
  const read = async (...text: string[]) => {
    docs.open('doc', await makePdf([{ text }]))
    const page = OPS.packedPageText(docs, 'doc', 0)
    // The engine packs the characters into one string parted by null characters, while pageWords
    // takes them as an array.
    return pageWords({ ...page, chars: page.chars.split('\0') }, 0)
  }
  const older = await read('By the contrac-', 'tual terms of a well-', 'known house')
  // One hyphen belongs only to the line end and the other to the word itself; neither may show as
  // a change. "house" and "mouse" prove that real changes are still found.
  const newer = await read('By the contractual terms', 'of a well-known mouse')
  docs.closeAll()
  assert.deepEqual(
    compareWords(older, newer).map(it => [it.oldText, it.newText]),
    [['house', 'mouse']]
  )
})

test('a word that breaks across pages is the same word, whatever stands between its parts', async () => {
  const docs = await startDocuments()
  const read = async (...pages: string[][]) => {
    const file = await makePdf(
      pages.map(text => ({ text })),
      pdf => {
        // The page number at the foot stands between "lia-" and "bility" in the newer version, and
        // the word must be joined across it.
        for (const [i, page] of pdf.getPages().entries())
          page.drawText(`${i + 1}`, { x: 300, y: 30, size: 12 })
      }
    )
    docs.open('doc', file)
    return pages.flatMap((_, page) => {
      const text = OPS.packedPageText(docs, 'doc', page)
      return pageWords({ ...text, chars: text.chars.split('\0') }, page)
    })
  }
  const older = await read(['No claim is waived.', 'There is no liability for it.'], ['The end.'])
  const newer = await read(
    ['Every claim is waived.', 'There is no lia-'],
    ['bility for it.', 'The end.']
  )
  docs.closeAll()
  assert.deepEqual(
    compareVersions(older, newer).map(it => [it.oldText, it.newText]),
    [['No', 'Every']]
  )
})

const CLAUSE = 'Each party keeps this clause until the term ends. It binds both.'

/** Five lines a page, with a header, a note in small type and a page number. */
async function contract(
  docs: OpenDocuments,
  lines: string[],
  title: string,
  note: string,
  rotate = 0
) {
  // 12, 13 or 14 lines all make three pages, so the editions below change where lines fall but not
  // the number of pages.
  const pages = Array.from({ length: Math.ceil(lines.length / 5) }, (_, page) => ({
    text: [title, ...lines.slice(5 * page, 5 * page + 5)],
    rotate
  }))
  const bytes = await makePdf(pages, pdf => {
    // The note is known by its small type. The page numbers are known by counting along: "Page 1"
    // on page 0 and "Page 2" on page 1 both leave 1 when the page is subtracted, so they share a
    // form.
    pdf.getPage(0).drawText(note, { x: 72, y: 60, size: 8 })
    for (const [i, page] of pdf.getPages().entries())
      page.drawText(`Page ${i + 1}`, { x: 72, y: 30, size: 12 })
  })
  docs.open('doc', bytes)
  return pages.flatMap((_, page) => {
    const text = OPS.packedPageText(docs, 'doc', page)
    return pageWords({ ...text, chars: text.chars.split('\0') }, page)
  })
}

/**
 * The lines differ only in their number, so there are many equal words that could be matched
 * wrongly.
 */
const LINES = Array.from({ length: 13 }, (_, i) => `${i}. ${CLAUSE}`)
const NOTE = '1 See the rules of 2019.'

/**
 * A line added at place 2 pushes the last line of each full page onto the next. The changed header
 * is reported once for each of the three pages, the first time before the new line and then after
 * it.
 */
const EDITIONS: [string, string[], string, string, string[]][] = [
  ['a new line', LINES.toSpliced(2, 0, 'No pets.'), 'Lease', NOTE, ['>No pets.']],
  ['a line less', LINES.toSpliced(7, 1), 'Lease', NOTE, [`7. ${CLAUSE}>`]],
  [
    'another note, too',
    LINES.toSpliced(2, 0, 'No pets.'),
    'Lease',
    NOTE.replace('19', '21'),
    ['>No pets.', '2019.>2021.']
  ],
  [
    'another header, too',
    LINES.toSpliced(2, 0, 'No pets.'),
    'Rent',
    NOTE,
    ['Lease>Rent', '>No pets.', 'Lease>Rent', 'Lease>Rent']
  ]
]

for (const [i, [name, lines, title, note, changes]] of EDITIONS.entries())
  test(`${name} moves no header, page number or note of later pages`, async () => {
    const docs = await startDocuments()
    // Each edition is also tested with its pages turned differently: by 0, 90, 180 and 270
    // degrees.
    const older = await contract(docs, LINES, 'Lease', NOTE, 90 * i)
    const newer = await contract(docs, lines, title, note, 90 * i)
    docs.closeAll()
    assert.deepEqual(
      compareVersions(older, newer).map(it => `${it.oldText}>${it.newText}`),
      changes
    )
  })

test('the changes always turn the older words into the newer', () => {
  let seed = 1
  // The fixed seed gives the same 500 rounds in each run. The product stays below 2 to the power
  // of 53, so the numbers are exact.
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below
  // At most 13 words, four to a page, from just three different ones: many repeats, and sometimes
  // an empty version.
  const some = () =>
    Array.from({ length: random(14) }, (_, i) => ({
      w: 'abc'[random(3)]!,
      page: i >> 2,
      rects: []
    }))
  for (let round = 0; round < 500; round++) {
    const [older, newer] = [some(), some()]
    const changes = compareWords(older, newer)
    // Words are told apart as objects, not by their text, so the changes must hold the very
    // objects that were passed in. What no change holds must read the same on both sides.
    const marked = new Set(changes.flatMap(it => [...it.oldWords, ...it.newWords]))
    const kept = (words: typeof older) => words.filter(it => !marked.has(it)).map(it => it.w)
    assert.deepEqual(kept(older), kept(newer))
  }
})

/**
 * Pairs are written as older-newer, counted from zero, with a blank for no partner: "-1" is a new
 * page and "1-" a removed one. Pages with nothing in common are still paired in order.
 */
const PAIRS: [name: string, older: string, newer: string, pairs: string][] = [
  ['a page inserted', 'one 1|two 2|three 3', 'one 1|new 2|two 3|three 4', '0-0 -1 1-2 2-3'],
  ['a page removed, another changed', 'a|b|c|d', 'a|c|x', '0-0 1- 2-1 3-2'],
  ['nothing in common', 'a|b', 'c|d|e', '0-0 1-1 -2']
]
for (const [name, older, newer, pairs] of PAIRS)
  test(`pages are matched with ${name}`, () =>
    assert.equal(
      pairsByText(older.split('|'), newer.split('|'))
        .map(pair => pair.map(page => page ?? '').join('-'))
        .join(' '),
      pairs
    ))

test(
  'the report tells the same on its summary and above the pictures',
  needs('pdftotext'),
  async () => {
    const picture = {
      w: 1,
      h: 1,
      scale: 1 / 300,
      deflated: deflateSync(Uint8Array.of(255)),
      spots: []
    }
    // A share of 0.0001 is a hundredth of a percent, but must read as "about 1%" and not as no
    // change. Only the first page is unchanged.
    const pages = Array.from({ length: 33 }, (_, i) => ({
      ...picture,
      i,
      page: i,
      changed: i ? 0.0001 : 0
    }))
    // Nothing in its picture changed, but another size counts as a difference: 32 changed pages
    // and this one make 33 of 34.
    const resized = { ...pages[0]!, i: 33, page: 33, isResized: true }
    const text = judge('pdftotext', await drawReport([...pages, resized]), '-')
    assert.match(text, /33 of 34 pages look different:\s+Page 2: about 1% of the marks changed/)
    // The summary names 30 pages, 2 to 31, and counts the other 3; above the pictures each page is
    // told of, the unchanged one included.
    assert.match(
      text,
      /Page 31: .*\s+…and 3 more\.\s+Page 1 · no change seen\s+Page 2 · about 1% changed/
    )
    assert.match(text, /Page 34 · other page size/)
  }
)
