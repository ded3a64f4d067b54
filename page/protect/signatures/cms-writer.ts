// Writing a detached CMS SignedData (RFC 5652) with SHA-256.
import { issuerAndSerial } from '../../../common/crypto/cms'
import { der } from '../../../common/crypto/der'
import { digest, verifyWithKey } from '../../../common/crypto/keys'
import { CMS_OIDS } from '../../../common/crypto/oids'
import { type AskTimeStamp, fetchTimeStamp } from '../../../common/crypto/time-stamp'
import type { ParsedCertificate } from '../../../common/crypto/x509'

export interface Signer {
  cert: ParsedCertificate
  /** The other certificates that came with it. */
  chain: ParsedCertificate[]
  /** The signature over these bytes with SHA-256, as CMS holds it. */
  sign(data: Uint8Array): Promise<Uint8Array>
}

/** The ContentInfo of a signature over content with this SHA-256 digest. */
export async function buildSignedData(
  { cert, chain, sign }: Signer,
  messageDigest: Uint8Array,
  time: Date,
  askTimeStamp?: AskTimeStamp
): Promise<Uint8Array> {
  const essCertId = der.sequence(der.octets(await digest('SHA-256', cert.der)))
  // From the shortest to the longest, which is their order in DER.
  const attributes = [
    der.attribute(CMS_OIDS.contentType, der.oid(CMS_OIDS.data)),
    der.attribute(CMS_OIDS.signingTime, der.time(time)),
    der.attribute(CMS_OIDS.messageDigest, der.octets(messageDigest)),
    der.attribute(CMS_OIDS.signingCertV2, der.sequence(der.sequence(essCertId)))
  ]
  const signed = der.set(...attributes)
  const signature = await sign(signed)
  if ((await verifyWithKey(cert, { hash: 'SHA-256' }, signed, signature)) === false)
    throw new Error('The key of this digital ID does not belong to its certificate.')
  const token = askTimeStamp && (await fetchTimeStamp(signature, askTimeStamp))
  const sha256 = der.algorithm(CMS_OIDS.sha256)
  const signerInfo = der.sequence(
    der.integer(1),
    issuerAndSerial(cert),
    sha256,
    der.tagged(0, ...attributes),
    cert.spkiAlg === CMS_OIDS.ecPublicKey
      ? der.sequence(der.oid(CMS_OIDS.ecdsaWithSha256))
      : der.algorithm(CMS_OIDS.rsa),
    der.octets(signature),
    ...(token ? [der.tagged(1, der.attribute(CMS_OIDS.timeStampToken, token))] : [])
  )
  const signedData = der.sequence(
    der.integer(1),
    der.set(sha256),
    der.sequence(der.oid(CMS_OIDS.data)),
    der.tagged(0, cert.der, ...chain.map(issuer => issuer.der)),
    der.set(signerInfo)
  )
  return der.sequence(der.oid(CMS_OIDS.signedData), der.tagged(0, signedData))
}
