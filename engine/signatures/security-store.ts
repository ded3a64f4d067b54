// The Document Security Store (ISO 32000-2, 12.8.4.3): certificates and answers about their revocation,
// kept in the file so that its signatures can be checked for years.
import { equal, toHex } from '../../common/crypto/bytes'
import { issuersOf } from '../../common/crypto/chain'
import { attributeValues, readSignedData } from '../../common/crypto/cms'
import { digest } from '../../common/crypto/keys'
import { CMS_OIDS } from '../../common/crypto/oids'
import { type RevocationAnswer, revocationStatus } from '../../common/crypto/revocation'
import { isSelfIssued, type ParsedCertificate, parseCertificate } from '../../common/crypto/x509'
import { changeCatalog } from '../file/document-edit'
import { dictionary, EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { isReadable, SavedFile } from '../file/saved-file'
import { readSignatureFields } from '../file/signature-fields'
import type { PdfEngine } from '../pdf-engine'
import { DAMAGED_END } from './signing'

export interface ValidationData {
  certificates: ParsedCertificate[]
  answers: RevocationAnswer[]
}

/** The keys of each kind's list in the store, and in a signature's VRI dictionary. */
const LISTS = {
  cert: { store: 'Certs', vri: 'Cert' },
  ocsp: { store: 'OCSPs', vri: 'OCSP' },
  crl: { store: 'CRLs', vri: 'CRL' }
}
type Kind = keyof typeof LISTS

function stored(file: EditedFile, kind: Kind): { ref: PdfValue; bytes: Uint8Array }[] {
  return file.list(file.dict(file.catalog.get('DSS')).get(LISTS[kind].store)).flatMap(ref => {
    const stream = file.stream(ref)
    return stream ? [{ ref, bytes: file.decoded(stream) }] : []
  })
}

/** Anybody can add to the store, so one entry that can't be read mustn't hide the others. */
function readable<T>(read: () => T[]): T[] {
  try {
    return read()
  } catch {
    return []
  }
}

export function readSecurityStore(file: EditedFile): ValidationData {
  const answers = (kind: 'ocsp' | 'crl') => stored(file, kind).map(({ bytes }) => ({ kind, bytes }))
  return {
    certificates: stored(file, 'cert').flatMap(it => readable(() => [parseCertificate(it.bytes)])),
    answers: [...answers('ocsp'), ...answers('crl')]
  }
}

/** A signature's certificates, those of its time stamps among them. */
interface SignatureCertificates {
  /** The key of its VRI dictionary. */
  key: string
  /** A root has no issuer to ask about it, nor has a certificate whose issuer isn't in the file. */
  certificates: { cert: ParsedCertificate; issuer?: ParsedCertificate }[]
}

function appendableFile(engine: PdfEngine, bytes: Uint8Array, password: string): EditedFile {
  if (!isReadable(bytes)) throw new Error(DAMAGED_END)
  return new EditedFile(engine, bytes, password)
}

export async function signatureCertificates(
  engine: PdfEngine,
  bytes: Uint8Array,
  password: string
): Promise<SignatureCertificates[]> {
  const known = readSecurityStore(appendableFile(engine, bytes, password)).certificates
  const found: SignatureCertificates[] = []
  for (const { contents } of readSignatureFields(new SavedFile(bytes, password)).signatures) {
    const certs = readable(() => certificatesIn(contents))
    if (!certs.length) continue
    const withIssuer = async (cert: ParsedCertificate) => {
      const [issuer] = isSelfIssued(cert) ? [] : await issuersOf(cert, [...certs, ...known])
      return { cert, issuer }
    }
    found.push({
      key: toHex(await digest('SHA-1', contents)).toUpperCase(),
      certificates: await Promise.all(certs.map(withIssuer))
    })
  }
  return found
}

/** Each once, the signer's first. */
function certificatesIn(cms: Uint8Array): ParsedCertificate[] {
  const { signer, certificates, unsignedAttributes } = readSignedData(cms)
  const tokens = attributeValues(unsignedAttributes, CMS_OIDS.timeStampToken)
  const stamping = tokens.flatMap(token => readable(() => readSignedData(token.bytes).certificates))
  const all = [...(signer ? [signer] : []), ...certificates, ...stamping]
  // As copies, so that the signature's own bytes needn't travel with them.
  const byFingerprint = new Map(all.map(cert => [cert.fingerprint, cert.der.slice()]))
  return [...byFingerprint.values()].map(parseCertificate)
}

/** Revocation lists run to megabytes, so they are read here and not on the page. */
export function readRevocationAnswer(
  _: PdfEngine,
  answer: RevocationAnswer,
  cert: ParsedCertificate,
  issuer: ParsedCertificate
) {
  return revocationStatus(answer, cert, issuer)
}

/** The file with one more update, which adds each signature's data to what the store has already. */
export function withValidationData(
  engine: PdfEngine,
  bytes: Uint8Array,
  password: string,
  byKey: Map<string, ValidationData>
): Uint8Array {
  const file = appendableFile(engine, bytes, password)
  const entries = {
    cert: stored(file, 'cert'),
    ocsp: stored(file, 'ocsp'),
    crl: stored(file, 'crl')
  }
  const store: PdfDict = new Map([['Type', '/DSS'], ...file.dict(file.catalog.get('DSS'))])
  const vris = new Map(file.dict(store.get('VRI')))
  const addOnce = (dict: PdfDict, key: string, ref: Ref) => {
    const list = file.list(dict.get(key))
    if (!list.some(item => item instanceof Ref && item.num === ref.num))
      dict.set(key, [...list, ref])
  }
  for (const [key, { certificates, answers }] of byKey) {
    const vri = new Map(file.dict(vris.get(key)))
    const certs = certificates.map(cert => ({ kind: 'cert' as const, bytes: cert.der }))
    for (const { kind, bytes } of [...certs, ...answers]) {
      const same = entries[kind].find(entry => equal(entry.bytes, bytes))
      const ref = (same?.ref as Ref | undefined) ?? file.addCompressed(new Map(), bytes)
      if (!same) entries[kind].push({ ref, bytes })
      addOnce(store, LISTS[kind].store, ref)
      addOnce(vri, LISTS[kind].vri, ref)
    }
    vris.set(key, vri)
  }
  changeCatalog(file, [], catalog => {
    const extensions = new Map(file.dict(catalog.get('Extensions')))
    if (!extensions.has('ESIC'))
      extensions.set('ESIC', dictionary({ BaseVersion: '/1.7', ExtensionLevel: '5' }))
    catalog.set('DSS', file.add(store.set('VRI', vris))).set('Extensions', extensions)
  })
  return file.finish()
}
