// Updates that are appended to a signed file: those that are allowed, and forgeries.

import assert from 'node:assert/strict'
import { after, describe, test } from 'node:test'
import { digest } from '../../common/crypto/keys'
import { joinPieces } from '../../common/pieces'
import { buildSignedData } from '../../page/protect/signatures/cms-writer'
import { startAuthority } from '../../tests/authority'
import { needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { idOf, type Signing, signBytes } from '../../tests/signing'
import { changeDict } from '../file/document-edit'
import { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, readValue, toBytes, toText } from '../file/pdf-syntax'
import { startDocuments } from '../testing'
import { checkSignatures } from './checking'

/**
 * The tests share this one engine: it reads each signed file for editing, and it runs the checks.
 * The await stands at the top level, so no test is registered before the engine is ready.
 */
const docs = await startDocuments()

/**
 * The box of 200 by 40 has the size of the rectangles that the widgets here, OVER_AMOUNT and
 * BESIDE use, so a drawing appears there at its own scale. Font F1 is object 5, the one that the
 * page uses too.
 */
const form = (content: string) =>
  stream(content, '/Subtype/Form/BBox[0 0 200 40]/Resources<</Font<</F1 5 0 R>>>>')
/**
 * One line of text at 24 points, with its baseline 10 above the lower edge of the box. It names
 * F1, so it needs resources like those that `form` gives.
 */
const says = (text: string) => `BT /F1 24 Tf 4 10 Td (${text}) Tj ET`
/**
 * Fills the whole box of a form and then sets the fill back to black. Without that last step, text
 * drawn after a white cover would be white as well.
 */
const box = (colour: string) => `${colour} 0 0 200 40 re f 0 g`
const WHITE = box('1 g')
/**
 * The amount starts at 72 700 in 24 points, so an annotation with this rectangle lies right on
 * "Pay 100 euros".
 */
const OVER_AMOUNT = '/Rect[60 690 260 730]'
/**
 * Away from the words of the page, though the thin rule that the content draws at 300 120 runs
 * through it.
 */
const BESIDE = '/Rect[300 100 500 140]'
/**
 * A text field and its box on the page in one object. The flag 4 lets it print, and what `more`
 * brings comes last in the dictionary.
 */
const widget = (name: string, y: number, more = '') =>
  `<</Subtype/Widget/F 4/FT/Tx/T(${name})/Rect[60 ${y} 260 ${y + 40}]${more}>>`

/** The contract's objects by name, numbered from 1 in this order. */
const CONTRACT = {
  catalog: `<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[6 0 R 7 0 R 8 0 R 9 0 R 10 0 R 11 0 R 12 0 R 20 0 R]>>
    /OCProperties<</OCGs[16 0 R]/D<</OFF[16 0 R]>>>>>>`,
  pages: '<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 612 792]>>',
  page: `<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources 17 0 R
    /Annots[6 0 R 7 0 R 8 0 R 9 0 R 10 0 R 11 0 R 12 0 R 13 0 R 14 0 R 20 0 R]>>`,
  content:
    stream(`BT /F1 24 Tf 72 700 Td (Pay 100 euros) Tj ET /Later Do /Absent Do /G1 gs /Span /M1 BDC EMC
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
  resources: '<</Font<</F1 5 0 R>>/XObject<</Later 99 0 R/Spare 15 0 R>>>>',
  emptyLook: form(''),
  whiteLook: form(`${WHITE} /F8 9 Tf`),
  tick: `<</Subtype/Widget/F 4/FT/Btn/T(tick)/Rect[30 600 50 620]/AS/Off/AP<</N<</Yes 15 0 R/Off 18 0 R>>>>>>`
}

/**
 * The names of the parts are checked by the compiler, so a misspelt one can't turn into a wrong
 * object number in `ref`.
 */
type Part = keyof typeof CONTRACT
/**
 * A change to a file that is open for editing. What it returns is ignored, which is why an arrow
 * function that ends in a call to `set` or `setAnnots` will do.
 */
type Edit = (file: EditedFile) => unknown

/**
 * The number comes from the place in CONTRACT: catalog is at index 0 and so object 1, look is at
 * index 14 and so object 15. The strings here spell such numbers out, as in "15 0 R", so a part
 * that is put in anywhere but at the end shifts them.
 */
const ref = (part: Part) => new Ref(Object.keys(CONTRACT).indexOf(part) + 1)
/**
 * Parses the text as the inside of a dictionary. The tests can thus write entries as they stand in
 * a PDF and lay them over others key by key.
 */
const entries = (text: string) => readValue(`<<${text}>>`, 0)!.value as PdfDict
/**
 * Adds a new stream with the dictionary of the signed look, and so with its box and its font, and
 * gives the entry that points to it. Object 15 itself stays as it was, since typed text and other
 * fields share it.
 */
const look = (file: EditedFile, content: string) =>
  `/AP<</N ${file.addCompressed(file.dict(ref('look')), content).num} 0 R>>`

/** Lays these entries over the dictionary at a path of keys from the part. */
const set =
  (part: Part, text: string | ((file: EditedFile) => string), ...path: string[]): Edit =>
  file =>
    changeDict(file, ref(part), path, dict => {
      // A key that is there already gets the new value, and the other entries stay. A text that is
      // a function runs only here, since it has to add objects to the very file that is being
      // changed.
      for (const entry of entries(typeof text === 'string' ? text : text(file))) dict.set(...entry)
    })

/**
 * Sets the value together with a drawing that shows it, so that the two agree. What is passed as
 * `under` is painted first: with WHITE it hides what the page has there, and the text then stands
 * on it.
 */
const answer = (part: Part, text: string, under = ''): Edit =>
  set(part, file => `/V(${text})${look(file, `${under} ${says(text)}`)}`)

/**
 * Read from the file anew at each call, so that an edit sees the annotations that an earlier one
 * in the same update has added or taken away.
 */
const annots = (file: EditedFile) => file.list(file.dict(ref('page')).get('Annots'))
const setAnnots = (file: EditedFile, list: ReturnType<typeof annots>) =>
  changeDict(file, ref('page'), [], page => page.set('Annots', list))
/**
 * An empty content still gives the annotation an appearance, one that draws nothing. Null leaves
 * the entry out, for annotations that bring their own or are to have none.
 */
const add =
  (text: string, content: string | null = ''): Edit =>
  file => {
    // The text comes after the flag 4 for printing, so a test that needs other flags can name /F
    // again, as the note that only prints does with 36.
    const annot = entries(`/F 4${text}${content === null ? '' : look(file, content)}`)
    // The new annotation goes to the end of the list. There it is painted over those before it,
    // and `lastAnnot` finds it.
    setAnnots(file, [...annots(file), file.add(annot)])
  }
/**
 * A reference to the annotation that was added last, as text to be put into entries. It has to be
 * asked for while the edits run, after the `add` that it means, so its callers wrap it in a
 * function of the file.
 */
const lastAnnot = (file: EditedFile) => `${(annots(file).at(-1) as Ref).num} 0 R`
/**
 * Takes the reference off the page and nothing more: the object stays in the file, and a field
 * stays in the list of the form.
 */
const remove =
  (part: Part): Edit =>
  file =>
    setAnnots(
      file,
      annots(file).filter(annot => (annot as Ref).num !== ref(part).num)
    )
/**
 * Runs the edits in the order given, on one file and so within one update. Later ones build on
 * earlier ones: a popup can name the note that was added just before it.
 */
const both =
  (...edits: Edit[]): Edit =>
  file =>
    edits.map(edit => edit(file))

/**
 * Applies one edit to finished bytes and gives the new file. It serves on both sides of a
 * signature: before signing it prepares a document, afterwards it makes the change that is to be
 * judged.
 */
const update = (pdf: Uint8Array, edit: Edit) => {
  // A fresh instance for each update, since its edits have to start from the bytes passed in, with
  // the signature if there is one.
  const file = new EditedFile(docs.engine, pdf)
  edit(file)
  return file.finish()
}

/**
 * Draws at the same place and in the same size as the signed amount, with 900 for 100.
 */
const FORGED = toBytes('BT /F1 24 Tf 72 700 Td (Pay 900 euros) Tj ET')
/**
 * These patterns are matched against the texts that `verdicts` makes. Each begins with the status,
 * so the right sentence under the wrong status fails too.
 */
const PAGES = /^bad .*Its pages were changed/
const RESOURCES = /^warn .*defined only afterwards/
const FORM = /^warn .*by more than filling it in/
const FORBIDDEN = /^bad .*certification does not allow/
const LOCKED = /^bad .*that were locked/
const SIGNED_ANSWERS = /^warn .*answers that were signed/
const SIGNED_COMMENTS = /^warn .*drawings that were signed/
const OTHER = /^warn .*Other things/
const UNPROVEN = /^warn .*could not be confirmed/
/**
 * For updates that can't be told apart into changes: the expected answer is a warning, neither a
 * pass nor a claim that the pages are others.
 */
const UNKNOWN = /^warn .*cannot tell/
/** Nothing but these changes, with the tick or with the blue sign. */
const ok = (changes = '') => new RegExp(`^ok .* ${changes}$`)
/**
 * The changes have to be given in alphabetical order with commas between them, as in
 * "answers,calculated", since `verdicts` sorts them. The space before them and the end of the line
 * leave no room for one more change.
 */
const added = (changes: string) => new RegExp(`^added .* ${changes}$`)

/**
 * The plainest permitted change, an answer to an empty field. The tests of certification and locks
 * reuse it, so that only the rules differ and not the edit.
 */
const fill = answer('blank', 'Bob')
/**
 * Its right edge is at 50 and the text begins at 72, so it covers none of the signed words.
 */
const note = add('/Subtype/Text/Rect[30 700 50 720]', box('1 1 0 rg'))
/**
 * Both entries are needed: V is the value of the field, and AS picks the drawing of that name from
 * the appearance, here object 15 instead of the one for Off.
 */
const tick = set('tick', '/V/Yes/AS/Yes')

/**
 * A square over the amount whose white cover belongs to a layer. On the screen it shows nothing,
 * and on paper the amount would be gone, so it may not pass as a mere comment.
 */
const printedLayer: Edit = file => {
  // The layer brings its own wishes for each use: off for viewing, on for printing.
  const usage = '/Usage<</View<</ViewState/OFF>>/Print<</PrintState/ON>>>>'
  // The layer is defined in the resources of the drawing, under the name L by which its content
  // refers to it, and not in the catalog with the signed layer.
  const resources = `/Resources<</Properties<</L<</Type/OCG${usage}>>>>>>`
  // The cover has to stand between BDC and EMC, or it would be drawn whatever the state of the
  // layer.
  const { num } = file.addCompressed(
    entries(`/Subtype/Form/BBox[0 0 200 40]${resources}`),
    `/OC /L BDC ${WHITE} EMC`
  )
  // Null, because the annotation already names its appearance in its text. With a content, `add`
  // would lay a second AP entry after this one.
  add(`/Subtype/Square${OVER_AMOUNT}/AP<</N ${num} 0 R>>`, null)(file)
}
/**
 * Puts a field in front of the signed ones. The tests below rely on that place when they look up
 * the first field again, after the file was signed and opened anew.
 */
const firstField =
  (make: (file: EditedFile) => PdfValue): Edit =>
  file =>
    changeDict(file, ref('catalog'), ['AcroForm'], form =>
      form.set('Fields', [make(file), ...file.list(form.get('Fields'))])
    )
/**
 * A second field that takes over the signature of the first with another reason. It needs a file
 * that was signed in the field "box", or there is nothing to copy.
 */
const copied = firstField(file => {
  // The new Map is a copy, so the changed reason doesn't reach the dictionary that was signed. The
  // other entries, the signature value and its byte range among them, are the same as there.
  const signature = new Map(file.dict(file.dict(ref('box')).get('V'))).set('Reason', '(I owe Eve)')
  // The copy stands in the field itself as a direct object. The field has no rectangle and is on
  // no page, so only the list of the form leads to it.
  return file.add(entries('/FT/Sig/T(copy)').set('V', signature))
})

// biome-ignore format: one case a row
const UPDATES: [string, Edit, RegExp, Signing?][] = [
  // The green tick: no page shows, does or says anything new.
  ['the same objects written again', both(set('page', ''), set('font', '')), ok()],
  ['metadata', both(set('catalog', '/Metadata 4 0 R/Version/2.0'), set('page', '/LastModified(D:2026)')), ok()],
  ['a font that the page never names', set('resources', '/F2 5 0 R', 'Font'), ok()],
  ['validation data under level 1', set('catalog', '/DSS<</Certs[]>>'), ok('validationData'), { certify: 1 }],

  // The blue sign: additions, whatever they look like.
  ['an answer', fill, added('answers')],
  ['an answer over the amount', answer('overAmount', 'Pay 900', WHITE), added('answers')],
  ['an answer and its total', both(fill, answer('total', '5')), added('answers,calculated')],
  ['an answer whose field another program described anew', both(fill, set('blank', '/BS<</W 1>>/TU()')), added('answers')],
  ['a tick', tick, added('ticks')],
  ['a note beside the text', note, added('comments')],
  ['a text box over the amount', add(`/Subtype/FreeText${OVER_AMOUNT}`, WHITE + says('Pay 900')), added('comments')],
  ['a wavy underline without an appearance', add(`/Subtype/Squiggly${OVER_AMOUNT}/QuadPoints[60 730 260 730 60 690 260 690]`, null), added('comments')],
  ['a note with its window open', both(note, file => add(`/Subtype/Popup${OVER_AMOUNT}/Open true/Parent ${lastAnnot(file)}`, null)(file)), added('comments')],
  ['a signed note opened', set('typed', '/Open true'), added('noteWindows')],
  ['fields locked', both(set('answered', '/Ff 1'), set('blank', '/F 196')), added('lockedFields')],
  ['an empty signature field', add(`/Subtype/Widget/FT/Sig/T(new)${BESIDE}/MK<</BG[1]>>`, null), added('emptySignatureFields')],
  ['a new font for the answers to come', set('catalog', '/DR<</Font<</Helv 5 0 R>>>>', 'AcroForm'), ok()],
  ['the same as the default, which a signed answer has none of its own for', set('catalog', '/DA(/Helv 0 Tf)', 'AcroForm'), FORM],

  ['a signature for usage rights that another program garbled', set('catalog', '/UR3<</Contents<FF>>>', 'Perms'), ok()],
  ['other usage rights', set('catalog', '/UR3<</Reference[]>>', 'Perms'), OTHER],
  ['another side pane to open with', set('catalog', '/PageMode/UseAttachments'), added('sidePane')],
  ['something else in the place of a dictionary', set('catalog', '/Names(nothing)'), OTHER],
  ['a full screen to open with', set('catalog', '/PageMode/FullScreen'), OTHER],
  ['another order of the Tab key', set('page', '/Tabs/S'), added('tabOrder')],


  // A certification draws its own line.
  ['an answer under level 2', fill, added('answers'), { certify: 2 }],
  ['another answer in the place of one, under level 2', answer('answered', 'Eve'), added('changedAnswers'), { certify: 2 }],
  ['a signed answer drawn as another, under level 2', set('answered', file => look(file, says('Eve'))), SIGNED_ANSWERS, { certify: 2 }],
  ['a note under level 3', note, added('comments'), { certify: 3 }],
  ['an answer under level 1', fill, FORBIDDEN, { certify: 1 }],
  ['a note under level 2', note, FORBIDDEN, { certify: 2 }],
  ['a note, with the certification taken out', both(note, set('catalog', '/Perms null')), FORBIDDEN, { certify: 2 }],

  ['the version of the program that wrote the page tree', set('pages', '/ITXT(2.1.7)'), ok()],
  ['new content', file => file.set(ref('content').num, new Map(), FORGED), PAGES],
  ['other content under an escaped key', set('page', '/Cont#65nts 15 0 R'), PAGES],
  ['another font', set('font', '/Encoding<</Differences[49/nine]>>'), PAGES],
  ['other text to copy and search', set('font', '/ToUnicode 18 0 R'), PAGES],
  ['a smaller crop box from the parent', set('pages', '/CropBox[0 0 612 600]'), PAGES],
  ['another title', file => { const info = file.add(entries('/Title(Pay 900)')); file.trailer.set('Info', info) }, OTHER],
  ['another entry among the properties', file => { const info = file.add(entries('/Status(Final)')); file.trailer.set('Info', info) }, OTHER],
  ['a count of no pages, which PDFium corrects', set('pages', '/Count 0'), UNKNOWN],
  ['a second page', set('pages', '/Count 2/Kids[3 0 R 3 0 R]'), PAGES],
  ['a copy in the place of the page', both(file => file.set(30, file.dict(ref('page'))), set('pages', '/Kids[30 0 R]')), PAGES],
  ['a layer switched on', set('catalog', '/OFF[]', 'OCProperties', 'D'), PAGES],
  ['another look for a name that nothing uses', set('resources', '/Spare 18 0 R', 'XObject'), ok()],
  ['an object for a reference that led nowhere', file => file.set(99, file.dict(ref('look')), FORGED), PAGES],

  // Names that the page uses, and that nothing defined.
  ['a form XObject', set('resources', '/Absent 15 0 R', 'XObject'), RESOURCES],
  ['a font in a graphics state', set('resources', '/ExtGState<</G1<</Font[5 0 R 24]>>>>'), RESOURCES],
  ['other words for marked content', set('resources', '/Properties<</M1<</ActualText(Pay 900)>>>>'), RESOURCES],
  ['the same under an escaped name', set('resources', '/Properties<</M#31<</ActualText(Pay 900)>>>>'), RESOURCES],
  ['a name that only a signed appearance uses', set('resources', '/F8 5 0 R', 'Font'), RESOURCES],
  ['a default colour space', set('resources', '/ColorSpace<</DefaultGray[/Separation/All/DeviceGray 18 0 R]>>'), RESOURCES],

  ['typed text changed', set('typed', file => look(file, says('Eve'))), SIGNED_COMMENTS],
  ['the font of typed text taken away', set('look', '/Resources null'), SIGNED_ANSWERS],
  ['typed text removed', remove('typed'), SIGNED_COMMENTS],
  ['a cover taken away', remove('disguised'), SIGNED_COMMENTS],
  ['typed text listed again, over what covers it', file => setAnnots(file, [...annots(file), ref('typed')]), SIGNED_COMMENTS],
  ['typed text laid under other text', file => setAnnots(file, annots(file).reverse()), SIGNED_COMMENTS],

  // The rule for fields, row by row.
  ['a namesake of an answered field', firstField(file => file.add(entries('/FT/Tx/T(answered)/V(Eve)/Kids[]'))), FORM],
  ['a namesake that is a direct object', firstField(() => entries('/FT/Tx/T(answered)/V(Eve)')), FORM],
  ['a new text field', add(`/Subtype/Widget/FT/Tx/T(new)${BESIDE}`), FORM],
  ['a new signature field with a script', add(`/Subtype/Widget/FT/Sig/T(new)${BESIDE}/AA<</E<</S/JavaScript/JS(go)>>>>`), FORM],
  ['a background for a field over the text that has no answer', set('overAmount', '/MK<</BG[1]>>'), FORM],
  ['a field moved', both(fill, set('blank', OVER_AMOUNT)), FORM],
  ['a field hidden', set('answered', '/F 6'), FORM],
  ['a field unlocked', set('readOnly', '/Ff 0'), FORM],
  ['a field taken off its page', remove('answered'), FORM],
  ['an answer that is no longer drawn, since it has kids', set('answered', '/Kids[]'), FORM],
  ['the same of a signature', file => { const kid = file.add(entries('/T(x)/Kids[]/Parent 12 0 R')); set('box', `/Kids[${kid.num} 0 R]`)(file) }, UNPROVEN, { existing: 'box' }],
  ['the signature box drawn anew', set('box', file => look(file, says('Eve'))), FORM, { existing: 'box' }],
  ['the reason rewritten', set('box', '/Reason(I owe Eve)', 'V'), FORM, { existing: 'box' }],
  ['a read-only field answered', answer('readOnly', 'Eve'), LOCKED],
  ['an answer to a field that the signature locks', fill, LOCKED, { existing: 'box' }],
  ['an answer replaced', answer('answered', 'Eve'), SIGNED_ANSWERS],
  ['an answer drawn as another', set('answered', file => look(file, says('Eve'))), SIGNED_ANSWERS],
  ['an answer to a field that showed one already', answer('showing', 'Eve'), SIGNED_ANSWERS],
  ['a field drawn anew without an answer', set('blank', file => look(file, says('Eve'))), FORM],
  ['a total that moves by itself', answer('total', '900'), LOCKED],

  // The form's own entries.
  ['an answer that has the signed ones drawn anew', both(fill, set('catalog', '/NeedAppearances true', 'AcroForm')), FORM],
  ['all fields drawn from their values', set('catalog', '/NeedAppearances true', 'AcroForm'), FORM],

  ['a signature in a field without a box', firstField(file => file.add(entries('/FT/Sig/T(new)/Kids[]/V<</ByteRange[0 1 2 3]>>'))), UNPROVEN],
  ['a field that only looks signed', add(`/Subtype/Widget/FT/Sig${BESIDE}/V<</ByteRange[0 1 2 3]>>`), UNPROVEN],
  ['the same under level 2', add(`/Subtype/Widget/FT/Sig${BESIDE}/V<</ByteRange[0 1 2 3]>>`), FORBIDDEN, { certify: 2 }],
  ['a second box for the same signature', add(`/Subtype/Widget/FT/Sig/Parent 12 0 R${BESIDE}`), UNPROVEN, { existing: 'box' }],
  ['a copy of the signature with another reason', copied, /^warn .*copy of this signature/, { existing: 'box' }],

  ['a script', set('catalog', '/OpenAction<</S/JavaScript/JS(go)>>'), OTHER],
  ['a link', add(`/Subtype/Link${BESIDE}/A<</S/URI/URI(https://example.org)>>`), OTHER],
  ['a note with an action', add('/Subtype/Text/Rect[30 700 50 720]/A<</S/Launch/F(go)>>'), OTHER],
  ['a note that only prints', add('/Subtype/Text/F 36/Rect[30 700 50 720]'), OTHER],
  ['a note in a layer that only prints', printedLayer, OTHER],
  ['a note that takes the window of a signed one', add('/Subtype/Text/Rect[30 700 50 720]/Popup 13 0 R'), OTHER],
  ['a note that becomes a part of a field', add('/Subtype/Text/Rect[30 700 50 720]/Parent 7 0 R'), OTHER]
]

// Without openssl there is nobody to issue the certificates, so the whole group depends on it. The
// callback is async because the authority has to be running before the tables are turned into
// tests.
describe('changes after a signature', needs('openssl'), async () => {
  // One authority for the group. Its root signs the certificate and is also what `verdicts` names
  // as trusted.
  const authority = await startAuthority()
  after(authority.close)
  // The signer of nearly all that follows. Where a file is signed twice, both signatures are hers,
  // so the tests tell them apart by their order.
  const ann = idOf(authority.issue('Ann', { key: 'ec' }), authority.root)
  // The values are written in the order of CONTRACT, on which the numbers that `ref` computes
  // depend.
  const plain = fileOf(Object.values(CONTRACT))
  // Makes one line per signature out of status, sentence and changes, so that a single pattern can
  // check all three. Sorting keeps the result independent of the order in which changes are found,
  // and a signature without additions ends in a space, which `ok()` expects.
  const verdicts = async (pdf: Uint8Array) =>
    (await checkSignatures(docs.engine, pdf, '', [authority.root.cert.fingerprint])).map(
      ({ status, integrity, additions = [] }) =>
        `${status} ${integrity} ${additions.map(({ change }) => change).sort()}`
    )

  // Each row becomes a test of its own, with the fourth column as the options for signing, such as
  // the level of certification or the field to sign in.
  for (const [name, edit, expected, how] of UPDATES)
    test(name, async () => {
      // Signed afresh for each row, because the options differ and an update must not build on
      // that of another test.
      const signed = await signBytes(docs, plain, ann, how)
      // Only the first verdict counts here, that of the signature which the update follows. Some
      // updates add what looks like a second signature, and its own verdict is not the question.
      assert.match((await verdicts(update(signed, edit)))[0], expected)
    })

  // Before signing, the highlight, object 14, gets a second job. A change to it is then more than
  // a change to a comment, and must not be excused as one.
  const ROLES: [string, Edit][] = [
    ['a resource of the page', set('resources', '/Properties<</Both 14 0 R>>')],
    ['the parent of the page', set('page', '/Parent 14 0 R')],
    ['the configuration of the layers', set('catalog', '/D 14 0 R', 'OCProperties')],
    ['a part of typed text', set('typed', '/D 14 0 R', 'AP')],
    ['a graphics state', set('resources', '/ExtGState<</G2 14 0 R>>')]
  ]
  // One loop for the five roles, with the same change each time, so that only the role can make a
  // difference.
  for (const [role, prepare] of ROLES)
    test(`a change to a comment that is ${role} too`, async () => {
      // The role is laid down before the signature and so belongs to what was signed.
      const signed = await signBytes(docs, update(plain, prepare), ann)
      // The flags go from 4 to 5, which adds the bit for invisible and keeps the one for printing.
      const [verdict] = await verdicts(update(signed, set('disguised', '/F 5')))
      // Which of the two sentences comes depends on the role. What matters is that neither of them
      // lets the change through.
      assert.match(verdict, /pages were changed|drawings that were signed/)
    })

  // Whether a viewer should draw the fields from their values instead of from the stored
  // appearances. It can turn a signed value or a signed drawing into something else without
  // touching the field.
  const redrawn = (value: boolean) => set('catalog', `/NeedAppearances ${value}`, 'AcroForm')
  // Names a font that the contract doesn't define. Whoever defines F9 later decides how the answer
  // looks.
  const drawnWithF9 = set('answered', '/DA(/F9 24 Tf)')
  // Replaces the default resources of the form as a whole. An empty text gives an empty list of
  // fonts, which is how a test signs a form where the font is still missing.
  const fonts = (text: string) => set('catalog', `/DR<</Font<<${text}>>>>`, 'AcroForm')
  // Works for a document without tags too, since `addTag` starts from the plain contract, where
  // the catalog has no such entry.
  const tagsOf = (file: EditedFile) => file.dict(file.catalog.get('StructTreeRoot'))
  const addTag =
    (text: string): Edit =>
    file => {
      // P is the kind of the tag, a paragraph. The text has to bring the rest: what it belongs to
      // and which words are read out for it.
      const tag = file.add(entries(`/S/P${text}`))
      // The tags that are there keep their places, and the new one follows them. `changeTag`
      // counts on that when it takes the first.
      const tags = [...file.list(tagsOf(file).get('K')), tag]
      // A new root with the old entries and the longer list. The old object isn't rewritten, so
      // the checks have to follow the catalog to the new root to see that it only gained a tag.
      const root = file.add(new Map(tagsOf(file)).set('K', tags))
      changeDict(file, ref('catalog'), [], dict => dict.set('StructTreeRoot', root))
    }
  // Writes other words under the number of the first tag. The dictionary is replaced as a whole,
  // so the text has to repeat the page and the content that the tag stands for.
  const changeTag =
    (text: string): Edit =>
    file => {
      const [tag] = file.list(tagsOf(file).get('K'))
      file.set((tag as Ref).num, entries(`/S/P${text}`))
    }
  // Ties the tag to marked content 0 on page object 3. The ActualText is what a screen reader says
  // there, so it can contradict what the eye sees.
  const SPOKEN = '/Pg 3 0 R/K 0/ActualText(Pay 100 euros)'
  const TAGS = /^warn .*screen reader/
  // Code 65 is the letter A, and this encoding draws an E for it. The value "Ann" stays the same
  // in the file and begins with an E on the page.
  const LYING_FONT =
    '/F9<</Type/Font/Subtype/Type1/BaseFont/Times-Roman/Encoding<</Differences[65/E]>>>>'
  // Replaces object 4 as a whole and stores the operators as they are. If they are encoded, `more`
  // has to name the filter, as the row with ASCII85 does.
  const content = (operators: string, more = ''): Edit => {
    return file => file.set(ref('content').num, entries(more), toBytes(operators))
  }
  /** A block whose length zlib finds wrong: it stops there, and other decoders go on. */
  const faulty = (text: string) =>
    `\x78\x9c\x01${String.fromCharCode(text.length)}\0\0\0${text}\0\0\0\0`
  // Gives the form a default for fields without a DA of their own, together with the fonts it
  // names. Changing only the font then changes such answers, though no field was touched.
  const drawnWithForm = (font: string) =>
    set('catalog', `/DA(/F9 24 Tf)/DR<</Font<<${font}>>>>`, 'AcroForm')
  /** A field with an answer that takes its font size and colour from the field above it. */
  const grouped = firstField(file => {
    // The group is written first without its kid, because the kid needs a number to name as its
    // parent.
    const group = file.add(entries('/FT/Tx/T(group)/DA(/F1 24 Tf)'))
    // The kid holds the value and the rectangle but no DA. Font size and colour come from the
    // group, so a new DA there repaints this answer.
    const kid = file.add(
      entries('/Subtype/Widget/F 4/T(kid)/V(100)/Rect[300 500 500 540]').set('Parent', group)
    )
    // The kid has to be on the page to be drawn. The list of the form gets only the group, through
    // which the kid is reached.
    setAnnots(file, [...annots(file), kid])
    // Second pass over the group, now that the kid has a number. Each of the two then points to
    // the other.
    file.set(group.num, file.dict(group).set('Kids', [kid]))
    return group
  })
  // Finds again what `firstField` put in front. It goes by the place in the list, as the number
  // isn't known once the file was signed and read anew.
  const firstOf = (file: EditedFile) =>
    file.list(file.dict(file.catalog.get('AcroForm')).get('Fields'))[0]
  // Gives the page a drawing under this name, the look that says "Ann". If signed content already
  // calls the name, the drawing appears there only now. The name goes into the text unescaped, so
  // control characters reach the parser as they are.
  const nowNamed = (name: string) => set('resources', `/${name} 15 0 R`, 'XObject')
  // biome-ignore format: one case a row
  const SHADOWS: [string, before: Edit, after: Edit, RegExp][] = [
    ['text that poses as a highlight', set('typed', '/Subtype/Highlight'), set('typed', file => look(file, says('Eve'))), /^warn .*that were signed/],
    ['a script that poses as a note', file => { const { num } = file.add(entries('/Subtype/Text/Rect[0 0 9 9]/Length 6'), toBytes('wait()')); setAnnots(file, [...annots(file), new Ref(num)]); set('catalog', `/OpenAction<</S/JavaScript/JS ${num} 0 R>>`)(file) }, file => { const poser = annots(file).find(annot => file.stream(annot)) as Ref; file.set(poser.num, file.dict(poser), toBytes('play()')) }, OTHER],
    ['page labels that pose as a field', both(firstField(file => file.add(entries('/FT/Tx/T(labels)/Kids[]'))), file => set('catalog', `/PageLabels ${(file.list(file.dict(file.catalog.get('AcroForm')).get('Fields'))[0] as Ref).num} 0 R`)(file)), file => { const [poser] = file.list(file.dict(file.catalog.get('AcroForm')).get('Fields')); const kid = file.add(entries('/Kids[]/Nums[0<</P(9)>>]')); changeDict(file, poser as Ref, [], dict => dict.set('Kids', [kid])) }, FORM],
    ['a drawing that an unused one shares', set('look', '/Resources<</XObject<</Unused 19 0 R>>/Pattern<</P 19 0 R>>>>'), file => file.setCompressed(ref('whiteLook').num, file.dict(ref('whiteLook')), says('Eve')), SIGNED_COMMENTS],
    ['another look in the store of the form', set('catalog', '/DR<</XObject<</FRM 15 0 R>>>>', 'AcroForm'), set('catalog', '/DR<</XObject<</FRM 18 0 R>>>>', 'AcroForm'), ok()],
    ['a name with a control character', content('/A\x0bB Do'), nowNamed('A\x0bB'), RESOURCES],
    ['the beginning of a name that some readers cut off', content(`/${'A'.repeat(300)} Do`), nowNamed('A'.repeat(255)), RESOURCES],
    ['the beginning of a name with a zero byte', content('/A#00B Do'), nowNamed('A'), RESOURCES],
    ['a name in two parts', both(content('/Ab'), set('page', file => `/Contents[4 0 R ${file.add(new Map(), toBytes('sent Do')).num} 0 R]`)), nowNamed('Absent'), RESOURCES],
    ['a name behind a fault in the data', content('9jr;k<+vvvvv/9jr;k~>', '/Filter/ASCII85Decode'), nowNamed('New'), RESOURCES],
    ['a name whose own definition leads nowhere', file => file.setCompressed(ref('emptyLook').num, entries('/Subtype/Form/BBox[0 0 200 40]/Resources<</XObject<</New 98 0 R>>>>'), '/New Do'), nowNamed('New'), RESOURCES],
    ['a signature field that comes to be printed', set('box', file => `/F 32${look(file, says('Eve'))}`), set('box', '/F 36'), FORM],
    ['parameters that take effect with the compression', content('0 0 99 99 re f', '/DP<</Predictor 15/Columns 3>>'), file => file.setCompressed(ref('content').num, new Map(), '0 0 99 99 re f'), PAGES],
    ['content that some readers only decode in part', content('0 0 99 99 re f'), content(faulty('0 0 99 99 re f'), '/Filter/FlateDecode'), PAGES],
    ['another font for an answer that goes by the form', drawnWithForm('/F9 5 0 R'), drawnWithForm(LYING_FONT), FORM],
    ['white letters for an answer, from a group that gets one too', grouped, file => changeDict(file, firstOf(file), [], dict => { for (const entry of entries('/V(x)/DA(/F1 24 Tf 1 g)')) dict.set(...entry) }), SIGNED_ANSWERS],
    ['a drawing within a signed one', file => { const { num } = file.addCompressed(entries('/Subtype/Form/BBox[0 0 9 9]'), ''); file.setCompressed(ref('emptyLook').num, entries(`/Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<</New ${num} 0 R>>>>`), '/New Do'); set('typed', '/AP<</N 18 0 R>>')(file) }, file => { const inner = file.dict(file.dict(file.dict(ref('emptyLook')).get('Resources')).get('XObject')).get('New') as Ref; file.setCompressed(inner.num, file.dict(inner), '0 0 9 9 re f') }, SIGNED_ANSWERS],
    ['a drawing whose name a signed one has for its own', set('look', '/Resources<</XObject<</FRM 18 0 R>>>>'), nowNamed('FRM'), ok()],
    ['a title that some readers only find in capitals', set('catalog', file => `/Metadata ${file.add(new Map(), toBytes('<x/>')).num} 0 R`), set('catalog', file => `/Metadata ${file.add(new Map(), toBytes('<x><TITLE>Pay 900</TITLE></x>')).num} 0 R`), OTHER],
    ['radio buttons in another order', firstField(file => file.add(entries('/FT/Btn/Ff 49152/T(pay)/Opt[(100)(900)]').set('Kids', ['/0', '/1'].map(state => file.add(entries(`/AS${state}`)))))), file => { const [pay] = file.list(file.dict(file.catalog.get('AcroForm')).get('Fields')); changeDict(file, pay as Ref, [], dict => dict.set('Kids', file.list(dict.get('Kids')).toReversed())) }, FORM],
    ['an answer that has a signed one drawn from its value', set('answered', file => look(file, says('Ann'))), both(fill, redrawn(true)), FORM],
    ['a name for content that not every reader can read', file => file.set(ref('emptyLook').num, new Map([...file.dict(ref('emptyLook'))].filter(([key]) => key !== 'Resources')).set('Filter', '/JPXDecode'), toBytes('/F6 9 Tf')), set('resources', '/F6 5 0 R', 'Font'), RESOURCES],
    ['another font for the answers to come', both(set('blank', '/DA(/F7 9 Tf)'), fonts('/F7 5 0 R')), fonts(LYING_FONT.replace('F9', 'F7')), FORM],
    ['a font that a text box was waiting for', set('typed', '/AP null/DA(/F7 9 Tf)'), fonts('/F7 5 0 R'), RESOURCES],
    ['a clause that was struck out', set('typed', '/Subtype/StrikeOut'), remove('typed'), /^warn .*that were signed/],
    ['an appearance that the signer never saw', both(redrawn(true), set('answered', file => look(file, says('Eve')))), redrawn(false), FORM],
    ['a font that an answer was waiting for', both(redrawn(true), drawnWithF9, fonts('')), fonts(LYING_FONT), RESOURCES],
    ['an honest answer in a form without appearances', both(redrawn(true), drawnWithF9), fill, added('answers')],
    ['a note with a tag of its own', addTag(SPOKEN), both(note, file => addTag(`/Alt(A note)/K<</Type/OBJR/Obj ${lastAnnot(file)}>>`)(file)), added('comments')],
    ['a note, and other words for a tag', addTag(SPOKEN), both(note, changeTag('/Pg 3 0 R/K 0/ActualText(Pay 900 euros)')), TAGS],
    ['other words for a tag', addTag(SPOKEN), changeTag('/Pg 3 0 R/K 0/ActualText(Pay 900 euros)'), TAGS],
    ['a note, and a second tag for signed text', addTag(SPOKEN), both(note, addTag('/Pg 3 0 R/K 0/ActualText(Pay 900 euros)')), TAGS],
    ['a note, and the tags taken out', addTag(SPOKEN), both(note, set('catalog', '/StructTreeRoot null')), TAGS],
    ['a tag for a signed note', addTag(SPOKEN), addTag('/Alt(Eve)/K<</Type/OBJR/Obj 13 0 R>>'), TAGS],
    ['a tag for a note that no page has', addTag(SPOKEN), file => { const { num } = file.add(entries('/Subtype/Text')); addTag(`/Alt(Eve)/K<</Type/OBJR/Obj ${num} 0 R>>`)(file) }, TAGS],
    ['the first tags', () => {}, both(note, file => { const tag = file.add(entries(`/S/Annot/Alt(Eve)/K<</Type/OBJR/Obj ${lastAnnot(file)}>>`)); set('catalog', `/StructTreeRoot<</K ${tag.num} 0 R>>`)(file) }), TAGS],
    ['an unused font that hides those of the page from a form', set('look', '/Resources<<>>'), set('look', '/Resources<</Font<</Unused 5 0 R>>>>'), SIGNED_COMMENTS],
    ['a stamp whose look is chosen by an answer', set('typed', '/Subtype/Stamp/Parent 6 0 R/AP<</N<</Off 18 0 R/Bob 15 0 R>>>>'), fill, SIGNED_COMMENTS],
    ['a hidden answer that its parent brings to light', file => { const kid = file.add(entries('/Subtype/Widget/F 4/Rect[300 500 500 540]/AP<</N 15 0 R>>')); setAnnots(file, [...annots(file), kid]); firstField(() => file.add(entries('/FT/Tx/T(apart)/V(Ann)').set('Kids', [kid])))(file) }, file => { const kid = annots(file).find(annot => file.numbers(file.dict(annot).get('Rect'))[1] === 500 && !file.dict(annot).has('FT')) as Ref; const [parent] = file.list(file.dict(file.catalog.get('AcroForm')).get('Fields')) as Ref[]; changeDict(file, kid, [], dict => dict.set('Parent', parent)) }, added('answers')],
    ['a font from the group of an answer that nobody drew', firstField(file => { const group = file.add(entries('/T(group)')); const kid = file.add(entries('/Subtype/Widget/F 4/FT/Tx/T(kid)/V(100)/DA(/F9 9 Tf)/Rect[300 500 500 540]').set('Parent', group)); setAnnots(file, [...annots(file), kid]); file.set(group.num, file.dict(group).set('Kids', [kid])); return group }), file => { const [group] = file.list(file.dict(file.catalog.get('AcroForm')).get('Fields')) as Ref[]; changeDict(file, group, [], dict => dict.set('DR', entries(`/Font<<${LYING_FONT}>>`))) }, SIGNED_ANSWERS],
    ['a string that poses as a field', file => { const { num } = file.add('(100)'); firstField(() => new Ref(num))(file); set('answered', `/V ${num} 0 R`)(file) }, file => { const [poser] = file.list(file.dict(file.catalog.get('AcroForm')).get('Fields')); file.set((poser as Ref).num, '(900)') }, SIGNED_ANSWERS]
  ]
  // Unlike UPDATES, these rows first prepare the document, because the trap has to be part of what
  // was signed.
  for (const [name, prepare, edit, expected] of SHADOWS)
    test(name, async () => {
      // The order is the point: prepare, then sign, then edit. Anything done in the first step is
      // vouched for by the signature, and only the last step is judged.
      const signed = await signBytes(docs, update(plain, prepare), ann)
      assert.match((await verdicts(update(signed, edit)))[0], expected)
    })

  // Appends an update by hand: the objects, a cross-reference with the given rows, and a trailer.
  // The rows are taken as they come, so tests can list objects twice, free them or write nonsense.
  const section = (pdf: Uint8Array, objects: string, rows: string, more = '') => {
    // The offset of the latest cross-reference, which has to close the file. The new section names
    // it as Prev, and through it readers reach the objects that the update leaves out.
    const [, previous] = /startxref\s+(\d+)\s+%%EOF\s*$/.exec(toText(pdf))!
    // The last Size in the file is that of the newest trailer, and it is taken over unchanged.
    const size = toText(pdf)
      .match(/(?<=\/Size )\d+/g)!
      .at(-1)
    // The root is object 1, the catalog of CONTRACT. Further entries for the trailer go in before
    // it closes.
    const trailer = `trailer<</Size ${size}/Root 1 0 R/Prev ${previous}${more}>>`
    // The word xref follows right after the objects, so with a file of 1000 bytes and 50
    // characters of objects it stands at 1050. That holds as long as each character of the objects
    // becomes one byte.
    const end = `startxref\n${pdf.length + objects.length}\n%%EOF\n`
    return joinPieces([pdf, toBytes(`${objects}xref\n${rows}${trailer}\n${end}`)])
  }
  // One entry of 20 bytes, as the format demands: an offset of 1234 gives "0000001234 00000 n "
  // and a line break. The generation has four zeros in front of it, so it may have only one digit.
  const row = (at: number, gen = 0) => `${`${at}`.padStart(10, '0')} 0000${gen} n \n`
  // The page content with the other amount, as object 4 in the generation asked for, so that a
  // test can set it against the signed generation 0.
  const forged = (gen: number) => `4 ${gen} obj\n${stream(toText(FORGED))}\nendobj\n`
  /** An update of these objects, each listed in the order in which it stands. */
  const objects =
    (...list: [num: number, value: string][]) =>
    (pdf: Uint8Array) => {
      // Both grow together: the rows say where in the finished file the objects in the body will
      // stand.
      let [body, rows] = ['', '']
      for (const [num, value] of list) {
        // The row has to be made before the object is added, since the length of the body so far
        // is where the object begins. After a file of 1000 bytes and a first object of 30, the
        // second one is listed at 1030. Each object gets a subsection of its own, so numbers may
        // jump or repeat.
        rows += `${num} 1\n${row(pdf.length + body.length)}`
        body += `${num} 0 obj\n${value}\nendobj\n`
      }
      return section(pdf, body, rows)
    }
  // Cuts the text of an object out of the signed file, up to the nearest endobj, so that a copy
  // under another number has the same words. The object must stand there in plain text, or the
  // match is null and the test throws.
  const signedObject = (pdf: Uint8Array, num: number) =>
    new RegExp(`\\n${num} 0 obj\\s([^]*?)\\sendobj`).exec(toText(pdf))![1]
  // Taken from the contract so that the variants below differ from the signed font in just the one
  // entry that is tested.
  const font = CONTRACT.font
  // These work on bytes and not through `EditedFile`, since they are about how an update is
  // written: order, doubles, broken tables and loose ends.
  const TAILS: [string, (pdf: Uint8Array) => Uint8Array, RegExp][] = [
    [
      'a reference to a copy in the place of the content',
      pdf => objects([4, '98 0 R'], [98, signedObject(pdf, 4)])(pdf),
      PAGES
    ],
    [
      'a reference to a copy in the place of an answer',
      pdf => objects([7, '98 0 R'], [98, signedObject(pdf, 7)])(pdf),
      UNKNOWN
    ],
    ['an object written twice', objects([5, font], [5, font]), ok()],
    [
      'two objects of one number',
      objects([5, font.replace('Helvetica', 'Courier')], [5, font]),
      UNKNOWN
    ],
    [
      'a number that is no integer for some readers',
      objects([5, font.replace('>>', '/FirstChar 32.0>>')]),
      PAGES
    ],
    ['a line break', pdf => joinPieces([pdf, '\r\n']), /^ok The document has not been changed/],
    ['bytes that are no update', pdf => joinPieces([pdf, 'more text']), UNKNOWN],
    ['an object without a cross-reference', pdf => joinPieces([pdf, toBytes(forged(0))]), UNKNOWN],
    ['a broken cross-reference', pdf => section(pdf, forged(0), '4 1\nnonsense\n'), PAGES],
    [
      'another document for LibreOffice',
      pdf => section(pdf, '', '0 0\n', '/AdditionalStreams[/text 4 0 R]'),
      OTHER
    ],
    ['the content freed', pdf => section(pdf, '', '4 1\n0000000000 00001 f \n'), UNKNOWN],
    [
      'a forgery that an entry of a lower generation seems to take back',
      pdf => {
        // The first step puts the other amount in force: object 4 in generation 1, at the very end
        // of the signed file.
        const evil = section(pdf, forged(1), `4 1\n${row(pdf.length, 1)}`)
        // The second step adds no object, only a row that points number 4 back to the signed one
        // in generation 0. Readers may disagree on which of the two counts, so the pages are
        // expected to be reported as changed.
        return section(evil, '', `4 1\n${row(toText(pdf).indexOf('4 0 obj'))}`)
      },
      PAGES
    ]
  ]
  // Each tail is appended to a freshly signed contract, and its offsets are computed from the
  // length of exactly those bytes.
  for (const [name, append, expected] of TAILS)
    test(name, async () =>
      assert.match((await verdicts(append(await signBytes(docs, plain, ann))))[0], expected)
    )

  // Two cases in one test: permitted additions between two signatures, and a forbidden one after
  // both.
  test('a later signature is an addition, and vouches for nothing that it covers', async () => {
    // Level 2 lets forms be filled in and signed, but no comments be added. The rest of the test
    // plays on that difference.
    const once = await signBytes(docs, plain, ann, { certify: 2 })
    // Five pixels in one row with four bytes each make the 20 bytes, all 255 and so opaque white.
    const image = { w: 5, h: 1, rgba: new Uint8Array(20).fill(255) }
    // Hides the outer function of the same name. The size is that of the rectangle in the next
    // step, 200 by 40.
    const look = { w: 200, h: 40, lines: [], image }
    // The answer is filled in between the signatures. The second one covers it and has a visible
    // box, so the first should report both additions.
    const twice = await signBytes(docs, update(once, fill), ann, { rect: [60, 50, 260, 90], look })
    const [first, second] = await verdicts(twice)
    // In alphabetical order, as `verdicts` sorts them. That the later signature covers the answer
    // doesn't take it off the list of the first.
    assert.match(first, added('answers,signatures'))
    // Nothing follows the second signature, so for it the answer was there from the start.
    assert.match(second, /^ok The document has not been changed/)
    // Here the later signature doesn't certify anything itself, and the note comes after both.
    const commented = update(await signBytes(docs, once, ann), note)
    // The limits of the certification hold at both signatures: the second was made under them, so
    // a note after it is forbidden there too.
    for (const verdict of await verdicts(commented)) assert.match(verdict, FORBIDDEN)
  })

  // A signature field whose rectangle has no area, so nothing of it should show on the page. The
  // rows below add what might betray it all the same.
  const UNSEEN = '/Subtype/Widget/FT/Sig/T(later)/Rect[0 0 0 0]'
  // biome-ignore format: one case a row
  const LATER: [string, Edit, RegExp][] = [
    ['shows nothing', add(UNSEEN), ok('unseenSignatures')],
    ['has an empty box, and paints over the page', add(`${UNSEEN}/AP<</N<</Off 19 0 R>>>>`, null), added('signatures')],
    ['has an empty box, and words for screen readers', add(`${UNSEEN}/TU(Pay 900)`), added('signatures')]
  ]
  test('a later signature in an empty box that showed something', async () => {
    // The field has a drawing from the start, under the state Off, and so counts as showing
    // something when the first signature is made.
    const field = add(`${UNSEEN}/AP<</N<</Off 15 0 R>>>>`, null)
    // Signing by name needs the field in the form as well as on the page. It reads the last
    // annotation, so it has to run after the edit that adds it.
    const listed = firstField(file => annots(file).at(-1)!)
    const once = await signBytes(docs, update(plain, both(field, listed)), ann)
    // The drawing goes in an update of its own between the signatures. When the second one is
    // made, the field looks like one that was empty all along.
    const emptied = update(once, file =>
      changeDict(file, annots(file).at(-1)!, [], dict => dict.delete('AP'))
    )
    // Signs in the field called "later" instead of adding a new one, so its rectangle and its
    // history are those of the prepared field.
    const twice = await signBytes(docs, emptied, ann, { existing: 'later' })
    // Reported as a signature that shows, not as an unseen one, because what the first signature
    // covered had a drawing in that box.
    assert.match((await verdicts(twice))[0], added('signatures'))
  })

  for (const [name, field, expected] of LATER)
    test(`a later signature that ${name}`, async () => {
      const once = await signBytes(docs, plain, ann)
      // Takes the annotation that `field` has just put at the end of the page and lists it in the
      // form too, so that it can be found by its name.
      const listed = firstField(file => annots(file).at(-1)!)
      // The field is appended after the first signature here, so its drawing or its words are
      // themselves part of what was added.
      const later = update(once, both(field, listed))
      const twice = await signBytes(docs, later, ann, { existing: 'later' })
      assert.match((await verdicts(twice))[0], expected)
    })

  test('an addition shows at the signatures before it, and at no others', async () => {
    // Two signatures without a box, one after the other, with nothing else between them.
    const signTwice = async (pdf: Uint8Array) =>
      signBytes(docs, await signBytes(docs, pdf, ann), ann)
    // Four signatures with the note in the middle: sign, sign, note, sign, sign.
    const all = await verdicts(await signTwice(update(await signTwice(plain), note)))
    // The first two have the note after them. The third is followed only by a signature that shows
    // nothing, which leaves its status at ok, and the fourth by nothing at all.
    assert.deepEqual(
      all.map(verdict => verdict.split(' ')[0]),
      ['added', 'added', 'ok', 'ok']
    )
  })

  test('additions are counted by page, and say where they are and who signed', async () => {
    // Where the first note is expected, counted from the top left: its upper edge is at 720 on a
    // page 792 high, so y is 72. Width and height are 50 - 30 and 720 - 700.
    const [x, y, w, h] = [30, 72, 20, 20]
    // Two notes on the same page, 100 points apart, which should come out as one entry with a
    // count of 2.
    const notes = both(note, add(`/Subtype/Text/Rect[${x} 600 50 620]`))
    const twice = await signBytes(docs, update(await signBytes(docs, plain, ann), notes), ann)
    // No root is named as trusted here, and the additions are reported all the same.
    const [{ additions }] = await checkSignatures(docs.engine, twice, '', [])
    // The place is that of the first note. The comparison is strict, so `signer` has to be present
    // even where it is undefined, and the signature without a box must have neither a page nor a
    // rectangle.
    assert.deepEqual(additions, [
      { change: 'comments', count: 2, page: 0, rect: { x, y, w, h }, signer: undefined },
      { change: 'unseenSignatures', count: 1, signer: 'Ann' }
    ])
  })

  test('a later signature over something else is no addition by its signer', async () => {
    // The hash of no bytes at all, which can't be that of the file.
    const ofNothing = await digest('SHA-256', new Uint8Array())
    // A well-formed signature with Ann's key, but over that hash. It is handed over as a function
    // in place of the one that would sign the file's own bytes.
    const cms = () => buildSignedData(ann, ofNothing, new Date())
    // The inner signature is an ordinary one, and only the outer gets the foreign content.
    const twice = await signBytes(docs, await signBytes(docs, plain, ann), ann, { cms })
    const [first, second] = await checkSignatures(docs.engine, twice, '', [])
    // The second is bad, since its hash doesn't fit the file. The first is still intact itself,
    // but what came after it has no one to answer for it, so it drops to a warning and doesn't
    // name Ann as the signer of an addition.
    assert.deepEqual([first.status, second.status], ['warn', 'bad'])
    assert.match(first.integrity!, /A signature that was added afterwards could not be confirmed/)
  })
})
