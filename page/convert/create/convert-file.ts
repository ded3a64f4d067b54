// The route from each kind of file to a PDF. Nothing here asks or shows anything: failures are thrown.
import { decodeText } from '../../../common/text-decoding'
import { isQuiet, Refusal, sentenceOf } from '../../core/errors'
import { looksLikePdf } from '../../core/files/files'
import { writeNew } from '../../core/files/results'
import type { Job } from '../../core/job'
import { type Ask, withWorker } from '../../core/task-worker'
import { basename, dirname, fileBytes, stripExt } from '../../core/util'
import { docxToPdf, mustBeReadable, officeToPdf, type ReadMarkup } from './office'
import { imagesToPdf } from './pictures-to-pdf'
import { printToPdf } from './printed'
import type { Kind, Tasks } from './readers'

interface ConvertOptions {
  /** The file's bytes, when they have been read already. */
  bytes?: Uint8Array
  job?: Job
  /** Hears what the user should know about the result. */
  note?(text: string): void
}

interface Source extends ConvertOptions {
  path: string
  name: string
  /** The name without its extension. */
  title: string
  bytes: Uint8Array
}

const PICTURE_EXTS = /\.(png|jpe?g|gif|bmp|webp|tiff?|ico|avif)$/i

export const isPictureName = (path: string): boolean => PICTURE_EXTS.test(path)

/** The kinds that a worker reads as pages of markup. */
const READ_AS: [names: RegExp, kind: Kind][] = [
  [/\.[ct]sv$/i, 'table'],
  [/\.eml$/i, 'message'],
  [/\.(txt|log|json|xml|ini|cfg|ps1|js|ts|py|c|cpp|cs|java)$/i, 'text'],
  [/\.(md|markdown)$/i, 'markdown'],
  [/\.html?$/i, 'html']
]

type Convert = (source: Source) => Promise<Uint8Array>

const ROUTES: [names: RegExp, convert: Convert][] = [
  [/\.pdf$/i, async ({ bytes }) => bytes],
  [PICTURE_EXTS, ({ name, bytes, job }) => imagesToPdf([{ name, bytes }], {}, job)],
  [/\.(docx?|rtf|od[tsp]|xlsx?|pptx?)$/i, officeFileToPdf],
  ...READ_AS.map(([names, kind]): [RegExp, Convert] => [names, source => readToPdf(kind, source)])
]

async function officeFileToPdf(source: Source): Promise<Uint8Array> {
  const { path, bytes } = source
  if (looksLikePdf(bytes)) return bytes
  const kind = otherKind(path, bytes)
  if (kind) return readToPdf(kind, source)
  mustBeReadable(path, bytes)
  const { copy, lacksPictures } = await inWorker(source, ask => ask('withoutOutsideLinks', [bytes]))
  const file = { ...source, copy }
  const pdf = await (/\.docx$/i.test(path)
    ? docxToPdf(file, () => readMarkup('word', source))
    : officeToPdf(file))
  if (lacksPictures) tellMissingPictures(source)
  return pdf
}

const START_BYTES = 4096
const HTML =
  /^(<\?xml[^>]*>\s*)?(<!--((?!-->)[\s\S])*-->\s*)*<(!doctype\s+html|html|head|meta|style|body|table|div|p|h\d)\b/i
/** RFC 2045, 4: among the fields of a message's header. */
const MIME = /^([\w-]+:.*\r?\n([ \t].*\r?\n)*)*?MIME-Version:/i

/** Web systems export pages, web archives and tables as text under the names of office files. */
function otherKind(path: string, bytes: Uint8Array): Kind | null {
  const start = decodeText(bytes.subarray(0, START_BYTES)).trimStart()
  if (HTML.test(start)) return 'html'
  if (MIME.test(start)) return 'archive'
  const isText = start && !/^(PK|\{\\rt|<|ID;)|\0|\ufffd/.test(start)
  return isText && /\.(xlsx?|ods)$/i.test(path) ? 'table' : null
}

const tellMissingPictures = ({ name, note }: Source) =>
  note?.(`The pictures that are not stored inside ${name} were left out.`)

const WORKER = { script: 'foreign-files.js', crashed: 'Reading it stopped unexpectedly.' }
const NO_JOB: Job = { signal: new AbortController().signal, step() {} }

async function inWorker<Result>(
  { name, job = NO_JOB }: Source,
  work: (ask: Ask<Tasks>) => Promise<Result>
): Promise<Result> {
  try {
    return await withWorker(WORKER, job, work)
  } catch (failure) {
    if (isQuiet(failure)) throw failure
    throw new Refusal(`Vellumora could not read ${name}. ${sentenceOf(failure)}`)
  }
}

const readToPdf = async (kind: Kind, source: Source) => (await readMarkup(kind, source)).pdf

async function readMarkup(kind: Kind, source: Source): Promise<ReadMarkup> {
  const { bytes, name, title, job } = source
  const { lacksPictures, leftOut, ...markup } = await inWorker(source, ask =>
    ask('read', [kind, bytes, name, title])
  )
  const pdf = await printToPdf(markup, job)
  if (lacksPictures) tellMissingPictures(source)
  return { pdf, leftOut }
}

/** A file that can't become a PDF is a `Refusal`, which says why. */
export async function convertFile(path: string, options: ConvertOptions = {}): Promise<Uint8Array> {
  const name = basename(path)
  const convert = ROUTES.find(([names]) => names.test(name))?.[1]
  if (!convert) throw new Refusal(`Vellumora cannot turn ${name} into a PDF.`)
  const bytes = options.bytes ?? (await fileBytes(path))
  return convert({ ...options, path, name, title: stripExt(name), bytes })
}

interface ConvertedFiles {
  /** The paths written. */
  done: string[]
  failed: { path: string; failure: unknown }[]
}

/**
 * Writes a PDF for each file, into the folder or else beside it, and never over a file that is there.
 * When the job is cancelled, the answer tells what was done until then.
 */
export async function filesToPdfs(
  paths: string[],
  folder: string | null,
  job?: Job,
  note?: ConvertOptions['note']
): Promise<ConvertedFiles> {
  const files: ConvertedFiles = { done: [], failed: [] }
  // The progress counts files, not their pages.
  const ofFile = job && { signal: job.signal, step: () => job.signal.throwIfAborted() }
  for (const [i, path] of paths.entries())
    try {
      job?.step(i, paths.length)
      const pdf = await convertFile(path, { job: ofFile, note })
      const to = folder ?? dirname(path)
      const isOwnName = /\.pdf$/i.test(path) && to === dirname(path)
      const name = `${stripExt(basename(path))}${isOwnName ? ' (copy)' : ''}.pdf`
      files.done.push(await writeNew(to, name, pdf))
    } catch (failure) {
      if (isQuiet(failure)) break
      files.failed.push({ path, failure })
    }
  return files
}
