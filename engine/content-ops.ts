// The operations on a page's own content.
import type { OpTable } from './table'

export const engineContentOps = {} satisfies OpTable
