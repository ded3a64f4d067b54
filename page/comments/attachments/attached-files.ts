// Files inside a PDF, in its list or on a page: attaching, opening, saving and removing them.
import type { Annot, AttachmentInfo } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { folderOf, openAction, openByDefault, safeName, writeNew } from '../../core/files/results'
import { lendFile } from '../../core/files/traces'
import { runJob } from '../../core/job'
import { listed } from '../../core/listed'
import { basename, joinPath, mimeOf, plural, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { showPane } from '../../viewer/panes/pane-header'
import { runsAsProgram } from './file-safety'

/** The name that a file of a PDF gets on disk, and in every question about it. */
export function diskName(name: string): string {
  return safeName(basename(name).replace(/[\\/:*?"<>|]+/g, '_'))
}

/** Gives each name as it is the first time, and numbered when it comes again in any case. */
export function uniqueNames(taken: string[] = []): (name: string) => string {
  const used = new Set(taken.map(name => name.toLowerCase()))
  return name => {
    const stem = stripExt(name)
    let free = name
    for (let n = 2; used.has(free.toLowerCase()); n++)
      free = `${stem} (${n})${name.slice(stem.length)}`
    used.add(free.toLowerCase())
    return free
  }
}

const listOf = (doc: Doc) => doc.engine.call('attachments', doc.id)
const dataOf = (doc: Doc, file: AttachmentInfo) => doc.engine.call('attachmentData', doc.id, file)

const leftOut = (empty: string[]) => `Empty files cannot be attached: ${listed(empty)}.`

export async function addAttachments(doc: Doc): Promise<void> {
  const paths = await velm.openDialog({ title: 'Attach files to the PDF', multi: true })
  if (!paths.length) return
  const empty: string[] = []
  await runJob('Attaching files', job => {
    const attach = async () => {
      const unique = uniqueNames((await listOf(doc)).map(({ name }) => name))
      for (const [i, path] of paths.entries()) {
        job.step(i, paths.length)
        const name = basename(path)
        const data = await velm.readFile(path)
        if (!data.length) empty.push(name)
        else await doc.engine.call('addAttachment', doc.id, unique(name), data, '', mimeOf(name))
      }
      if (empty.length === paths.length) throw new Error(leftOut(empty))
    }
    return doc.change('Attach files', attach, [])
  })
  await doc.refreshInfo()
  showPane('attachments')
  const attached = `Attached ${plural(paths.length - empty.length, 'file')}.`
  if (empty.length) app.toast(`${attached} ${leftOut(empty)}`)
  else app.toast(attached, 'ok')
}

/** Answers how many files were saved. None replaces a file that the folder has. */
export async function saveAllAttachments(doc: Doc, given?: string): Promise<number> {
  const files = await listOf(doc)
  if (!files.length) {
    app.toast('This PDF has no attached files.')
    return 0
  }
  const folder =
    given ?? (await velm.openDialog({ title: 'Save the attached files in', folder: true }))[0]
  if (!folder) return 0
  const unique = uniqueNames()
  const unreadable: string[] = []
  await runJob('Saving the attached files', async job => {
    for (const [i, file] of files.entries()) {
      job.step(i, files.length)
      const data = await dataOf(doc, file).catch(failure => {
        if (failure.code !== 'unreadable') throw failure
        unreadable.push(diskName(file.name))
      })
      if (data) await writeNew(folder, unique(diskName(file.name)), data)
    }
  })
  const show = openAction(folder, 'Show')
  const count = files.length - unreadable.length
  const saved = `Saved ${plural(count, 'file')} in ${basename(folder)}.`
  if (!unreadable.length) app.toast(saved, 'ok', show)
  else app.toast(`${saved} Damaged or missing in the PDF: ${unreadable.join(', ')}.`, 'error', show)
  return count
}

export async function openAttachment(doc: Doc, file: AttachmentInfo): Promise<void> {
  const name = diskName(file.name)
  const data = await dataOf(doc, file)
  if (/\.pdf$/i.test(name)) await app.openBytes(data, name)
  else if (runsAsProgram(name, data))
    await refuseProgram(name, 'Files inside PDFs are a common way to spread harmful programs. ')
  else if (await mayOpen(name, 'Files inside PDFs can be unsafe.')) await openCopy(doc, name, data)
}

export async function saveAttachment(doc: Doc, file: AttachmentInfo): Promise<void> {
  await saveAs(doc, diskName(file.name), await dataOf(doc, file))
}

export async function removeAttachment(doc: Doc, file: AttachmentInfo): Promise<void> {
  const question = `Remove ${diskName(file.name)} from this PDF?`
  if (!(await app.confirm('Remove attachment?', question, 'Remove', 'Cancel', true))) return
  await doc.change('Remove attachment', () => doc.engine.call('removeAttachment', doc.id, file), [])
  await doc.refreshInfo()
}

/** Asks what to do with the file of a paper clip comment. */
export async function openAttachmentAnnot(doc: Doc, page: number, annot: Annot): Promise<void> {
  const file = await doc.engine.call('fileAttachmentData', doc.id, page, annot.id)
  if (!file) return app.toast('That attachment has no file in it.')
  const name = diskName(file.name)
  const question = `${name} is attached to this page. What would you like to do?`
  const choice = await app.ask('Attached file', question, ['Open', 'Save as…', 'Cancel'])
  if (choice === 1) return saveAs(doc, name, file.data)
  if (choice !== 0) return
  if (runsAsProgram(name, file.data)) await refuseProgram(name)
  else if (await mayOpen(name, 'Files from PDFs can be unsafe.'))
    await openCopy(doc, name, file.data)
}

async function refuseProgram(name: string, reason = ''): Promise<void> {
  const text = `${name} would run as a program, so Vellumora does not open it. ${reason}If you are sure it is safe, save it with Save as and check it with your virus checker first.`
  await app.ask('This file is a program', text, ['OK'])
}

function mayOpen(name: string, warning: string): Promise<boolean> {
  const text = `${warning} Open ${name} only if you trust where this PDF came from.`
  return app.confirm('Open the file?', text, 'Open')
}

async function openCopy(doc: Doc, name: string, data: Uint8Array): Promise<void> {
  await openByDefault(await lendFile(doc, 'copy', name, path => velm.writeFile(path, data)))
}

async function saveAs(doc: Doc, name: string, data: Uint8Array): Promise<void> {
  const defaultPath = joinPath(folderOf(doc), name)
  const path = await velm.saveDialog({ title: 'Save attachment', defaultPath })
  if (!path) return
  await velm.writeFile(path, data)
  app.toast(`Saved ${basename(path)}`, 'ok')
}
