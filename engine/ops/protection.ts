// The operations that protect a document: encryption, redaction and removing hidden information.
import { decrypt, encrypt, unlockOwner } from '../document/protection'
import {
  appendForRecipients,
  decryptForRecipient,
  encryptForRecipients,
  envelopesOf
} from '../document/recipients'
import { annotTexts } from '../redaction/annot-texts'
import { glyphRects, innerTexts } from '../redaction/glyph-text'
import { withinLines } from '../redaction/line-room'
import { redact, redactionPages } from '../redaction/redaction'
import { searchedTexts } from '../redaction/searched-texts'
import { squeezedBoxes } from '../redaction/squeezed-text'
import { hasUnreadWords } from '../redaction/unread-words'
import { remainingMentions } from '../sanitizing/remaining-mentions'
import { earlierVersions, examine, sanitize } from '../sanitizing/sanitizing'
import { apart, atOnce, inSteps } from './table'

/**
 * Groups the protecting operations by their subject. Searching for remaining mentions, examining,
 * redacting and sanitizing answer promises, so other requests get their turn before they are done.
 * Password encryption runs on an open document found by id, while the recipient operations get
 * only the engine and must be given whatever else they need as arguments. No row here carries a
 * fact, so none is marked `endsSoon`.
 */
export const engineProtectionOps = {
  ...atOnce({
    redactionPages,
    annotTexts,
    searchedTexts,
    glyphRects,
    innerTexts,
    withinLines,
    squeezedBoxes,
    hasUnreadWords,
    encrypt,
    decrypt,
    unlockOwner
  }),
  ...inSteps({ remainingMentions, examine, redact, sanitize }),
  ...apart({
    encryptForRecipients,
    appendForRecipients,
    decryptForRecipient,
    envelopesOf,
    earlierVersions
  })
}
