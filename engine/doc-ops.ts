// The operations on the document as a whole.
import type { OpTable } from './table'

export const engineDocOps = {} satisfies OpTable
