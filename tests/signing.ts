// Signing in tests, and other programs' verdicts on the result.

import { spawnSync } from 'node:child_process'
import { createPrivateKey, sign } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { toHex } from '../common/crypto/bytes'
import { digest } from '../common/crypto/keys'
import { joinPieces } from '../common/pieces'
import type { OpenDocuments } from '../engine/open-documents'
import { reserveSpace, type SignatureSpec, withSignature } from '../engine/signatures/signing'
import type { DigitalId } from '../page/protect/ids/digital-id'
import { buildSignedData } from '../page/protect/signatures/cms-writer'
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

export interface Signing extends Partial<Omit<SignatureSpec, 'sign'>> {
  certify?: 1 | 2 | 3
  time?: Date
  stamp?: (query: Uint8Array) => Uint8Array
  /** Makes the signature value in place of the ID, from the signed bytes. */
  cms?: (ranges: Uint8Array) => Uint8Array | Promise<Uint8Array>
  /** In place of "adbe.pkcs7.detached", and no longer. */
  subFilter?: string
}

let signed = 0

/** Signs in the engine alone, without the page's scruples. */
export async function signBytes(
  docs: OpenDocuments,
  pdf: Uint8Array,
  id: DigitalId,
  how: Signing = {}
) {
  const { certify, time = new Date(), stamp, cms, subFilter, ...place } = how
  const name = `Signature${++signed}`
  docs.open(name, pdf)
  const spec = { page: 0, name, ...place, sign: { name: id.name, time, certify } }
  // Other programs sign forms without fixing how their answers look.
  const { bytes, contentsAt } = await reserveSpace(withSignature(docs.get(name), spec, true))
  docs.close(name)
  const [start, end] = contentsAt
  const file = Buffer.from(bytes.buffer)
  const usual = 'adbe.pkcs7.detached'
  if (subFilter) file.write(subFilter.padEnd(usual.length), file.lastIndexOf(usual))
  if (subFilter === 'ETSI.RFC3161') {
    // The padding behind the byte range makes room for the longer name.
    const typeAt = file.lastIndexOf('/Type /Sig', start)
    const head = file.toString('latin1', typeAt, start).replace('/Sig', '/DocTimeStamp')
    file.write(head.replace(/\] {9}/, ']'), typeAt, 'latin1')
  }
  const ranges = joinPieces([bytes.subarray(0, start), bytes.subarray(end)])
  const ask = stamp && (async (query: Uint8Array) => stamp(query))
  const value = await (cms?.(ranges) ??
    buildSignedData(id, await digest('SHA-256', ranges), time, ask))
  file.write(toHex(value), start + 1)
  return bytes
}
