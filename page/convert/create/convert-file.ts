// The route from each kind of file to a PDF. Nothing here asks or shows anything: failures are thrown.
import { decodeHtml, decodeText } from '../../../common/text-decoding'
import { isQuiet, Refusal } from '../../core/errors'
import { writeNew } from '../../core/files/results'
import type { Job } from '../../core/job'
import { basename, dirname, fileBytes, stripExt } from '../../core/util'
import { markdownToHtml } from './markdown'
import { csvToPdf, htmlToPdf, lacksPictures, textToPdf } from './markup'
import { docxToPdf, officeToPdf } from './office'
import { imagesToPdf } from './pictures-to-pdf'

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

const ROUTES: [names: RegExp, convert: (source: Source) => Promise<Uint8Array>][] = [
  [/\.pdf$/i, async ({ bytes }) => bytes],
  [PICTURE_EXTS, ({ name, bytes, job }) => imagesToPdf([{ name, bytes }], {}, job)],
  [/\.[ct]sv$/i, ({ bytes, title, job }) => csvToPdf(decodeText(bytes), title, job)],
  [
    /\.eml$/i,
    async source =>
      markupToPdf(await (await import('./mail')).emlToHtml(source.bytes, source.title), source)
  ],
  [
    /\.(txt|log|json|xml|ini|cfg|ps1|js|ts|py|c|cpp|cs|java)$/i,
    ({ bytes, name, job }) => textToPdf(decodeText(bytes), name, true, job)
  ],
  [/\.(md|markdown)$/i, source => markupToPdf(markdownToHtml(decodeText(source.bytes)), source)],
  [/\.html?$/i, source => markupToPdf(decodeHtml(source.bytes), source)],
  [/\.(docx?|rtf|od[tsp]|xlsx?|pptx?)$/i, officeFileToPdf]
]

async function officeFileToPdf(source: Source): Promise<Uint8Array> {
  const { path, bytes, job, note } = source
  const pdf = await (/\.docx$/i.test(path)
    ? docxToPdf(path, bytes, job, note)
    : officeToPdf(path, bytes, job))
  const { linksPictures } = await import('./linked-pictures')
  if (linksPictures(bytes)) tellMissingPictures(source)
  return pdf
}

const tellMissingPictures = ({ name, note }: Source) =>
  note?.(`The pictures that are not stored inside ${name} were left out.`)

async function markupToPdf(html: string, source: Source): Promise<Uint8Array> {
  const pdf = await htmlToPdf(html, source.title, source.job)
  if (lacksPictures(html)) tellMissingPictures(source)
  return pdf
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
