// The operations of certificate signatures. Keys and the network stay with the page.

import { checkSignatures } from '../signatures/checking'
import {
  readRevocationAnswer,
  signatureCertificates,
  withValidationData
} from '../signatures/security-store'
import { prepareSignature } from '../signatures/signing'
import { apart, reads } from './table'

export const engineSignatureOps = {
  ...reads({ prepareSignature }),
  ...apart({ checkSignatures, signatureCertificates, readRevocationAnswer, withValidationData })
}
