// The operations that protect a document: encryption, redaction and removing hidden information.
import { decrypt, encrypt, unlockOwner } from './document/protection'
import {
  appendForRecipients,
  decryptForRecipient,
  encryptForRecipients,
  envelopesOf
} from './document/recipients'
import { annotTexts } from './redaction/annot-texts'
import { glyphRects, glyphTexts } from './redaction/glyph-text'
import { redact, redactionPages } from './redaction/redaction'
import { matchTexts } from './redaction/text-matches'
import { remainingMentions } from './sanitizing/remaining-mentions'
import { earlierVersions, examine, sanitize } from './sanitizing/sanitizing'
import type { OpTable } from './table'

/**
 * Each key is the imported function's own name, so renaming a function there renames its entry
 * here. `satisfies` checks the entries against OpTable and still keeps the exact parameters and
 * result of each one, which a type annotation on the constant would replace with the table's
 * general type.
 */
export const engineProtectionOps = {
  encrypt,
  decrypt,
  unlockOwner,
  encryptForRecipients,
  appendForRecipients,
  decryptForRecipient,
  envelopesOf,
  redact,
  redactionPages,
  annotTexts,
  glyphTexts,
  glyphRects,
  matchTexts,
  remainingMentions,
  examine,
  sanitize,
  earlierVersions
} satisfies OpTable
