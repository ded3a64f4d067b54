/*
 * Signs small PDFs with IDs from a test authority and lets outside programs judge the files:
 * pdfsig the signatures, qpdf the structure, pdftotext what can be read. The page, the app and the
 * authority are started once and shared by the tests. `signPdf` only returns a file, so tests that
 * need the document to go on from its signed state use `signed`, which also saves it. The
 * remaining tests hold the refusals to their messages, whether the cause is the ID, the document,
 * the field or the time-stamp server.
 */
import assert from 'node:assert/strict'
import { after, describe, test } from 'node:test'
import { attributeValues, readSignedData } from '../../../common/crypto/cms'
import { der } from '../../../common/crypto/der'
import { CMS_OIDS } from '../../../common/crypto/oids'
import type { AskTimeStamp } from '../../../common/crypto/time-stamp'
import type { SignatureSpec } from '../../../engine/signatures/signing'
import { findFont } from '../../../engine/testing'
import { certificateHandlers } from '../../../host/system/certificates'
import { startAuthority } from '../../../tests/authority'
import { judge, judgeBytes, needs } from '../../../tests/judges'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { fileOf } from '../../../tests/raw-pdf'
import { ACCEPTED, idOf, pdfsigVerdicts } from '../../../tests/signing'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { drawEarly, isCertLocked } from '../../core/files/hooks'
import { saveSigned } from '../../core/files/saving'
import { createField } from '../../forms/fields/new-fields'
import { signPdf } from './sign-pdf'

const host = startPage()
// Both hooks have their answers before the app starts and the first file is opened: no file counts
// as locked by a certificate, and drawing early does nothing.
isCertLocked.answer(() => false)
drawEarly.answer(() => {})
await app.init()

const open = async (bytes: Uint8Array, password?: string) =>
  (await app.openBytes(bytes, 'a.pdf', null, password))!

/**
 * `more` is spread last and replaces whole properties, so passing `sign` would drop the default
 * name, reason and time. `certify` therefore has its own parameter. The parentheses and the two
 * scripts make the strings harder to write into a PDF correctly.
 */
const spec = (more: Partial<SignatureSpec> = {}, certify?: 1 | 2 | 3): SignatureSpec => ({
  page: 0,
  name: 'Signature1',
  sign: { name: 'Zoë 李', reason: 'Agreed (all of it)', time: new Date(), certify },
  ...more
})

/**
 * The box and the look must agree in size: 400 - 100 is 300 wide and 180 - 100 is 80 high. The
 * image is a single blue pixel at about half opacity (128 of 255), so transparency is covered too.
 */
const visible = (...lines: string[]): Partial<SignatureSpec> => ({
  rect: [100, 100, 400, 180],
  look: { w: 300, h: 80, lines, image: { w: 1, h: 1, rgba: Uint8Array.of(0, 0, 255, 128) } }
})

const judges = needs('openssl', 'certutil', 'pdfsig', 'pdftotext', 'qpdf')

describe('signing', judges, async () => {
  const authority = await startAuthority()
  after(authority.close)
  const { root, put } = authority
  const ann = idOf(authority.issue('Zoë 李'), root)
  const bob = idOf(authority.issue('Bob', { key: 'ec' }), root)
  const plain = await makePdf([{ text: ['Pay 100'] }])
  // Returns what the host holds after the save, not what `signPdf` gave back, so the judges see
  // the stored file. The path comes from the document's id: documents don't overwrite each other,
  // but signing the same one again replaces its file.
  const signed = async (doc: Doc, ...rest: [SignatureSpec, AskTimeStamp?]) => {
    await saveSigned(doc, await signPdf(doc, ann, ...rest), `/${doc.id}.pdf`, null)
    return host.files.get(doc.path!)!
  }

  test("a CJK name is embedded in the signature's box", needs('pdffonts'), async () => {
    const doc = await open(plain)
    // The font has to be registered under the name that `fallbacks` uses below. The engine is
    // called directly, without a certificate, because only the look of the box matters here. The
    // three times "yes" in the pdffonts line stand for embedded, subset and mapped to Unicode.
    await doc.engine.call('registerFont', 'Han', findFont('cjk/NotoSansSC-Regular.otf')!)
    const { rect, look } = visible('Zoë 李 小龙', '龙')
    const named = spec({ rect, look: { ...look!, fallbacks: ['Han'] } })
    const { bytes } = await doc.engine.call('prepareSignature', doc.id, named, false)
    assert.match(judge('pdftotext', bytes, '-'), /Zoë 李 小龙\s+龙/)
    assert.match(judge('pdffonts', bytes), /CID Type 0C +Identity-H +yes yes yes/)
  })

  test('signing fixes how the answers of a form look that every reader draws its own way', async () => {
    // The widget has a value but no appearance, and `NeedAppearances` leaves the drawing to each
    // reader. After signing, the flag must be gone and pdftotext must find the answer, which shows
    // that an appearance was written into the file.
    const form = fileOf([
      '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]/DA(/Helv 0 Tf 0 g)/NeedAppearances true>>>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Annots[4 0 R]>>',
      '<</Type/Annot/Subtype/Widget/F 4/FT/Tx/T(name)/V(Okafor)/Rect[20 200 200 220]>>'
    ])
    const doc = await open(form)
    const file = Buffer.from(await signPdf(doc, ann, spec()))
    assert.equal(file.includes('NeedAppearances'), false)
    assert.match(judge('pdftotext', file, '-'), /Okafor/)
    // `signPdf` leaves the open document alone: there is no step to undo, and saving gives the
    // bytes it was opened from.
    assert.deepEqual([doc.canUndo, await doc.saveBytes()], [false, form])
  })

  test('two signatures with a time stamp satisfy pdfsig and openssl', async () => {
    const doc = await open(plain)
    const stamp = (query: Uint8Array) =>
      certificateHandlers.tsaRequest(`${authority.address}/tsa`, query)
    const once = await signed(doc, spec(visible('Signed by Дмитрий', 'שלום')), stamp)
    assert.deepEqual([doc.dirty, doc.protection.incremental, doc.canUndo], [false, true, false])
    const twice = await signPdf(doc, bob, spec({ name: 'Second' }))
    // The second signature has to be appended. If a single byte of the first file moved, the first
    // signature would no longer match.
    assert.deepEqual(twice.subarray(0, once.length), once)
    assert.deepEqual(pdfsigVerdicts(authority, twice), [...ACCEPTED, ...ACCEPTED])
    assert.match(judge('pdftotext', twice, '-'), /Signed by Дмитрий/)
    judge('qpdf', '--check', twice)

    // The second file was never saved, so the document still stands at `once` and its first entry
    // is the stamped signature.
    const [{ contents, byteRange, reason }] = await doc.engine.call('signatures', doc.id)
    assert.equal(reason, 'Agreed (all of it)')
    // `byteRange` is start, length, start, length. The first start is 0, so the first part ends at
    // `byteRange[1]`. The second runs from `byteRange[2]` to the end of `once`, not of `twice`, as
    // this signature knows nothing of what follows it.
    const ranges = Buffer.concat([once.subarray(0, byteRange[1]), once.subarray(byteRange[2])])
    const files = ['-in', put('cms', contents), '-content', put('ranges', ranges)]
    authority.openssl('cms -verify -binary -inform DER -CAfile', root.certFile, ...files)
    const { unsignedAttributes, signature } = readSignedData(contents)
    const [token] = attributeValues(unsignedAttributes, CMS_OIDS.timeStampToken)
    // A time stamp in a signature vouches for the signature value, not for the document, so that
    // value is the data openssl gets.
    const stamped = ['-in', put('token', token.bytes), '-data', put('value', signature)]
    authority.openssl('ts -verify -token_in -CAfile', root.certFile, ...stamped)
  })

  // Object 3 is referred to as `3 7 R`. A signed file that wrote the page back with generation 0
  // would leave the page tree pointing at nothing.
  const generations = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 7 R]>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Resources<<>>>>'
  ]
  // Gives a function, so qpdf runs inside the test that needs the file and not while the list is
  // built. The last two arguments are the input and `-` for standard output.
  const qpdf = (line: string) => () => judgeBytes('qpdf', ...line.split(' '), plain, '-')
  const FILES: [string, () => Uint8Array, string?][] = [
    ['object streams', qpdf('--object-streams=generate')],
    ['a password', qpdf('--encrypt user owner 256 --'), 'user'],
    ['a page of generation 7', () => fileOf(generations, { 3: 7 })],
    ['a damaged end', () => plain.slice(0, -20)]
  ]
  for (const [kind, make, password = ''] of FILES)
    test(`a file with ${kind} is signed`, async () => {
      const file = await signed(await open(new Uint8Array(make()), password), spec(visible('Ann')))
      assert.deepEqual(pdfsigVerdicts(authority, file, '-upw', password), ACCEPTED)
      judge('qpdf', '--check', `--password=${password}`, file)
      assert.match(judge('pdftotext', '-upw', password, file, '-'), /Ann/)
    })

  test('an empty field is signed once, and may certify', async () => {
    const doc = await open(plain)
    await createField(doc, 0, 'sig', { x: 100, y: 100, w: 300, h: 80 }, { name: 'Signature1' })
    const into = (existing: string) => spec({ ...visible('Ann'), existing })
    // A name that no field bears is refused rather than taken for a new field.
    await assert.rejects(signPdf(doc, ann, into('Other')), /could not find that signature field/)
    const file = await signed(doc, spec({ ...visible('Ann'), existing: 'Signature1' }, 2))
    assert.deepEqual(pdfsigVerdicts(authority, file), ACCEPTED)
    // Still one field: the signature went into the existing one instead of adding its own.
    assert.equal(doc.info!.signatureFields, 1)
    assert.match(Buffer.from(file).toString('latin1'), /\/Perms <<\/DocMDP \d+ 0 R/)
    await assert.rejects(signPdf(doc, ann, into('Signature1')), /already signed/)
    // The document already holds a signature here, and certifying is reserved for the first, so
    // level 3 is refused even under a new name.
    await assert.rejects(signPdf(doc, ann, spec({ name: 'b' }, 3)), /Only the first signature/)
  })

  test('signing a field locks the others that its author chose, and says so in the signature', async () => {
    const field = (name: string, rest: string) =>
      `<</Subtype/Widget/T(${name})/F 4/P 3 0 R/Rect[9 9 99 29]${rest}>>`
    const form = fileOf([
      '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 5 0 R 6 0 R]>>>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Annots[4 0 R 5 0 R 6 0 R]>>',
      field('price', '/FT/Tx'),
      field('remark', '/FT/Tx'),
      field('seller', '/FT/Sig/Lock<</Type/SigFieldLock/Action/Exclude/Fields[(remark)]>>')
    ])
    const doc = await open(new Uint8Array(form))
    const file = await signed(doc, spec({ ...visible('Ann'), existing: 'seller' }, 2))
    assert.deepEqual(pdfsigVerdicts(authority, file), ACCEPTED)
    // `Exclude` locks every field but those listed, so `price` gets flag 1, read-only, and
    // `remark` stays at 0. The slice leaves out the third field, the signature itself.
    const answers = await doc.engine.call('fieldAnswers', doc.id)
    assert.deepEqual(
      answers.slice(0, 2).map(({ name, flags }) => [name, flags]),
      [
        ['price', 1],
        ['remark', 0]
      ]
    )
    const methods = Buffer.from(file)
      .toString('latin1')
      .match(/TransformMethod ?\/\w+/g)
    // DocMDP comes from certifying with level 2, FieldMDP from the field's lock. Both must be in
    // the signature for a reader to hold later changes against them.
    assert.equal(String(methods), 'TransformMethod /DocMDP,TransformMethod /FieldMDP')
  })

  test('what cannot lead to a valid signature is refused', async () => {
    // One document serves all the refusals because a refused signing leaves it unchanged. The case
    // that really signs must come last: level 1 forbids every later change, so Bob is turned away.
    const doc = await open(plain)
    const old = idOf(authority.issue('Old', { key: 'ec', to: '20210101000000Z' }))
    await assert.rejects(signPdf(doc, old, spec()), /expired on/)
    await assert.rejects(signPdf(doc, { ...ann, cert: root.cert }, spec()), /does not belong/)
    await assert.rejects(signPdf(doc, ann, spec({ page: 1 })), /page is not in the file/)
    // Thirty certificates make the signature outgrow the space that was set aside before its size
    // was known. It must fail then, as longer hex would overwrite the bytes behind the space.
    const chain = Array(30).fill(root.cert)
    await assert.rejects(signPdf(doc, { ...ann, chain }, spec()), /larger than the space/)
    await signed(doc, spec({}, 1))
    await assert.rejects(signPdf(doc, bob, spec({ name: 'b' })), /allows no changes/)
  })

  /** The answer to the query with one byte changed, counted from its end. */
  const askingOther = (fromEnd: number) => (query: Uint8Array) =>
    authority.stamp(query.map((byte, i) => (i === query.length - fromEnd ? byte ^ 1 : byte)))
  // The answers go from unreadable to nearly right. Flipping a bit in the query makes the
  // authority stamp properly, but for another nonce or digest. The last server spoils the final
  // byte of a good answer: `~0x12` is -19, which the byte array stores as 0xed.
  const SERVERS: [string, (query: Uint8Array) => Uint8Array, RegExp][] = [
    ['talks nonsense', () => Buffer.from('<html>Sign in first</html>'), /cannot read/],
    ['answers something else', () => authority.root.cert.der, /cannot read/],
    ['refuses', () => der.sequence(der.sequence(der.integer(2))), /refused \(status 2\)/],
    ['answers with another nonce', askingOther(4), /for something else/],
    ['stamps another digest', askingOther(20), /for something else/],
    [
      'signs wrongly',
      query => authority.stamp(query).map((byte, i, all) => (i === all.length - 1 ? ~byte : byte)),
      /cannot read/
    ]
  ]
  for (const [fault, answer, message] of SERVERS)
    test(`a time-stamp server that ${fault} fails the signing`, async () => {
      const stamp = async (query: Uint8Array) => answer(query)
      // A failed stamp fails the whole signing; no file without a stamp is handed out in its
      // place.
      await assert.rejects(signPdf(await open(plain), ann, spec(), stamp), message)
    })
})
