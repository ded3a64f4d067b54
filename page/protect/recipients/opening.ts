// Opening a file that is encrypted for certificates, with a key of the Windows store or a digital ID.
import { fromBase64, toBase64 } from '../../../common/crypto/bytes'
import { certPem, readCertificate } from '../../../common/crypto/x509'
import type { DigitalIdEntry } from '../../../host/contract'
import { app } from '../../core/app'
import { withEngine } from '../../core/document/engine-client'
import type { CertLock } from '../../core/document/protection'
import { Refusal } from '../../core/errors'
import type * as hooks from '../../core/files/hooks'
import type { AnswerTo } from '../../core/hook'
import { velm } from '../../core/velm'
import type { DigitalId } from '../ids/digital-id'
import { idName, unlockId } from '../ids/id-files'
import { isWrongPassword } from '../ids/pkcs12'
import { isRecipient, lockOf, openEnvelope } from './envelopes'

export const openForMe: AnswerTo<typeof hooks.openForMe> = (bytes, name, known, asks = !app.cli) =>
  withEngine(async engine => {
    const envelopes = await engine.call('envelopesOf', bytes)
    if (!envelopes) return { bytes }
    const isKnown = typeof known === 'object' && String(known.envelopes) === String(envelopes)
    const found = isKnown ? known : await findLock(envelopes, name, asks)
    if (!found) return null
    const lock = { ...found, signedFile: bytes }
    const decrypt = () => engine.call('decryptForRecipient', bytes, lock.seed)
    return { bytes: asks ? await app.working(`Opening ${name}`, decrypt) : await decrypt(), lock }
  })

/** Null when the user has cancelled, or has been told that no ID fits. */
async function findLock(
  envelopes: Uint8Array[],
  name: string,
  asks: boolean
): Promise<CertLock | null> {
  for (const envelope of app.info.platform === 'win32' ? envelopes : []) {
    // A failure of Windows is no answer: an ID file may still fit.
    const content = await velm.winUnwrap(toBase64(envelope)).catch(() => '')
    if (content) return lockOf(fromBase64(content), envelopes)
  }
  if (!asks) throw new Refusal(`${name} is encrypted for certain people.`)
  for (const entry of await candidates(envelopes)) {
    const question = `${name} is encrypted for certain people. Type the password for your digital ID “${idName(entry)}” to open it, or leave it empty to skip this ID.`
    const id = await askForId(entry, 'Open the encrypted file', question)
    if (id === null) return null
    if (id === 'skipped') continue
    for (const envelope of envelopes) {
      const content = id.key && openEnvelope(envelope, id.cert, id.key)
      if (content) return lockOf(content, envelopes)
    }
    app.toast(`“${idName(entry)}” is not one of the people this file was encrypted for.`)
  }
  await app.ask(
    'This file cannot be opened',
    `${name} is encrypted for certain people, and none of your digital IDs is one of them. Ask the person who sent it to encrypt it for your certificate.`,
    ['OK']
  )
  return null
}

/** The IDs that are known to be recipients, then those whose certificates aren't known yet. */
async function candidates(envelopes: Uint8Array[]): Promise<DigitalIdEntry[]> {
  const entries = await velm.idsList()
  const fits = (pem: string) => envelopes.some(one => isRecipient(one, readCertificate(pem)))
  return [
    ...entries.filter(({ meta }) => meta.cert && fits(meta.cert)),
    ...entries.filter(({ meta }) => !meta.cert)
  ]
}

/** Asks until the ID's password is right. Null: cancelled. An empty answer or a broken ID skips it. */
export async function askForId(
  entry: DigitalIdEntry,
  title: string,
  question: string
): Promise<DigitalId | 'skipped' | null> {
  for (;;) {
    const password = await app.prompt(title, question, '', { type: 'password' })
    if (password === null) return null
    if (!password) return 'skipped'
    try {
      const id = await app.working('Opening the digital ID', () => unlockId(entry.path, password))
      // It only saves a question next time.
      if (!entry.meta.cert) await rememberCertificate(entry, id).catch(() => {})
      return id
    } catch (failure) {
      if (isWrongPassword(failure))
        app.toast('That password is not right for that digital ID.', 'error')
      else {
        app.error(failure, `Vellumora could not open “${idName(entry)}”.`)
        return 'skipped'
      }
    }
  }
}

async function rememberCertificate({ name, path }: DigitalIdEntry, { cert }: DigitalId) {
  await velm.idsSave(name, await velm.readFile(path), { cert: certPem(cert) })
}
