// Signing in tests, and other programs' verdicts on the result.
import { spawnSync } from 'node:child_process'
import { createPrivateKey, sign } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { DigitalId } from '../page/protect/ids/digital-id'
import type { Authority, Holder } from './authority'
import { judge } from './judges'

/** An ID with any kind of key, without the way through a file. */
export function idOf({ cert, keyFile }: Holder, ...issuers: Holder[]): DigitalId {
  const key = createPrivateKey(readFileSync(keyFile))
  const chain = issuers.map(issuer => issuer.cert)
  const holder = { name: 'Signer', email: '', org: '' }
  return { ...holder, cert, chain, sign: async data => sign('sha256', data, key) }
}

/** An NSS database that trusts the authority's root. It needs('certutil'). */
export function nssDatabase({ folder, root }: Authority): string {
  const path = join(folder, 'nss')
  if (!existsSync(path)) {
    mkdirSync(path)
    judge('certutil', '-N', '-d', `sql:${path}`, '--empty-password')
    judge('certutil', '-A', '-d', `sql:${path}`, '-n', 'root', '-t', 'CT,C,C', '-i', root.certFile)
  }
  return `sql:${path}`
}

/** What pdfsig says of each signature and its certificate. */
export function pdfsigVerdicts(authority: Authority, pdf: Uint8Array, ...args: string[]): string[] {
  const file = authority.put('judged.pdf', pdf)
  const all = ['-no-ocsp', '-nssdir', nssDatabase(authority), ...args, file]
  const { stdout } = spawnSync('pdfsig', all, { encoding: 'utf8' })
  return Array.from(stdout.matchAll(/Validation: (.*)/g), ([, verdict]) => verdict)
}

export const ACCEPTED = ['Signature is Valid.', 'Certificate is Trusted.']
