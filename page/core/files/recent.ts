// The list of recent files, with a picture of each first page.
import { noteFault } from '../../../common/faults'
import { app } from '../app'
import type { Doc } from '../document/doc'
import { hidesMore } from '../document/protection'
import { velm } from '../velm'
import { makeThumbnail } from './thumbnail'

const THUMBNAIL_AFTER_MS = 1500

export async function addToRecent(doc: Doc): Promise<void> {
  try {
    await velm.addRecent(doc.path!, { pages: doc.count })
    app.recent = await velm.recent()
  } catch (failure) {
    // The document is open or saved all the same.
    console.warn('The recent list was not updated.', failure)
    return
  }
  setTimeout(() => renewThumbnail(doc).catch(noteFault), THUMBNAIL_AFTER_MS)
}

/** Gives the recent list the first page as it is now; a protected document loses its picture there. */
export async function renewThumbnail(doc: Doc): Promise<void> {
  if (!doc.path || doc.closed || app.cli) return
  const { protection } = doc
  // No picture is better than one that shows what has been removed.
  const thumb = (await makeThumbnail(doc).catch(noteFault)) ?? ''
  // Whatever has hidden something meanwhile has a new one made.
  if (hidesMore(doc.protection, protection)) return
  await velm.updateRecent(doc.path, { thumb })
  app.recent = await velm.recent()
  app.notify()
}
