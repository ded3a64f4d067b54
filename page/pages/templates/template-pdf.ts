// Makes a PDF of template pages. Its fields are written as plain dictionaries: the library's form
// classes compare every new name with all others, and 200 invoices have 10,000.
import {
  type PDFContext,
  PDFDocument,
  PDFName,
  type PDFRef,
  PDFString,
  StandardFonts
} from '@cantoo/pdf-lib'
import type { Job } from '../../core/job'
import { clamp, PAPER, type PaperName } from '../../core/util'
import { Sheet, type SheetField } from './sheet'
import { TEMPLATES, type TemplateId } from './templates'

interface TemplateOptions {
  paper?: PaperName
  pages?: number
  /** A calendar begins with this date's month. */
  month?: Date
}

const MAX_PAGES = 200
const FIELD_BACKGROUND = [0.95, 0.97, 1]
/** ISO 32000-1, tables 165 and 228. */
const [PRINT, MULTILINE] = [4, 1 << 12]
const TEXT_LOOK = '/Helv 11 Tf 0 g'

export async function templatePdf(
  id: TemplateId,
  { paper = 'Letter', pages = 1, month = new Date() }: TemplateOptions = {},
  job?: Job
): Promise<Uint8Array> {
  const [, , , draw] = TEMPLATES.find(([one]) => one === id)!
  const [w, h] = PAPER[paper] ?? PAPER.Letter
  const count = clamp(Math.round(pages), 1, MAX_PAGES)
  const pdf = await PDFDocument.create()
  const { context } = pdf
  const regular = await pdf.embedFont(StandardFonts.Helvetica)
  const bold = await pdf.embedFont(StandardFonts.HelveticaBold)
  const resources = context.register(context.obj({ Font: { Helv: regular.ref, HeBo: bold.ref } }))
  /** Pages that look alike share their content stream. */
  const streams = new Map<string, PDFRef>()
  const fields: PDFRef[] = []
  for (let index = 0; index < count; index++) {
    job?.step(index, count)
    const suffix = count > 1 ? `_p${index + 1}` : ''
    const sheet = new Sheet(w, h, index, suffix, text => regular.encodeText(text).toString())
    draw(sheet, month)
    const content = sheet.operators.join('\n')
    if (!streams.has(content)) streams.set(content, context.register(context.flateStream(content)))
    const { node, ref } = pdf.addPage([w, h])
    node.set(PDFName.of('Contents'), streams.get(content)!)
    node.set(PDFName.of('Resources'), resources)
    const widgets = sheet.fields.map(field => widgetOf(context, field, ref))
    if (widgets.length) node.set(PDFName.of('Annots'), context.obj(widgets))
    fields.push(...widgets)
    // Lets the window draw, and hear Cancel.
    if (index % 20 === 19) await new Promise(resume => setTimeout(resume))
  }
  if (fields.length) {
    const DR = { Font: { Helv: regular.ref } }
    const form = context.obj({ Fields: fields, DR, DA: PDFString.of(TEXT_LOOK) })
    pdf.catalog.set(PDFName.of('AcroForm'), context.register(form))
  }
  return pdf.save({ updateFieldAppearances: false, objectsPerTick: 1000 })
}

/** A field that is its own widget annotation, with an appearance stream for every state. */
function widgetOf(context: PDFContext, { kind, name, rect }: SheetField, page: PDFRef): PDFRef {
  const [x, y, w, h] = rect
  // Never shared: readers write what is typed into the stream that is there.
  const appearance = (operators: string) =>
    context.register(
      context.stream(operators, {
        Type: 'XObject',
        Subtype: 'Form',
        BBox: [0, 0, w, h],
        Resources: {}
      })
    )
  const widget = {
    Type: 'Annot',
    Subtype: 'Widget',
    F: PRINT,
    P: page,
    T: PDFString.of(name),
    Rect: [x, y, x + w, y + h]
  }
  if (kind === 'check') {
    const box = `1 g 0 G 1 w 0.5 0.5 ${w - 1} ${h - 1} re B`
    const tick = '1.5 w 1 J 1 j 3 6.5 m 5.5 3.8 l 10 9.5 l S'
    return context.register(
      context.obj({
        ...widget,
        FT: 'Btn',
        V: 'Off',
        AS: 'Off',
        MK: { BC: [0, 0, 0], BG: [1, 1, 1] },
        BS: { W: 1 },
        AP: { N: { Off: appearance(box), Yes: appearance(`${box} ${tick}`) } }
      })
    )
  }
  return context.register(
    context.obj({
      ...widget,
      FT: 'Tx',
      Ff: kind === 'lines' ? MULTILINE : 0,
      DA: PDFString.of(TEXT_LOOK),
      MK: { BG: FIELD_BACKGROUND },
      BS: { W: 0 },
      AP: { N: appearance(`${FIELD_BACKGROUND.join(' ')} rg 0 0 ${w} ${h} re f /Tx BMC EMC`) }
    })
  )
}
