// The operations on the document as a whole.

import { removeAllComments, removeLinks } from './annots/annot-removal'
import {
  addAttachment,
  attachmentData,
  attachments,
  removeAllAttachments,
  removeAttachment
} from './document/attachments'
import { setBookmarks } from './document/bookmark-writing'
import { bookmarks } from './document/bookmarks'
import { extras, setExtras } from './document/extras'
import { setMetadata } from './document/metadata'
import { namedDests } from './document/named-destinations'
import { decrypt, encrypt, unlockOwner } from './document/protection'
import { javascript } from './document/scripts'
import { signatures } from './document/signatures'
import { structTree } from './document/structure'
import { keptSignatures } from './file/saving'
import { applyRedactions } from './redaction/redaction'
import type { OpTable } from './table'

/**
 * Gathers functions from the annotation, document, file and redaction modules into one table, with
 * no logic of its own. Each key is the imported function's own name, so renaming an import here
 * also renames the operation for whoever looks it up in the table. `satisfies` checks the entries
 * against `OpTable` but keeps the exact keys and signature of each function for the code that uses
 * the table.
 */
export const engineDocOps = {
  bookmarks,
  setBookmarks,
  attachments,
  addAttachment,
  removeAttachment,
  attachmentData,
  removeAllAttachments,
  setMetadata,
  extras,
  setExtras,
  encrypt,
  decrypt,
  unlockOwner,
  signatures,
  keptSignatures,
  applyRedactions,
  removeAllComments,
  removeLinks,
  javascript,
  structTree,
  namedDests
} satisfies OpTable
