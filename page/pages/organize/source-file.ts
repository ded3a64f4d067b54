// Files that pages are taken from.
import { fileToPdf } from '../../convert/create/create'
import type { Engine } from '../../core/document/engine-client'
import { buildsOwnPages } from '../../core/document/file-pages'
import type { Act } from '../../core/document/permissions'
import { sentenceOf } from '../../core/errors'
import { looksLikePdf } from '../../core/files/files'
import { type OtherPdf, openOtherPdf, Unreadable } from '../../core/files/other-pdf'
import { basename, fileBytes } from '../../core/util'

export function isPdfName(path: string): boolean {
  return /\.pdf$/i.test(path)
}

/** A PDF unlocked, or another file turned into one. Null when that can't be, after telling the user. */
export async function openSourceFile(
  engine: Engine,
  path: string,
  password = '',
  reading = fileBytes(path)
): Promise<OtherPdf | null> {
  const name = basename(path)
  const file = await reading.catch(failure => {
    throw new Unreadable(`Vellumora could not read ${name}. ${sentenceOf(failure)}`)
  })
  const bytes = isPdfName(path) || looksLikePdf(file) ? file : await fileToPdf(path, file)
  return bytes && openPages(engine, bytes, name, password)
}

/** A PDF unlocked to take its pages. Of a form that builds its own, the file has only a placeholder. */
export async function openPages(
  engine: Engine,
  file: Uint8Array,
  name: string,
  password = '',
  act: Act = 'copy'
): Promise<OtherPdf> {
  const pdf = await openOtherPdf(engine, file, name, act, password)
  if (!buildsOwnPages({ info: pdf })) return pdf
  const { builtPagesPdf } = await import('../../forms/xfa/paper')
  const built = await builtPagesPdf(pdf.bytes, name, pdf.password)
  const { pageCount } = await engine.call('sourceInfo', built)
  return { ...pdf, bytes: built, password: '', pageCount }
}
