// Signatures of other programs, and forgeries of byte ranges, certificates and time stamps.
import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { after, describe, test } from 'node:test'
import { issuerAndSerial, readSignedData } from '../../common/crypto/cms'
import { der, readDer } from '../../common/crypto/der'
import { CMS_OIDS } from '../../common/crypto/oids'
import { fetchTimeStamp } from '../../common/crypto/time-stamp'
import { certPem } from '../../common/crypto/x509'
import { buildSignedData } from '../../page/protect/signatures/cms-writer'
import { type Holder, type IssueOptions, PASSWORD, startAuthority } from '../../tests/authority'
import { judge, needs } from '../../tests/judges'
import { makePdf } from '../../tests/pdf'
import { idOf, nssDatabase, type Signing, signBytes } from '../../tests/signing'
import { toBytes, toText } from '../file/pdf-syntax'
import { startDocuments } from '../testing'
import { checkSignatures } from './checking'

const docs = await startDocuments()
const plain = await makePdf([{ text: ['Pay 100'] }])
const hash = (name: string, data: Uint8Array) => createHash(name).update(data).digest()

// The callback awaits the local authority before anything else, because the loops below build
// their cases from its certificates while the suite is being registered.
describe('checking a signature', needs('openssl'), async () => {
  const authority = await startAuthority()
  after(authority.close)
  const { root, stamper, openssl, put } = authority
  // The spread comes last, so a caller's options win over the EC default. A key given as undefined
  // is copied too, which is how `issuer: undefined` reaches the authority instead of being
  // dropped.
  const issue = (name: string, options?: IssueOptions) =>
    authority.issue(name, { key: 'ec', ...options })
  // The key kinds matter: the RSA-PSS case needs the RSA key, while `handMade` names ECDSA with
  // SHA-256 and so needs the EC key. The name outside ASCII has to come back unchanged as the
  // signer's name.
  const [ann, bob] = [issue('Zoë 李', { key: 'rsa' }), issue('Bob')]
  // The first holder signs and the others go along as further certificates. A test that names a
  // holder must also pass the issuers it wants included, since the root is added only when no
  // holder is given.
  const sign = (how?: Signing, ...holders: Holder[]) =>
    signBytes(
      docs,
      plain,
      holders.length ? idOf(holders[0], ...holders.slice(1)) : idOf(bob, root),
      how
    )
  // `trusted` goes in as fingerprints and `chosen` as whole certificates, and the two have
  // different effects. Passing `trusted` replaces the default, so `[]` means that not even the
  // root is trusted.
  const check = async (
    pdf: Uint8Array | Promise<Uint8Array>,
    trusted = [root],
    chosen: Holder[] = []
  ) => {
    const fingerprints = trusted.map(({ cert }) => cert.fingerprint)
    const kept = chosen.map(({ cert }) => certPem(cert))
    const [verdict] = await checkSignatures(docs.engine, await pdf, '', fingerprints, kept)
    return verdict
  }
  // Joins the verdict into one line, such as "ok: Signature is valid. …", so that one pattern can
  // pin the status at the start and still look for a reason further on.
  const said = async (...args: Parameters<typeof check>) => {
    const { status, title, integrity, identity } = await check(...args)
    return `${status}: ${title}. ${integrity} ${identity}`
  }
  // Takes the signer first and the content later, so the result fits `cms` in a `Signing`. Without
  // `-nodetach` the content stays out of the CMS, as a signature over byte ranges needs. `-binary`
  // stops openssl from converting line ends, which would change the digest.
  const byOpenssl = (holder: Holder, options: string) => (content: Uint8Array) => {
    const signer = [
      '-signer',
      holder.certFile,
      '-inkey',
      holder.keyFile,
      '-certfile',
      root.certFile
    ]
    const files = ['-in', put('content', content), ...signer]
    // The options are split at each single space, so no option value may contain one.
    return openssl('cms -sign -binary -outform DER', ...files, ...options.split(' '))
  }
  const token = (data: Uint8Array, by = stamper) =>
    fetchTimeStamp(data, async query => authority.stamp(query, by))
  // In this kind the CMS encloses the SHA-1 digest of the ranges as its content, hence
  // `-nodetach`. `digested` picks what is hashed, so a case can enclose the digest of other bytes
  // while the CMS itself stays consistent.
  const sha1Kind = (digested: (ranges: Uint8Array) => Uint8Array): Signing => ({
    subFilter: 'adbe.pkcs7.sha1',
    cms: ranges => byOpenssl(ann, '-nodetach')(hash('sha1', digested(ranges)))
  })

  const KINDS: [string, Signing][] = [
    ['RSA-PSS', { cms: byOpenssl(ann, '-keyopt rsa_padding_mode:pss') }],
    ['ECDSA with SHA-384', { cms: byOpenssl(bob, '-md sha384 -cades') }],
    ['no signed attributes', { cms: byOpenssl(ann, '-noattr') }],
    ['a key identifier', { cms: byOpenssl(bob, '-keyid') }],
    ['adbe.pkcs7.sha1', sha1Kind(ranges => ranges)],
    ['a document time stamp', { subFilter: 'ETSI.RFC3161', cms: ranges => token(ranges) }]
  ]
  for (const [kind, how] of KINDS)
    test(`${kind} is valid, until one byte changes`, async () => {
      const signed = await sign(how)
      assert.match(await said(signed), /^ok: (Signature|Timestamp) is valid\./)
      // Both texts have seven characters, so every offset and the byte range still fit, and the
      // digest alone can give the change away.
      const forged = toBytes(toText(signed).replace('612 792', '612 793'))
      assert.match(await said(forged), /^bad: .* has been changed since it was signed/)
    })

  test('what pdfsig signs is valid', needs('pdfsig', 'certutil', 'pk12util'), async () => {
    const database = nssDatabase(authority)
    const carl = issue('Carl', { key: 'rsa' })
    judge('pk12util', '-i', put('carl.p12', carl.p12()), '-d', database, '-W', PASSWORD)
    const out = put('out.pdf', '')
    judge('pdfsig', '-nssdir', database, '-add-signature', '-nick', 'Carl', plain, out)
    // The signer's own certificate is the one trusted here, in place of the default root.
    const { status, signer, covers } = await check(readFileSync(out), [carl])
    assert.deepEqual([status, signer, covers], ['ok', 'Carl', 'all'])
  })

  test('only the user gives trust, to the signer or to an issuer', async () => {
    const signed = await sign({}, ann, root)
    const { status, canTrust, signer, chain } = await check(signed, [])
    // Without trust the result is a warning rather than a failure: the signature holds, but nobody
    // vouches yet for the signer.
    assert.deepEqual([status, canTrust, signer], ['warn', true, 'Zoë 李'])
    assert.deepEqual(
      chain!.map(({ name }) => name),
      ['Zoë 李', 'Test root']
    )
    assert.equal((await check(signed, [ann])).status, 'ok')
    const office = issue('Office', { profile: 'authority' })
    // The root is passed before the office that issued the signer's certificate, so the order
    // given is not the order of the chain. Trust in the root has to reach the signer through the
    // office.
    assert.equal(
      (await check(sign({}, issue('Dee', { issuer: office }), root, office))).status,
      'ok'
    )
  })

  test('whoever trusts a signer does not trust those whom that signer certifies', async () => {
    const partner = issue('Partner', { profile: 'partner' })
    const byPartner = await sign({}, partner)
    const inOtherName = await sign({}, issue('Somebody else', { issuer: partner }), partner)
    assert.equal((await check(byPartner, [partner])).status, 'ok')
    assert.equal((await check(inOtherName, [partner])).status, 'warn')
    // The fingerprint alone gave a warning for the same file; handing over the partner's
    // certificate as a chosen one as well is what extends trust to those it certifies.
    assert.equal((await check(inOtherName, [partner], [partner])).status, 'ok')
    // Otherwise the click on the signer would be one on an authority.
    const office = await sign({}, issue('Office', { profile: 'authority' }))
    assert.equal((await check(office, [])).canTrust, false)
    const clock = issue('Clock', { profile: 'stampingAuthority' })
    const byClock = await sign({}, issue('Nobody', { issuer: clock }), clock)
    // Trust in an authority for time stamps must not carry over to somebody who signs documents
    // with a certificate from it.
    assert.equal((await check(byClock, [clock])).status, 'warn')
  })

  /** A signature over exactly the ranges that `change` makes of the right ones. */
  const withRanges = async (change: (range: number[]) => number[]) => {
    // An empty CMS yields a finished layout with a byte range and room for the signature, which is
    // filled in below.
    const text = toText(await sign({ cms: () => new Uint8Array() }))
    // The search starts at /ByteRange because other arrays may begin with 0 as well, such as a
    // page's box. The match takes in the blanks after the bracket, which are room for longer
    // numbers.
    const [stated, numbers] = /\[(0 \d+ \d+ \d+)\] */.exec(text.slice(text.indexOf('/ByteRange')))!
    const right = numbers.split(' ').map(Number)
    const [a, b, c, d] = change(right)
    // Padding keeps the file's length. If 1000 becomes 990, the array is one character shorter and
    // gets one more blank, so nothing behind it moves.
    const file = Buffer.from(
      toBytes(text.replace(stated, `[${a} ${b} ${c} ${d}]`.padEnd(stated.length)))
    )
    // The digest is taken after the new numbers are written, since they lie within the signed
    // bytes. `subarray` stops at the end of the file and gives nothing for a length of -1, so the
    // digest fits whatever can be read and only the ranges are wrong.
    const ranges = Buffer.concat([file.subarray(a, a + b), file.subarray(c, c + d)])
    const cms = await buildSignedData(idOf(bob, root), hash('sha256', ranges), new Date())
    // The first range ends just before the bracket that opens the hex string, so one further is
    // its first digit. The right offset is used even when the stated one differs.
    file.write(Buffer.from(cms).toString('hex'), right[1] + 1)
    return file
  }
  // The first two rows leave signed bytes out around the signature but keep the outer ends: with c
  // + 30 and d - 30, the second range still ends where the file does.
  const RANGES: [string, (range: number[]) => number[]][] = [
    ['a gap that begins early', ([a, b, c, d]) => [a, b - 10, c, d]],
    ['a gap that ends late', ([a, b, c, d]) => [a, b, c + 30, d - 30]],
    ['a negative length', ([a, b, c]) => [a, b, c, -1]],
    ['a range that begins late', ([, b, c, d]) => [9, b - 9, c, d]],
    ['a range past the end', ([a, b, c, d]) => [a, b, c, d + 1]]
  ]
  // The control for the rows below: the helper's own output is valid, so a failure there comes
  // from the changed numbers.
  test('the right ranges pass the same way', async () =>
    assert.match(await said(withRanges(range => range)), /^ok/))
  for (const [fault, change] of RANGES)
    test(fault, async () =>
      assert.match(await said(withRanges(change)), /^bad: Signature is damaged/)
    )

  /** A SignedData by Bob with these signed attributes, and maybe an unsigned token. */
  const handMade = async (
    attributes: Uint8Array[],
    stamp?: (signature: Uint8Array) => Promise<Uint8Array>
  ) => {
    const sha256 = der.algorithm(CMS_OIDS.sha256)
    // CMS signs the attributes encoded as a SET, although the signer info stores them under the
    // tag [0]. Signing the stored form would give a signature that does not verify.
    const signature = await idOf(bob).sign(der.set(...attributes))
    // The order of these fields is fixed by the format. The token covers the signature value, so
    // it can only be made after signing and goes among the unsigned attributes, under the tag [1].
    const signer = der.sequence(
      ...[der.integer(1), issuerAndSerial(bob.cert), sha256, der.tagged(0, ...attributes)],
      ...[der.algorithm(CMS_OIDS.ecdsaWithSha256), der.octets(signature)],
      ...(stamp
        ? [der.tagged(1, der.attribute(CMS_OIDS.timeStampToken, await stamp(signature)))]
        : [])
    )
    // This names the content type but encloses no content, so the digest attribute is the only tie
    // to the document.
    const head = [der.integer(1), der.set(sha256), der.sequence(der.oid(CMS_OIDS.data))]
    const data = der.sequence(...head, der.tagged(0, bob.cert.der, root.cert.der), der.set(signer))
    return der.sequence(der.oid(CMS_OIDS.signedData), der.tagged(0, data))
  }
  const digestOf = (ranges: Uint8Array) =>
    der.attribute(CMS_OIDS.messageDigest, der.octets(hash('sha256', ranges)))
  // Flipping the lowest bit changes the byte whatever it was, and the length stays, so the
  // structure still parses. In `handMade` without a stamp, that byte is the end of the signature
  // value.
  const lastByteChanged = (bytes: Uint8Array) =>
    bytes.map((byte, i) => (i === bytes.length - 1 ? byte ^ 1 : byte))
  // A signing-certificate attribute whose hash fits no certificate here. It names no algorithm,
  // which means SHA-256, hence the 32 bytes.
  const otherCertificate = der.sequence(der.sequence(der.sequence(der.octets(new Uint8Array(32)))))
  // The issuer and the trusted root are both included, so the outcome depends on whether that
  // issuer was entitled to certify, not on a gap in the chain.
  const issuedBy = (issuer: Holder) => sign({}, issue('Eve', { issuer }), issuer, root)
  const CHAIN = /^warn: .* A certificate in its chain is not valid/

  // biome-ignore format: one case a row
  const FORGERIES: [string, () => Promise<Uint8Array>, RegExp][] = [
    ['signed attributes without a digest', () => sign({ cms: () => handMade([der.attribute(CMS_OIDS.signingTime, der.time(new Date()))]) }), /^bad/],
    ['another certificate than the signer named', () => sign({ cms: ranges => handMade([digestOf(ranges), der.attribute(CMS_OIDS.signingCertV2, otherCertificate)]) }), /^bad.* does not match/],
    ['a wrong signature value', () => sign({ cms: async ranges => lastByteChanged(await handMade([digestOf(ranges)])) }), /^bad.* does not match/],
    ['a signed message about something else', () => sign({ cms: () => byOpenssl(bob, '-nodetach')(toBytes('Hello')) }), /^bad/],
    ['the SHA-1 of something else', () => sign(sha1Kind(() => toBytes('Hello'))), /^bad/],
    ['a time stamp of something else', () => sign({ subFilter: 'ETSI.RFC3161', cms: () => token(toBytes('Hello')) }), /^bad: Timestamp is not valid/],
    ['nonsense', () => sign({ cms: () => toBytes('nonsense') }), /^bad: Signature is damaged/],
    ['a digest that cannot be checked', () => sign({ cms: byOpenssl(ann, '-md md5') }), /^warn: Signature could not be checked/],
    ['an unknown kind', () => sign({ subFilter: 'adbe.x509.rsa_sha1' }), /^warn: Signature kind not supported/],
    ['an issuer that is no authority', () => issuedBy(bob), CHAIN],
    ['an authority that may not sign certificates', () => issuedBy(issue('Lists', { profile: 'lister' })), CHAIN],
    ['an authority that had expired', () => issuedBy(issue('Old', { profile: 'authority', to: '20210101000000Z' })), CHAIN],
    ["an issuer that only has the root's name", () => sign({}, issue('Eve', { issuer: issue('Test root', { profile: 'authority', issuer: undefined }) }), root), CHAIN],
    ["a web server's certificate", () => sign({}, issue('example.org', { profile: 'server' }), root), /^warn.* not issued for signing/],
    ['a certificate that was not in force', () => sign({ time: new Date('2019-06-01') }), /^warn.* was not in force/],
    ['a false date against a trusted time', () => sign({ time: new Date('2020-06-01'), stamp: authority.stamp }, issue('Old', { to: '20210101000000Z' }), root), /^warn.* was not in force/]
  ]
  // Each row signs inside its own test. In the last row the stated date, June 2020, lies before
  // the certificate's end in January 2021 and would pass by itself; the trusted time stamp shows
  // that the signing came later.
  for (const [forgery, make, expected] of FORGERIES)
    test(forgery, async () => assert.match(await said(make()), expected))

  /** A genuine token's content, signed again by somebody who isn't a time-stamp authority. */
  const restamped = async (signature: Uint8Array) =>
    byOpenssl(
      bob,
      `-nodetach -econtent_type ${CMS_OIDS.tstInfo}`
    )(readSignedData(await token(signature)).content!)
  const stranger = issue('Other time', { profile: 'stamper', issuer: undefined })
  // A token has to cover the signature value, not the document. The last row therefore uses a
  // genuine token over other bytes, and fails for what it covers rather than for who made it.
  const STAMPS: [string, (signature: Uint8Array) => Promise<Uint8Array>, RegExp][] = [
    ['a trusted authority', signature => token(signature), /^Trusted time/],
    ['an unknown authority', signature => token(signature, stranger), /you have not trusted/],
    ['the signer', restamped, /is not valid/],
    ['a forger', async signature => lastByteChanged(await token(signature)), /is not valid/],
    ['another signature', () => token(readDer(bob.cert.der).content), /for something else/]
  ]
  for (const [source, stamp, expected] of STAMPS)
    test(`a time stamp from ${source}`, async () => {
      // The signature itself is made the same way in each row, so differences in `stamp` come from
      // the token alone.
      const verdict = await check(sign({ cms: ranges => handMade([digestOf(ranges)], stamp) }))
      assert.match(verdict.stamp!, expected)
      assert.ok(verdict.time, "without a signing time, the dictionary's date shows")
    })
})
