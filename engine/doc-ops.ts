// The operations on the document as a whole.
import {
  addAttachment,
  attachmentData,
  attachments,
  removeAllAttachments,
  removeAttachment
} from './attachments'
import { setBookmarks } from './bookmark-writing'
import { bookmarks } from './bookmarks'
import { setMetadata } from './metadata'
import { namedDests } from './named-places'
import { decrypt, encrypt, unlockOwner } from './protection'
import { applyRedactions } from './redaction'
import { removeAllComments, removeLinks } from './removals'
import { javascript } from './scripts'
import { signatures } from './signatures'
import { structTree } from './structure'
import type { OpTable } from './table'

export const engineDocOps = {
  bookmarks,
  setBookmarks,
  attachments,
  addAttachment,
  removeAttachment,
  attachmentData,
  removeAllAttachments,
  setMetadata,
  encrypt,
  decrypt,
  unlockOwner,
  signatures,
  applyRedactions,
  removeAllComments,
  removeLinks,
  javascript,
  structTree,
  namedDests
} satisfies OpTable
