// The operations of certificate signatures. Keys and the network stay with the page.

import { checkSignatures } from './signatures/checking'
import {
  readRevocationAnswer,
  signatureCertificates,
  withValidationData
} from './signatures/security-store'
import { prepareSignature } from './signatures/signing'
import type { OpTable } from './table'

export const engineSignatureOps = {
  prepareSignature,
  checkSignatures,
  signatureCertificates,
  readRevocationAnswer,
  withValidationData
} satisfies OpTable
