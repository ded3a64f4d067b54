// The operations on the document as a whole.
import { bookmarks } from './bookmarks'
import type { OpTable } from './table'

export const engineDocOps = { bookmarks } satisfies OpTable
