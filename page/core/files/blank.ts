// New documents with blank pages.
import { app } from '../app'
import type { Doc } from '../document/doc'
import { PAPER, type PaperName } from '../util'

/** The bytes of a new PDF with blank pages; sizes in points. */
export async function blankPdf(width = 612, height = 792, pages = 1): Promise<Uint8Array> {
  const { PDFDocument } = await import('@cantoo/pdf-lib')
  const pdf = await PDFDocument.create()
  pdf.setProducer('Vellumora (Tindlecraft)')
  pdf.setCreator('Vellumora')
  for (let page = 0; page < pages; page++) pdf.addPage([width, height])
  return pdf.save()
}

let blanks = 0

/** Opens a new document with one blank page; paper without a known name is Letter. */
export async function newBlank(paper = 'Letter', landscape = false): Promise<Doc | null> {
  const [width, height] = Object.hasOwn(PAPER, paper) ? PAPER[paper as PaperName] : PAPER.Letter
  const bytes = await (landscape ? blankPdf(height, width) : blankPdf(width, height))
  const doc = await app.openBytes(bytes, `Untitled ${++blanks}.pdf`)
  if (!doc) return null
  doc.dirty = true
  doc.touch()
  return doc
}
