// What the program itself keeps of a document must not tell what was just removed from it or locked away.
import { app } from '../app'
import { type Doc, dropTraces } from '../document/doc'
import { basename, joinPath } from '../util'
import { velm } from '../velm'
import { dropThumbnail } from './recent'
import { renewRecoveryCopy } from './recovery'
import { pdfFileName } from './results'

interface TempFile {
  /** Of the document. Its `Doc` would stay in memory for as long as the window. */
  docId: string
  /** The document's own file. It may have been opened again since. */
  of: string | null
  written: Promise<Written>
}

interface Written {
  path: string
  /** As it was left here. */
  facts: Awaited<ReturnType<typeof velm.stat>>
}

let tempFiles: TempFile[] = []

const isOf =
  (doc: Doc) =>
  (file: TempFile): boolean =>
    file.docId === doc.id || (file.of !== null && file.of === doc.path)

/** For each file in the temporary folder that has something of the document: it would lie there until the next start. */
export async function noteTempFile(doc: Doc, path: Promise<string>): Promise<string> {
  const written = path.then(async path => ({ path, facts: await velm.stat(path) }))
  tempFiles.push({ docId: doc.id, of: doc.path, written })
  return (await written).path
}

/**
 * Writes a file of the document for another program: a copy to read, a picture to change, or what goes with a mail.
 * Answers its path.
 */
export async function lendFile(
  doc: Doc,
  kind: 'copy' | 'picture' | 'mail',
  name: string,
  write: (path: string) => Promise<unknown>
): Promise<string> {
  const folder = await velm.tempPath(kind)
  await velm.mkdir(folder)
  const path = joinPath(folder, name)
  const lend = async () => {
    await write(path)
    await velm.lendFile(path)
    return path
  }
  return noteTempFile(doc, lend())
}

/** Those that are as they were written, and those that another program has changed since. */
async function writtenFor(doc: Doc): Promise<{ own: string[]; changed: string[] }> {
  const files = await Promise.allSettled(tempFiles.filter(isOf(doc)).map(file => file.written))
  const [own, changed]: string[][] = [[], []]
  for (const file of files) {
    if (file.status === 'rejected') continue
    const { path, facts } = file.value
    const now = await velm.stat(path)
    const isSame = now?.mtimeMs === facts?.mtimeMs && now?.size === facts?.size
    if (now) (isSame ? own : changed).push(path)
  }
  return { own, changed }
}

/** For a document that moves to another window. */
export const tempFilesOf = async (doc: Doc): Promise<string[]> => (await writtenFor(doc)).own

async function deleteTempFiles(doc: Doc): Promise<void> {
  const written = writtenFor(doc)
  tempFiles = tempFiles.filter(file => !isOf(doc)(file))
  const { own, changed } = await written
  await Promise.allSettled(own.map(path => velm.deleteFile(path)))
  // Somebody has worked on an attached file that was opened from here.
  for (const path of changed) tellKept(path)
}

function tellKept(path: string): void {
  const text = `${basename(path)} was changed in another program, so its copy was not deleted.`
  const show = { label: 'Show', run: () => velm.showInFolder(path) }
  app.toast(text, 'info', show, KEPT_MS)
}

const KEPT_MS = 30_000

dropTraces.answer(async doc => {
  await Promise.allSettled([
    renewRecoveryCopy(doc),
    dropThumbnail(doc),
    deleteTempFiles(doc),
    velm.dropMailCopies(pdfFileName(doc.name))
  ])
})
