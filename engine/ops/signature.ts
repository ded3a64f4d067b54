// The operations of certificate signatures. Keys and the network stay with the page.

import { checkSignatures } from '../signatures/checking'
import {
  readRevocationAnswer,
  signatureCertificates,
  withValidationData
} from '../signatures/security-store'
import { prepareSignature } from '../signatures/signing'
import { apart, inSteps } from './table'

export const engineSignatureOps = {
  ...inSteps({ prepareSignature }),
  ...apart({ checkSignatures, signatureCertificates, readRevocationAnswer, withValidationData })
}
