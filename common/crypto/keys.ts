// Digests, and making and checking signatures with keys, by the platform's Web Cryptography.
import { joinPieces } from '../pieces'
import type { Bytes } from './bytes'
import { type Der, der, readDer, TAG } from './der'
import { CMS_OIDS, type CurveName, DIGEST_NAMES, type HashName, SIGNATURE_HASHES } from './oids'

export interface PublicKey {
  /** The SubjectPublicKeyInfo. */
  spki: Uint8Array
  spkiAlg: string
  curve?: CurveName
}

interface SignatureScheme {
  hash: HashName
  /** For RSASSA-PSS. */
  saltLength?: number
}

/** True, false, or null for what can't be checked here. */
export type Verified = boolean | null

export async function digest(hash: HashName, ...parts: Uint8Array[]): Promise<Bytes> {
  const data = parts.length === 1 ? (parts[0] as Bytes) : joinPieces(parts)
  return new Uint8Array(await crypto.subtle.digest(hash, data))
}

/**
 * What a signature's AlgorithmIdentifier asks for; null when it is unknown. In CMS it may name only the
 * kind of key, and the hash is then the signer's digest algorithm.
 */
export function schemeOf(algorithm: Der, digestHash?: HashName): SignatureScheme | null {
  const { oid } = algorithm.at(0)
  if (oid === CMS_OIDS.rsaPss) return pssScheme(algorithm.at(1))
  const isBare = oid === CMS_OIDS.rsa || oid === CMS_OIDS.ecPublicKey
  const hash = isBare ? digestHash : SIGNATURE_HASHES[oid]
  return hash ? { hash } : null
}

/** RFC 4055, 3.1. The platform generates the mask with the message's hash only. */
function pssScheme(parameters: Der): SignatureScheme | null {
  const hash = parameters.tagged(0)?.at(0, 0).oid ?? CMS_OIDS.sha1
  const maskHash = parameters.tagged(1)?.at(0, 1, 0).oid ?? CMS_OIDS.sha1
  const name = hash === maskHash && DIGEST_NAMES[hash]
  return name ? { hash: name, saltLength: parameters.tagged(2)?.at(0).number ?? 20 } : null
}

const COMPONENT_SIZES: Record<CurveName, number> = { 'P-256': 32, 'P-384': 48, 'P-521': 66 }

export async function verifyWithKey(
  { spki, spkiAlg, curve }: PublicKey,
  scheme: SignatureScheme | null,
  data: Uint8Array,
  signature: Uint8Array
): Promise<Verified> {
  const isRsa = spkiAlg === CMS_OIDS.rsa || spkiAlg === CMS_OIDS.rsaPss
  if (!scheme || !(isRsa || curve)) return null
  const name = curve ? 'ECDSA' : scheme.saltLength === undefined ? 'RSASSA-PKCS1-v1_5' : 'RSA-PSS'
  const algorithm = { name, namedCurve: curve, ...scheme }
  try {
    // The platform takes RSA keys only under the identifier rsaEncryption.
    const info = isRsa ? der.sequence(der.algorithm(CMS_OIDS.rsa), readDer(spki).at(1).bytes) : spki
    const key = await crypto.subtle.importKey('spki', info as Bytes, algorithm, false, ['verify'])
    const value = curve ? ecdsaToRaw(signature, COMPONENT_SIZES[curve]) : signature
    return await crypto.subtle.verify(algorithm, key, value as Bytes, data as Bytes)
  } catch {
    return false
  }
}

/** RSASSA-PKCS1-v1_5 with SHA-256, by a private key in PKCS#8. */
export async function signWithKey(pkcs8: Uint8Array, data: Uint8Array): Promise<Bytes> {
  const algorithm = { name: 'RSASSA-PKCS1-v1_5', hash: 'SHA-256' }
  const key = await crypto.subtle.importKey('pkcs8', pkcs8 as Bytes, algorithm, false, ['sign'])
  return new Uint8Array(await crypto.subtle.sign(algorithm, key, data as Bytes))
}

/** The RSAPublicKey (modulus and exponent) of an RSA private key in PKCS#8. */
export function rsaPublicKeyOf(pkcs8: Uint8Array): Bytes {
  const key = readDer(readDer(pkcs8).at(2).octets)
  return der.sequence(key.at(1).bytes, key.at(2).bytes)
}

/** r and s side by side, as Windows and Web Cryptography have them, to the SEQUENCE of CMS. */
export function ecdsaToDer(raw: Uint8Array): Bytes {
  const half = raw.length / 2
  return der.sequence(der.integer(raw.subarray(0, half)), der.integer(raw.subarray(half)))
}

export function ecdsaToRaw(signature: Uint8Array, size: number): Bytes {
  const raw = new Uint8Array(2 * size)
  const pair = readDer(signature)
  for (const index of [0, 1]) {
    let { content, tag } = pair.at(index)
    while (content.length > size && !content[0]) content = content.subarray(1)
    if (tag !== TAG.integer || content.length > size) throw new Error('Not an ECDSA signature.')
    raw.set(content, (index + 1) * size - content.length)
  }
  return raw
}
