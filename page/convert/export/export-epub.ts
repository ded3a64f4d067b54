// The command that saves a document as an e-book. It asks only where to.

import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { noneUnread, tellUnread } from '../../core/document/unread-pages'
import { folderOf, openAction, safeName, unprotectedNote } from '../../core/files/results'
import { attempt, runJob } from '../../core/job'
import { basename, joinPath, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { exportBytes } from './export-bytes'
import { EXPORT_DEFAULTS, EXPORTS } from './kinds'

export async function exportEpub(doc: Doc): Promise<void> {
  const { filter, extension } = EXPORTS.epub
  const path = await velm.saveDialog({
    title: 'Export as e-book',
    defaultPath: joinPath(folderOf(doc), safeName(`${stripExt(doc.name)}.${extension}`)),
    filters: [{ name: filter, extensions: [extension] }]
  })
  // Without a path nothing has started yet, so there is no notice either.
  if (!path) return
  await attempt(async () => {
    const unread = noneUnread()
    await runJob('Making the e-book', async job => {
      // Takes the fixed defaults, not choices remembered from other exports, and all pages of the
      // document.
      const options = { ...EXPORT_DEFAULTS, pages: [...doc.pages.keys()] }
      // An e-book is a single file, so only the first result is taken. No picture saver is passed,
      // unlike in `exportDoc`.
      const [book] = await exportBytes(doc, 'epub', options, job, unread)
      // A cancel up to here leaves the chosen path untouched.
      job.signal.throwIfAborted()
      await velm.writeFile(path, book!.data)
    })
    // `exportBytes` was handed `unread` to fill, so it is told only after the job.
    tellUnread(unread)
    app.toast(`Saved ${basename(path)}.${unprotectedNote(doc)}`, 'ok', openAction(path))
  }, 'Vellumora could not make the e-book.')
}
