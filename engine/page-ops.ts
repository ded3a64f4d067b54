// The operations on pages.
import type { OpTable } from './table'

export const enginePageOps = {} satisfies OpTable
