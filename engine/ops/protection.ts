// The operations that protect a document: encryption, redaction and removing hidden information.
import { decrypt, encrypt, unlockOwner } from '../document/protection'
import {
  appendForRecipients,
  decryptForRecipient,
  encryptForRecipients,
  envelopesOf
} from '../document/recipients'
import { annotTexts, unseenAnnotTexts } from '../redaction/annot-texts'
import { glyphRects, glyphTexts, innerTexts } from '../redaction/glyph-text'
import { withinLines } from '../redaction/line-room'
import { redact, redactionPages } from '../redaction/redaction'
import { squeezedBoxes } from '../redaction/squeezed-text'
import { matchNearWords, matchPersonalData, matchTexts } from '../redaction/text-matches'
import { hasUnreadWords } from '../redaction/unread-words'
import { remainingMentions } from '../sanitizing/remaining-mentions'
import { earlierVersions, examine, sanitize } from '../sanitizing/sanitizing'
import { apart, atOnce, inSteps } from './table'

export const engineProtectionOps = {
  ...atOnce({
    redactionPages,
    annotTexts,
    unseenAnnotTexts,
    glyphTexts,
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
    matchTexts,
    matchNearWords,
    matchPersonalData,
    earlierVersions
  })
}
