// Digital IDs: opening a PKCS#12 file, making a self-signed one, and identities that Windows keeps.

import { equal, fromBase64, fromPem, randomBytes, toBase64 } from '../../../common/crypto/bytes'
import { der, readDer, TAG } from '../../../common/crypto/der'
import { digest, ecdsaToDer, rsaPublicKeyOf, signWithKey } from '../../../common/crypto/keys'
import { CMS_OIDS, EXTENSION_OIDS, NAME_OIDS, PURPOSES } from '../../../common/crypto/oids'
import {
  displayName,
  KEY_USAGE,
  keyBits,
  type ParsedCertificate,
  parseCertificate
} from '../../../common/crypto/x509'
import { joinPieces } from '../../../common/pieces'
import type { WindowsCertificate } from '../../../host/contract'
import { errorText } from '../../core/errors'
import type { Signer } from '../signatures/cms-writer'
import { isWrongPassword, readPkcs12, writePkcs12 } from './pkcs12'

/**
 * An identity that can sign, whichever way its key is kept. openId sets `key`, windowsId sets
 * `win`; code that needs the key itself must expect it to be absent.
 */
export interface DigitalId extends Signer {
  name: string
  email: string
  org: string
  /** The RSA private key in PKCS#8. Windows keeps the keys of its IDs. */
  key?: Uint8Array
  /**
   * Names the certificate to the host, which does the signing.
   */
  win?: { thumb: string }
}

const NOT_RSA =
  'This digital ID uses a kind of key Vellumora cannot sign with yet (only RSA keys are supported).'

/** Fails with the code "password" when that is wrong. */
export async function openId(bytes: Uint8Array, password: string): Promise<DigitalId> {
  // readIdFile has already picked out an RSA key, so a missing one ends here, before the
  // certificates are looked at.
  const { key, certificates } = await readIdFile(bytes, password)
  if (!key) throw new Error(NOT_RSA)
  const publicKey = rsaPublicKeyOf(key)
  // A file can hold issuers' certificates too, in any order. The holder's is the one with the same
  // public key as the private key; if none matches, the first is taken. The others become the
  // chain.
  const cert = certificates.find(other => equal(keyBits(other), publicKey)) ?? certificates[0]
  if (!cert) throw new Error('This digital ID file has no certificate.')
  return {
    name: displayName(cert.subject) || 'Unknown',
    ...holderOf(cert),
    chain: certificates.filter(other => other !== cert),
    key,
    sign: data => signWithKey(key, data)
  }
}

async function readIdFile(bytes: Uint8Array, password: string) {
  try {
    const { keys, certificates } = await readPkcs12(bytes, password)
    // A PKCS#8 key is a sequence of version, algorithm and key, so `at(1, 0)` is the algorithm's
    // identifier. Keys of other kinds are passed over, and `key` stays undefined if no RSA key is
    // left.
    return {
      key: keys.find(key => readDer(key).at(1, 0).oid === CMS_OIDS.rsa),
      certificates: certificates.map(parseCertificate)
    }
  } catch (failure) {
    // Passed on unwrapped, because callers recognise a wrong password by the error's code, which a
    // new Error would lose.
    if (isWrongPassword(failure)) throw failure
    throw new Error(`Vellumora could not read this digital ID file. ${errorText(failure)}`)
  }
}

/**
 * Spread into the IDs of both origins. A subject without an email address or organization gives
 * empty strings, so these fields are not undefined.
 */
const holderOf = (cert: ParsedCertificate) => ({
  cert,
  email: cert.subject[NAME_OIDS.email] ?? '',
  org: cert.subject[NAME_OIDS.organization] ?? ''
})

/** `winSign` is the host's request of that name: Base64 in, Base64 out. */
export function windowsId(
  { thumb, der: certificate, chain }: WindowsCertificate,
  winSign: (thumb: string, data: string) => Promise<string>
): DigitalId {
  const holder = holderOf(parseCertificate(fromBase64(certificate)))
  const { subject, spkiAlg } = holder.cert
  return {
    name: subject[NAME_OIDS.commonName] || holder.email || 'Windows certificate',
    ...holder,
    chain: chain.map(issuer => parseCertificate(fromBase64(issuer))),
    win: { thumb },
    // The key stays with the host, so each signature is a request to it. For an elliptic-curve key
    // the host's answer is two numbers side by side, which ecdsaToDer turns into the DER form; an
    // RSA signature is used as it comes.
    async sign(data) {
      const signature = fromBase64(await winSign(thumb, toBase64(data)))
      return spkiAlg === CMS_OIDS.ecPublicKey ? ecdsaToDer(signature) : signature
    }
  }
}

export interface IdRequest {
  name: string
  org?: string
  unit?: string
  /** Left out unless it is two capital letters. */
  country?: string
  email?: string
  years: number
  password: string
}

/**
 * Average length of a year, leap days included: 30 years come to 10,957.5 days.
 */
const YEAR_MS = 365.25 * 86_400_000

/** A self-signed ID for an RSA key in PKCS#8 PEM. */
export async function makeId(
  request: IdRequest & { keyPem: string }
): Promise<{ p12: Uint8Array; cert: ParsedCertificate }> {
  const key = fromPem('PRIVATE KEY', request.keyPem)!
  const publicKey = rsaPublicKeyOf(key)
  // Encoded once and used as both issuer and subject, which is what marks the certificate as
  // self-signed.
  const name = distinguishedName(request)
  const algorithm = der.algorithm(CMS_OIDS.rsaWithSha256)
  const now = Date.now()
  // X.509 fixes the order of these fields: version, serial number, algorithm, issuer, validity,
  // subject, public key, extensions. The version is counted from zero, so 2 stands for version 3,
  // which extensions require.
  const tbs = der.sequence(
    der.tagged(0, der.integer(2)),
    der.integer(joinPieces([Uint8Array.of(1), randomBytes(15)])),
    algorithm,
    name,
    // From a minute ago, so that a signature made at once lies inside it.
    der.sequence(
      ...[now - 60_000, now + request.years * YEAR_MS].map(at => der.time(new Date(at)))
    ),
    name,
    der.sequence(der.algorithm(CMS_OIDS.rsa), der.bits(publicKey)),
    der.tagged(3, extensions(await digest('SHA-1', publicKey)))
  )
  // The signature covers the exact bytes of `tbs`. The algorithm is repeated outside them and must
  // equal the one inside, hence the shared value.
  const certificate = der.sequence(tbs, algorithm, der.bits(await signWithKey(key, tbs)))
  return {
    p12: await writePkcs12(key, certificate, request.name, request.password),
    cert: parseCertificate(certificate)
  }
}

function distinguishedName({ name, org, unit, country = '', email = '' }: IdRequest): Uint8Array {
  // Without a tag, the text is encoded in the default way of der.text. A country such as `USA` or
  // `de` fails the pattern and becomes undefined. An address in plain ASCII is written as IA5, any
  // other as UTF-8.
  const attributes: [oid: string, text: string | undefined, tag?: number][] = [
    [NAME_OIDS.commonName, name],
    [NAME_OIDS.organization, org],
    [NAME_OIDS.unit, unit],
    [NAME_OIDS.country, /^[A-Z]{2}$/.exec(country)?.[0], TAG.printable],
    [NAME_OIDS.email, email, /^[ -~]*$/.test(email) ? TAG.ia5 : TAG.utf8]
  ]
  // Missing and empty texts are skipped, so the name holds no empty attributes. Each of the others
  // gets a set of its own, in the order of the list.
  return der.sequence(
    ...attributes.flatMap(([oid, text, tag]) =>
      text ? [der.set(der.sequence(der.oid(oid), der.text(text, tag)))] : []
    )
  )
}

/**
 * Says what the key may be used for. The empty basicConstraints sequence means "not an authority",
 * since false is the default that DER leaves out. The three key usages take the top three bits of
 * their byte, so 5 bits are declared unused.
 */
function extensions(keyId: Uint8Array): Uint8Array {
  const { digitalSignature, nonRepudiation, keyEncipherment } = KEY_USAGE
  const purposes = [PURPOSES.emailProtection, PURPOSES.authenticDocuments]
  const values = {
    [EXTENSION_OIDS.basicConstraints]: der.sequence(),
    // Key encipherment lets others encrypt files for the holder.
    [EXTENSION_OIDS.keyUsage]: der.bits(
      Uint8Array.of(digitalSignature | nonRepudiation | keyEncipherment),
      5
    ),
    [EXTENSION_OIDS.extendedKeyUsage]: der.sequence(...purposes.map(der.oid)),
    [EXTENSION_OIDS.subjectKeyIdentifier]: der.octets(keyId)
  }
  // An extension's value is DER packed into an octet string. The key identifier, already an octet
  // string, is therefore wrapped twice.
  return der.sequence(
    ...Object.entries(values).map(([oid, value]) => der.sequence(der.oid(oid), der.octets(value)))
  )
}
