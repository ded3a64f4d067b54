// Jobs from the command line: the page of a hidden window converts, combines or prints, and tells the host
// how it went. Nobody can be asked, so every question fails.
import { byName } from '../../common/by-name'
import type { CliJob } from '../../host/contract'
import { exportBytes } from '../convert/export/export-bytes'
import { pictureSaver } from '../convert/export/export-doc'
import { EXPORT_DEFAULTS, type ExportKind, type ExportOptions } from '../convert/export/kinds'
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'
import { buildsOwnPages } from '../core/document/file-pages'
import { mustAllow } from '../core/document/permissions'
import { currentBytes } from '../core/document/scratch'
import { noneUnread, unreadNotes } from '../core/document/unread-pages'
import { cancelled, Refusal } from '../core/errors'
import { CONVERTIBLE_EXTENSIONS } from '../core/files/filters'
import { freePath, unprotectedNote, writeNew } from '../core/files/results'
import { sealed } from '../core/files/sealing'
import { runJob } from '../core/job'
import { basename, dirname, plural, stripExt } from '../core/util'
import { velm } from '../core/velm'
import { combineToBytes, reasonsText } from '../pages/combine/combine'
import { PRINT_DEFAULTS } from '../print/paper/options'
import { printFiles, sentTo } from '../print/paper/printing'

const EXPORT_BY_EXTENSION = byName<ExportKind>({
  docx: 'word',
  xlsx: 'excel',
  pptx: 'ppt',
  txt: 'text',
  html: 'html',
  htm: 'html',
  md: 'markdown',
  rtf: 'rtf',
  csv: 'csv',
  png: 'images',
  jpg: 'images',
  jpeg: 'images',
  tif: 'images',
  tiff: 'images'
})

/** Does the job and tells the host its exit code, with all that a window would have shown. */
export async function runCliJob(job: CliJob): Promise<void> {
  app.cli = true
  let code = 0
  try {
    app.toast(await JOBS[job.kind as Kind](job))
  } catch (failure) {
    code = 1
    app.error(failure)
  }
  await velm.cliDone(code, app.toasts.map(({ text }) => text).join('\n'))
}

/** The host itself answers a command line that asks for nothing sensible. */
type Kind = Exclude<CliJob['kind'], 'bad'>

/** Each answers what it has done. */
const JOBS: Record<Kind, (job: CliJob) => Promise<string>> = { convert, merge, print }

/** Names with these extensions may come from one pattern, such as "*.docx" or "*.jp*g". */
const isSameKind = (a: string, b: string) =>
  a === b ||
  (!!EXPORT_BY_EXTENSION.get(a) && EXPORT_BY_EXTENSION.get(a) === EXPORT_BY_EXTENSION.get(b))

const extensionOf = (path: string) => /(?<=\.)[^.]+$/.exec(basename(path))?.[0].toLowerCase() ?? ''

async function convert({ inputs: [input], output }: CliJob): Promise<string> {
  const extension = extensionOf(output!)
  const kind = EXPORT_BY_EXTENSION.get(extension)
  if (!kind && extension !== 'pdf')
    throw new Refusal(
      `Vellumora cannot make ${extension ? `.${extension} files` : 'files without an ending'}. Use .pdf, .docx, .xlsx, .pptx, .rtf, .txt, .csv, .html, .md, .png or .jpg.`
    )
  await mustTakeFile(output!)
  const write = isSameKind(extensionOf(input!), extension) ? saveBesideOthers : save
  const doc = await open(input!)
  if (kind) return exportTo(output!, await withBuiltPages(doc), kind, write)
  await write(output!, await sealed(doc, await currentBytes(doc)))
  return `Saved ${output}`
}

/** Said before the work, which may take long. */
async function mustTakeFile(output: string): Promise<void> {
  const folder = dirname(output)
  if (!(await velm.stat(folder))?.dir) throw new Refusal(`There is no folder ${folder}.`)
  if ((await velm.stat(output))?.dir) throw new Refusal(`${output} is a folder, not a file.`)
}

const save = (output: string, bytes: Uint8Array): Promise<unknown> =>
  named(basename(output), velm.writeFile(output, bytes))

/**
 * "*.pdf" puts a file of the user's where the result's name should stand: one that has the name already
 * gives it up, but stays.
 */
async function saveBesideOthers(output: string, bytes: Uint8Array): Promise<void> {
  if (!(await velm.exists(output))) return void (await save(output, bytes))
  const kept = await freePath(dirname(output), basename(output))
  await named(basename(output), velm.renameFile(output, kept))
  try {
    await save(output, bytes)
  } catch (failure) {
    await velm.renameFile(kept, output)
    throw failure
  }
  app.toast(`There was another ${basename(output)}. It is now ${basename(kept)}.`)
}

/** A failure to write says which file it was. */
function named<Result>(file: string, writing: Promise<Result>): Promise<Result> {
  return writing.catch(failure => {
    app.error(failure, `Vellumora could not save ${file}.`)
    throw cancelled()
  })
}

async function open(path: string): Promise<Doc> {
  const prefix = `Vellumora could not open ${basename(path)}.`
  const doc = await app.openPath(path).catch(failure => app.error(failure, prefix))
  if (doc) return doc
  // The reason is among the notices already.
  throw app.toasts.some(({ kind }) => kind === 'error') ? cancelled() : new Refusal(prefix)
}

/** The file of a form that builds its own pages has only a placeholder for them. */
async function withBuiltPages(doc: Doc): Promise<Doc> {
  if (!buildsOwnPages(doc)) return doc
  mustAllow(doc, 'copy')
  const { builtPagesPdf } = await import('../forms/xfa/paper')
  const pages = await builtPagesPdf(await currentBytes(doc), doc.name, doc.protection.password)
  const built = await app.openBytes(pages, doc.name)
  if (!built) throw new Refusal(`Vellumora could not open the pages of the form ${doc.name}.`)
  return built
}

async function exportTo(output: string, doc: Doc, kind: ExportKind, write: typeof save) {
  const extension = extensionOf(output)
  const options: ExportOptions = {
    ...EXPORT_DEFAULTS,
    layout: true,
    imgFormat: extension === 'png' ? 'png' : extension.startsWith('tif') ? 'tiff' : 'jpeg',
    pages: doc.pages.map((_, page) => page)
  }
  const unread = noneUnread()
  const files = await runJob(`Saving ${basename(output)}`, job =>
    exportBytes(doc, kind, options, job, unread, pictureSaver(output))
  )
  const note = unprotectedNote(doc, files.length).trim()
  if (note) app.toast(note)
  if (files.length === 1) {
    await write(output, files[0]!.data)
    const saved = `Saved ${output}`
    const notes = unreadNotes(unread)
    // Whoever only looks at the exit code must not take the copy for complete.
    if (notes.length) throw new Refusal([`${saved}.`, ...notes].join(' '))
    return saved
  }
  const names = files.map((_, i) => `${stripExt(basename(output))}-${i + 1}.${extension}`)
  const written: string[] = []
  for (const [i, { data }] of files.entries())
    written.push(basename(await named(names[i]!, writeNew(dirname(output), names[i]!, data))))
  // Whoever goes on with the usual names would take older pictures for these.
  const others = written.filter((name, i) => name !== names[i])
  if (others.length) app.toast(`Some names were taken, so there are now: ${others.join(', ')}`)
  return `Saved ${files.length} files beside ${output}`
}

async function merge({ inputs, output }: CliJob): Promise<string> {
  // Without the result's name in front, the first of the files to combine would be lost.
  if (CONVERTIBLE_EXTENSIONS.includes(extensionOf(output!)))
    throw new Refusal(
      `The combined file is a PDF, so it cannot be ${basename(output!)}. Put its name before the files: --merge all.pdf first.pdf second.docx`
    )
  await mustTakeFile(output!)
  const entries = inputs.map(path => ({ path, name: basename(path), range: 'all' }))
  const { bytes, leftOut, reasons, unprotected } = await runJob('Combining files', job =>
    combineToBytes(entries, { bookmarks: true, sameSize: false }, job)
  )
  await saveBesideOthers(output!, bytes)
  if (unprotected.length)
    app.toast(`${basename(output!)} is not protected like ${unprotected.join(', ')}.`)
  const done = `Combined ${plural(inputs.length - leftOut.length, 'file')} into ${output}`
  if (reasons.length) app.toast(reasonsText(reasons))
  if (leftOut.length) throw new Refusal(`${done}, without ${leftOut.join(', ')}`)
  return done
}

async function print({ inputs, printer = '' }: CliJob): Promise<string> {
  const options = {
    ...PRINT_DEFAULTS,
    printer,
    copies: 1,
    collate: true,
    color: true,
    duplex: 'simplex' as const,
    dpi: 300,
    dialog: false
  }
  const to = printer || 'the default printer'
  for (const [sent, path] of inputs.entries()) {
    const { failed } = await printFiles([path], options)
    if (!failed.length) continue
    if (sent) app.toast(`Sent ${plural(sent, 'file')} to ${to}.`)
    throw new Refusal(`${basename(path)}: ${failed[0]!.reason}`)
  }
  return sentTo(plural(inputs.length, 'file'), printer, to)
}
