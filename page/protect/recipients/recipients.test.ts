// Files encrypted for certificates, with keys and envelopes that openssl makes and opens.

import assert from 'node:assert/strict'
import { createCipheriv, createHash } from 'node:crypto'
import { after, describe, test } from 'node:test'
import { fromLatin1, toHex, toLatin1 } from '../../../common/crypto/bytes'
import { digest } from '../../../common/crypto/keys'
import { certPem } from '../../../common/crypto/x509'
import { joinPieces } from '../../../common/pieces'
import { OPS } from '../../../engine/ops'
import { startDocuments } from '../../../engine/testing'
import type { MovedDocument } from '../../../host/contract'
import { type Holder, PASSWORD, startAuthority } from '../../../tests/authority'
import { needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { idOf, signBytes } from '../../../tests/signing'
import { openVersion } from '../../convert/compare/compare'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { allows } from '../../core/document/permissions'
import { keyOf } from '../../core/document/protection'
import { moveToNewWindow, openMovedDoc } from '../../core/files/moving'
import { saveRecoveryCopy } from '../../core/files/recovery'
import { addPassword, removeSecurity } from '../passwords/security'
import { buildSignedData } from '../signatures/cms-writer'
import { openSignedVersion } from '../signatures/signed-versions'
import { verifyAll } from '../signatures/verify'
import { answering, host, openFile, recoveryCopy, savedFile } from '../testing'
import { isCertLocked } from './cert-lock'
import { encryptForPeople, stopEncrypting } from './encrypting'
import { newLock } from './envelopes'
import { FULL_RIGHTS, permsOf } from './rights'

/**
 * Runs the whole path of certificate encryption: choosing people, saving, opening again, moving,
 * undoing and signing. openssl serves as the independent other side, opening envelopes made here
 * and making some that are opened here. The tests share three holders and a stubbed host: `keep`
 * decides which digital IDs the user has, and `answering` queues the replies to questions and
 * records what was asked. The order of the replies therefore has to match the order of the
 * questions.
 */
const READER = permsOf({ print: true, change: false, copy: true, comment: false })

const textIn = async (doc: Doc | null) => (await doc!.text(0)).chars.join('')

describe('encryption for certificates', needs('openssl'), async () => {
  const { issue, openssl, put, close } = await startAuthority()
  after(close)
  // Ann gets full rights, the second holder limited ones, and Eve is never a recipient. The second
  // name goes beyond Latin-1 on purpose of coverage: such certificates have to work too.
  const [ann, bob, eve] = ['Ann', 'Zoë 李', 'Eve'].map(name => issue(name))

  /** Makes these the user's digital IDs; the side-cars of the `known` ones hold their certificates. */
  function keep(holders: Holder[], known: Holder[] = []): void {
    const entries = holders.map((holder, i) => {
      const path = `/user/ids/${i}.pfx`
      host.files.set(path, holder.p12())
      return {
        name: `${i}.pfx`,
        path,
        meta: known.includes(holder) ? { cert: certPem(holder.cert) } : {}
      }
    })
    // `askForId` saves the certificate of an ID it has unlocked. The stub drops it, so an ID not
    // in `known` stays unknown for later openings.
    Object.assign(host.bridge, { idsList: async () => entries, idsSave: async () => '' })
  }

  async function encrypted(): Promise<Doc> {
    const doc = (await openFile(
      await makePdf([{ text: ['Hello'] }], pdf => pdf.setLanguage('SECRET'))
    ))!
    // Written while the document is still unencrypted, so that the first test can tell whether
    // encrypting replaces this copy as well.
    await saveRecoveryCopy(doc)
    // This list is the dialog's result. The different permissions give two envelopes, in this
    // order.
    answering([
      { cert: ann.cert, perms: FULL_RIGHTS },
      { cert: bob.cert, perms: READER }
    ])
    await encryptForPeople(doc)
    return doc
  }

  test('nothing is on the disk in the clear, and openssl opens the envelopes', async () => {
    const doc = await encrypted()
    for (const file of [recoveryCopy(doc), await savedFile(doc)]) {
      assert.ok(isCertLocked(file))
      assert.doesNotMatch(toLatin1(file), /SECRET/)
    }
    const { envelopes, seed } = doc.protection.lock!
    // `newLock` makes one envelope for each distinct value of the permissions, in order of first
    // appearance: Ann's is 0, so Bob's is 1.
    const files = [
      '-in',
      put('envelope', envelopes[1]),
      '-recip',
      bob.certFile,
      '-inkey',
      bob.keyFile
    ]
    const content = Buffer.from(openssl('cms -decrypt -inform DER -binary', ...files))
    // The content is 24 bytes: the seed in 0 to 19, then the permissions in 20 to 23, highest byte
    // first.
    assert.deepEqual([...content.subarray(0, 20)], [...seed])
    // Read as unsigned, because `permsOf` ends in `>>> 0`; the top bit is set, so a signed read
    // would be negative.
    assert.equal(content.readUInt32BE(20), READER)
  })

  test('a limited recipient reads the file, but cannot change or lift its encryption', async () => {
    const original = await encrypted()
    keep([eve, bob], [eve])
    const asked = answering('wrong', PASSWORD)
    const doc = (await openFile(await savedFile(original)))!
    // Both questions are about Bob's ID, as a wrong password is asked for again. Eve's certificate
    // is known and fits no envelope, so `candidates` leaves her ID out.
    assert.equal(asked.length, 2)
    assert.equal(await textIn(doc), 'Hello')
    // The limits have to survive a change of structure too, not just hold right after opening.
    await doc.structureChanged()
    assert.deepEqual([allows(doc.info, 'print'), allows(doc.info, 'modify')], [true, false])
    for (const lift of [stopEncrypting, removeSecurity, encryptForPeople, addPassword])
      await assert.rejects(lift(doc), /limited|encrypted for people/)

    // The limited reader's saved file still carries Ann's envelope, so she gets the same seed with
    // full rights and may lift the encryption.
    keep([ann])
    answering(PASSWORD)
    const owned = (await openFile(await savedFile(doc)))!
    assert.deepEqual(owned.protection.lock!.seed, original.protection.lock!.seed)
    await stopEncrypting(owned)
    assert.match(toLatin1(await savedFile(owned)), /SECRET/)
  })

  test('a document moves to another window under its envelope, and without a question', async () => {
    const doc = await encrypted()
    // No reply is queued, and the list has to stay empty: the lock travels with the document.
    const asked = answering()
    let onDisk = new Uint8Array()
    Object.assign(host.bridge, {
      tempFile: async (_name: string, bytes: Uint8Array<ArrayBuffer>) => {
        // Copied at once, so the check below sees the bytes just as they were handed over for the
        // disk.
        onDisk = bytes.slice()
        host.files.set('/temp/moved.pdf', bytes)
        return '/temp/moved.pdf'
      },
      // Opens the moved document in this same process, which is why `app.doc` is the moved one
      // afterwards.
      newWindow: async ([item]: MovedDocument[]) => openMovedDoc(item!)
    })
    await moveToNewWindow(doc)
    assert.deepEqual([doc.closed, isCertLocked(onDisk), asked], [true, true, []])
    const moved = app.doc!
    assert.equal(await textIn(moved), 'Hello')
    assert.ok(moved.dirty && allows(moved.info, 'modify'))
    assert.ok(isCertLocked(await savedFile(moved)))
  })

  test('encrypting is undone in its turn', async () => {
    const doc = await encrypted()
    await doc.undo()
    assert.equal(isCertLocked(await savedFile(doc)), false)
    await doc.redo()
    assert.equal(isCertLocked(await savedFile(doc)), true)
  })

  /** As other programs make it: the signature is over the encrypted bytes. */
  async function signedUnderLock(perms: number): Promise<Uint8Array> {
    // The document is signed first to get a signature field with room in it, then encrypted. That
    // changes the bytes, so the range and the signature are written again over the encrypted file.
    const engine = await startDocuments()
    const signed = await signBytes(engine, await makePdf([{ text: ['Hello'] }]), idOf(ann))
    const { seed, envelopes } = newLock([{ cert: bob.cert, perms }])
    const file = Buffer.from(OPS.encryptForRecipients(engine, signed, seed, envelopes))
    // Latin-1 gives one character for each byte, so the match positions below are also offsets in
    // the file.
    const text = toLatin1(file)
    const contents = /<[0-9A-F]{4000,}>/i.exec(text)!
    const [start, end] = [contents.index, contents.index + contents[0].length]
    const range = /(?<=\/ByteRange\s*\[)[^\]]*/.exec(text)!
    // With the signature's hex string at 1000 and 8002 characters long in a file of 12000, this
    // writes `0 1000 9002 2998`. The padding keeps the old length, so nothing after it moves.
    file.write(`0 ${start} ${end} ${file.length - end}`.padEnd(range[0].length), range.index)
    // Hashed only now, because the range just written is itself among the signed bytes.
    const hash = await digest('SHA-256', joinPieces([file.subarray(0, start), file.subarray(end)]))
    const value = toHex(await buildSignedData(idOf(ann), hash, new Date()))
    // Starts after the `<` and leaves out both brackets: 8002 characters hold 8000 digits, and
    // zeros fill what the signature doesn't need.
    file.write(value.padEnd(end - start - 2, '0'), start + 1)
    return new Uint8Array(file)
  }

  test('signatures over the encrypted file are checked, and outlive saving', async () => {
    const file = await signedUnderLock(FULL_RIGHTS)
    keep([bob])
    await app.saveSettings({ trusted: [ann.cert.fingerprint] })
    answering(PASSWORD)
    const doc = (await openFile(file))!
    assert.equal((await verifyAll(doc))[0].title, 'Signature is valid')
    // Saving without a change has to give back the same bytes, or the signature would break.
    assert.deepEqual(await savedFile(doc), file)

    const lines = [{ text: 'SECRET', x: 9, y: 700 }]
    const write = () =>
      doc.engine.call('addText', doc.id, 0, { lines, font: 'Helvetica', size: 9, color: '#000000' })
    await doc.change('Add text', write)
    const saved = await savedFile(doc)
    // The change is appended behind the signed bytes, which stay as they were; what is appended
    // must be encrypted as well.
    assert.deepEqual(saved.subarray(0, file.length), file)
    assert.doesNotMatch(toLatin1(saved), /SECRET/)
    // The password opens the file; `false` is kept for the question about signatures at the end.
    const asked = answering(PASSWORD, false)
    const again = (await openFile(saved))!
    assert.match(await textIn(again), /Hello\s+SECRET/)
    assert.equal((await verifyAll(again))[0].title, 'Document changed after signing')
    // As it is compared with what was signed.
    const version = await openVersion(file, 'signed.pdf', keyOf(again.saved.protection))
    // Still one question: the signed version opened with the key of the saved protection. The
    // refusal below then leaves the lock in place.
    assert.deepEqual([await textIn(version), asked.length], ['Hello', 1])
    version.dispose()
    await stopEncrypting(again)
    assert.deepEqual([asked[1], !!again.protection.lock], ['Break signatures?', true])
  })

  test('the version that was signed is no way out of limited rights', async () => {
    keep([bob])
    answering(PASSWORD, PASSWORD)
    const doc = (await openFile(await signedUnderLock(READER)))!
    const version = (await openSignedVersion(doc, 0))!
    // The signed version has to carry the same lock and limits as the document it was taken from.
    assert.deepEqual([!!version.protection.lock, allows(version.info, 'modify')], [true, false])
  })

  test('anybody else is told so, and cancelling says nothing more', async () => {
    const file = await savedFile(await encrypted())
    // Eve's certificate isn't known beforehand, so her password is asked for before it shows that
    // no envelope is hers.
    keep([eve])
    const asked = answering(PASSWORD)
    assert.equal(await openFile(file), null)
    assert.deepEqual(asked, ['Open the encrypted file', 'This file cannot be opened'])
    const cancelled = answering(null)
    assert.equal(await openFile(file), null)
    // Cancelling ends `findLock` at once, without the closing notice that no ID fits.
    assert.equal(cancelled.length, 1)
  })

  // These take the different ways through `startDecipher`: AES and triple DES from the table, and
  // RC2 with its key bits read from the parameters. openssl has RC2 only in its legacy provider.
  for (const cipher of ['-aes128', '-des3', '-rc2-40 -provider legacy -provider default'])
    test(`an AES-128 file whose envelope is made with ${cipher} opens`, async () => {
      // Just the seed, without permissions behind it. `lockOf` then takes full rights, which is
      // why the owner's rights are expected below.
      const seed = Buffer.alloc(20, 7)
      const files = ['-in', put('seed', seed), ann.certFile]
      const envelope = Buffer.from(openssl(`cms -encrypt -binary -outform DER ${cipher}`, ...files))
      const hash = (name: string, ...parts: Uint8Array[]) =>
        createHash(name).update(Buffer.concat(parts)).digest().subarray(0, 16)
      // The file key is the start of a SHA-1 over the seed, the envelope and four 0xFF bytes.
      // Those four belong there because the filter below says `EncryptMetadata false`.
      const fileKey = hash('sha1', seed, envelope, Buffer.alloc(4, 255))
      const iv = Buffer.alloc(16, 1)
      // Each object has its own key: an MD5 over the file key, the object number 4 in three bytes
      // with the lowest first, generation 0 in two, and `sAlT`. The 4 has to stay the number of
      // the content stream below.
      const aes = createCipheriv(
        'aes-128-cbc',
        hash('md5', fileKey, Buffer.from('\x04\0\0\0\0sAlT')),
        iv
      )
      // The initialization vector stands in front of the encrypted data, where the reader takes it
      // from.
      const content = Buffer.concat([
        iv,
        aes.update('BT /F 9 Tf 9 9 Td (Hello) Tj ET'),
        aes.final()
      ])
      const filter = `/CFM/AESV2/EncryptMetadata false/Recipients[<${envelope.toString('hex')}>]`
      // Too far from both ends for the quick look.
      const padding = stream(' '.repeat(410_000))
      // Objects are numbered by their place here: the content stream is 4 and the encryption
      // dictionary 6, which the trailer is made to point to below. Moving one breaks the key or
      // that reference.
      const file = fileOf([
        '<</Type/Catalog/Pages 2 0 R>>',
        '<</Type/Pages/Count 1/Kids[3 0 R]>>',
        '<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R>>',
        stream(toLatin1(content)),
        padding,
        `<</Filter/Adobe.PubSec/SubFilter/adbe.pkcs7.s5/V 4/StmF/C/StrF/C/CF<</C<<${filter}>>>>>>`,
        padding
      ])
      keep([ann])
      answering(PASSWORD)
      const doc = await openFile(fromLatin1(toLatin1(file).replace('/Root', '/Encrypt 6 0 R/Root')))
      assert.equal(await textIn(doc), 'Hello')
      assert.equal(doc!.info!.ownerUnlocked, true)
      const saved = await savedFile(doc!)
      // Saving goes over to the newer AES-256 filter, and the same ID has to open the result.
      assert.match(toLatin1(saved), /AESV3/)
      answering(PASSWORD)
      assert.equal(await textIn(await openFile(saved)), 'Hello')
    })
})

// The words stand in the document's language, so finding them in the bytes isn't proof: the file
// has to open with its one page and no lock.
test('a plain file that only speaks of that encryption opens as it is', async () => {
  const doc = await openFile(await makePdf([{}], pdf => pdf.setLanguage('/Filter /Adobe.PubSec')))
  assert.deepEqual([doc?.count, doc?.protection.lock], [1, undefined])
})
