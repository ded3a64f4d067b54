/*
 * Checks digital IDs against outside implementations: files exported by openssl must open in
 * openId, and files from makeId must be readable by openssl and Node's X509Certificate. A test
 * authority issues the certificates and runs openssl, so the group depends on that tool being
 * there. The ECDSA test at the end stands outside the group, as it needs no more than the two
 * conversion functions.
 */
import assert from 'node:assert/strict'
import { verify, X509Certificate } from 'node:crypto'
import { after, describe, test } from 'node:test'
import { readDer } from '../../../common/crypto/der'
import { ecdsaToDer, ecdsaToRaw } from '../../../common/crypto/keys'
import { isInForce, isSignedBy } from '../../../common/crypto/x509'
import { certificateHandlers } from '../../../host/system/certificates'
import { PASSWORD, startAuthority } from '../../../tests/authority'
import { needs } from '../../../tests/judges'
import { makeId, openId } from './digital-id'

describe('digital IDs', needs('openssl'), async () => {
  const authority = await startAuthority()
  after(authority.close)
  const zoe = authority.issue('Zoë 李')

  // Kind of file, extra openssl arguments, and the password if it is not PASSWORD. The empty
  // string is a password of its own here: the default below replaces just a missing entry.
  const FILES: [string, string[], string?][] = [
    ['AES', []],
    ['AES under a password that is not ASCII', ['-passout', 'pass:pässwört 密'], 'pässwört 密'],
    ['triple DES and RC2', ['-legacy']],
    ['an empty password', ['-legacy', '-passout', 'pass:'], ''],
    ['no MAC', ['-nomac']],
    ['no encryption', ['-keypbe', 'NONE', '-certpbe', 'NONE']]
  ]
  for (const [kind, args, password = PASSWORD] of FILES)
    test(`a file with ${kind} opens, with its password only`, async () => {
      const file = zoe.p12(...args)
      const id = await openId(file, password)
      assert.deepEqual([id.name, id.chain.length], ['Zoë 李', 1])
      const { publicKey } = new X509Certificate(zoe.cert.der)
      // Signs the file's own bytes as sample data and lets Node verify them with the issued
      // certificate, which proves that the right private key was read.
      assert.ok(verify('sha256', file, publicKey, await id.sign(file)))
      await assert.rejects(openId(file, 'wrong'), { code: 'password' })
    })

  test('what is no usable ID is refused with its reason', async () => {
    const ec = authority.issue('Eve', { key: 'ec' })
    await assert.rejects(openId(ec.p12(), PASSWORD), /only RSA keys/)
    await assert.rejects(openId(authority.root.p12('-nocerts'), PASSWORD), /has no certificate/)
    // The first 900 bytes are a file cut short. Its parsing error must come out wrapped in the
    // general message, not as a wrong password.
    await assert.rejects(openId(zoe.p12().subarray(0, 900), PASSWORD), /could not read this/)
  })

  test('a made ID is what openssl reads, in any script and well protected', async () => {
    const keyPem = await certificateHandlers.makeKey()
    // `USA` is not two capital letters, so makeId leaves the country out. That is why the subject
    // expected below has no `C=` line.
    const holder = { name: '李小龙', org: 'Müller', country: 'USA', email: 'li@example.org' }
    const { p12, cert } = await makeId({ ...holder, keyPem, years: 30, password: 'pässwort' })
    const read = 'pkcs12 -passin pass:pässwort -nodes -in'
    const judged = new X509Certificate(authority.openssl(read, authority.put('made.p12', p12)))
    assert.equal(judged.subject, 'CN=李小龙\nO=Müller\nemailAddress=li@example.org')
    // Node and isSignedBy each check the certificate against its own public key, as it must be
    // self-signed.
    assert.ok(judged.verify(judged.publicKey) && (await isSignedBy(readDer(cert.der), cert)))
    assert.equal(Date.parse(judged.validTo), cert.notAfter.getTime())
    assert.ok(isInForce(cert, new Date()))
    const text = authority.openssl('x509 -inform DER -text -in', authority.put('made', cert.der))
    assert.match(String(text), /Digital Signature, Non Repudiation, Key Encipherment/)
    // In PKCS#12 the third field of the file is the MAC data, and the third field of that is the
    // iteration count, which slows down guessing of the password.
    assert.equal(readDer(p12).at(2, 2).number, 200_000)
    assert.equal((await openId(p12, 'pässwort')).email, 'li@example.org')
  })
})

test('ECDSA numbers keep their sign and size on the way to DER and back', () => {
  // The first number is 32 bytes of 0xff, the second has three zero bytes and then 29 ones. DER
  // integers are signed and minimal, so the first gains a leading zero byte (33) and the second
  // loses its zeros (29). The way back must pad both to 32 again.
  const raw = new Uint8Array(64).fill(0xff).fill(0, 32, 35).fill(1, 35)
  assert.deepEqual(
    readDer(ecdsaToDer(raw)).items.map(({ content }) => content.length),
    [33, 29]
  )
  assert.deepEqual(ecdsaToRaw(ecdsaToDer(raw), 32), raw)
})
