// What the program itself keeps of a document must not tell what was just removed or locked away.
import type { Doc } from '../core/document/doc'
import { deleteMailCopies } from '../core/files/mail'
import { renewThumbnail } from '../core/files/recent'
import { renewRecoveryCopy } from '../core/files/recovery'

/** Renews the document's recovery copy and its picture in the recent list, and deletes other copies. */
export async function renewTraces(doc: Doc): Promise<void> {
  await Promise.all([renewRecoveryCopy(doc), renewThumbnail(doc), deleteMailCopies(doc)])
}
