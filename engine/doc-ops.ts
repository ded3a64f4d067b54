// The operations on the document as a whole.
import { attachments } from './attachments'
import { bookmarks } from './bookmarks'
import type { OpTable } from './table'

export const engineDocOps = { attachments, bookmarks } satisfies OpTable
