/*
 * Draws small pages with raw operators, rewrites their text as blocks and checks the result by its
 * objects, its content stream, its pixels or what pdftotext reads. All tests share one open
 * document, 'doc', which each new page replaces. Objects are addressed by their number `k` on the
 * page; a block source lists these numbers line by line, and reading and rewriting both take it.
 * The numbers hold only until the page changes, so sources are built anew from the objects after
 * each edit.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { groupBy } from '../../common/group-by'
import { type Rect, rightOf, unionRects } from '../../common/rects'
import { drawnPdf } from '../../tests/drawn-page'
import { judge, needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { PageStream } from '../content/page-stream'
import { readableFile } from '../file/document-edit'
import { Ref } from '../file/pdf-syntax'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { BlockSource } from './editing-types'

const docs = await startDocuments()
after(() => docs.closeAll())

const draw = async (content: string) => docs.open('doc', await drawnPdf({ content }))
/**
 * The text starts at (20, 250), and T* or the ' operator goes down 12 points, so lines stand at
 * 250, 238, 226 and so on. Where the first string is shown with ' too, it stands at 238.
 */
const text = (operators: string) => `BT /F1 10 Tf 12 TL 20 250 Td ${operators} ET`
const objects = () => OPS.objects(docs, 'doc', 0)

/** The page's first lines of text as a block, whose lines flow on from each other unless they are `broken`. */
function block(count = Number.POSITIVE_INFINITY, broken = false): BlockSource {
  // Lines are told apart by their exact baseline and keep the order in which they are painted.
  // Objects without a baseline, such as pictures and paths, are left out.
  const lines = new Map<number, number[]>()
  for (const { k, base } of objects())
    if (base) lines.set(base[1], [...(lines.get(base[1]) ?? []), k])
  // The first line is never soft, as nothing comes before it that it could flow on from.
  const all = Array.from(lines.values(), (ks, i) => ({ ks, bars: [], soft: i > 0 && !broken }))
  return { lines: all.slice(0, count), align: 0 }
}

const read = (source = block()) =>
  OPS.readBlock(docs, 'doc', 0, source)
    .map(run => run.text)
    .join('')

/**
 * Changes the first place where `from` occurs. The whole text is handed over as a single run
 * without any style, so the looks have to come from what was there. The default source is built
 * before the change.
 */
function replace(from: string, to: string, source = block()): void {
  OPS.rewriteBlock(docs, 'doc', 0, source, { runs: [{ text: read(source).replace(from, to) }] })
  // Saved and opened again, so that what follows judges the written file and not the state in
  // memory.
  docs.open('doc', docs.get('doc').save())
}

function contentStream(): string {
  const doc = docs.get('doc')
  return new PageStream(readableFile(doc), new Ref(doc.page(0).objectNumber!)).content.text
}

/**
 * The number between the strings moves the text by a little. A line that was written anew would
 * hardly have the same operator, so finding it unchanged shows that the line was left alone.
 */
const FIRST = '[(A) 80 (very first line of some words)] TJ'

test('fixing a word leaves every other line and all that follows as it was written', async () => {
  const paragraph = text(
    `${FIRST} (and a second line that is long)' (and then a third line follows it)' (to the end)'`
  )
  await draw(`${paragraph} BT /F1 10 Tf 20 100 Td (below) Tj ET`)
  const before = objects()
  // Four lines make the paragraph; the fifth, "below", is no part of the block and must not move
  // either.
  replace('second', 'secund', block(4))
  const now = objects()
  assert.equal(now[1].text, 'and a secund line that is long')
  // The objects from before the change are compared as they are, without marks, so those of the
  // new ones are dropped.
  const unmarked = now.map(({ marks: _, ...object }) => object)
  // Everything but the changed line has to agree in all other properties, also in number and
  // position.
  assert.deepEqual(unmarked.toSpliced(1, 1), before.toSpliced(1, 1))
  assert.ok(contentStream().includes(FIRST))
})

test('a line that a long address makes wider than the others widens none of them, and stays', async () => {
  const address = 'can read them at archive.example/minutes/of/all/meetings/since/1974'
  const lines = [
    'All notes of the last meeting are',
    'in the archive, where everybody',
    address,
    'and nobody has to ask for them.',
    'On paper they are only sent to',
    'members.'
  ]
  await draw(text(lines.map(line => `(${line})'`).join(' ')))
  // The second change is made to the result of the first: one near the end of the paragraph, then
  // one at its beginning that makes the lines below flow on.
  for (const [from, to] of [
    ['sent to', 'ever sent to'],
    ['All notes', 'All of the notes that somebody has taken']
  ] as const) {
    replace(from, to)
    // Only the address may reach beyond 190. If it set the width for the paragraph, the lines that
    // were filled anew would do so as well.
    const long = objects().filter(({ box }) => rightOf(box) > 190)
    assert.deepEqual(
      long.map(({ text }) => text),
      [address]
    )
  }
})

test('the longest line of a centred title stays one when a word of it changes', async () => {
  // Each Td counts from the start of the line before it, so the three lines begin at 20, 38 and
  // 83, which puts the shorter ones in the middle.
  const [first, second, last] = [
    '(Thesis for the degree of a doctor) Tj',
    '18 -12 Td (in applied sciences at the) Tj',
    '45 -12 Td (city of Ulm) Tj'
  ]
  await draw(text(`${first} ${second} ${last}`))
  // Alignment 1 is centred. The other tests use 0 for left, 2 for right and 3 for justified.
  replace('degree', 'grade', { ...block(), align: 1 })
  assert.equal(objects()[0]!.text, 'Thesis for the grade of a doctor')
})

test('what sticks out of a justified text stays as it is when other lines change', async () => {
  const full = '2 Tw (All of these words fill their line)'
  const formula = 'a + b + c + d + e + f + g = 2 z'
  // The formula has a word spacing of its own and stands between full lines, so that it is neither
  // the first nor the last of the paragraph.
  await draw(text(`${full} Tj ${full}' 2.2 Tw (${formula})' ${full}' ${full}' 0 Tw (and the end)'`))
  const shown = () => objects().map(({ text }) => text)
  const before = shown()
  replace('and the end', 'and here is the end')
  // Only the last line may differ. A formula that was wrapped or filled up with words would shift
  // the lines behind it.
  assert.deepEqual(shown(), before.with(-1, 'and here is the end'))
})

test('a paragraph ends at a line that alone is not stretched, or above a gap, though it seems to flow on', async () => {
  const full = '2 Tw (All of these words fill their line)'
  const short = '0 Tw (These words do not fill it, or end it.)'
  const words = 'All of these words fill their line'
  // Each case changes one thing. The unstretched line with a full stop ends the paragraph, and
  // without the stop it doesn't. A stretched line with a full stop flows on at the usual distance
  // of 12, but ends the paragraph when the next line is 13 below.
  for (const [last, gap, sign] of [
    [short, 12, '\n'],
    [short.replace('it.', 'it'), 12, ' '],
    [full.replace('line', 'lin.'), 12, ' '],
    [full.replace('line', 'lin.'), 13, '\n']
  ] as const) {
    // The other distance applies only between the line in question and the one after it; then the
    // leading goes back to 12.
    await draw(
      text(`${full} Tj ${full}' ${last}' ${gap} TL ${full}' 12 TL ${full}' 0 Tw (The end)'`)
    )
    const ended = /\((.*)\)/.exec(last)![1]
    // Within a paragraph the lines are joined by a space, and a new paragraph begins with a line
    // break.
    assert.equal(read(), `${words} ${words} ${ended}${sign}${words} ${words} The end`)
  }
})

test('justified text is known as such where a hyphen hangs over its edge', async () => {
  const full = '(All of these words fill their line)'
  const hanging = full.replace('line', 'line-')
  // Both second lines stick out by one character. A hyphen may hang over the edge of justified
  // text, but an "s" may not, so that text counts as flush left.
  for (const [second, align] of [
    [hanging, 3],
    [full.replace('line', 'lines'), 0]
  ] as const) {
    await draw(text(`2 Tw ${full} Tj ${second}' ${full}' 0 Tw (and here is the end)'`))
    assert.equal(OPS.screenText(docs, 'doc', 0, block()).align, align)
  }
})

test('the next bullet of a list is drawn and read behind the last entry, in the colour of the others', async () => {
  // Octal 225 is the bullet in the Windows encoding. It is an object of its own, in red, and the
  // words follow at 30 in black.
  const item = (y: number, words: string) =>
    `BT /F1 10 Tf 1 0 0 rg 20 ${y} Td (\\225) Tj ET BT /F1 10 Tf 0 g 30 ${y} Td (${words}) Tj ET `
  await draw(item(250, 'Keys') + item(238, 'Cans') + item(226, 'A photo'))
  // The bullet is typed as part of the one plain run, so its colour can only come from the bullets
  // above it.
  replace('A photo', 'A photo\n\u2022 Hoses', block(3, true))
  const shown = objects().map(({ text, color }) => `${text!.trim()} ${color}`)
  const [red, black] = ['#ff0000', '#000000']
  // The order counts as well: each bullet comes right before its words, also the new one at the
  // end.
  const entries = ['Keys', 'Cans', 'A photo', 'Hoses'].flatMap(words => [
    `\u2022 ${red}`,
    `${words} ${black}`
  ])
  assert.deepEqual(shown, entries)
})

test('lines beside a picture or a box keep leaving room for it when they are changed', async () => {
  const beside = "(Some words stand) Tj (beside a picture,)' (which is at their)'"
  // This line stands at 214, below the lower edge of the picture at 222, and so may use the full
  // width again.
  const below = "(side, and these go on below it to the edge.)'"
  // In each case the first number moves the text to the right and the second is the left edge of
  // the picture or box. The text stands to the left of it, then to the right, then to the left of
  // a mere outline.
  for (const [x, picture, drawn] of [
    [0, 120, 'q 90 0 0 40 120 222 cm /Photo Do Q'],
    [110, 20, 'q 90 0 0 40 20 222 cm /Photo Do Q'],
    [0, 120, '120 222 90 40 re S']
  ] as const) {
    await draw(`${drawn} ${text(`${x} 0 Td ${beside} -${x} 0 Td ${below}`)}`)
    replace('words', 'more and longer words')
    const { lines } = block()
    const boxes = lines.map(({ ks }) => unionRects(ks.map(k => objects()[k]!.box)))
    assert.equal(
      read(),
      'Some more and longer words stand beside a picture, which is at their side, and these go on below it to the edge.'
    )
    // A line is clear if it ends before the left edge or begins behind the right one, as all three
    // shapes are 90 wide.
    const isClear = ({ x, w }: Rect) => x + w < picture || x > picture + 90
    assert.ok(boxes.slice(0, 3).every(isClear), JSON.stringify(boxes))
    // At least one line has to run below the picture. Without this check, text that stays narrow
    // to its end would pass too.
    assert.ok(!boxes.every(isClear), JSON.stringify(boxes))
  }
})

test('a picture right below the last line of a paragraph takes no room from it', async () => {
  const lines = "(Some words that) Tj (are going on)' (now.)'"
  // The picture reaches from 184 up to 225, just under the last baseline at 226. It touches the
  // room of that line without standing beside it.
  await draw(`q 90 0 0 41 50 184 cm /Photo Do Q ${text(lines)}`)
  replace('now', 'everywhere')
  // The picture is painted first, so the last object is the last line. The longer word has to be
  // there in one piece.
  assert.equal(objects().at(-1)!.text, 'everywhere.')
})

test('the currency at the left edge of a cell stays there when the amount behind it changes', async () => {
  // One amount is longer than the old one and one much shorter, so blanks have to go in the first
  // case and be added in the second.
  for (const amount of ['11,200.00', '3']) {
    // Currency, blanks and amount are a single string: only the number of blanks keeps the two
    // apart.
    await draw(text('(EUR          1,200.00) Tj'))
    const { box } = objects()[0]!
    replace('1,200.00', amount, { ...block(1), align: 2 })
    const all = unionRects(objects().map(one => one.box))
    // The left edge gets more tolerance than the right one, because the gap can only be filled
    // with whole blanks.
    assert.ok(Math.abs(all.x - box.x) < 1.5, amount)
    assert.ok(Math.abs(rightOf(all) - rightOf(box)) < 0.1, amount)
  }
})

test('justified lines stay so beside a picture and below it', async () => {
  const lines = [
    'Some words stand',
    'beside a picture',
    'of 2 houses',
    'and then they go on below it'
  ]
  // Draws the lines with a word spacing for each. Where none is given it is 0, which always holds
  // for the last line, "to the end."
  const shown = (spacing: number[]) =>
    draw(
      `q 90 0 0 26 120 232 cm /Photo Do Q ${text([...lines, 'to the end.'].map((line, i) => `${spacing[i] ?? 0} Tw (${line})'`).join(' '))}`
    )
  const ends = () => {
    const { lines } = block()
    return lines.map(({ ks }) => rightOf(unionRects(ks.map(k => objects()[k]!.box))))
  }
  // Drawn without spacing first, to measure where each line ends by itself.
  await shown([])
  const natural = ends()
  const edges = [110, 110, 110, 210]
  // What a line lacks is shared among its blanks. If one with three words ended at 100, its two
  // blanks would get 5 points each to reach 110.
  await shown(lines.map((line, i) => (edges[i]! - natural[i]!) / (line.split(' ').length - 1)))
  replace('2 houses', '2 considerably larger houses')
  const rights = ends()
  assert.equal(rights.length, 5)
  assert.ok(
    rights.slice(0, 3).every(right => Math.abs(right - 110) < 1),
    String(rights)
  )
  // The last line but one has to reach the far edge at 210. The last one ends the paragraph and
  // may stop anywhere.
  assert.ok(Math.abs(rights.at(-2)! - 210) < 1, String(rights))
})

test('tagged text gets no sequence inside its own, whose end some readers take for the end of the tag', async () => {
  await draw(text('/P <</MCID 0>> BDC (one) Tj (two) Tj EMC'))
  replace('one', 'three\nand')
  // The new text takes two lines, yet all of it has to stay within the one tagged sequence, with
  // no further BDC, BMC or EMC.
  assert.deepEqual(contentStream().match(/B[DM]C|EMC/g), ['BDC', 'EMC'])
  // "two" follows on the same line as "and" without a space, just as it followed "one" before.
  assert.equal(read(block(2, true)), 'three\nandtwo')
})

test('an ActualText no longer tells the old word', needs('pdftotext'), async () => {
  await draw(
    text(
      '/Span <</ActualText (old)>> BDC (xyz) Tj EMC /Span <</ActualText (kept)>> BDC ( abc) Tj EMC'
    )
  )
  // The ActualText is read instead of the letters drawn, so "xyz" reads as "old".
  assert.equal(read(), 'oldkept')
  replace('old', 'new')
  // pdftotext prefers the ActualText too, and would still say "old" if the entry had outlived the
  // change. The entry of the second word has to stay.
  assert.match(judge('pdftotext', docs.get('doc').save(), '-'), /^new ?kept\s*$/)
})

test('a quotation mark in a smaller font looks like the word before it', async () => {
  await draw(text('(word) Tj /F1 6 Tf (") Tj'))
  const runs = OPS.readBlock(docs, 'doc', 0, block())
  // The mark is drawn at size 6, but joins the run of the word at size 10 instead of making one of
  // its own.
  assert.deepEqual(
    runs.map(({ text, size }) => [text, size]),
    [['word"', 10]]
  )
})

test('a soft hyphen is no letter, and shows where a line ends at it', async () => {
  // A soft hyphen that is drawn as a blank. The number 278 behind it then moves the next letters
  // back by 2.78 points at size 10, over that blank, so the word looks undivided.
  const soft = '/Span <</ActualText <FEFF00AD>>> BDC ( ) Tj EMC'
  await draw(text(`(all the mem) Tj ${soft} [278 (bers of the)] TJ (club and some other people)'`))
  assert.equal(read(), 'all the mem\u00adbers of the club and some other people')
  // The longer beginning moves the word to the end of the line, where it has to break at its soft
  // hyphen.
  replace('all the', 'very nearly half the')
  // PDFium reads a hyphen that divides a word at the end of a line as U+0002.
  const lines = objects().map(({ text }) => text)
  assert.ok(lines.join('').startsWith('very nearly half the mem\x02bers'))
  // Read as a block, the visible hyphen is the same soft one as before, so a later change can join
  // the word again.
  assert.equal(read(), 'very nearly half the mem\u00adbers of the club and some other people')
})

test('the page number of an entry stays in its column, however long its title is', async () => {
  await draw(text('(Opening hours ............ 12) Tj'))
  // The right edge of whatever reaches farthest, which is the page number.
  const end = () => Math.max(...objects().map(({ box }) => rightOf(box)))
  const before = end()
  // The title gets shorter first and then longer again, so dots have to be added and taken away.
  // The second step works on the result of the first.
  for (const [from, to] of [
    ['Opening hours', 'Opening'],
    ['Opening', 'Opening times']
  ] as const) {
    replace(from, to)
    // At least six dots have to remain, with a single blank between them and the number.
    assert.match(read(), new RegExp(`^${to} \\.{6,}\\s12$`))
    assert.ok(Math.abs(end() - before) < 0.1, `${before}, ${end()}`)
  }
})

test('dots that end before the page number keep their distance from it', async () => {
  const at = (x: number, shown: string) => `BT /F1 10 Tf ${x} 250 Td (${shown}) Tj ET`
  await draw(`${at(20, 'Opening hours . . . . . . . . . . . . . .')} ${at(190, '12')}`)
  const gap = () => {
    // Sorted from the right, the number comes first and the end of the dots second. Objects that
    // hold nothing but blanks would disturb this and are left out.
    const [number, dots] = objects()
      .filter(({ text }) => text?.trim())
      .toSorted((a, b) => b.box.x - a.box.x)
    return number!.box.x - rightOf(dots!.box)
  }
  const before = gap()
  replace('hours', 'hours in May')
  assert.ok(Math.abs(gap() - before) < 0.1, `${before}, ${gap()}`)
})

test('a mirrored letter reads and moves with its word', async () => {
  const at = (matrix: string, shown: string) => `BT /F1 10 Tf ${matrix} Tm (${shown}) Tj ET`
  // The negative scale draws the E leftwards from 42, where the T begins. Its baseline is 2 points
  // lower than that of the others.
  await draw(
    `${at('1 0 0 1 20 250', 'A X')} ${at('-1 0 0 1 42 248', 'E')} ${at('1 0 0 1 42 250', 'T')}`
  )
  // Written by hand, because `block` would make a line of its own for the E with its other
  // baseline.
  const source = { lines: [{ ks: [0, 1, 2], bars: [] }], align: 0 }
  const gap = () => {
    const [mirrored, next] = ['E', 'T'].map(one => objects().find(({ text }) => text === one)!)
    return next!.box.x - mirrored!.box.x
  }
  assert.equal(read(source), 'A XET')
  const [before, { box }] = [gap(), objects()[2]!]
  replace('A', 'A long', source)
  // The T has to move by more than 10 points, or the check of the distance would also pass if
  // nothing had moved.
  assert.ok(objects().some(({ text, box: now }) => text === 'T' && now.x > box.x + 10))
  assert.ok(Math.abs(gap() - before) < 0.1, `${before}, ${gap()}`)
})

test('an entry whose dots take no room can be changed', () => {
  // The widths begin with character 32, so index 14 is character 46, the full stop. It gets no
  // width, and all others get 500.
  const widths = Array.from({ length: 95 }, (_, i) => (i === 14 ? 0 : 500))
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>',
    stream(text('(Opening hours ............ 12) Tj')),
    `<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 32/LastChar 126/Widths[${widths.join(' ')}]>>`
  ])
  docs.open('doc', file)
  replace('Opening hours', 'Opening')
  // A gap can't be divided by a width of zero to get a number of dots. The entry has to come out
  // with its dots all the same.
  assert.match(read(), /^Opening\s\./)
})

test("a list's next bullet is as small as the others, wherever it comes", async () => {
  // Octal 267 is the middle dot. It is drawn at half the size and raised by 2 points, and three
  // blanks part it from the name.
  const item = (name: string) => `/F1 5 Tf 2 Ts (\\267) Tj /F1 10 Tf 0 Ts (   ${name}) Tj`
  await draw(text(`${item('One')} T* ${item('Two')}`))
  const lines = [0, 2].map(k => ({ ks: [k, k + 1], bars: [] }))
  const source = { lines, align: 0 }
  // The first two runs give the two styles: the small raised bullet and the larger letters.
  const [bullet, letter] = OPS.readBlock(docs, 'doc', 0, source)
  // What is typed looks like the text before it, also the bullet.
  const runs = ['·', '   One\n·   And\n', '·', '   Two'].map((text, i) => ({
    ...(i % 2 ? letter! : bullet!),
    text
  }))
  // The bullet of "And" sits inside a run with the style of the letters, as happens when it is
  // typed behind "One".
  OPS.rewriteBlock(docs, 'doc', 0, source, { runs })
  const bullets = objects().filter(({ text }) => text?.includes('·'))
  // All three have to come out at size 5, although one was handed over at 10.
  assert.deepEqual(
    bullets.map(({ text, size }) => [text, size]),
    Array(3).fill(['·', 5])
  )
})

test('a figure stays in its column when the name close before it gets longer', async () => {
  // The number -600 moves the next string 6 points to the right at size 10, so the name is close
  // to the first figure.
  const rows = ['Beira Alta', 'Beira Baixa'].map(
    (name, i) => `BT /F1 10 Tf 20 ${250 - 14 * i} Td [(${name}) -600 (32.55) -600 (1.34)] TJ ET`
  )
  await draw(rows.join(' '))
  const { lines } = block(2, true)
  const [before] = objects()
  // Marked as rows, the lines are laid out cell by cell, and the name can't push the figures along
  // as it would in running text.
  replace('Alta', 'Alta e Sul', { lines: lines.map(line => ({ ...line, isRow: true })), align: 0 })
  const figure = objects().find(({ text }) => text?.endsWith('1.34'))!
  // The figure has to stay on the baseline of its row, and the right edge is that of the row as
  // first drawn.
  assert.equal(figure.base![1], before!.base![1])
  assert.ok(Math.abs(rightOf(figure.box) - rightOf(before!.box)) < 0.1)
})

test('words that a cell has no room for go to its own next line, which other cells may share', async () => {
  // The second row has only the middle cell, which continues the text above it; the columns beside
  // it are empty there.
  const texts = [
    [20, 250, 'Pump'],
    [100, 250, 'bought in the old town'],
    [220, 250, '88.10'],
    [100, 238, 'with a seal'],
    [20, 226, 'Paint'],
    [100, 226, 'for the stairs']
  ] as const
  const lines = [[0, 1, 2], [3], [4, 5]].map(ks => ({ ks, bars: [], isRow: true }))
  // In the first case the word pushed out joins the text that its own cell has on the next line.
  // In the second it goes to the empty first column of that line, beside the text of the other
  // cell.
  for (const [from, to, second] of [
    ['bought', 'bought new', 'town with a seal'],
    ['Pump', 'Pump for the cellar', 'cellar with a seal']
  ] as const) {
    await draw(texts.map(([x, y, word]) => `BT /F1 10 Tf ${x} ${y} Td (${word}) Tj ET`).join(' '))
    replace(from, to, { lines, align: 0 })
    const rows = [...groupBy(objects(), ({ base }) => Math.round(base![1])).values()]
    // The overflow fits into the line that is there, so the table gets no fourth one.
    assert.equal(rows.length, 3)
    // Sorted from left to right, as the order of painting may differ from that of the columns.
    const words = rows[1]!.toSorted((a, b) => a.box.x - b.box.x).map(({ text }) => text!.trim())
    assert.equal(words.join(' '), second)
  }
})

/** What becomes of the rows "Pump 88.10", "with a seal" and "Paint 7.50" of a table. */
const ROWS: [name: string, edit: (text: string) => string, left: string][] = [
  ['emptied', text => text.replace(/[^\n]*$/, ''), 'Pump 88.10|with a seal'],
  ['emptied above its second line', text => text.replace(/^.*/, ''), 'with a seal|Paint 7.50'],
  ['left with blanks', text => text.replace(/^.*/, '  '), 'with a seal|Paint 7.50'],
  ['parted by Enter twice', text => `${text}\n\nGlue`, 'Pump 88.10|with a seal|Paint 7.50|Glue'],
  ['pushed down', text => `\n\n${text}`, 'Pump 88.10|with a seal|Paint 7.50']
]

for (const [name, edit, left] of ROWS)
  test(`the row of a table can be ${name}`, async () => {
    const texts = ['20 250 Td (Pump)', '100 250 Td (88.10)', '20 238 Td (with a seal)']
    texts.push('20 226 Td (Paint)', '100 226 Td (7.50)')
    await draw(texts.map(one => `BT /F1 10 Tf ${one} Tj ET`).join(' '))
    const lines = [[0, 1], [2], [3, 4]].map(ks => ({ ks, bars: [], isRow: true }))
    const before = read({ lines, align: 0 })
    // Replaces the whole text at once, so that each edit can work on all rows together.
    replace(before, edit(before), { lines, align: 0 })
    const rows = [...groupBy(objects(), ({ base }) => Math.round(base![1])).values()]
    const shown = rows.map(row => row.map(({ text }) => text!.trim()).join(' '))
    // Rows that are empty or hold only blanks don't count, as it matters only which words are left
    // and in which order.
    assert.equal(shown.filter(Boolean).join('|'), left)
  })

/**
 * The heights of the four rules, 16 points apart. The baselines at 250, 234 and 218 are each 4
 * points above the rule below them.
 */
const LEVELS = [262, 246, 230, 214]
/** How programs draw the rules of a table with three rows and two columns. */
const GRIDS: [name: string, operators: string][] = [
  [
    'whole lines',
    `${LEVELS.map(y => `10 ${y} m 150 ${y} l S`).join(' ')} 10 214 m 10 262 l S 150 214 m 150 262 l S`
  ],
  [
    'one path',
    `${LEVELS.map(y => `10 ${y} m 150 ${y} l`).join(' ')} 10 214 m 10 262 l 150 214 m 150 262 l S`
  ],
  [
    'pieces for each row',
    LEVELS.map(
      y =>
        `10 ${y} 140 .5 re f ${y > 214 ? `10 ${y - 16} .5 16 re f 150 ${y - 16} .5 16 re f` : ''}`
    ).join(' ')
  ],
  [
    'a box for each row',
    LEVELS.slice(1)
      .map(y => `10 ${y} 140 16 re S`)
      .join(' ')
  ]
]

for (const [name, grid] of GRIDS)
  test(`a table drawn as ${name} grows around new lines in its rows, and shrinks again`, async () => {
    const rows = ['Pump|88.10', 'Paint|7.50', 'Glue|3.20'].map((row, i) =>
      row
        .split('|')
        .map((cell, k) => `BT /F1 10 Tf ${20 + 80 * k} ${250 - 16 * i} Td (${cell}) Tj ET`)
    )
    await draw(`${grid} ${rows.flat().join(' ')}`)
    // Built anew for each change, as both the numbers and the rows differ afterwards. The entries
    // are numbered before the paths are filtered out, so each keeps its number on the page.
    const rowsOf = (): BlockSource => {
      const lines = groupBy(
        [...objects().entries()].filter(([, { base }]) => base),
        ([, { base }]) => Math.round(base![1])
      )
      return {
        lines: Array.from(lines.values(), own => ({
          ks: own.map(([k]) => k),
          bars: [],
          isRow: true
        })),
        align: 0
      }
    }
    // Levels count downwards from the top of the page, which is 300 high: the rules at 262 to 214
    // are the levels 38 to 86.
    const hasRulesAt = (levels: number[]) => {
      const all = objects()
      const paths = all.filter(({ base }) => !base).map(({ box }) => box)
      // With y counting downwards, y + h is the lower edge. Rules, sides and boxes alike have to
      // end at one of the levels.
      const isLevel = ({ y, h }: Rect) => levels.some(level => Math.abs(y + h - level) < 1.5)
      assert.ok(paths.every(isLevel), JSON.stringify(paths))
      // Adds up the pieces of the left side. The height tells them from the flat rules, which
      // begin at the same x.
      const sides = paths.filter(({ x, h }) => x < 12 && h > 4).reduce((sum, { h }) => sum + h, 0)
      // Together the sides have to be as long as the table is high, for instance 134 - 38 = 96. A
      // gap between the rows would make them shorter, and a piece left behind longer.
      assert.ok(Math.abs(sides - levels.at(-1)! + levels[0]!) < 8, JSON.stringify(paths))
      assert.equal(
        Math.round(Math.max(...all.map(({ base }) => base?.[1] ?? 0))),
        levels.at(-1)! - 4
      )
    }
    // Two rows grow at once, and the rules between them keep to their own.
    const old = read(rowsOf())
    // Each new line adds 16. The two in the first row move its lower rule from 54 to 86, and the
    // one in the second row adds to that: its rule goes from 70 to 118, and the last one from 86
    // to 134.
    replace(old, old.replace('88.10', '88.10\n\nGum').replace('7.50', '7.50\nred'), rowsOf())
    hasRulesAt([38, 86, 118, 134])
    // Without the third line, the rule of the first row stays at 86 and the two below it come up
    // by 16.
    replace('\nred', '', rowsOf())
    hasRulesAt([38, 86, 102, 118])
  })

test('the dots of a leader read as dots, whatever their ActualText says', async () => {
  // The ActualText holds a control character and two replacement characters, none of which is a
  // dot. The three dots drawn have to win over it.
  await draw(text('(Tax) Tj /Span <</ActualText <FEFF0008FFFDFFFD>>> BDC (...) Tj EMC'))
  assert.equal(read(), 'Tax...')
})

test('in rows whose amounts end together, a longer name wraps in its column and a longer amount grows towards it', async () => {
  const rows = ['I. Stock', 'II. Claims', 'III. Cash at bank'].map((name, i) =>
    [
      [20, name],
      [110, '1788.50 e'],
      [180, '91.00']
    ]
      .map(([x, word]) => `BT /F1 10 Tf ${x} ${250 - 14 * i} Td (${word}) Tj ET`)
      .join(' ')
  )
  // Only the first row is edited; `texts` below names the objects of all three, row by row.
  const row = { lines: [{ ks: [0, 1, 2], bars: [] }], align: 2 }
  const texts = [0, 3, 6].map(k => [[k, k + 1, k + 2]])
  // The name may not run into the amounts, so its last words make a fourth baseline. The amount
  // has free room on its left and needs no new line.
  for (const [from, to, lines] of [
    ['Stock', 'Stock and unfinished goods', 4],
    ['1788', '111788', 3]
  ] as const) {
    await draw(rows.join(' '))
    const runs = [{ text: read(row).replace(from, to) }]
    OPS.rewriteBlock(docs, 'doc', 0, row, { runs, texts })
    // The leftmost ink still begins where the names do: a letter drawn from 20 shows at about 21.
    assert.equal(Math.round(Math.min(...objects().map(({ box }) => box.x))), 21)
    assert.equal(new Set(objects().map(({ base }) => Math.round(base![1]))).size, lines)
  }
})

test('in columns that blanks make, those before an entry give way', async () => {
  const page = (...rows: string[]) =>
    rows.map((row, i) => `BT /F1 10 Tf 20 ${250 - 14 * i} Td (${row}) Tj ET`).join(' ')
  const rows = ['  Ann Lee      804.50      1.00', '  Bo           9.00      2.00']
  // A longer name, a longer amount, and a name with a full stop in it, which must not be taken for
  // the end of a sentence.
  for (const [from, to, now] of [
    ['Ann Lee', 'Ann Lee Roy', '  Ann Lee Roy  804.50      1.00'],
    ['804.50', '11804.50', '  Ann Lee    11804.50      1.00'],
    ['Lee', 'Lee. Or', '  Ann Lee. Or  804.50      1.00']
  ] as const) {
    await draw(page(...rows))
    replace(from, to, block(2, true))
    const shown = read(block(1))
    // Runs of blanks are compared as one, since their number follows from the widths. The position
    // of the last column is checked separately below.
    assert.equal(shown.trimStart().replace(/ +/g, ' '), now.trimStart().replace(/ +/g, ' '))
    const { box } = objects().findLast(({ text }) => text?.endsWith('1.00'))!
    // The page is drawn afresh only to measure where the row ended at first. The box of the
    // changed row was read before that.
    await draw(page(...rows))
    const [before] = objects()
    // Whole blanks can't hit the old edge exactly, so a few points are allowed.
    assert.ok(Math.abs(box.x + box.w - before.box.x - before.box.w) < 3, to)
  }
})

test('a name between amounts keeps its left edge when it grows', async () => {
  const rows = ['Cyprus', 'Malta', 'Czechia'].map((name, i) =>
    [
      [20, 'Latvia'],
      [90, '12'],
      [130, name],
      [240, '30']
    ]
      .map(([x, word]) => `BT /F1 10 Tf ${x} ${250 - 14 * i} Td (${word}) Tj ET`)
      .join(' ')
  )
  // The row counts as flush right as a whole, though its names are flush left. The name must not
  // be moved for that.
  const row = { lines: [{ ks: [0, 1, 2, 3], bars: [] }], align: 2 }
  const texts = [0, 4, 8].map(k => [[k, k + 1, k + 2, k + 3]])
  await draw(rows.join(' '))
  const runs = [{ text: read(row).replace('Cyprus', 'Cyprus and Malta') }]
  OPS.rewriteBlock(docs, 'doc', 0, row, { runs, texts })
  const named = objects().find(({ text }) => text?.includes('Cyprus'))!
  // The origin of the name is still at 130, so it has grown to the right, into the gap before the
  // amount at 240.
  assert.deepEqual([named.text, Math.round(named.base![0])], ['Cyprus and Malta', 130])
})

test('the heading of amounts ends with them, also when all are equally long', async () => {
  // Both amounts begin at 150 and end together, so their edges alone don't tell on which side they
  // are aligned.
  const rows = ['Costs', '12.50', '31.80'].map(
    (word, i) =>
      `BT /F1 10 Tf 20 ${250 - 14 * i} Td (Name) Tj ET BT /F1 10 Tf 150 ${250 - 14 * i} Td (${word}) Tj ET`
  )
  const row = { lines: [{ ks: [0, 1], bars: [] }], align: 0 }
  await draw(rows.join(' '))
  const runs = [{ text: read(row).replace('Costs', 'Costs in euros') }]
  OPS.rewriteBlock(docs, 'doc', 0, row, { runs, texts: [0, 2, 4].map(k => [[k, k + 1]]) })
  const { box } = objects().find(({ text }) => text === 'Costs in euros')!
  // An amount such as 12.50 drawn from 150 at size 10 ends at about 175, and the longer heading
  // has to end there too, growing to the left.
  assert.ok(Math.abs(box.x + box.w - 175) < 1)
})

test('larger type keeps clear of what stands above, and parts no figure from its sign', async () => {
  await draw(`${text('(above) Tj')} ${text('0 -12 Td (due: - 25.80) Tj')}`)
  const [above, own] = objects()
  const source = { lines: [{ ks: [own!.k], bars: [] }], align: 0 }
  // At twice the size the words no longer fit into a width of 90, so the line has to break, and
  // the blank behind the sign would be a tempting place.
  const change = { runs: [{ text: read(source), size: 20 }], room: 90 }
  OPS.rewriteBlock(docs, 'doc', 0, source, change)
  const [first, ...rest] = objects()
  assert.deepEqual(first!.box, above!.box)
  // With y counting downwards, the top of the larger text has to be below the baseline of the line
  // above.
  assert.ok(unionRects(rest.map(({ box }) => box)).y > above!.base![1])
  assert.deepEqual(
    Array.from(groupBy(rest, ({ base }) => Math.round(base![1])).values(), line =>
      line
        .map(one => one.text)
        .join('')
        .trim()
    ),
    ['due:', '- 25.80']
  )
})

test('text that outgrows the clip of its cell stays visible', async () => {
  // The clip reaches from 15 to 45 across and holds the text as well as a large black area, of
  // which it shows only a strip.
  await draw(`q 15 245 30 15 re W n ${text('(one) Tj')} 0 0 400 247 re f Q`)
  replace('one', 'one MMMMMM')
  const { w, data } = OPS.render(docs, 'doc', 0, { scale: 1 })
  const hasInk = (y: number) =>
    data.subarray((y * w + 50) * 4, (y * w + 90) * 4).some(value => value < 128)
  // Row 46 crosses the new letters to the right of the old clip. Row 100 lies where only the black
  // area could show, so the clip has to go on holding for that.
  assert.deepEqual([hasInk(46), hasInk(100)], [true, false])
})

test('text that moves onto the box of another line is painted after it', async () => {
  // Each line first paints a white box behind itself, from 4 points below its baseline to 9 above.
  const line = (y: number, words: string) =>
    `1 g 15 ${y - 4} 200 13 re f 0 g BT /F1 10 Tf 20 ${y} Td (${words}) Tj ET`
  const words = ['one two three four five six', 'seven eight nine ten eleven', 'and twelve']
  await draw(words.map((text, i) => line(250 - 13 * i, text)).join(' '))
  // Counts dark pixels by their red value alone, one out of the four bytes of each.
  const inkOf = () => {
    const { data } = OPS.render(docs, 'doc', 0, { scale: 2 })
    return data.filter((value, i) => i % 4 === 0 && value < 128).length
  }
  const before = inkOf()
  replace('one two', 'one or rather two, if not')
  // More words mean more ink. Letters that moved down and were then covered by the white box of
  // the next line would be missing here.
  assert.ok(inkOf() > before * 1.1)
  assert.match(read(), /^one or rather two, if not three four five six seven .* and twelve$/)
})

test('a word that grows onto the underline of the next one stays', async () => {
  const word = (x: number, text: string) => `BT /F1 10 Tf ${x} 250 Td (${text}) Tj ET`
  // The thin bar from 40 to 64 underlines "link" and is painted before it, so it is the second
  // object.
  await draw(`${word(20, 'one ')} 40 245.6 24 0.8 re f ${word(40, 'link')} ${word(64, 'three')}`)
  const [one, bar, ...rest] = objects()
  const ks = [one!, ...rest].map(({ k }) => k)
  // The bar belongs to the line but isn't text, and is therefore listed apart from the words.
  const source = { lines: [{ ks, bars: [bar!.k] }], align: 0 }
  const words = read(source)
  // At size 16 the first word reaches over 40, where the old underline began.
  OPS.rewriteBlock(docs, 'doc', 0, source, { runs: [{ text: words, size: 16 }] })
  const shown = objects().map(({ text }) => text?.trim())
  // Paths have no text and drop out; the three words have to be left in their order.
  assert.deepEqual(shown.filter(Boolean), ['one', 'link', 'three'])
})

test('a line that moves leaves the clip that fits it tightly', async () => {
  // The clip ends in the middle of the full stop.
  await draw(`q 15 247 41.5 10 re W n ${text('(one two.) Tj')} Q`)
  replace('one two.', 'one\ntwo.')
  const { w, data } = OPS.render(docs, 'doc', 0, { scale: 1 })
  // Row 58 is about 242 points up, below the clip, which ends at 247. It crosses the letters of
  // "two." on their new baseline at 238, so ink there means that the clip no longer holds them.
  const row = data.subarray(58 * w * 4, 59 * w * 4)
  assert.ok(row.some(value => value < 128))
})

test('a blank that takes no room is no space', async () => {
  // The number takes back the width of the blank, before or after it is drawn. In the last case
  // 250 leaves 28 thousandths of the size, 0.28 points, which is still too little for a space.
  for (const word of [
    '(suffi) ( ) 278 (cient)',
    '(suffi) 278 ( ) (cient)',
    '(suf) ( ) 250 (ficient)'
  ]) {
    await draw(text(`[${word}] TJ`))
    assert.equal(read(), 'sufficient')
  }
})

/** What the code of "a" stands for, or that of "b". */
const MAPPED: [name: string, operators: string, toUnicode: string, expected: string][] = [
  [
    'the letters of an Arabic ligature read in their order',
    '(ab) Tj',
    '<61> <0645> <62> <06440627>',
    'لام'
  ],
  ['Thai lines join without a space', "(aaaaaa) Tj (aa)'", '<61> <0E01>', 'ก'.repeat(8)],
  [
    'a dash with a space before it has one behind it, also at the end of a line',
    "(aaaa aaaa aaaa aaa -) Tj (aaa aaaa aaaa aaa aa)'",
    '<61> <0061> <2d> <002d>',
    'aaaa aaaa aaaa aaa - aaa aaaa aaaa aaa aa'
  ],
  [
    'a soft hyphen that shares the glyph of a letter only allows a break there',
    '(aabb a) Tj',
    '<20> <0020> <61> <0061> <62> <00ad0062>',
    'aabb a'
  ]
]

/**
 * Blank, "a" and "b" stand for themselves, so that a test need only add the code it is about.
 */
const LETTERS = '<20> <0020> <61> <0061> <62> <0062>'

/** A page whose font has such a ToUnicode map. `elements` are the structure elements of its marked content. */
function openMapped(operators: string, toUnicode: string, elements: string[] = []): void {
  const font = '<</Type/Font/Subtype/Type1/BaseFont/Helvetica/ToUnicode 5 0 R>>'
  const page = `/MediaBox[0 0 400 300]/Contents 4 0 R/Resources<</Font<</F1${font}>>>>`
  // Each pair in the map has two opening brackets, so half of them is the number of entries that
  // the operator has to announce.
  const count = toUnicode.match(/</g)!.length / 2
  // Six objects come before the elements, so the first of them is number 7. The parent tree lists
  // them in the order of their marked content IDs.
  const kids = elements.map((_, i) => `${i + 7} 0 R`).join(' ')
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R/StructTreeRoot 6 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    `<</Type/Page/Parent 2 0 R/StructParents 0${page}>>`,
    stream(text(operators)),
    stream(`${count} beginbfchar ${toUnicode} endbfchar`),
    `<</Type/StructTreeRoot/K[${kids}]/ParentTree<</Nums[0[${kids}]]>>>>`,
    ...elements
  ])
  docs.open('doc', file)
}

for (const [name, operators, toUnicode, expected] of MAPPED)
  test(name, () => {
    openMapped(operators, toUnicode)
    assert.equal(read(), expected)
  })

for (const [name, shown, toUnicode, typed] of [
  ['a hyphen', 'aaaa-bbbb', '<2d> <2010>', 'a-b'],
  ['a space', 'aaaa bbbb', '<20> <00ad>', 'a b']
] as const)
  test(`${name} that is typed reads as one, whatever the font says`, needs('pdftotext'), () => {
    openMapped(`(${shown}) Tj`, `${LETTERS} ${toUnicode}`)
    // The page has the glyph for what is typed, but its font gives that code another meaning. Used
    // as it is, it would read wrong.
    replace('bbbb', `bbbb ${typed}`)
    assert.ok(judge('pdftotext', docs.get('doc').save(), '-').trim().endsWith(` ${typed}`))
  })

test('the structure tree tells which hyphen only divides a word', () => {
  // Three sequences with the IDs 0, 1 and 2: the words, the hyphen alone, and the next line, which
  // ' starts.
  const tagged = ['(aa bb aa b)', '(-)', '(bb aa)'].map(
    (shown, i) => `/Span <</MCID ${i}>> BDC ${shown} ${i < 2 ? 'Tj' : "'"} EMC`
  )
  for (const [says, expected] of [
    ['/ActualText<FEFF00AD>', 'aa bb aa b\u00adbb aa'],
    ['', 'aa bb aa b-bb aa']
  ]) {
    // Only the element of the hyphen gets the entry, so the page itself looks the same in both
    // cases and the tree alone makes the difference.
    const elements = ['', says, ''].map((entry, i) => `<</S/Span/P 6 0 R/K ${i}${entry}>>`)
    openMapped(tagged.join(' '), `${LETTERS} <2d> <002d>`, elements)
    assert.equal(read(), expected)
  }
})

test('a paragraph stays justified whose letters were stretched instead of its spaces', async () => {
  const lines = [
    'aa bb cc dd ee ff gg hh',
    'bb cc ee dd aa ff gg jj',
    'cc aa bb dd ee gg ff kk',
    'end'
  ]
  // Scales the letters sideways by up to 0.4 percent, while the word spacing stays 0 and so gives
  // no hint.
  const widths = [1, 1.004, 0.996, 1]
  const shown = lines.map((line, i) => `${widths[i]} 0 0 1 20 ${250 - 12 * i} Tm (${line}) Tj`)
  await draw(`BT /F1 10 Tf ${shown.join(' ')} ET`)
  replace('ee dd', 'ee longer dd', { ...block(), align: 3 })
  // Later objects on a baseline replace earlier ones in the map, so what is left is where each
  // line ends.
  const ends = new Map(objects().map(({ base, box }) => [base![1], rightOf(box)]))
  const [first, second] = [...ends.values()]
  assert.ok(Math.abs(first! - second!) < 1, `${first}, ${second}`)
})

test('a paragraph of two lines stays justified if its first one was stretched', async () => {
  const endsOf = async (spacing: number, last = 'hh ii') => {
    // Only the first line has the spacing. The second is the last one of the paragraph and has its
    // natural width.
    await draw(text(`${spacing} Tw (aa bb cc dd ee ff gg) Tj 0 Tw (${last})'`))
    // The second line gets so long that it no longer ends the paragraph. Only now does it show
    // whether it is stretched.
    replace('hh', 'hh jj kk ll mmmm nnnnnn ppppp')
    const lines = new Map(objects().map(({ base, box }) => [base![1], box.x + box.w]))
    return [...lines.values()].slice(0, 2)
  }
  // A single word has no space to go by.
  for (const [spacing, last] of [[4], [-0.1, 'hhii']] as const) {
    const [first, second] = await endsOf(spacing, last)
    assert.ok(Math.abs(first! - second!) < 1, `stretched by ${spacing}`)
  }
  // Without any spacing there is no sign of justified text, so the two lines have to end at
  // different places.
  const [full, ragged] = await endsOf(0)
  assert.ok(Math.abs(full! - ragged!) > 2, 'ragged')
})
