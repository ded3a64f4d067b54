// What can be done with the one selected picture.
import type { ImageCut } from '../../../engine/images/image-edits'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { mustAllow } from '../../core/document/permissions'
import { choosePicture, type Picture, readPicture } from '../../core/files/pictures'
import { folderOf, openByDefault } from '../../core/files/results'
import { lendFile } from '../../core/files/traces'
import { joinPath } from '../../core/util'
import { velm } from '../../core/velm'
import { changeSel } from '../tool/selection'
import { editState, onePicture } from '../tool/state'

/** The selected picture's page and key. */
export function selectedPicture(): [page: number, k: number] {
  const block = onePicture()
  if (!block)
    throw new Error(
      'Select one picture first (Edit > Edit text & pictures, then click the picture).'
    )
  // The page and key are read from the selection at the moment of the call, so a call made after
  // an await gives whatever is selected by then.
  return [editState.page, block.ks[0]]
}

/** The selected picture as a file that leaves the document. */
async function picturePng(doc: Doc): Promise<Uint8Array> {
  // Saving, copying and lending all get their picture here, so this one check covers them. Its
  // answer isn't read: only an exception can stop the export, and it must come before the engine
  // is asked.
  mustAllow(doc, 'copy')
  const png = await doc.engine.call('imagePng', doc.id, ...selectedPicture())
  // An empty answer becomes an error, so callers can use the result without testing it.
  if (!png) throw new Error('Vellumora could not read that picture.')
  return png
}

export async function savePicture(doc: Doc): Promise<void> {
  // Pages count from 0, so page 0 suggests "picture-1.png". The name is made before the first
  // await, while the page is still the one the picture is on.
  const defaultPath = joinPath(folderOf(doc), `picture-${editState.page + 1}.png`)
  const png = await picturePng(doc)
  const filters = [{ name: 'PNG picture', extensions: ['png'] }]
  const path = await velm.saveDialog({ title: 'Save picture', defaultPath, filters })
  // Without a path nothing is written and no message appears.
  if (!path) return
  await velm.writeFile(path, png)
  app.toast('Saved the picture.', 'ok')
}

export async function copyPicture(doc: Doc): Promise<void> {
  await velm.writeClipboard({ image: await picturePng(doc) })
  app.toast('Copied the picture.', 'ok')
}

/** The new picture is stretched to the old one's place and size. */
export async function replacePicture(doc: Doc): Promise<void> {
  const picture = await choosePicture('Replace with')
  if (picture) await putPicture(doc, 'Replace picture', picture)
}

/**
 * Not async, so a missing selection throws at once; both callers are async, which turns that into
 * a rejected promise.
 */
function putPicture(doc: Doc, label: string, { data, mime }: Picture): Promise<void> {
  const [page, k] = selectedPicture()
  return changeSel(doc, label, () => doc.engine.call('replaceImage', doc.id, page, k, data, mime))
}

/** Both go from -100 to 100. */
export async function adjustPicture(doc: Doc, brightness: number, contrast: number): Promise<void> {
  // Page and key are fixed before the change starts, so the callback keeps to this picture
  // whatever is selected when it runs.
  const [page, k] = selectedPicture()
  await changeSel(doc, 'Brightness and contrast', () =>
    doc.engine.call('adjustImage', doc.id, page, k, brightness, contrast)
  )
}

export async function cropPicture(doc: Doc, cut: ImageCut): Promise<void> {
  const [page, k] = selectedPicture()
  const crop = () => doc.engine.call('cropImage', doc.id, page, k, cut)
  await changeSel(doc, 'Crop picture', crop, null)
}

/** Lends the picture to the system's picture program. True when it came back changed. */
export async function editElsewhere(doc: Doc): Promise<boolean> {
  // Remembered before the first await, because the user may select something else, turn the page
  // or edit it while the other program is open.
  const { page, sels } = editState
  const ver = doc.pageVer[page]
  const png = await picturePng(doc)
  const path = await lendFile(doc, 'picture', 'picture.png', path => velm.writeFile(path, png))
  // Taken after the file is written, so that its time is the one a later save has to differ from.
  const written = await velm.stat(path)
  await openByDefault(path)
  const answer = await app.ask(
    'Editing the picture',
    'The picture is open in your picture program. Make your changes there and save them (keep the same file name), then come back and click Use the changes.',
    ['Use the changes', 'Cancel']
  )
  if (answer !== 0) return false
  const now = await velm.stat(path)
  // A file that is gone counts as unsaved, just like one with an unchanged time.
  if (!now || now.mtimeMs === written?.mtimeMs) {
    app.toast('The picture was not saved in the other program, so nothing changed.')
    return false
  }
  const picture = await readPicture(await velm.readFile(path))
  // The remembered keys belong to the page as it was then. The file isn't deleted on this way out,
  // and its path is named, so the user's work can still be found.
  if (doc.pageVer[page] !== ver)
    throw new Error(`The page has changed meanwhile. Your edited picture is in ${path}.`)
  // Another file may have been opened meanwhile.
  app.setActive(app.docs.indexOf(doc))
  // The page and selection have to be back before putPicture, which reads its target from them.
  editState.page = page
  editState.sels = sels
  await putPicture(doc, 'Edit picture', picture)
  // Deleted only once the picture is in place, so a failed replacement leaves the file. A failed
  // deletion is ignored, as the edit has already succeeded.
  await velm.deleteFile(path).catch(() => {})
  return true
}
