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
  setTimeout(() => {
    if (!doc.hasSecretsOnDisk) renewThumbnail(doc).catch(noteFault)
  }, THUMBNAIL_AFTER_MS)
}

/** For a document that has hidden something: its file still tells that, and may never be saved over. */
export async function dropThumbnail(doc: Doc): Promise<void> {
  if (doc.path && !doc.closed && !app.cli) await keepThumbnail(doc.path, '')
}

/** Gives the recent list the first page as it is now; a protected document loses its picture there. */
export async function renewThumbnail(doc: Doc): Promise<void> {
  if (!doc.path || doc.closed || app.cli) return
  const { protection } = doc
  // No picture is better than one that shows what has been removed.
  const thumb = (await makeThumbnail(doc).catch(noteFault)) ?? ''
  // Whatever has hidden something meanwhile drops the picture.
  if (!hidesMore(doc.protection, protection)) await keepThumbnail(doc.path, thumb)
}

async function keepThumbnail(path: string, thumb: string): Promise<void> {
  await velm.updateRecent(path, { thumb })
  app.recent = await velm.recent()
  app.notify()
}
