// The digital-ID files that the host keeps, and the certificates that the user trusts.
import { isAuthority, isOnlyAuthority } from '../../../common/crypto/chain'
import {
  certPem,
  displayName,
  type ParsedCertificate,
  readCertificate
} from '../../../common/crypto/x509'
import type { DigitalIdEntry } from '../../../host/contract'
import { app } from '../../core/app'
import { safeName } from '../../core/files/results'
import type { Settings } from '../../core/settings'
import { basename } from '../../core/util'
import { velm } from '../../core/velm'
import { type DigitalId, type IdRequest, makeId, openId } from './digital-id'

export const CERTIFICATE_FILTER = { name: 'Certificates', extensions: ['cer', 'crt', 'pem', 'der'] }

export const idName = ({ meta, name }: DigitalIdEntry): string => meta.name || name

/** Fails with the code "password" when that is wrong. */
export async function unlockId(path: string, password: string): Promise<DigitalId> {
  return openId(await velm.readFile(path), password)
}

/** Makes and keeps an ID from what the user typed. Null when that failed, after saying so. */
export async function makeDigitalId(
  typed: IdRequest
): Promise<{ path: string; password: string } | null> {
  const { years, password } = typed
  const [name, email, org, unit, country] = [
    typed.name,
    typed.email,
    typed.org,
    typed.unit,
    typed.country?.toUpperCase()
  ].map(text => text?.trim() ?? '')
  try {
    const keyPem = await velm.makeKey()
    const { p12 } = await makeId({ keyPem, name, email, org, unit, country, years, password })
    const meta = { name, email, org, created: new Date().toISOString(), selfSigned: true }
    const path = await velm.idsSave(`${`${name} ${email}`.trim()}.pfx`, p12, meta)
    app.toast('Your digital ID is ready. Keep its password safe: it cannot be recovered.', 'ok')
    return { path, password }
  } catch (failure) {
    app.error(failure, 'Vellumora could not make the digital ID.')
    return null
  }
}

/** Asks for an ID file and keeps a copy. The copy's path; null when the user cancelled. */
export async function importId(): Promise<string | null> {
  const [path] = await velm.openDialog({
    title: 'Import a digital ID',
    filters: [{ name: 'Digital IDs', extensions: ['pfx', 'p12'] }]
  })
  if (!path) return null
  const imported = new Date().toISOString()
  return velm.idsSave(basename(path), await velm.readFile(path), { imported })
}

/** Writes the ID's certificate, without its key, to a file of the user's choice. */
export async function exportCertificate(entry: DigitalIdEntry): Promise<void> {
  const question = `Type the password for ${idName(entry)} to read its certificate:`
  const password = await app.prompt('Export certificate', question, '', { type: 'password' })
  if (password === null) return
  try {
    const { cert } = await unlockId(entry.path, password)
    const path = await velm.saveDialog({
      title: 'Save certificate (safe to share)',
      defaultPath: safeName(`${entry.meta.name || 'certificate'}.cer`),
      filters: [{ name: 'Certificate', extensions: ['cer', 'pem'] }]
    })
    if (!path) return
    await velm.writeFile(path, new TextEncoder().encode(certPem(cert)))
    app.toast('Saved. Others can trust your signatures by importing this certificate.', 'ok')
  } catch (failure) {
    app.error(failure)
  }
}

export async function trustCertificateFile(): Promise<void> {
  const filters = [CERTIFICATE_FILTER]
  const [path] = await velm.openDialog({ title: 'Trust a certificate', filters })
  if (!path) return
  try {
    const cert = readCertificate(await velm.readFile(path))
    await trust(cert.fingerprint, (await isChosenWhole(cert)) ? certPem(cert) : undefined)
  } catch (failure) {
    app.error(failure, 'Vellumora could not read that certificate.')
  }
}

/** Many a person's own certificate can certify others, too, in whatever name they like. */
async function isChosenWhole(cert: ParsedCertificate): Promise<boolean> {
  if (!isAuthority(cert) || isOnlyAuthority(cert)) return true
  const name = displayName(cert.subject) || 'This signer'
  return app.confirm(
    'Trust a certificate',
    `${name} can also certify other people. Trust the signatures of all whom ${name} certifies, too?`,
    'Trust them, too',
    'Only this signer'
  )
}

/**
 * Trusts signatures made with this certificate. With its `pem`, it also counts as an authority: for the signers
 * that it certifies, and where a signature doesn't carry it.
 */
export async function trust(fingerprint: string | undefined, pem?: string): Promise<void> {
  if (!fingerprint) return
  // Another window may have trusted somebody since this one read the settings.
  const stored = (await velm.settings()) as Partial<Settings>
  const joined = (key: 'trusted' | 'trustedCertificates', added?: string) => [
    ...new Set([...(stored[key] ?? []), ...app.settings[key], ...(added ? [added] : [])])
  ]
  await app.saveSettings({
    trusted: joined('trusted', fingerprint),
    trustedCertificates: joined('trustedCertificates', pem)
  })
  app.toast('Vellumora will trust signatures made with this certificate.', 'ok')
}
