// Office documents: the host asks an installed office program, and Word files have a way without one.
import { app } from '../../core/app'
import { isQuiet, Refusal, sentenceOf } from '../../core/errors'
import { droppedBy, type Job } from '../../core/job'
import { listed } from '../../core/listed'
import { basename, fileBytes, plural } from '../../core/util'
import { velm } from '../../core/velm'
import type { Markup } from './markup'

const LIBREOFFICE_PAGE = 'https://www.libreoffice.org/download/'

/** The kinds that are ZIP packages, or compound files when they have a password. */
const PACKAGES = /\.(docx|xlsx|pptx|od[tsp])$/i

/** LibreOffice takes what it doesn't know for text, and makes pages of gibberish of it. */
export function mustBeReadable(path: string, bytes: Uint8Array): void {
  const start = new TextDecoder('latin1').decode(bytes.subarray(0, 1024))
  // Programs also write HTML or plain text under these names, in UTF-16 too.
  const isKnown = /^(PK|\xd0\xcf|\xff\xfe|\xfe\xff)/.test(start) || !start.includes('\0')
  const fault = bytes.length ? PACKAGES.test(path) && !isKnown && 'damaged' : 'empty'
  if (fault) throw new Refusal(`Vellumora could not read ${basename(path)}. It is ${fault}.`)
}

interface OfficeFile {
  path: string
  /** What the office program gets in its place, where it links other files. */
  copy: Uint8Array | null
  job?: Job
  /** Hears what the user should know about the PDF. */
  note?(text: string): void
}

/** Null when no office program is installed. */
async function byOfficeProgram({ path, copy, job }: OfficeFile): Promise<Uint8Array | null> {
  const convert = () => velm.officeToPdf(path, copy)
  const made = await droppedBy(job, () => velm.stopRequest('office'), convert).catch(failure => {
    if (isQuiet(failure)) throw failure
    const reason = sentenceOf(failure)
    throw new Refusal(`Vellumora could not turn ${basename(path)} into a PDF. ${reason}`)
  })
  return made && fileBytes(made.path).finally(() => velm.deleteFile(made.path))
}

/** Microsoft's programs can only be asked on Windows. */
const either = (microsoft: string) =>
  app.info.platform === 'win32' ? `${microsoft} or LibreOffice` : 'LibreOffice'

export async function officeToPdf(file: OfficeFile): Promise<Uint8Array> {
  const pdf = await byOfficeProgram(file)
  if (pdf) return pdf
  throw new Refusal(
    `To turn ${basename(file.path)} into a PDF, Vellumora needs ${either('Microsoft Office')} installed.`,
    { label: 'Get LibreOffice', run: () => velm.openExternal(LIBREOFFICE_PAGE) }
  )
}

export interface ReadMarkup extends Pick<Markup, 'leftOut'> {
  pdf: Uint8Array
}

/** `read` makes the PDF without an office program. */
export async function docxToPdf(
  file: OfficeFile,
  read: () => Promise<ReadMarkup>
): Promise<Uint8Array> {
  let refusal: Refusal | undefined
  try {
    const pdf = await byOfficeProgram(file)
    if (pdf) return pdf
  } catch (failure) {
    if (!(failure instanceof Refusal)) throw failure
    refusal = failure
  }
  const { pdf, leftOut = [] } = await read().catch(failure => {
    throw isQuiet(failure) ? failure : (refusal ?? failure)
  })
  const advice = refusal
    ? 'The office program could not open it, so the layout may differ.'
    : `For exact layout, install ${either('Microsoft Word')}.`
  const graphics = listed(leftOut.map(([kind, count]) => plural(count, kind)))
  const missing = graphics && ` Left out: ${graphics}. Boxes with their words stand in their place.`
  file.note?.(`Converted with Vellumora’s built-in Word reader.${missing} ${advice}`)
  return pdf
}
