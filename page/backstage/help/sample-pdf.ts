// A PDF to try things on: a page of hints, and a small form.

import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'

/**
 * Each entry is drawn as one line and is not wrapped, so a longer sentence has to be broken by
 * hand, as the last three entries are. An empty string draws nothing but still takes up a line,
 * which makes the gaps. The built-in Helvetica covers only Western European characters, and
 * drawText throws on others.
 */
const LINES = [
  'This sample is yours to try things on. Nothing here is saved unless you save it.',
  '',
  'Read: scroll, zoom with Ctrl and the mouse wheel, or press F5 to present.',
  'Comment: on the Comment tab, highlight these words, or add a sticky note.',
  'Edit: on the Edit tab, click Edit text & pictures, then double-click this line.',
  'Pages: on the Pages tab, rotate, move, add or delete pages.',
  'Fill & Sign: fill in the form on the next page and sign it.',
  'Convert: turn this PDF into Word, Excel or pictures, or make PDFs from files.',
  'Protect: add a password, or black out words for good with Redact.',
  '',
  'Press Alt to see a letter for every tab and button. Press F1 for help with',
  'whatever button the pointer is over. Or type what you want to do in the box',
  'at the top of the window.'
]
/**
 * The first item is the field's name inside the PDF, which the test compares; the second is what
 * people read, both as the label on the page and as the field's description.
 */
const FIELDS = [
  ['name', 'Your name'],
  ['email', 'Email'],
  ['color', 'Favorite color']
] as const
/**
 * In points, 72 to the inch: 612 / 72 = 8.5 and 792 / 72 = 11 inches. PDF measures y from the
 * bottom edge, so larger values stand higher on the page.
 */
const LETTER: [number, number] = [612, 792]

async function samplePdf(): Promise<Uint8Array> {
  // Imported here and not at the top, so the PDF library is loaded only when somebody opens the
  // sample.
  const { PDFDocument, PDFHexString, PDFName, rgb, StandardFonts } = await import('@cantoo/pdf-lib')
  const pdf = await PDFDocument.create()
  pdf.setTitle('Welcome to Vellumora')
  pdf.setAuthor('Tindlecraft')
  pdf.setLanguage('en-US')
  const font = await pdf.embedFont(StandardFonts.Helvetica)
  const bold = await pdf.embedFont(StandardFonts.HelveticaBold)
  const [ink, accent] = [rgb(0.12, 0.12, 0.14), rgb(0.71, 0.09, 0.23)]

  const first = pdf.addPage(LETTER)
  first.drawText('Welcome to Vellumora', { x: 72, y: 700, size: 28, font: bold, color: accent })
  // Lines go down 22 points at a time from 650. The 13th and last has at = 12 and stands at 650 -
  // 264 = 386, well above the bottom edge.
  LINES.forEach((line, at) => {
    first.drawText(line, { x: 72, y: 650 - 22 * at, size: 13, font, color: ink })
  })

  const second = pdf.addPage(LETTER)
  const write = (text: string, x: number, y: number) =>
    second.drawText(text, { x, y, size: 12, font, color: ink })
  second.drawText('A form to fill in', { x: 72, y: 700, size: 22, font: bold, color: accent })
  const form = pdf.getForm()
  // Rows are 50 points apart: the labels stand at 640, 590 and 540. Each box starts 8 points below
  // its label's baseline and is 22 high, so the first reaches from 632 to 654 and the text sits in
  // the middle of it. A fourth row would land at 490, where the check box is.
  FIELDS.forEach(([name, label], row) => {
    write(label, 72, 640 - 50 * row)
    const field = form.createTextField(name)
    // TU is the description that PDF readers show as a tooltip and that screen readers speak in
    // place of the bare field name. It is written straight into the field's dictionary, as a hex
    // string that can hold any Unicode text.
    field.acroField.dict.set(PDFName.of('TU'), PDFHexString.fromText(label))
    field.addToPage(second, { x: 200, y: 632 - 50 * row, width: 300, height: 22, borderWidth: 1 })
  })
  write('I agree to try Vellumora', 98, 490)
  // The box reaches from x 72 to 88 and from y 487 to 503, so the text drawn at 98, 490 stands
  // just to its right.
  const agree = form.createCheckBox('agree')
  agree.addToPage(second, { x: 72, y: 487, width: 16, height: 16, borderWidth: 1 })
  write('Sign here:', 72, 420)
  second.drawLine({
    start: { x: 150, y: 418 },
    end: { x: 420, y: 418 },
    thickness: 0.8,
    color: ink
  })
  form.updateFieldAppearances(font)
  return pdf.save()
}

/** Closing it asks nothing unless it was changed. */
export async function openSample(): Promise<Doc | null> {
  // The file name is given here because the PDF exists only as bytes in memory, with no path to
  // take one from.
  const doc = await app.openBytes(await samplePdf(), 'Welcome to Vellumora.pdf')
  // When no document came of it, null goes on to the caller, and there is nothing to mark as
  // unchanged.
  if (!doc) return null
  // Cleared before touch() runs. The test relies on the flag still being false when this function
  // returns.
  doc.dirty = false
  doc.touch()
  return doc
}
