// What the user sees of turning files into PDFs: the questions, the progress and the notices.
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { isQuiet, Refusal } from '../../core/errors'
import { CONVERTIBLE_EXTENSIONS } from '../../core/files/filters'
import { openUnsaved } from '../../core/files/results'
import { runJob } from '../../core/job'
import { basename, plural, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { convertFile, filesToPdfs, isPictureName } from './convert-file'
import { imagesToPdf } from './pictures-to-pdf'

const NOTE_MS = 7000
const PICTURE_MARGIN = 18
const FAILURES_NAMED = 3

const note = (text: string) => app.toast(text, 'info', undefined, NOTE_MS)

/** The bytes of a PDF made from the file, or null after telling the user why there is none. */
export async function fileToPdf(path: string, bytes?: Uint8Array): Promise<Uint8Array | null> {
  try {
    return await runJob(`Converting ${basename(path)}`, job =>
      convertFile(path, { bytes, job, note })
    )
  } catch (failure) {
    if (!(failure instanceof Refusal)) throw failure
    app.error(failure)
    return null
  }
}

function chooseFiles(): Promise<string[]> {
  const filters = [
    { name: 'Pictures, documents and web pages', extensions: CONVERTIBLE_EXTENSIONS },
    { name: 'All files', extensions: ['*'] }
  ]
  return velm.openDialog({ title: 'Create a PDF from', multi: true, filters })
}

/** The last document it opened, or null after telling the user why there is none. */
export async function createFromFiles(given?: string[]): Promise<Doc | null> {
  const paths = given ?? (await chooseFiles())
  if (paths.length > 1 && paths.every(isPictureName)) return createFromPictures(paths)
  let doc: Doc | null = null
  for (const path of paths) {
    const name = basename(path)
    const bytes = await fileToPdf(path).catch(failure => {
      if (isQuiet(failure)) throw failure
      app.error(failure, `Vellumora could not turn ${name} into a PDF.`)
    })
    if (bytes) doc = (await openUnsaved(bytes, `${stripExt(name)}.pdf`)) ?? doc
  }
  return doc
}

async function createFromPictures(paths: string[]): Promise<Doc | null> {
  const answers = ['Each picture its own size', 'Fit to Letter pages', 'Cancel']
  const question = `Make one PDF from ${paths.length} pictures?`
  const answer = await app.ask('Pictures to PDF', question, answers)
  if (answer > 1) return null
  const fit = answer ? { paper: 'Letter', margin: PICTURE_MARGIN } : {}
  const bytes = await runJob('Making the PDF', job => imagesToPdf(paths, fit, job))
  return openUnsaved(bytes, `${stripExt(basename(paths[0]!))} and ${paths.length - 1} more.pdf`)
}

export async function createEachCommand(): Promise<void> {
  const name = 'Pictures, documents, emails and web pages'
  const filters = [{ name, extensions: CONVERTIBLE_EXTENSIONS }]
  const paths = await velm.openDialog({ title: 'Files to turn into PDFs', multi: true, filters })
  if (!paths.length) return
  const answer = await app.ask(
    'Each file to a PDF',
    `Make ${plural(paths.length, 'PDF')}. Where should they go?`,
    ['Beside each file', 'In a folder I choose', 'Cancel']
  )
  if (answer > 1) return
  const [folder] = answer
    ? await velm.openDialog({ title: 'Save the PDFs in', folder: true })
    : [null]
  if (folder === undefined) return

  const notes = new Set<string>()
  const { done, failed } = await runJob('Making PDFs', job =>
    filesToPdfs(paths, folder, job, text => notes.add(text))
  )
  for (const text of notes) note(text)
  for (const { path, failure } of failed.slice(0, FAILURES_NAMED))
    app.error(failure, `Vellumora could not turn ${basename(path)} into a PDF.`)
  const rest = failed.length ? ` ${failed.length} could not be converted.` : ''
  const show = done.length ? { label: 'Show', run: () => velm.showInFolder(done[0]!) } : undefined
  app.toast(`Made ${plural(done.length, 'PDF')}.${rest}`, failed.length ? 'error' : 'ok', show)
}
