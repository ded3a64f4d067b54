// Whether a signature's byte range is as it was signed.
import { equal } from '../../common/crypto/bytes'
import { type SignedData, type SignerCheck, verifySigner } from '../../common/crypto/cms'
import { digest } from '../../common/crypto/keys'
import { isStampOf, tstInfoOf } from '../../common/crypto/time-stamp'
import { stringBytes, toText } from '../file/pdf-syntax'
import type { SignatureInfo } from '../types'

/** Whether the range leaves out nothing but this signature's /Contents, up to its end. */
export function fitsFile(bytes: Uint8Array, { byteRange, contents }: SignatureInfo): boolean {
  const [first, gapStart, gapEnd, rest] = byteRange
  if (byteRange.length !== 4 || !byteRange.every(n => Number.isInteger(n) && n >= 0)) return false
  if (first !== 0 || gapStart > gapEnd || gapEnd + rest > bytes.length) return false
  const gap = toText(bytes.subarray(gapStart, gapEnd))
  const key = toText(bytes.subarray(Math.max(0, gapStart - 64), gapStart))
  return (
    /\/Contents\s*$/.test(key) &&
    /^<[0-9a-f\s]*>$/i.test(gap) &&
    stringBytes(gap) === toText(contents)
  )
}

export const signedLength = ({ byteRange }: SignatureInfo): number => byteRange[2] + byteRange[3]

export interface Integrity extends SignerCheck {
  /** A token, or a digest inside the signature, isn't what its signer signed. */
  isInconsistent?: boolean
}

export async function checkIntegrity(
  bytes: Uint8Array,
  signature: SignatureInfo,
  data: SignedData
): Promise<Integrity> {
  const [, gapStart, gapEnd] = signature.byteRange
  const ranges = [bytes.subarray(0, gapStart), bytes.subarray(gapEnd, signedLength(signature))]
  const stamp = tstInfoOf(data)
  const holdsDigest = signature.subFilter.includes('adbe.pkcs7.sha1')
  if (!data.content || !(stamp || holdsDigest)) return verifySigner(data, ranges)
  // These two kinds sign a value that in turn holds the document's digest.
  const inner = await verifySigner(data, [data.content])
  const matches = stamp
    ? await isStampOf(stamp, ranges)
    : equal(data.content, await digest('SHA-1', ...ranges))
  return {
    digest: matches && inner.digest,
    signature: inner.signature,
    isInconsistent: inner.digest === false
  }
}
