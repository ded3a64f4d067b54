// Reading and checking CMS SignedData (RFC 5652).
import { joinPieces } from '../pieces'
import { equal } from './bytes'
import { type Der, der, readDer, TAG } from './der'
import { digest, schemeOf, type Verified, verifyWithKey } from './keys'
import { CMS_OIDS, DIGEST_NAMES, type HashName } from './oids'
import { extension, type ParsedCertificate, parseCertificate, serialOf } from './x509'

/** A SignedData with its first SignerInfo; PDF signatures have just one. */
export interface SignedData {
  contentType: string
  /** The encapsulated content; a detached signature has none. */
  content?: Uint8Array
  certificates: ParsedCertificate[]
  /** The revocation lists that it carries. */
  crls: Uint8Array[]
  signer?: ParsedCertificate
  /** Missing when the digest algorithm is unknown. */
  hash?: HashName
  signedAttributes?: Der
  unsignedAttributes?: Der
  signatureAlgorithm: Der
  signature: Uint8Array
}

/** Reads a ContentInfo, which padding may follow. Its signer may be among the certificates `known`. */
export function readSignedData(bytes: Uint8Array, known: ParsedCertificate[] = []): SignedData {
  const info = readDer(bytes)
  if (info.at(0).oid !== CMS_OIDS.signedData) throw new Error('The data is not a CMS signature.')
  const data = info.at(1, 0)
  const plain = (list?: Der) =>
    (list?.items ?? []).filter(({ tag }) => tag === TAG.sequence).map(item => item.bytes)
  const certificates = plain(data.tagged(0)).map(parseCertificate)
  const signerInfo = data.at(-1, 0)
  const signedAttributes = signerInfo.at(3).tag === TAG.sequence ? undefined : signerInfo.at(3)
  const next = signedAttributes ? 4 : 3
  return {
    contentType: data.at(2, 0).oid,
    content: data.at(2).tagged(0)?.at(0).octets,
    certificates,
    crls: plain(data.tagged(1)),
    signer:
      [...certificates, ...known].find(cert => identifies(signerInfo.at(1), cert)) ??
      certificates[0],
    hash: DIGEST_NAMES[signerInfo.at(2, 0).oid],
    signedAttributes,
    unsignedAttributes: signerInfo.items[next + 2],
    signatureAlgorithm: signerInfo.at(next),
    signature: signerInfo.at(next + 1).octets
  }
}

/** How a SignerInfo or a RecipientInfo names a certificate. */
export function issuerAndSerial(cert: ParsedCertificate): Uint8Array {
  return der.sequence(cert.issuerDer, serialOf(cert).bytes)
}

/** Whether an IssuerAndSerialNumber, or a subject key identifier, names this certificate. */
export function identifies(identifier: Der, cert: ParsedCertificate): boolean {
  if (identifier.tag === TAG.sequence)
    return (
      equal(identifier.at(0).bytes, cert.issuerDer) &&
      identifier.at(1).digits === serialOf(cert).digits
    )
  const keyId = extension(cert, 'subjectKeyIdentifier')
  return !!keyId && equal(identifier.octets, keyId.octets)
}

/** All values of the attributes of this type. */
export function attributeValues(attributes: Der | undefined, oid: string): Der[] {
  return (attributes?.items ?? []).flatMap(item => (item.at(0).oid === oid ? item.at(1).items : []))
}

export interface SignerCheck {
  /** Whether the content is the one that the signer meant. */
  digest: Verified
  /** Whether the signer's key made the signature. */
  signature: Verified
}

/** Checks the signature over this content, which is given in pieces. */
export async function verifySigner(data: SignedData, content: Uint8Array[]): Promise<SignerCheck> {
  const { hash, signer, signedAttributes } = data
  if (!hash || !signer) return { digest: null, signature: null }
  const scheme = schemeOf(data.signatureAlgorithm, hash)
  if (!signedAttributes) {
    const verified = await verifyWithKey(signer, scheme, joinPieces(content), data.signature)
    return { digest: verified, signature: verified }
  }
  // Without the message digest, signed attributes would fit any content (RFC 5652, 5.3).
  const stated = attributeValues(signedAttributes, CMS_OIDS.messageDigest)
  const types = attributeValues(signedAttributes, CMS_OIDS.contentType)
  const signed = der.set(signedAttributes.content)
  return {
    digest:
      stated.length === 1 &&
      types.every(({ oid }) => oid === data.contentType) &&
      equal(stated[0].octets, await digest(hash, ...content)),
    signature:
      (await isMeantCertificate(signedAttributes, signer)) &&
      (await verifyWithKey(signer, scheme, signed, data.signature))
  }
}

/** RFC 5035: the signer may have named its certificate, so that no other with the same key passes. */
async function isMeantCertificate(attributes: Der, cert: ParsedCertificate): Promise<boolean> {
  const versions = [
    [CMS_OIDS.signingCert, 'SHA-1'],
    [CMS_OIDS.signingCertV2, 'SHA-256']
  ] as const
  for (const [oid, usual] of versions)
    for (const value of attributeValues(attributes, oid)) {
      const id = value.at(0, 0)
      const namesHash = id.at(0).tag === TAG.sequence
      const hash = namesHash ? DIGEST_NAMES[id.at(0, 0).oid] : usual
      if (hash && !equal(id.at(namesHash ? 1 : 0).octets, await digest(hash, cert.der)))
        return false
    }
  return true
}
