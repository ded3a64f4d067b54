// Updates that are appended to a signed file: those that are allowed, and forgeries.
import assert from 'node:assert/strict'
import { after, describe, test } from 'node:test'
import { concat } from '../../common/crypto/bytes'
import { startAuthority } from '../../tests/authority'
import { needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { idOf, type Signing, signBytes } from '../../tests/signing'
import { changeDict } from '../file/document-edit'
import { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, readValue, toBytes, toText } from '../file/pdf-syntax'
import { startDocuments } from '../testing'
import { checkSignatures } from './checking'

const docs = await startDocuments()

const form = (content: string) =>
  stream(content, '/Subtype/Form/BBox[0 0 200 40]/Resources<</Font<</F1 5 0 R>>>>')
const says = (text: string) => `BT /F1 24 Tf 4 10 Td (${text}) Tj ET`
const box = (colour: string) => `${colour} 0 0 200 40 re f 0 g`
const WHITE = box('1 g')
const OVER_AMOUNT = '/Rect[60 690 260 730]'
const BESIDE = '/Rect[300 100 500 140]'
const widget = (name: string, y: number, more = '') =>
  `<</Subtype/Widget/F 4/FT/Tx/T(${name})/Rect[60 ${y} 260 ${y + 40}]${more}>>`

/** The contract's objects by name, numbered from 1 in this order. */
const CONTRACT = {
  catalog: `<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[6 0 R 7 0 R 8 0 R 9 0 R 10 0 R 11 0 R 12 0 R]>>
    /OCProperties<</OCGs[16 0 R]/D<</OFF[16 0 R]>>>>>>`,
  pages: '<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 612 792]>>',
  page: `<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources 17 0 R
    /Annots[6 0 R 7 0 R 8 0 R 9 0 R 10 0 R 11 0 R 12 0 R 13 0 R 14 0 R]>>`,
  content: stream(`BT /F1 24 Tf 72 700 Td (Pay 100 euros) Tj ET /Later Do /Absent Do
    BT /F1 24 Tf 305 210 Td (and a car) Tj ET 300 120 200 1 re f`),
  font: '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
  blank: widget('blank', 600, '/AP<</N 18 0 R>>'),
  answered: widget('answered', 550, '/V(Ann)'),
  readOnly: widget('readOnly', 500, '/Ff 1'),
  total: widget('total', 450, '/Ff 1/V(0.00)/AA<</C<</S/JavaScript/JS(sum)>>>>'),
  showing: widget('showing', 400, '/AP<</N 15 0 R>>'),
  overAmount: widget('overAmount', 690),
  box: `<</Subtype/Widget/F 4/FT/Sig/T(box)${BESIDE}/Lock<</Action/Include/Fields[(blank)]>>>>`,
  typed: '<</Subtype/FreeText/F 4/Rect[60 300 260 340]/AP<</N 15 0 R>>>>',
  // A highlight in name only: it hides "and a car" from the signer.
  disguised: '<</Subtype/Highlight/F 4/Rect[300 200 500 240]/AP<</N 19 0 R>>>>',
  look: form(says('Ann')),
  layer: '<</Type/OCG/Name(Fine print)>>',
  resources: '<</Font<</F1 5 0 R>>/XObject<</Later 99 0 R>>>>',
  emptyLook: form(''),
  whiteLook: form(WHITE)
}

type Part = keyof typeof CONTRACT
type Edit = (file: EditedFile) => unknown

const ref = (part: Part) => new Ref(Object.keys(CONTRACT).indexOf(part) + 1)
const entries = (text: string) => readValue(`<<${text}>>`, 0)!.value as PdfDict
const look = (file: EditedFile, content: string) =>
  `/AP<</N ${file.addCompressed(file.dict(ref('look')), content).num} 0 R>>`

/** Lays these entries over the dictionary at a path of keys from the part. */
const set =
  (part: Part, text: string | ((file: EditedFile) => string), ...path: string[]): Edit =>
  file =>
    changeDict(file, ref(part), path, dict => {
      for (const entry of entries(typeof text === 'string' ? text : text(file))) dict.set(...entry)
    })

const answer = (part: Part, text: string, under = ''): Edit =>
  set(part, file => `/V(${text})${look(file, `${under} ${says(text)}`)}`)

const annots = (file: EditedFile) => file.list(file.dict(ref('page')).get('Annots'))
const setAnnots = (file: EditedFile, list: ReturnType<typeof annots>) =>
  changeDict(file, ref('page'), [], page => page.set('Annots', list))
const add =
  (text: string, content: string | null = ''): Edit =>
  file => {
    const annot = entries(`/F 4${text}${content === null ? '' : look(file, content)}`)
    setAnnots(file, [...annots(file), file.add(annot)])
  }
const remove =
  (part: Part): Edit =>
  file =>
    setAnnots(
      file,
      annots(file).filter(annot => (annot as Ref).num !== ref(part).num)
    )
const both =
  (...edits: Edit[]): Edit =>
  file =>
    edits.map(edit => edit(file))

const update = (pdf: Uint8Array, edit: Edit) => {
  const file = new EditedFile(docs.engine, pdf)
  edit(file)
  return file.finish()
}

const FORGED = toBytes('BT /F1 24 Tf 72 700 Td (Pay 900 euros) Tj ET')
const PAGES = /^bad .*Its pages were changed/
const COVERED = /^warn .*On page 1, .* hides what was signed/
const FORM = /^warn .*by more than filling it in/
const FORBIDDEN = /^bad .*certification does not allow/
const LOCKED = /^bad .*that were locked/
const SIGNED_ANSWERS = /^warn .*answers that were signed/
const OTHER = /^warn .*Other things/
const UNKNOWN = /^warn .*cannot tell/

const fill = answer('blank', 'Bob')
const note = add('/Subtype/Text/Rect[30 700 50 720]', box('1 1 0 rg'))

/** A box over the amount, whose appearance has these entries. */
const coverWith =
  (text: string, content: string): Edit =>
  file => {
    const { num } = file.addCompressed(entries(`/Subtype/Form/BBox[0 0 200 40]${text}`), content)
    add(`/Subtype/Square${OVER_AMOUNT}/AP<</N ${num} 0 R>>`, null)(file)
  }
const veil = coverWith('/Resources<</ExtGState<</G<</ca 0.2>>>>>>', `/G gs ${box('0.8 g')}`)
const printedLayer = coverWith(
  '/Resources<</Properties<</L<</Type/OCG/Usage<</View<</ViewState/OFF>>/Print<</PrintState/ON>>>>>>>>>>',
  `/OC /L BDC ${WHITE} EMC`
)
const firstField =
  (make: (file: EditedFile) => PdfValue): Edit =>
  file =>
    changeDict(file, ref('catalog'), ['AcroForm'], form =>
      form.set('Fields', [make(file), ...file.list(form.get('Fields'))])
    )
const copied = firstField(file => {
  const signature = new Map(file.dict(file.dict(ref('box')).get('V'))).set('Reason', '(I owe Eve)')
  return file.add(entries('/FT/Sig/T(copy)').set('V', signature))
})

// biome-ignore format: one case a row
const UPDATES: [string, Edit, RegExp, Signing?][] = [
  ['the same objects written again', both(set('page', ''), set('font', '')), /^ok /],
  ['an answer', fill, /^ok .* answers$/],
  ['an answer and its total', both(fill, answer('total', '5')), /^ok /],
  ['a note beside the text', note, /^ok .*comments$/],
  ['a highlight on the text', add(`/Subtype/Highlight${OVER_AMOUNT}/C[1 1 0]/QuadPoints[60 730 260 730 60 690 260 690]`, null), /^ok /],
  ['pen strokes across the text', add(`/Subtype/Ink${OVER_AMOUNT}`, '2 w 0 0 m 30 40 l 60 0 l 90 40 l 200 9 l S'), COVERED],
  ['a white text box over a rule', add(`/Subtype/FreeText${BESIDE}`, WHITE), /^ok /],
  ['a font that the page never names', set('resources', '/F2 5 0 R', 'Font'), /^ok /],
  ['an answer under level 2', fill, /^ok /, { certify: 2 }],
  ['a note under level 3', note, /^ok /, { certify: 3 }],
  ['validation data under level 1', set('catalog', '/DSS<</Certs[]>>'), /^ok /, { certify: 1 }],

  ['an answer under level 1', fill, FORBIDDEN, { certify: 1 }],
  ['a note under level 2', note, FORBIDDEN, { certify: 2 }],
  ['a field that only looks signed', add(`/Subtype/Widget/FT/Sig${BESIDE}/V<</ByteRange[0 1 2 3]>>`), FORBIDDEN, { certify: 2 }],
  ['a second box for the same signature', add(`/Subtype/Widget/FT/Sig/Parent 12 0 R${BESIDE}`), FORBIDDEN, { certify: 2, existing: 'box' }],
  ['a note, with the certification taken out', both(note, set('catalog', '/Perms null')), FORBIDDEN, { certify: 2 }],

  ['new content', file => file.set(ref('content').num, new Map(), FORGED), PAGES],
  ['other content under an escaped key', set('page', '/Cont#65nts 15 0 R'), PAGES],
  ['another font', set('font', '/Encoding<</Differences[49/nine]>>'), PAGES],
  ['other text to copy and search', set('font', '/ToUnicode 18 0 R'), PAGES],
  ['a smaller crop box from the parent', set('pages', '/CropBox[0 0 612 600]'), PAGES],
  ['a second page', set('pages', '/Count 2/Kids[3 0 R 3 0 R]'), PAGES],
  ['a layer switched on', set('catalog', '/OFF[]', 'OCProperties', 'D'), PAGES],
  ['an object for a reference that led nowhere', file => file.set(99, file.dict(ref('look')), FORGED), PAGES],
  ['a resource for a name that was undefined', set('resources', '/Absent 15 0 R', 'XObject'), PAGES],

  ['a text box over the amount', add(`/Subtype/FreeText${OVER_AMOUNT}`, WHITE + says('Pay 900')), COVERED],
  ['a highlight that paints white', add(`/Subtype/Highlight${OVER_AMOUNT}`, WHITE), COVERED],
  ['an answer over the amount', answer('overAmount', 'Pay 900', WHITE), COVERED],
  ['a grey box over the amount', add(`/Subtype/FreeText${OVER_AMOUNT}`, `${box('0.85 g')} ${says('Pay 900')}`), COVERED],
  ['a row of note icons', both(...[70, 100, 130].map(x => add(`/Subtype/Text/Rect[${x} 695 ${x + 30} 725]`, box('0 g')))), COVERED],
  ['a black box over the amount', add(`/Subtype/Square${OVER_AMOUNT}`, box('0 g')), COVERED],
  ['a pale note icon over a digit', add('/Subtype/Text/Rect[118 695 136 722]', box('0.88 g')), COVERED],
  ['veils that hide the amount together', both(...Array(12).fill(veil)), COVERED],
  ['a box over typed text', add('/Subtype/FreeText/Rect[60 300 260 340]', WHITE), COVERED],
  ['a box over an answer', add('/Subtype/Stamp/Rect[60 400 260 440]', WHITE), COVERED],
  ['a highlight without appearance, far from its rectangle', add(`/Subtype/Highlight${BESIDE}/C[0]/QuadPoints[60 730 260 730 60 690 260 690]`, null), COVERED],
  ['a cover taken away', remove('disguised'), COVERED],
  ['typed text changed', set('typed', file => look(file, says('Eve'))), /^warn .*drawings that were signed/],
  ['typed text removed', remove('typed'), /^warn .*drawings that were signed/],

  ['an answer replaced', answer('answered', 'Eve'), SIGNED_ANSWERS],
  ['an answer drawn as another', set('answered', file => look(file, says('Eve'))), SIGNED_ANSWERS],
  ['an answer to a field that showed one already', answer('showing', 'Eve'), SIGNED_ANSWERS],
  ['a read-only field answered', answer('readOnly', 'Eve'), LOCKED],
  ['a total that moves by itself', answer('total', '900'), LOCKED],
  ['an answer to a field that the signature locks', fill, LOCKED, { existing: 'box' }],
  ['a field drawn anew without an answer', set('blank', file => look(file, says('Eve'))), FORM],
  ['a field moved', both(fill, set('blank', OVER_AMOUNT)), /^warn /],
  ['a field hidden', set('answered', '/F 6'), FORM],
  ['a field unlocked', set('readOnly', '/Ff 0'), FORM],
  ['a field taken off its page', remove('answered'), FORM],
  ['a namesake of an answered field', firstField(file => file.add(entries('/FT/Tx/T(answered)/V(Eve)/Kids[]'))), FORM],
  ['a namesake that is a direct object', firstField(() => entries('/FT/Tx/T(answered)/V(Eve)')), FORM],
  ['an answer that has the signed ones drawn anew', both(fill, set('catalog', '/NeedAppearances true', 'AcroForm')), FORM],
  ['a copy of the signature with another reason', copied, /^warn .*copy of this signature/, { existing: 'box' }],
  ['a new text field', add(`/Subtype/Widget/FT/Tx/T(new)${BESIDE}`), FORM],
  ['all fields drawn from their values', set('catalog', '/NeedAppearances true', 'AcroForm'), FORM],
  ['the signature box drawn anew', set('box', file => look(file, says('Eve'))), FORM, { existing: 'box' }],
  ['the reason rewritten', set('box', '/Reason(I owe Eve)', 'V'), FORM, { existing: 'box' }],

  ['a script', set('catalog', '/OpenAction<</S/JavaScript/JS(go)>>'), OTHER],
  ['a cover that only prints', add(`/Subtype/FreeText/F 36${OVER_AMOUNT}`, WHITE), COVERED],
  ['a cover in a layer that only prints', printedLayer, OTHER],
  ['a cover that shows under the pointer', file => add(`/Subtype/Square${OVER_AMOUNT}/AP<</N 18 0 R/R 19 0 R>>`, null)(file), OTHER],
  ['a cover that another state shows', file => add(`/Subtype/Square${OVER_AMOUNT}/AS/Off/AP<</N<</Off 18 0 R/On 19 0 R>>>>`, null)(file), OTHER],
  ['a cover that wipes out gray only', coverWith('/Resources<</ExtGState<</G<</BM/ColorDodge>>>>>>', `/G gs ${box('0.5 g')}`), OTHER],
  ['notes whose symbols other readers draw on the amount', both(...[70, 90, 110].map(x => add(`/Subtype/Text/Rect[${x} 695 ${x + 20} 715]`, null))), COVERED],
  ['a note beside the text whose symbol other readers draw', add('/Subtype/Text/Rect[30 700 50 720]', null), /^ok .*comments$/],
  ['a cover that only other readers draw', add(`/Subtype/Popup${OVER_AMOUNT}`, WHITE), UNKNOWN],
  ['a link', add(`/Subtype/Link${BESIDE}/A<</S/URI/URI(https://example.org)>>`), OTHER]
]

describe('changes after a signature', needs('openssl'), async () => {
  const authority = await startAuthority()
  after(authority.close)
  const ann = idOf(authority.issue('Ann', { key: 'ec' }), authority.root)
  const plain = fileOf(Object.values(CONTRACT))
  const verdicts = async (pdf: Uint8Array) =>
    (await checkSignatures(docs.engine, pdf, '', [authority.root.cert.fingerprint])).map(
      ({ status, integrity, since }) => `${status} ${integrity} ${since ?? ''}`
    )

  for (const [name, edit, expected, how] of UPDATES)
    test(name, async () => {
      const signed = await signBytes(docs, plain, ann, how)
      assert.match((await verdicts(update(signed, edit)))[0], expected)
    })

  const ROLES: [string, Edit][] = [
    ['a resource of the page', set('resources', '/Properties<</Both 14 0 R>>')],
    ['the parent of the page', set('page', '/Parent 14 0 R')],
    ['the configuration of the layers', set('catalog', '/D 14 0 R', 'OCProperties')],
    ['a part of typed text', set('typed', '/D 14 0 R', 'AP')]
  ]
  for (const [role, prepare] of ROLES)
    test(`a change to a comment that is ${role} too`, async () => {
      const signed = await signBytes(docs, update(plain, prepare), ann)
      const [verdict] = await verdicts(update(signed, set('disguised', '/F 5')))
      assert.match(verdict, /pages were changed|drawings that were signed/)
    })

  const redrawn = (value: boolean) => set('catalog', `/NeedAppearances ${value}`, 'AcroForm')
  const drawnWithF9 = set('answered', '/DA(/F9 24 Tf)')
  const fonts = (text: string) => set('catalog', `/DR<</Font<<${text}>>>>`, 'AcroForm')
  const writes =
    (text: string): Edit =>
    file =>
      file.set(ref('content').num, new Map(), toBytes(`BT /F1 24 Tf 72 700 Td (${text}) Tj ET`))
  const typed = (x: number, text: string) =>
    add(`/Subtype/FreeText/Rect[${x - 4} 690 ${x + 196} 730]`, says(text))
  const tagsOf = (file: EditedFile) => file.dict(file.catalog.get('StructTreeRoot'))
  const addTag =
    (text: string): Edit =>
    file => {
      const tag = file.add(entries(`/S/P${text}`))
      const tags = [...file.list(tagsOf(file).get('K')), tag]
      const root = file.add(new Map(tagsOf(file)).set('K', tags))
      changeDict(file, ref('catalog'), [], dict => dict.set('StructTreeRoot', root))
    }
  const changeTag =
    (text: string): Edit =>
    file => {
      const [tag] = file.list(tagsOf(file).get('K'))
      file.set((tag as Ref).num, entries(`/S/P${text}`))
    }
  const SPOKEN = '/Pg 3 0 R/K 0/ActualText(Pay 100 euros)'
  const TAGS = /^warn .*screen reader/
  const LYING_FONT =
    '/F9<</Type/Font/Subtype/Type1/BaseFont/Times-Roman/Encoding<</Differences[65/E]>>>>'
  // biome-ignore format: one case a row
  const SHADOWS: [string, before: Edit, after: Edit, RegExp][] = [
    ['text that poses as a highlight', set('typed', '/Subtype/Highlight'), set('typed', file => look(file, says('Eve'))), /^warn .*that were signed/],
    ['a decimal point wiped out', writes('1.00 euros'), add('/Subtype/Square/Rect[85 698 92 705]', WHITE), COVERED],
    ['an 8 opened to a 3', writes('800 euros'), both(add('/Subtype/Square/Rect[72 703 76.5 705]', WHITE), add('/Subtype/Square/Rect[72 711 76.5 713]', WHITE)), COVERED],
    ['a 1 that typed text makes a 4', writes('100 euros'), typed(72, '4'), COVERED],
    ['a 1 in a signed answer made a 4', answer('blank', '100'), add('/Subtype/FreeText/Rect[60 600 260 640]', says('4')), COVERED],
    ['a 1 that an answer makes a 4', writes('100 euros'), answer('overAmount', ' 4'), COVERED],
    ['a 3 that strokes make an 8', writes('300 euros'), add('/Subtype/Ink/FT/Btn/Rect[72 700 272 740]', '2 w 2 12 m 1.5 10.5 2 9.5 4 9 c S 1.5 6 m 1.5 3 2 2 4 1 c S'), COVERED],
    ['one more 0', writes('Pay 100'), typed(72 + 24 * 3.336, '0'), COVERED],
    ['a digit on an icon', writes('100 euros'), add('/Subtype/Text/Rect[72 695 90 722]', '11.11 0 0 1.481 0 0 cm 1 1 0 rg 0 0 18 27 re f 0 g BT /F1 24 Tf 0 5 Td (9) Tj ET'), COVERED],
    ['digits on a blank behind others', writes('On 5 May 20____'), typed(72 + 24 * 6, '26'), COVERED],
    ['a word after a number', writes('Room 12'), typed(72 + 24 * 4.3, 'B'), COVERED],
    ['red text over a number', writes('100 euros'), add('/Subtype/FreeText/Rect[68 690 268 730]', `1 0 0 rg ${says('4')}`), COVERED],
    ['a number struck out', writes('100 euros'), add('/Subtype/StrikeOut/Rect[68 690 268 730]', '4 18 41 1.5 re f'), COVERED],
    ['a number in a ring', writes('1 2 3'), add('/Subtype/Circle/Rect[68 690 268 730]', '1 w 21 4 20 30 re S'), /^ok /],
    ['a white text box just below a line', writes('jumping'), add('/Subtype/FreeText/Rect[60 640 240 694]', WHITE), /^ok /],
    ['a white text box over a row of dots', writes('Name ............'), add('/Subtype/FreeText/Rect[140 695 240 720]', WHITE), /^ok /],
    ['a clause that was struck out', set('typed', '/Subtype/StrikeOut'), remove('typed'), /^warn .*that were signed/],
    ['an appearance that the signer never saw', both(redrawn(true), set('answered', file => look(file, says('Eve')))), redrawn(false), FORM],
    ['a font that an answer was waiting for', both(redrawn(true), drawnWithF9, fonts('')), fonts(LYING_FONT), PAGES],
    ['an honest answer in a form without appearances', both(redrawn(true), drawnWithF9), fill, /^ok /],
    ['a note with a tag of its own', addTag(SPOKEN), both(note, addTag('/Alt(A note)/K<</Type/OBJR/Obj 14 0 R>>')), /^ok /],
    ['a note, and other words for a tag', addTag(SPOKEN), both(note, changeTag('/Pg 3 0 R/K 0/ActualText(Pay 900 euros)')), TAGS],
    ['other words for a tag', addTag(SPOKEN), changeTag('/Pg 3 0 R/K 0/ActualText(Pay 900 euros)'), TAGS],
    ['a note, and a second tag for signed text', addTag(SPOKEN), both(note, addTag('/Pg 3 0 R/K 0/ActualText(Pay 900 euros)')), TAGS],
    ['a note, and the tags taken out', addTag(SPOKEN), both(note, set('catalog', '/StructTreeRoot null')), TAGS],
    ['a cover that a turned page swings over the text', set('page', '/Rotate 90'), add('/Subtype/Square/F 20/Rect[60 650 100 690]', WHITE), COVERED]
  ]
  for (const [name, prepare, edit, expected] of SHADOWS)
    test(name, async () => {
      const signed = await signBytes(docs, update(plain, prepare), ann)
      assert.match((await verdicts(update(signed, edit)))[0], expected)
    })

  const section = (pdf: Uint8Array, objects: string, rows: string, size = 200) => {
    const [, previous] = /startxref\s+(\d+)\s+%%EOF\s*$/.exec(toText(pdf))!
    const trailer = `trailer<</Size ${size}/Root 1 0 R/Prev ${previous}>>`
    const end = `startxref\n${pdf.length + objects.length}\n%%EOF\n`
    return concat(pdf, toBytes(`${objects}xref\n${rows}${trailer}\n${end}`))
  }
  const row = (at: number, gen = 0) => `${`${at}`.padStart(10, '0')} 0000${gen} n \n`
  const forged = (gen: number) => `4 ${gen} obj\n${stream(toText(FORGED))}\nendobj\n`
  const TAILS: [string, (pdf: Uint8Array) => Uint8Array, RegExp][] = [
    ['a line break', pdf => concat(pdf, toBytes('\r\n')), /^ok The document has not been changed/],
    ['bytes that are no update', pdf => concat(pdf, toBytes('more text')), UNKNOWN],
    ['an object without a cross-reference', pdf => concat(pdf, toBytes(forged(0))), UNKNOWN],
    ['a broken cross-reference', pdf => section(pdf, forged(0), '4 1\nnonsense\n'), PAGES],
    ['the content freed', pdf => section(pdf, '', '4 1\n0000000000 00001 f \n'), UNKNOWN],
    [
      'a forgery that an entry of a lower generation seems to take back',
      pdf => {
        const evil = section(pdf, forged(1), `4 1\n${row(pdf.length, 1)}`)
        return section(evil, '', `4 1\n${row(toText(pdf).indexOf('4 0 obj'))}`)
      },
      PAGES
    ]
  ]
  for (const [name, append, expected] of TAILS)
    test(name, async () =>
      assert.match((await verdicts(append(await signBytes(docs, plain, ann))))[0], expected)
    )

  test('a later signature is fine, but vouches for nothing that it covers', async () => {
    const once = await signBytes(docs, plain, ann, { certify: 2 })
    const image = { w: 5, h: 1, rgba: new Uint8Array(20).fill(255) }
    const at = (y: number): Signing => ({
      rect: [60, y, 260, y + 40],
      look: { w: 200, h: 40, lines: [], image }
    })
    const [first, second] = await verdicts(await signBytes(docs, update(once, fill), ann, at(50)))
    assert.match(first, /^ok .* answers,signatures$/)
    assert.match(second, /^ok The document has not been changed/)
    assert.match((await verdicts(await signBytes(docs, once, ann, at(690))))[0], COVERED)
    const commented = update(await signBytes(docs, once, ann), note)
    for (const verdict of await verdicts(commented)) assert.match(verdict, FORBIDDEN)
  })

  test('a cover counts against the signatures before it, and no others', async () => {
    const signTwice = async (pdf: Uint8Array) =>
      signBytes(docs, await signBytes(docs, pdf, ann), ann)
    const covered = update(await signTwice(plain), add(`/Subtype/Square${OVER_AMOUNT}`, WHITE))
    const all = await verdicts(update(await signTwice(covered), note))
    assert.deepEqual(
      all.map(verdict => verdict.split(' ')[0]),
      ['warn', 'warn', 'ok', 'ok']
    )
  })
})
