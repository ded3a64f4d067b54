// What the program itself keeps of a document must not tell what was just removed from it or locked away.
import { type Doc, dropTraces } from '../document/doc'
import { velm } from '../velm'
import { renewThumbnail } from './recent'
import { renewRecoveryCopy } from './recovery'

interface TempFile {
  doc: Doc
  /** The document's own file. It may have been opened again since. */
  of: string | null
  /** Its path, once it is there. */
  written: Promise<string>
}

let tempFiles: TempFile[] = []

const isOf =
  (doc: Doc) =>
  (file: TempFile): boolean =>
    file.doc === doc || (file.of !== null && file.of === doc.path)

/** For each file in the temporary folder that has something of the document: it would lie there until the next start. */
export function noteTempFile(doc: Doc, written: Promise<string>): Promise<string> {
  tempFiles.push({ doc, of: doc.path, written })
  return written
}

/** For a document that moves to another window. */
export async function tempFilesOf(doc: Doc): Promise<string[]> {
  const paths = await Promise.allSettled(tempFiles.filter(isOf(doc)).map(file => file.written))
  return paths.flatMap(path => (path.status === 'fulfilled' ? path.value : []))
}

async function deleteTempFiles(doc: Doc): Promise<void> {
  const paths = tempFilesOf(doc)
  tempFiles = tempFiles.filter(file => !isOf(doc)(file))
  await Promise.allSettled((await paths).map(path => velm.deleteFile(path)))
}

dropTraces.answer(async doc => {
  await Promise.allSettled([renewRecoveryCopy(doc), renewThumbnail(doc), deleteTempFiles(doc)])
})
