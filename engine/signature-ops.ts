// The operations of certificate signatures. Keys and the network stay with the page.

import { addSignatureFields, prepareSignature } from './signatures/signing'
import type { OpTable } from './table'

export const engineSignatureOps = {
  addSignatureFields,
  prepareSignature
} satisfies OpTable
