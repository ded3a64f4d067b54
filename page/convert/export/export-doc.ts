// The export command: options, target, progress, writing and the notice.
import { app } from '../../core/app'
import { noneUnread, tellUnread } from '../../core/document/unread-pages'
import { folderOf, openAction, safeName, unprotectedNote, writeNew } from '../../core/files/results'
import { attempt, runJob } from '../../core/job'
import { basename, dirname, joinPath, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { exportBytes, type PictureSaver } from './export-bytes'
import { EXPORTS, type ExportKind, type ExportOptions, extensionOf } from './kinds'

export async function exportDoc(kind: ExportKind): Promise<void> {
  // Held from here on, so the dialogs and the job all work on the same document. One must be open.
  const doc = app.doc!
  const options = await app.dialog<ExportOptions>('export', { doc, kind })
  if (!options) return
  const { label, filter } = EXPORTS[kind]
  // `multiTiff` is on by default, even for PNG, so it counts only together with the format.
  const isOneTiff = options.imgFormat === 'tiff' && options.multiTiff
  // Ten PNG pages need a folder, but a single page or one TIFF of ten pages gets a save dialog
  // like other kinds.
  const isMany = kind === 'images' && !isOneTiff && options.pages.length > 1
  const extension = extensionOf(kind, options)
  const folder = folderOf(doc)
  const target = isMany
    ? (
        await velm.openDialog({
          title: 'Choose a folder for the pictures',
          defaultPath: folder,
          folder: true
        })
      )[0]
    : await velm.saveDialog({
        title: `Export as ${label}`,
        defaultPath: joinPath(folder, safeName(`${stripExt(doc.name)}.${extension}`)),
        filters: [{ name: filter, extensions: [extension] }]
      })
  if (!target) return
  await attempt(async () => {
    const unread = noneUnread()
    const count = await runJob(`Exporting to ${label}`, async job => {
      // The saver does nothing until it is called, so it can be passed for each kind; its folder
      // is made with the first picture.
      const files = await exportBytes(doc, kind, options, job, unread, pictureSaver(target))
      // The last moment to cancel: no check follows once writing begins.
      job.signal.throwIfAborted()
      // The save dialog settled this exact path, whereas names in a chosen folder may be taken, so
      // `writeNew` finds free ones.
      if (!isMany) await velm.writeFile(target, files[0].data)
      else for (const { name, data } of files) await writeNew(target, name, data)
      return files.length
    })
    // Reached only after everything is written; a cancel or an error skips it and the notice.
    tellUnread(unread)
    const saved = isMany ? `Saved ${count} pictures.` : `Saved ${basename(target)}.`
    app.toast(saved + unprotectedNote(doc, count), 'ok', openAction(target))
  }, 'Vellumora could not export.')
}

/** Keeps the pictures of "notes.md" in the folder "notes_files" beside it. */
export function pictureSaver(target: string): PictureSaver {
  const folderName = `${stripExt(basename(target))}_files`
  const folder = joinPath(dirname(target), folderName)
  // The link uses the name that `writeNew` returns, which may differ from the one asked for.
  return async (name, png) => {
    await velm.mkdir(folder)
    return linkTo(folderName, basename(await writeNew(folder, name, png)))
  }
}

/** The address of a file in a folder beside the one that links to it, as Markdown takes it. */
export function linkTo(folder: string, name: string): string {
  // A bracket would end the link.
  const encode = (part: string) =>
    encodeURIComponent(part).replaceAll('(', '%28').replaceAll(')', '%29')
  // Each part is encoded by itself so that the slash between them stays: "my (notes)_files"
  // becomes "my%20%28notes%29_files".
  return `${encode(folder)}/${encode(name)}`
}
