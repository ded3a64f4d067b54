// The operations that protect a document: encryption, redaction and removing hidden information.
import { decrypt, encrypt, unlockOwner } from '../document/protection'
import {
  appendForRecipients,
  decryptForRecipient,
  encryptForRecipients,
  envelopesOf
} from '../document/recipients'
import { annotTexts } from '../redaction/annot-texts'
import { glyphRects, glyphTexts } from '../redaction/glyph-text'
import { redact, redactionPages } from '../redaction/redaction'
import { matchPersonalData, matchTexts } from '../redaction/text-matches'
import { remainingMentions } from '../sanitizing/remaining-mentions'
import { earlierVersions, examine, sanitize } from '../sanitizing/sanitizing'
import { apart, changes, reads } from './table'

export const engineProtectionOps = {
  ...reads({ redactionPages, annotTexts, glyphTexts, glyphRects, remainingMentions, examine }),
  ...changes({ encrypt, decrypt, unlockOwner, redact, sanitize }),
  ...apart({
    encryptForRecipients,
    appendForRecipients,
    decryptForRecipient,
    envelopesOf,
    matchTexts,
    matchPersonalData,
    earlierVersions
  })
}
