// Updates whose file structure makes two readers, or two steps of the check, see different documents.
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { after, describe, test } from 'node:test'
import { fetchTimeStamp } from '../../common/crypto/time-stamp'
import { startAuthority } from '../../tests/authority'
import { judge, needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { idOf, signBytes } from '../../tests/signing'
import { toBytes, toText } from '../file/pdf-syntax'
import { openSaved } from '../file/saved-file'
import { startDocuments } from '../testing'
import { checkSignatures } from './checking'
import { readUpdates } from './updates'

const docs = await startDocuments()

const pay = (sum: number) => stream(`BT /F1 24 Tf 72 700 Td (Pay ${sum} euros) Tj ET`)
const [HONEST, FORGED] = [pay(100), pay(900)]
const font = (more = '') => `<</Type/Font/Subtype/Type1/BaseFont/Helvetica${more}>>`
const LIE = '/Encoding<</Differences[49/nine]>>'
const page = (entries: string) =>
  `<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Resources<</Font<</F1 5 0 R>>>>${entries}>>`

/** The page names object 7, which doesn't exist. Nothing names object 6. */
const CONTRACT = fileOf([
  '<</Type/Catalog/Pages 2 0 R>>',
  '<</Type/Pages/Count 1/Kids[3 0 R]>>',
  '<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Resources 8 0 R/Contents[4 0 R 7 0 R]>>',
  HONEST,
  font(),
  FORGED,
  'null',
  '<</Font<</F1 5 0 R>>>>'
])

/** Its first page is another one for readers that find it as long as it says. */
const LINEARIZED = toText(
  fileOf([
    '<</Linearized 1/L 60000/O 5/N 1/E 1/T 1/H[1 1]/Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    page('/Contents 4 0 R'),
    HONEST,
    page('/Contents 6 0 R'),
    FORGED
  ])
)

type Row = [num: number, type: number, offsetOrStream: number, genOrIndex: number]

const digits = (n: number, count: number) => String(n).padStart(count, '0')
const binary = (n: number, count: number) =>
  Array.from({ length: count }, (_, i) => String.fromCharCode((n >>> (8 * (count - 1 - i))) & 255))

/** A file that is being appended to. */
class Tail {
  prev: number
  private readonly size: string

  constructor(public text: string) {
    this.size = text.match(/(?<=\/Size )\d+/g)!.at(-1)!
    this.prev = Number(/startxref\s+(\d+)\s+%%EOF\s*$/.exec(text)![1])
  }

  add(text: string): number {
    this.text += text
    return this.text.length - text.length
  }

  object(num: number, body: string, gen = 0): Row {
    return [num, 1, this.add(`${num} ${gen} obj\n${body}\nendobj\n`), gen]
  }

  packed(num: number, ...members: [number, string][]): Row {
    const head = members.map(([member], i) => `${member} ${i * 200} `).join('')
    const bodies = members.map(([, body]) => body.padEnd(200)).join('')
    const entries = `/Type/ObjStm/N ${members.length}/First ${head.length}`
    return this.object(num, stream(head + bodies, entries))
  }

  trailer(more = '') {
    return `/Size ${this.size}/Root 1 0 R/Prev ${this.prev}${more}`
  }

  table(rows: Row[], trailer = this.trailer()): void {
    const line = ([num, type, at, gen]: Row) =>
      `${num} 1\n${digits(at, 10)} ${digits(gen, 5)} ${type ? 'n' : 'f'} \n`
    this.end(this.add(`xref\n${rows.map(line).join('') || '0 0\n'}trailer\n<<${trailer}>>\n`))
  }

  xrefStream(rows: Row[], trailer = this.trailer(), width = 4): number {
    const data = rows.flatMap(([, type, a, b]) => [
      binary(type, 1),
      '\0'.repeat(width - 4),
      binary(a, 4),
      binary(b, 1)
    ])
    const index = rows.map(([num]) => `${num} 1`).join(' ')
    const entries = `/Type/XRef/W[1 ${width} 1]/Index[${index}]${trailer}`
    return this.object(90, stream(data.flat().join(''), entries))[2]
  }

  streamed(...rows: Row[]): void {
    this.end(this.xrefStream(rows))
  }

  hybrid(inTable: Row[], inStream: Row[]): void {
    this.table(inTable, this.trailer(`/XRefStm ${this.xrefStream(inStream, '/Size 200')}`))
  }

  end(at: number): void {
    this.add(`startxref\n${at}\n%%EOF\n`)
    this.prev = at
  }

  /** The newest definition of an object. */
  body(num: number): string {
    return [...this.text.matchAll(new RegExp(`\n${num} 0 obj\n([^]*?)\nendobj`, 'g'))].at(-1)![1]
  }

  /** An object written again with entries before its own. */
  prefixed(num: number, entries: string): Row {
    return this.object(num, this.body(num).replace('<<', `<<${entries}`))
  }

  /** A second catalog, number 50, whose page has the forged content. */
  otherDocument(): Row[] {
    return [
      this.object(50, '<</Type/Catalog/Pages 51 0 R>>'),
      this.object(51, '<</Type/Pages/Count 1/Kids[52 0 R]>>'),
      this.object(52, page('/Contents 6 0 R'))
    ]
  }
}

/**
 * The checker shortens each signature's /Contents in its working copy. Here those bytes are also a row of
 * a cross-reference stream: "0000" leads to the forgery, and the spaces in their place to an honest copy.
 */
function rowInsideSignature(t: Tail): void {
  const objectAt = (at: number, body: string) => {
    t.add(' '.repeat(at - t.text.length))
    t.object(4, body)
  }
  objectAt(0x202020, HONEST)
  objectAt(0x303030, FORGED)
  const form = t.body(1).replace(/\/Fields ?\[/, '$&60 0 R ')
  const rows = [t.object(1, form), t.object(60, '<</FT/Sig/T(second)/V 61 0 R>>')]
  const head = (start: number, end: number) =>
    `61 0 obj<</ByteRange[0 ${digits(start, 8)} ${digits(end, 8)} 0]/Contents`.padEnd(90)
  const gap = `<${'0'.repeat(88)}>`
  const entries = `/Type/XRef/W[0 3 0]/Index[200 50 4 1]/Size 300/Root 1 0 R/Prev ${t.prev}`
  const object = (start: number) => stream(`${head(start, start + 90)}${gap}>>endobj`, entries)
  const data = t.text.length + '90 0 obj\n'.length + object(0).indexOf('61 0 obj')
  t.end(t.object(90, object(data + 90))[2])
  t.table([...rows, [61, 1, data, 0]], `/Size 300/Root 1 0 R/Prev ${t.prev}`)
}

type Case = [name: string, append: (t: Tail) => unknown, prepare?: (t: Tail) => unknown]

const packFont = (t: Tail) => t.streamed([5, 2, 40, 0], t.packed(40, [5, font()]))
const NOTE = '<</Subtype/Text/Rect[300 100 320 120]>>'
const withNote = (t: Tail, ref = '60 0 R') =>
  t.object(3, t.body(3).replace(/\/Annots ?\[/, `$&${ref} `))

const look = (text: string, box = '0 0 200 20') =>
  stream(`BT /F1 12 Tf 2 5 Td (${text}) Tj ET`, `/Subtype/Form/BBox[${box}]/Resources 8 0 R`)
const field = (ref: string, value = '') =>
  `<</Type/Annot/Subtype/Widget/FT/Tx/T(sum)/F 4/Rect[72 600 272 620]/AP<</N ${ref}>>${value}>>`
const widget = (ref: string, more = '') =>
  `<</Type/Annot/Subtype/Widget/F 4/Rect[72 500 272 520]/AP<</N ${ref}>>${more}>>`
const answer = (t: Tail, ref: string) => t.object(70, field(ref, '/V(12)'))
const freed = (num: number): Row => [num, 0, 0, 1]

/** Adds a field, number 70, with the appearance 71. Other objects may come with it, or in their place. */
const withField =
  (others: Record<number, string> = {}) =>
  (t: Tail) => {
    const objects = {
      1: '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[70 0 R]/DA(/F1 12 Tf)/DR 8 0 R>>>>',
      3: t.body(3).replace('<<', '<</Annots[70 0 R]'),
      70: field('71 0 R'),
      71: look(''),
      ...others
    }
    t.table(Object.entries(objects).map(([num, body]) => t.object(Number(num), body)))
  }

/** As poppler does it: the old appearance is freed, or its number used again. */
const newLook = (t: Tail) => t.table([answer(t, '72 0 R'), t.object(72, look('12')), freed(71)])
const lookAgain = (t: Tail, gen = 1, box?: string) =>
  t.table([answer(t, `71 ${gen} R`), t.object(71, look('12', box), gen)])
const drawing = (ref: string) =>
  `<</Type/Annot/Subtype/Square/F 4/Rect[72 72 540 540]/AP<</N ${ref}>>>>`

// biome-ignore format: one case a row
const HONEST_UPDATES: Case[] = [
  ['a table', t => t.table([t.object(4, HONEST)])],
  ['a cross-reference stream and an object stream', packFont],
  ['a free number used again, in its next generation', t => t.table([withNote(t, '60 1 R'), t.object(60, NOTE, 1)])],
  ['a left-over cross-reference stream beside the table', t => { const row = t.object(4, HONEST); t.table([row, [90, 1, t.xrefStream([row]), 0]]) }],
  ['numbers without their fractions', t => t.table([t.object(8, '<</Font<</F1 5 0 R>>/XObject<</X<</BBox[0 1]>>>>>>')]), t => t.table([t.object(8, '<</Font<</F1 5 0 R>>/XObject<</X<</BBox[0.0 1.0]>>>>>>')], `/Size 100/Root 1 0 R/Prev ${t.prev}`)],
  ['a dictionary of an array in an object of its own', t => t.table([t.object(60, '<</A 1>>'), t.object(8, '<</Font<</F1 5 0 R>>/ColorSpace<</C[/Lab 60 0 R]>>>>')]), t => t.table([t.object(8, '<</Font<</F1 5 0 R>>/ColorSpace<</C[/Lab<</A 1>>]>>>>')], `/Size 100/Root 1 0 R/Prev ${t.prev}`)],
  ['a /Size that only counts the objects of the update', t => t.table([t.object(4, HONEST)], `/Size 5/Root 1 0 R/Prev ${t.prev}`)],
  ['an answer whose old appearance is freed', newLook, withField()],
  ['an answer whose appearance has the number of the old one', t => lookAgain(t), withField()],
  ['the same in the next session', t => { newLook(t); t.table([answer(t, '71 1 R'), t.object(71, look('13'), 1), freed(72)]); lookAgain(t, 2) }, withField()],
  ['a note with an appearance in such a number', t => { newLook(t); t.table([withNote(t), t.object(60, drawing('71 1 R')), t.object(71, look('!'), 1)]) }, withField()],
  ['a font for answers in such a number', t => { newLook(t); t.table([t.object(8, '<</Font<</F1 5 0 R/F2 71 1 R>>>>'), t.object(71, font(), 1)]) }, withField()],
  ['the first notes of a page in such a number', t => { newLook(t); t.table([t.prefixed(61, '/Annots 71 1 R'), t.object(71, '[60 0 R]', 1), t.object(60, NOTE)]) }, withField({ 2: '<</Type/Pages/Count 2/Kids[3 0 R 61 0 R]>>', 61: page('') })],
  ['an appearance whose box was worked out anew', t => t.table([answer(t, '72 0 R'), t.object(72, look('12', '0 0 87.03199999999998 20.000000000000057'))]), withField({ 71: look('', '0 0 87.032 20') })],
  ['the same in the number of the old one', t => lookAgain(t, 1, '0 0 87.032 20'), withField({ 71: look('', '0 0 87.03199999999998 20') })],
  ['a signed title that stands there twice', t => t.table([t.object(4, HONEST)]), t => t.table([t.object(60, '<</Title(A)/Title(B)>>')], t.trailer('/Info 60 0 R'))],
  ['the same where the properties are written again', t => t.table([t.object(60, '<</Title(B)>>')], t.trailer('/Info 60 0 R')), t => t.table([t.object(60, '<</Title(A)/Title(B)>>')], t.trailer('/Info 60 0 R'))],
  ['the same where the trailer is a cross-reference stream', t => t.end(t.xrefStream([t.object(60, '<</Title(B)>>')], t.trailer('/Info 60 0 R'))), t => t.table([t.object(60, '<</Title(A)/Title(B)>>')], t.trailer('/Info 60 0 R'))],
  ['an object that was signed twice in its stream', t => t.table([t.object(4, HONEST)]), t => t.streamed([5, 2, 40, 0], t.packed(40, [5, font()], [5, font()]))],
  ['a signed font that stands there twice', t => t.table([t.object(4, HONEST)]), t => t.table([t.object(8, '<</Font<</F1 5 0 R/F1 5 0 R>>>>')])],
  ['comments between the objects', t => { t.add('\n% updated\n'); t.table([t.object(4, HONEST)]) }]
]

// biome-ignore format: one case a row
const FORGERIES: Case[] = [
  ['content in a cross-reference stream', t => t.streamed(t.object(4, FORGED))],
  ['content freed in a cross-reference stream', t => t.streamed([4, 0, 0, 0])],
  ['an entry of an unknown type', t => t.streamed([4, 3, 0, 0])],
  ['the same for an object that no reader looks for', t => t.streamed([0, 3, 0, 0])],
  ['a new object that is listed as free, too', t => { const row = t.object(60, '(new)'); t.table([[60, 0, 0, 0], row]) }],
  ['an entry that leads to another object', t => t.table([[4, 1, t.text.indexOf('6 0 obj'), 0]])],
  ['an entry of a new number that leads nowhere', t => t.table([[60, 1, 20, 0]])],
  ['two entries in one table, the forgery first', t => t.table([t.object(4, FORGED), t.object(4, HONEST)])],
  ['two entries in one table, the forgery last', t => t.table([t.object(4, HONEST), t.object(4, FORGED)])],
  ['two entries in one stream, the forgery first', t => t.streamed(t.object(4, FORGED), t.object(4, HONEST))],
  ['two entries in one stream, the forgery last', t => t.streamed(t.object(4, HONEST), t.object(4, FORGED))],
  ['a duplicate that only a rebuilding reader finds', t => { const row = t.object(4, HONEST); t.object(4, FORGED); t.table([row]) }],
  ['an honest object inside a forged one', t => { t.object(4, stream(`4 0 obj\n${HONEST}\nendobj`)); t.table([[4, 1, t.text.lastIndexOf('4 0 obj'), 0]]) }],

  ['a hybrid section', t => t.hybrid([t.packed(40, [60, '(unused)'])], [[60, 2, 40, 0]])],
  ['a hybrid section with the forgery in its stream', t => t.hybrid([], [t.object(4, FORGED)])],
  ['a hybrid section whose halves disagree', t => t.hybrid([t.object(4, HONEST)], [t.object(4, FORGED)])],
  ['a hybrid section that frees what its stream has', t => t.hybrid([[4, 0, 0, 0]], [t.object(4, HONEST)])],
  ['a hybrid section that supplies a missing object', t => t.hybrid([], [t.object(7, FORGED)])],
  ['a hybrid section that exchanges an object stream', t => t.hybrid([], [t.packed(40, [5, font(LIE)])]), packFont],
  ['a hybrid section whose stream was planted before signing', t => t.table([], t.trailer(`/XRefStm ${t.text.indexOf('90 0 obj')}`)), t => { t.xrefStream([t.object(4, FORGED)], '/Size 200'); t.table([]) }],

  ['a /Prev that leads to itself', t => t.table([t.object(4, FORGED)], `/Size 200/Root 1 0 R/Prev ${t.text.length}`)],
  ['a /Prev that leads forward', t => { const row = t.object(4, FORGED); const to = digits(t.text.length + 200, 8); t.table([], `/Size 200/Root 1 0 R/Prev ${to}`); const start = t.prev; t.add(' '.repeat(Number(to) - t.text.length)); t.table([row]); t.end(start) }],
  ['two /Prev entries', t => { const { prev } = t; t.table([t.object(4, FORGED)]); t.table([], t.trailer(`/Prev ${prev}`)) }],
  ['a revision that the chain passes over', t => { const { prev } = t; t.table([t.object(4, FORGED)]); t.prev = prev; t.table([]) }],
  ['a /Size that leaves out the content', t => t.table([], `/Size 4/Root 1 0 R/Prev ${t.prev}`)],
  ['an object beyond /Size', t => t.table([withNote(t, '260 0 R'), t.object(260, NOTE)])],

  ['content freed and used again', t => { t.table([[4, 0, 0, 1]]); t.table([t.object(4, FORGED, 1)]) }],
  ['content in a generation that the page does not name', t => t.table([t.object(4, HONEST, 1)])],
  ['a reference to another generation', t => t.table([t.object(3, t.body(3).replace('4 0 R', '4 1 R'))])],
  ['an object whose generation is not that of its entry', t => t.table([[4, 1, t.object(4, HONEST, 1)[2], 0]])],
  ['a new note that a lower generation turns into a cover', t => { t.table([withNote(t), t.object(60, NOTE, 1)]); t.table([t.object(60, '<</Subtype/Square/IC[1]/Rect[0 0 612 792]>>')]) }],

  ['a freed appearance that the page names behind the first of two keys', newLook, withField({ 8: '<</Font<</F1 5 0 R>>/XObject<</X 71 0 R/X 6 0 R>>>>' })],
  ['an appearance that the page names in its next generation', t => t.table([answer(t, '72 0 R'), t.object(72, look('12')), t.object(71, look(''), 1)]), withField({ 8: '<</Font<</F1 5 0 R>>/XObject<</X 71 1 R>>>>' })],
  ['an appearance that the page names in a spelling that PDFium forgives', t => t.table([answer(t, '71 1 R'), t.object(71, look(''), 1)]), withField({ 8: '<</Font<</F1 5 0 R>>/XObject<</X 60 0 R>>>>', 60: '71 %\n0 R' })],
  ['an appearance in a generation that an earlier note names', t => { t.table([answer(t, '71 1 R'), t.object(71, look('12'), 1), t.object(60, drawing('71 1 R')), withNote(t)]); lookAgain(t, 2) }, withField()],
  // Firefox shows what the number had first, if it has to rebuild the file.
  ['a signed drawing in the number of an old appearance', t => t.table([answer(t, '72 0 R'), t.object(72, look('12')), t.object(61, drawing('71 1 R')), t.object(71, look('9'), 1)]), withField({ 3: page('/Contents 4 0 R/Annots[70 0 R 61 0 R]'), 61: drawing('62 0 R'), 62: look('9') })],
  ['a signed answer in such a number, whose field gets its parent', t => t.table([answer(t, '72 0 R'), t.object(72, look('12')), t.object(61, widget('71 1 R', '/Parent 60 0 R')), t.object(71, look('9'), 1)]), withField({ 1: '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[70 0 R 60 0 R]/DA(/F1 12 Tf)/DR 8 0 R>>>>', 3: page('/Contents 4 0 R/Annots[70 0 R 61 0 R]'), 60: '<</FT/Tx/T(other)/V(9)/Kids[61 0 R]>>', 61: widget('62 0 R'), 62: look('9') })],
  ['the same of a drawing on the page, which an answered field names', t => t.table([t.object(70, field('72 0 R', '/V(12)/X 71 1 R')), t.object(72, look('12')), t.object(71, look('9'), 1)]), withField({ 3: page('/Contents 4 0 R/Annots[70 0 R]').replace('>>>>', '>>/XObject 70 0 R>>'), 4: stream('/X Do'), 70: field('71 0 R', '/X 62 0 R'), 62: look('9') })],
  ['a freed appearance that is also an object stream', newLook, t => { withField({ 8: '<</Font<</F1 5 0 R/F2 60 0 R>>>>' })(t); t.streamed(t.object(71, stream('60 0 null', '/Type/ObjStm/N 1/First 5/Subtype/Form')), [60, 2, 71, 0]) }],
  ['a freed object that was no appearance', t => t.table([t.object(60, '(new)'), freed(6)]), withField()],
  ['an object stream that some readers miss for its generation', t => t.streamed([5, 2, 60, 0], t.object(60, stream(`5 0 ${font()}`, '/Type/ObjStm/N 1/First 4'), 1))],
  ['a drawing whose box was empty', t => t.table([t.object(61, drawing('72 0 R')), t.object(72, look('12', `0 0 .${'0'.repeat(50)}1 20`))]), withField({ 3: page('/Contents 4 0 R/Annots[70 0 R 61 0 R]'), 61: drawing('71 0 R'), 71: look('12', '0 0 0 20') })],
  ['a box on the page that is hardly another one', t => t.table([t.object(8, '<</Font<</F1 5 0 R>>/XObject<</X 72 0 R>>>>'), t.object(72, look('', '0 0 87.03199999999998 20'))]), withField({ 8: '<</Font<</F1 5 0 R>>/XObject<</X 71 0 R>>>>', 71: look('', '0 0 87.032 20') })],
  ['a font in an object stream', t => t.streamed([5, 2, 40, 0], t.packed(40, [5, font(LIE)]))],
  ['an object stream exchanged', t => t.streamed(t.packed(40, [5, font(LIE)])), packFont],
  ['a plain stream that some readers take for the object stream before it', t => t.table([t.object(60, stream('7 0 6 0 R', '/N 1/First 4'))]), t => t.streamed([7, 2, 60, 0], t.packed(60, [7, 'null']))],
  ['a signed popup with an appearance that comes onto the page', t => t.table([t.object(61, t.body(61).replace('900 0', '0 0'))]), t => t.table([t.prefixed(3, '/Annots[61 0 R]'), t.object(60, stream('0 0 99 99 re f', '/Type/XObject/Subtype/Form/BBox[0 0 99 99]')), t.object(61, '<</Type/Annot/Subtype/Popup/F 4/Rect[900 0 999 99]/AP<</N 60 0 R>>>>')])],
  ['page tree nodes that pass for the properties', t => t.table([t.object(60, '1'), t.object(2, t.body(2).replace('/Count 1', '/Count 60 0 R'))], t.trailer('/Info 2 0 R')), t => t.table([], t.trailer('/Info 2 0 R'))],
  ['an object twice in its stream, the forgery first', t => t.streamed([5, 2, 40, 1], t.packed(40, [5, font(LIE)], [5, font()]))],
  ['an object twice in its stream, the forgery last', t => t.streamed([5, 2, 40, 0], t.packed(40, [5, font()], [5, font(LIE)]))],
  ['two objects of one number that were signed in one stream', t => t.table([t.object(60, '(new)')]), t => t.streamed([5, 2, 40, 0], t.packed(40, [5, font()], [5, font(LIE)]))],
  ['an object stream that states too many objects', t => { const more = ` ${font()}`.padEnd(200); const row = t.object(40, stream(`5 0 ${more}`, '/Type/ObjStm/N 9/First 4')); t.streamed([5, 2, 40, 0], row) }],
  ['an object in a stream that no section lists', t => t.streamed([5, 2, 40, 0], t.packed(40, [5, font()], [4, '(for readers that rebuild)']))],
  ['an index that leads to another object', t => t.streamed([5, 2, 40, 0], t.packed(40, [61, font(LIE)], [5, font()]))],

  ['a key twice', t => t.table([t.prefixed(3, '/Contents 6 0 R')])],
  ['a key twice, once escaped', t => t.table([t.prefixed(3, '/Cont#65nts 6 0 R')])],
  ['a key twice, with the same value', t => t.table([t.prefixed(5, '/Type/Font')])],
  ['a key twice in an object stream', t => t.streamed([5, 2, 40, 0], t.packed(40, [5, font().replace('<<', '<</BaseFont/Symbol')]))],
  ['a signed key with two values', t => t.table([t.object(60, '(new)')]), t => t.table([t.object(8, '<</Font<</F1 5 0 R>>/XObject<</X 4 0 R/X 6 0 R>>>>')])],
  ['a signed key with two values, once escaped', t => t.table([t.object(60, '(new)')]), t => t.table([t.object(8, '<</Font<</F1 5 0 R>>/XObject<</X 4 0 R/#58 6 0 R>>>>')])],
  ['a signed key with two values in an object stream', t => t.streamed(t.object(60, '(new)')), t => t.streamed([5, 2, 40, 0], t.packed(40, [5, font(`${LIE}/Encoding/WinAnsiEncoding`)]))],
  ['a signed font with two encodings that passes for the properties', t => t.table([t.object(5, font('/Encoding/WinAnsiEncoding'))], t.trailer('/Info 5 0 R')), t => t.table([t.object(5, font(`${LIE}/Encoding/WinAnsiEncoding`))], t.trailer('/Info 5 0 R'))],
  ['a font that comes to take its encoding from the properties', t => t.table([t.object(5, font('/Encoding 60 0 R'))], t.trailer('/Info 60 0 R')), t => t.table([t.object(5, font('/Encoding 61 0 R')), t.object(61, '<</Differences[49/one]>>'), t.object(60, '<</Differences[49/nine]/Differences[49/one]>>')], t.trailer('/Info 60 0 R'))],
  ['another /Root', t => t.table(t.otherDocument(), t.trailer().replace('1 0 R', '50 0 R'))],
  ['/Root twice', t => t.table(t.otherDocument(), `/Root 50 0 R${t.trailer()}`)],
  ['/Root twice, once escaped', t => t.table(t.otherDocument(), `/R#6fot 50 0 R${t.trailer()}`)],
  ['a trailer that has strings decrypted', t => t.table([], t.trailer('/ID[(a)(a)]/Encrypt<</Filter/Standard/V 1/R 2/P -4/O(12345678901234567890123456789012)/U(12345678901234567890123456789012)>>'))],
  ['a second trailer', t => t.table(t.otherDocument(), `${t.trailer()}>>\ntrailer\n<</Size 200/Root 50 0 R`)],

  ['a startxref that leads nowhere', t => { t.object(4, FORGED); t.end(t.text.length - 9) }],
  ['a damaged row, and the forgery unlisted', t => { t.object(4, FORGED); t.table([[5, 1, 3, 0]]) }],
  ['the signed startxref again', t => { t.object(4, FORGED); t.end(t.prev) }],
  ['a last startxref inside a comment', t => { const { prev } = t; t.table([t.object(4, FORGED)]); const evil = t.prev; t.prev = prev; t.table([]); t.add(`startxref\n${evil}\n%startxref ${t.prev} %%EOF\n`) }],
  ['an object after the end of the file', t => { t.table([]); t.object(4, FORGED) }],
  ['three bytes after the end of the file', t => t.add('1 0')],
  ['a whole file after the end of the file', t => t.add(toText(CONTRACT).replace('100', '900'))],
  ['bytes before the header', t => { t.text = `junk\n${t.text}` }],
  ['a cross-reference row inside a second signature', rowInsideSignature],

  ['a /Prev that is no integer', t => t.table([t.object(60, '(new)')], t.trailer().replace(/Prev \d+/, '$&.0'))],
  ['a row that does not end like one', t => { const [, , at] = t.object(60, '(new)'); t.end(t.add(`xref\n60 1\n${digits(at, 10)} 00000 n00trailer\n<<${t.trailer()}>>\n`)) }],
  ['an end that some readers do not look for so far away', t => { t.table([t.object(60, '(new)')]); t.add(' '.repeat(2000)) }],
  ['a /Length that some readers go by', t => t.table([t.object(4, HONEST.replace(/Length \d+/, 'Length -1'))])],
  ['an object with the number 0', t => t.table([t.object(0, FORGED)])],
  ['the length at which the linearization dictionary counts', t => { t.add(' '.repeat(59_800 - t.text.length)); t.table([]); t.add(' '.repeat(60_000 - t.text.length)) }, t => { t.text = LINEARIZED }],
  ['a string that some readers take for a trailer', t => t.table([t.object(60, '(trailer %\n<</Root 50 0 R>>)')])],
  // Whoever looks for what follows them in every way doesn't come to an end.
  ['a trailer before many comments in a string', t => t.table([t.object(60, `(trailer${'%'.repeat(60)})`)])],
  ['a form XObject that some readers give up', t => t.table([t.object(60, stream('', '/Subtype/Form/Group null'))])],
  ['an object that is only a reference', t => t.table([t.object(60, '4 0 R')])],
  ['an object that is only a reference, in an object stream', t => t.streamed([5, 2, 40, 0], [61, 2, 40, 1], t.packed(40, [5, '61 0 R'], [61, font()]))],
  ['a trailer with a stray token', t => t.table([], t.trailer('}'))],
  ['an empty key', t => t.table([t.object(60, '<</ 1>>')])],
  ['a string of letters that are no digits', t => t.table([t.object(60, '<zz>')])],
  ['a key without a value', t => t.table([t.object(60, '<</A>>')])],

  // Readers that miss something rebuild the file, and then take the last object of each number.
  ['a missing object, where content lies that no section lists', t => t.table([t.object(95, '(new)')], t.trailer('/Extra 98 0 R')), t => { t.object(4, FORGED); t.table([t.object(8, t.body(8))], `/Size 100/Root 1 0 R/Prev ${t.prev}`) }],
  ['a missing object, where its number was planted', t => t.table([t.object(95, '(new)')], t.trailer('/Extra 98 0 R')), t => { t.object(7, FORGED); t.table([t.object(8, t.body(8))], `/Size 100/Root 1 0 R/Prev ${t.prev}`) }],
  ['the missing length of a signed stream', t => t.table([t.object(98, '10')]), t => t.table([t.object(4, HONEST.replace(/Length \d+/, 'Length 98 0 R'))], `/Size 100/Root 1 0 R/Prev ${t.prev}`)],
  ['content in the data of a new stream', t => t.table([t.object(60, stream(`4 0 obj\n${FORGED}\nendobj`))])],
  ['the same behind a comment', t => t.table([t.object(60, stream(`4 %\n0 obj\n${FORGED}\nendobj`))])],
  ['a field of nine bytes in a cross-reference stream', t => t.end(t.xrefStream([t.object(60, '(new)')], t.trailer(), 9))],
  ['a much higher number', t => t.table([t.object(4_194_303, '(new)')], `/Size 4194304/Root 1 0 R/Prev ${t.prev}`)],
  ['a generation that no program gets to', t => t.table([t.object(60, '(new)', 70_000)])],
  ['a signed object that nothing led to', t => t.table([t.object(60, '[6 0 R]')])],
  ['a missing object, and content in the data of a new stream', t => t.table([t.object(60, stream(toText(CONTRACT).replace('100', '900')))], t.trailer('/Extra 98 0 R'))]
]

/** `store` puts a value into an object of its own, and gives the reference. */
type Respell = (token: string, store: (value: string) => string) => string

const [REFERENCE, NAME] = [/\b\d+ 0 R/g, /\/\w+/g]
const INTEGER = /(?<=[[ ])\d+(?=[\]/> ](?!\d+ R|R))/g
const inOwnObject: Respell = (token, store) => store(token)

/** Each leaves the value as it was to PDFium, or to some other reader. */
const RESPELLINGS: [name: string, tokens: RegExp, respell: Respell][] = [
  ['a reference to a real number', REFERENCE, it => it.replace(' ', '.0 ')],
  ['a reference to a real generation', REFERENCE, it => it.replace(' R', '.0 R')],
  ['a reference with a sign', REFERENCE, it => `+${it}`],
  ['a reference with a comment', REFERENCE, it => it.replace(' ', ' %\n')],
  ['a reference with a vertical tab', REFERENCE, it => it.replace(' ', '\v')],
  ['a reference to a reference', REFERENCE, inOwnObject],
  ['an array in an object of its own', /\[[^[\]]*\]/g, inOwnObject],
  ['a dictionary in an object of its own', /(?<=\w ?)<<[^<>]*>>/g, inOwnObject],
  ['a number in an object of its own', INTEGER, inOwnObject],
  ['a name in an object of its own', /(?<=Type ?)\/\w+/g, inOwnObject],
  ['a zero byte at the end of a name', NAME, it => `${it}#00`],
  ['a letter as an escape', NAME, it => `/#${it.charCodeAt(1).toString(16)}${it.slice(2)}`],
  ['a real number for an integer', INTEGER, it => `${it}.0`],
  ['a number that is hardly another one', INTEGER, it => `${it}.0000001`],
  ['a number with a sign', INTEGER, it => `+${it}`],
  ['a number with two signs', INTEGER, it => `--${it}`],
  ['a number with an exponent', INTEGER, it => `${it}e0`],
  ['a number of 300 digits', INTEGER, it => it.padStart(300, '0')],
  ['a comment in a dictionary', /<</g, it => `${it}%\n`],
  ['99 arrays in each other', /<</g, it => `${it}/Private ${'['.repeat(99)}${']'.repeat(99)}`]
]

describe('the structure of updates after a signature', needs('openssl'), async () => {
  const authority = await startAuthority()
  after(authority.close)
  const ann = idOf(authority.issue('Ann', { key: 'ec' }), authority.root)
  const sign = async (prepare?: Case[2]) => {
    const plain = new Tail(
      toText(CONTRACT)
        .replace(/7 0 obj\nnull\nendobj/, gone => ' '.repeat(gone.length))
        // The updates take free numbers below this.
        .replace('/Size 9/', '/Size 100/')
        .replace(/\d{10} 00000 n(?= \n.{19}\ntrailer)/, '0000000000 00000 f')
    )
    prepare?.(plain)
    return new Tail(toText(await signBytes(docs, toBytes(plain.text), ann)))
  }
  const statusOf = async ({ text }: Tail) => {
    const trusted = [authority.root.cert.fingerprint]
    const checks = await checkSignatures(docs.engine, toBytes(text), '', trusted).catch(() => [])
    return checks[0]?.status
  }
  const statusAfter = async ([, append, prepare]: Case) => {
    const tail = await sign(prepare)
    append(tail)
    return statusOf(tail)
  }

  /** Signs the contract in encrypted form. */
  const signEncrypted = async (...how: string[]) => {
    const path = authority.put('encrypted.pdf', new Uint8Array())
    judge('qpdf', ...how, '--encrypt', '', 'owner', '256', '--', CONTRACT, path)
    return signBytes(docs, new Uint8Array(readFileSync(path)), ann)
  }
  const statuses = async (pdf: Uint8Array) => {
    const trusted = [authority.root.cert.fingerprint]
    return (await checkSignatures(docs.engine, pdf, '', trusted)).map(({ status }) => status)
  }
  test('valid: an encrypted file with cross-reference streams', needs('qpdf'), async () => {
    const twice = await signBytes(docs, await signEncrypted('--object-streams=generate'), ann)
    const stamped = await signBytes(docs, twice, ann, {
      subFilter: 'ETSI.RFC3161',
      cms: ranges => fetchTimeStamp(ranges, async query => authority.stamp(query))
    })
    assert.deepEqual(await statuses(stamped), ['ok', 'ok', 'ok'])
  })
  test('not valid: a trailer that leaves out the encryption', needs('qpdf'), async () => {
    const tail = new Tail(toText(await signEncrypted()))
    tail.table([tail.object(99, '100')])
    assert.deepEqual(await statuses(toBytes(tail.text)), ['warn'])
  })
  // Our own signing adds a trailer and mends the objects, but others may sign what is there.
  test('not valid: a signed part that some readers understand differently', () => {
    for (const [was, is, isClear] of [
      ['/Root 1 0 R', '/Root 1 0 R', true],
      ['/Root 1 0 R', '/Root 50 0 R/Root 1 0 R', false],
      ['8 0 obj\n<<', '+8 0 obj<<', false]
    ] as const) {
      const signed = toText(CONTRACT).replace(was, is)
      const tail = new Tail(signed)
      tail.table([tail.object(5, font())])
      const [now, before] = [tail.text, signed].map(text => openSaved(toBytes(text)))
      assert.equal(readUpdates(now, before) !== null, isClear, is)
    }
  })
  for (const [name, tokens, respell] of RESPELLINGS)
    test(`not valid: ${name}`, async () => {
      const signed = await sign()
      const places = [2, 3, 5, 8].flatMap(num =>
        [...signed.body(num).matchAll(tokens)].map(found => ({ num, found }))
      )
      assert.ok(places.length)
      for (const { num, found } of places) {
        const tail = new Tail(signed.text)
        const stored: Row[] = []
        const token = respell(found[0], value => {
          stored.push(tail.object(60, value))
          return '60 0 R'
        })
        const { input, index } = found
        const body = `${input.slice(0, index)} ${token} ${input.slice(index + found[0].length)}`
        tail.table([...stored, tail.object(num, body)])
        assert.doesNotMatch(String(await statusOf(tail)), /ok|added/, body)
      }
    })
  for (const row of HONEST_UPDATES)
    test(`valid: ${row[0]}`, async () => assert.match((await statusAfter(row))!, /ok|added/))
  for (const row of FORGERIES)
    test(`not valid: ${row[0]}`, async () =>
      assert.doesNotMatch(String(await statusAfter(row)), /ok|added/))
})
