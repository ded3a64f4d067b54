// A signed document's life: answers, validation data, further signatures, and taking one off.
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, describe, test } from 'node:test'
import { ocspRequest } from '../../../common/crypto/revocation'
import { SavedFile } from '../../../engine/file/saved-file'
import { certificateHandlers } from '../../../host/system/certificates'
import { type Holder, startAuthority } from '../../../tests/authority'
import { judgeBytes, needs } from '../../../tests/judges'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { ACCEPTED, idOf, pdfsigVerdicts } from '../../../tests/signing'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { messagesOf } from '../../core/document/messages'
import { factsOf } from '../../core/files/file-facts'
import { drawEarly, isCertLocked } from '../../core/files/hooks'
import { saveDoc, saveSigned } from '../../core/files/saving'
import { createField } from '../../forms/fields/new-fields'
import { commitText } from '../../forms/fill/answers'
import { trust, trustCertificateFile } from '../ids/id-files'
import { addLtv, type FetchAnswer, withValidationData } from './ltv'
import { announceSignatures } from './message'
import { signPdf } from './sign-pdf'
import { openSignedVersion, removeLastSignature } from './signed-versions'
import { verifyAll } from './verify'

const host = startPage()
isCertLocked.answer(() => false)
drawEarly.answer(() => {})
// Validation data is fetched by the host's real handler, so `addLtv` gets true answers from the
// authority. Tests that need odd answers pass their own function to `withValidationData` instead.
host.bridge.ltvFetch = certificateHandlers.ltvFetch
await app.init()
// Questions are answered with yes unless a test mocks `confirm` for itself.
app.confirm = async () => true

const form = await makePdf([{ text: ['Pay 100'] }], pdf => {
  const field = pdf.getForm().createTextField('name')
  field.addToPage(pdf.getPage(0), { x: 72, y: 500, width: 200, height: 20 })
})

describe('a signed document', needs('openssl', 'certutil', 'pdfsig', 'qpdf'), async () => {
  const authority = await startAuthority()
  after(authority.close)
  const { root } = authority
  const [ann, eve] = ['Ann', 'Eve'].map(name => authority.issue(name, { key: 'ec' }))
  // From here on, signers issued by this root count as trusted in all the tests, since the setting
  // belongs to the shared app.
  await trust(root.cert.fingerprint)

  const sign = async (doc: Doc, holder: Holder, isStamped = false) => {
    // Counts on from the signatures in the document, giving `Signature1`, then `Signature2`. That
    // holds only because each signing is saved before the next one starts.
    const name = `Signature${doc.info!.signatureCount + 1}`
    const spec = { page: 0, name, sign: { name, time: new Date() } }
    const stamp = isStamped ? async (query: Uint8Array) => authority.stamp(query) : undefined
    await saveSigned(
      doc,
      await signPdf(doc, idOf(holder, root), spec, stamp),
      `/${doc.id}.pdf`,
      null
    )
    return doc
  }
  const open = async (bytes = form, password = '') =>
    (await app.openBytes(bytes, 'a.pdf', null, password))!
  // Gives the status with the kinds of additions, or with `covers` if the check has no list of
  // them. A signature followed by saved answers could read `added` and `answers`; an untouched
  // last one reads `ok` and `all`.
  const verdicts = async (doc: Doc) =>
    (await verifyAll(doc)).map(({ status, covers, additions }) => [
      status,
      additions?.map(({ change }) => change).join() ?? covers
    ])

  for (const password of ['', 'user'])
    test(`is stamped, validated, filled in and signed again${password && ', encrypted'}`, async () => {
      // For the password `user`, this splits into `--encrypt`, `user`, `owner`, `256` and `--`.
      // The run without a password keeps the plain form and never uses it.
      const encrypt = `--encrypt ${password} owner 256 --`.split(' ')
      const bytes = password ? new Uint8Array(judgeBytes('qpdf', ...encrypt, form, '-')) : form
      const doc = await sign(await open(bytes, password), ann, true)
      // An unstamped signature brings two certificates; the stamp adds a third. No revocation
      // answer is found for the stamp's own, `Test time`, so it is named as missing while the rest
      // is still stored.
      assert.deepEqual(await addLtv(doc), {
        certs: 3,
        ocsp: 1,
        crl: 0,
        missing: ['Test time'],
        revoked: []
      })
      await commitText(doc, 'name', 'Zoë Иванова')
      await saveDoc(doc)
      await sign(doc, eve)
      // Ann's signature is followed by the validation data, the answer and Eve's signature, which
      // has no box and so counts as unseen. None of them breaks it, hence `added` and not `bad`.
      // Eve signed last and covers everything.
      assert.deepEqual(await verdicts(doc), [
        ['added', 'validationData,answers,unseenSignatures'],
        ['ok', 'all']
      ])
      const judged = pdfsigVerdicts(authority, doc.saved.bytes!, '-upw', password)
      assert.deepEqual(judged, [...ACCEPTED, ...ACCEPTED])

      // The second round has to merge with the first. Ann's three certificates are not stored
      // again, so Eve's makes four; the earlier OCSP answer is kept, and `VRI` has an entry for
      // each of the two signatures.
      await addLtv(doc)
      const file = new SavedFile(doc.saved.bytes!, password)
      const store = file.dict(file.dict(file.trailer.get('Root')).get('DSS'))
      assert.equal(file.list(store.get('Certs')).length, 4, 'each certificate once')
      assert.ok(file.list(store.get('OCSPs')).length >= 2, 'the first answer stays')
      assert.equal(file.dict(store.get('VRI')).size, 2)
    })

  test('a root that is trusted from a file need not be in the signature', async () => {
    const other = authority.issue('Other root', {
      key: 'ec',
      profile: 'authority',
      issuer: undefined
    })
    // `idOf` gets no issuer here, so the signature carries Dee's certificate without the root that
    // would complete its chain.
    const dee = idOf(authority.issue('Dee', { key: 'ec', issuer: other }))
    const spec = { page: 0, name: 'Alone', sign: { name: 'Dee', time: new Date() } }
    const doc = await open(await signPdf(await open(), dee, spec))
    assert.deepEqual(await verdicts(doc), [['warn', 'all']])
    host.files.set('/root.cer', other.cert.der)
    host.bridge.openDialog = async () => ['/root.cer']
    // The same open document goes from `warn` to `ok`: trust is looked up at each check and is not
    // fixed when the file is opened.
    await trustCertificateFile()
    assert.deepEqual(await verdicts(doc), [['ok', 'all']])
  })

  for (const [answer, status] of [
    [false, 'warn'],
    [true, 'ok']
  ] as const)
    test(`a partner's certificate from a file vouches for others only if asked to: ${answer}`, async t => {
      // The name holds the answer, so the two runs have different partners. The app's settings are
      // shared, and trust given to one must not decide the other.
      const partner = authority.issue(`Partner ${answer}`, { key: 'ec', profile: 'partner' })
      const dee = idOf(authority.issue('Dee', { key: 'ec', issuer: partner }), partner)
      const spec = { page: 0, name: 'Vouched', sign: { name: 'Dee', time: new Date() } }
      const doc = await open(await signPdf(await open(), dee, spec))
      host.files.set('/partner.cer', partner.cert.der)
      host.bridge.openDialog = async () => ['/partner.cer']
      const asked = t.mock.method(app, 'confirm', async () => answer)
      await trustCertificateFile()
      // The question must be asked, and just once. With no as the answer, the signer that the
      // partner issued stays at `warn`.
      assert.equal(asked.mock.callCount(), 1)
      assert.deepEqual(await verdicts(doc), [[status, 'all']])
    })

  const job = () => ({ step() {}, signal: new AbortController().signal })
  // The verdict is on a new document opened from the extended bytes. `doc` itself is not saved, so
  // the same signed file can be tried with one server after another.
  const gathered = async (doc: Doc, fetchAnswer: FetchAnswer) => {
    const { bytes, report } = await withValidationData(doc, doc.saved.bytes!, fetchAnswer, job())
    return { report, verdict: (await verifyAll(await open(bytes)))[0] }
  }
  // A query means that an OCSP answer is wanted; without one, a revocation list is. This server
  // has no lists, and `onlyCrl` below is its counterpart.
  const ocspBy =
    (holder: Holder): FetchAnswer =>
    async (_, query) =>
      query ? authority.ocsp(query, holder) : null
  const onlyCrl: FetchAnswer = async (_, query) => (query ? null : authority.crl())

  test('only genuine answers about the certificate count', async () => {
    const doc = await sign(await open(), ann)
    // The impostor bears the name of the real root but has its own key, so a list can be told from
    // a genuine one only by checking its signature.
    const impostor = authority.issue('Test root', {
      key: 'ec',
      profile: 'authority',
      issuer: undefined
    })
    const responder = authority.issue('Responder', { key: 'ec', profile: 'responder' })
    // A genuine answer, properly signed by the authority, but to a question about Eve. It must not
    // count for Ann.
    const aboutEve = authority.ocsp(await ocspRequest(eve.cert, root.cert))
    const SERVERS: [string, FetchAnswer, ocsp: number, crl: number][] = [
      ['a responder of the issuer', ocspBy(responder), 1, 0],
      ['a list', onlyCrl, 0, 1],
      ['silence', async () => null, 0, 0],
      ['nonsense', async () => new Uint8Array(21), 0, 0],
      ['an answer about somebody else', async () => aboutEve, 0, 0],
      ['an answer by the holder', ocspBy(ann), 0, 0],
      ['a list by an impostor', async () => authority.crl(impostor), 0, 0]
    ]
    for (const [name, server, ocsp, crl] of SERVERS) {
      const { report } = await withValidationData(doc, doc.saved.bytes!, server, job())
      // If neither kind of answer counted, Ann has to be listed as missing. The two certificates
      // are stored in any case.
      const missing = ocsp + crl ? [] : ['Ann']
      assert.deepEqual(report, { certs: 2, ocsp, crl, missing, revoked: [] }, name)
    }
  })

  test('a revocation is reported, kept and heeded', async () => {
    const lost = authority.issue('Lost', { key: 'ec' })
    const doc = await sign(await open(), lost)
    // The certificate is revoked after the signing, but nothing trusted proves that order, so the
    // signature turns bad by either kind of answer.
    authority.revoke(lost)
    for (const server of [ocspBy(root), onlyCrl]) {
      const { report, verdict } = await gathered(doc, server)
      assert.deepEqual(report.revoked, ['Lost'])
      assert.deepEqual([verdict.status, verdict.title], ['bad', 'Certificate was revoked'])
    }
    await addLtv(doc)
    assert.equal(app.toasts.at(-1)!.kind, 'error')
  })

  test('only a trusted time shows that a signature came before the revocation', async () => {
    const left = authority.issue('Left', { key: 'ec' })
    // Both are signed before the revocation; they differ only in that the first has a time stamp.
    const docs = [await sign(await open(), left, true), await sign(await open(), left)]
    authority.revoke(left)
    // The authority's records are made to say that it happens in 2049.
    const records = readFileSync(join(authority.folder, 'index'), 'utf8')
    // There are just two groups, so `$149` is read as `$1` followed by 49, not as group 14. It
    // replaces the two-digit year of Left's revocation, which puts the revocation well after both
    // signings.
    authority.put('index', records.replace(/^(R\t\w+\t)\d\d(.*Left)$/m, '$149$2'))
    const [stamped, unstamped] = await Promise.all(docs.map(doc => gathered(doc, onlyCrl)))
    assert.match(stamped.verdict.identity, /revoked on .*, after the trusted time/)
    assert.deepEqual([stamped.verdict.status, unstamped.verdict.status], ['ok', 'bad'])
  })

  test("the end of a linearized file's first page is no revision to go back to", async () => {
    const linearized = judgeBytes('qpdf', '--linearize', form, '-')
    // A linearized file has an end mark after its first-page part as well as at its very end.
    // Blanking the last 6 bytes, `%%EOF` and the line break, leaves only the inner mark before the
    // signature. Cutting there would give a broken file, so removal must decline.
    const { bytes } = (await sign(await open(new Uint8Array(linearized)), ann)).saved
    // Without the end of the unsigned file, the signature seems to be written in one piece with it.
    const doc = await open(bytes!.slice().fill(0x20, linearized.length - 6, linearized.length))
    assert.equal(await removeLastSignature(doc), false)
    assert.match(app.toasts.at(-1)!.text, /in one piece/)
  })

  // Ann's signature is broken by the black square drawn after it, while Eve's is made over the
  // changed page and holds.
  const signOverCover = async () => {
    const doc = await open()
    await sign(doc, ann)
    await doc.change('Cover', () =>
      doc.engine.call('addRect', doc.id, 0, { rect: { x: 0, y: 0, w: 99, h: 99 }, fill: '#000000' })
    )
    return sign(doc, eve)
  }

  test('the message bar tells by itself that a signed page was changed', async () => {
    const doc = await open((await signOverCover()).saved.bytes!)
    // The listener is added before the announcement, so the warning can't slip by unnoticed. The
    // plain line is there as soon as `announceSignatures` returns; the warning replaces it once
    // the check is through.
    const warned = new Promise<void>(resolve =>
      doc.listeners.add(() => messagesOf(doc)[0]?.kind === 'warn' && resolve())
    )
    announceSignatures(doc)
    assert.equal(messagesOf(doc)[0].text, 'This PDF is signed with 2 certificate signatures.')
    await warned
    assert.equal(messagesOf(doc)[0].text, 'This PDF was changed after it was signed.')
  })

  test('removing a signature promises nothing for an earlier one that is broken', async t => {
    const doc = await signOverCover()
    const confirm = t.mock.method(app, 'confirm', async () => false)
    assert.equal(await removeLastSignature(doc), false)
    // The second argument is the text of the question. Eve's signature could come off, but Ann's,
    // which would remain, is broken already.
    assert.doesNotMatch(String(confirm.mock.calls[0].arguments.at(1)), /stay valid/)
  })

  test('the signature made last comes off, wherever its field stands', async () => {
    const doc = await open()
    // Announced while there are no signatures yet, so the line has to appear and go by the changes
    // in their number alone.
    announceSignatures(doc)
    for (const [row, name] of ['First', 'Second'].entries())
      await createField(doc, 0, 'sig', { x: 72, y: 500 + 60 * row, w: 200, h: 40 }, { name })
    const files: Uint8Array[] = []
    // The fields are signed in the reverse of the order they were created in, so neither the order
    // of fields nor their place on the page tells which signature is last.
    for (const existing of ['Second', 'First']) {
      const spec = { page: 0, name: '', existing, sign: { name: 'Ann', time: new Date() } }
      files.push(await signPdf(doc, idOf(ann, root), spec))
      // The facts of the file are read anew each time, as the previous round has rewritten it.
      await saveSigned(doc, files.at(-1)!, '/two.pdf', await factsOf('/two.pdf'))
    }
    assert.match(messagesOf(doc)[0].text, /with 2 certificate signatures/)
    // Index 0 is the signature made first, the one in the field `Second`, and its version equals
    // the first file byte for byte.
    const first = (await openSignedVersion(doc, 0))!
    assert.deepEqual(
      [first.name, first.saved.bytes, first.dirty],
      ['two (as signed).pdf', files[0], false]
    )

    assert.ok(await removeLastSignature(doc))
    assert.deepEqual(await verdicts(doc), [['ok', 'all']])
    // Removal changes only the open document. The file on disk keeps both signatures until
    // `saveDoc` writes the shorter version over it.
    assert.deepEqual([doc.dirty, host.files.get('/two.pdf')], [true, files[1]])
    await saveDoc(doc)
    assert.deepEqual(host.files.get('/two.pdf'), files[0])
    assert.ok(await removeLastSignature(doc))
    // With the last signature gone, saves need not append any more, and the count of 0 takes the
    // line out of the message bar.
    assert.deepEqual([doc.protection.incremental, messagesOf(doc)], [false, []])
  })
})
