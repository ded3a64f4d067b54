// A signature field and a date field for each person who is to sign, at the end of the document.
import { WIDGET } from '../../../common/annot-subtypes'
import type { Doc } from '../../core/document/doc'
import { mayBreakSignatures } from '../../core/document/permissions'
import { Refusal } from '../../core/errors'
import { fromE } from '../../core/util'
import { createField, takenNames, uniqueName } from '../fields/new-fields'

const ROW_HEIGHT = 70
const BELOW_TEXT = 30
/** Where the rows start on a page of their own. */
const TOP = 72
/** The page's margin, and some air above it. */
const KEPT_FREE = 36 + 20
/** On a narrower page the row shrinks to fit. */
const ROW_WIDTH = 458
const HAS_BOX = 4

/** Answers the number of signature boxes added. */
export async function prepareForSigning(doc: Doc, given: string[]): Promise<number> {
  const names = given.map(name => name.trim()).filter(Boolean)
  if (!names.length) return 0
  if (doc.info?.encrypted) throw new Refusal('Remove the password first to add a signature field.')
  const consequence = 'Adding boxes changes its pages, so the signatures will no longer be valid.'
  if (!(await mayBreakSignatures(doc, consequence))) return 0
  const { w, h } = doc.pages[doc.count - 1]
  const taken = await takenNames(doc)
  let y = (await lowestContent(doc, doc.count - 1)) + BELOW_TEXT
  for (const [at, name] of names.entries()) {
    // The boxes stay together on one page when they can.
    const rows = at ? 1 : names.length
    if (y + rows * ROW_HEIGHT > h - KEPT_FREE) {
      const addPage = () => doc.engine.call('insertBlank', doc.id, doc.count, w, h)
      await doc.change('Add signing page', addPage)
      y = Math.min(TOP, h / 4)
    }
    await addRow(doc, name, y, taken)
    y += ROW_HEIGHT
  }
  return names.length
}

/** The bottom edge of the page's text and fields. */
async function lowestContent(doc: Doc, page: number): Promise<number> {
  const [{ boxes, flags }, annots] = await Promise.all([doc.text(page), doc.annots(page)])
  const widgets = annots.filter(({ type }) => type === WIDGET).map(({ rect }) => fromE(rect))
  return flags.reduce(
    (lowest, flag, i) =>
      flag & HAS_BOX ? Math.max(lowest, boxes[4 * i + 1] + boxes[4 * i + 3]) : lowest,
    Math.max(0, ...widgets.map(({ y, h }) => y + h))
  )
}

async function addRow(doc: Doc, signer: string, y: number, taken: Set<string>): Promise<void> {
  const page = doc.count - 1
  const scale = Math.min(1, doc.pages[page].w / ROW_WIDTH)
  const signature = { x: 72 * scale, y, w: 220 * scale, h: 44 }
  const date = { x: 312 * scale, y: y + 22, w: 110 * scale, h: 20 }
  const lines = [
    { text: signer, x: signature.x, y: y + 56 },
    { text: 'Date', x: date.x, y: y + 56 }
  ]
  const labels = { lines, font: 'Helvetica', size: 9, color: '#444444' }
  const addLabels = () => doc.engine.call('addText', doc.id, page, labels)
  await createField(doc, page, 'sig', signature, { name: freeName(taken, `Signature ${signer}`) })
  await doc.change('Add date field', addLabels, [page])
  await createField(doc, page, 'date', date, { name: freeName(taken, `Date ${signer}`) })
}

/** A period would make the field the child of another, and a taken name one more widget of that field. */
function freeName(taken: Set<string>, wanted: string): string {
  const name = wanted.replace(/[.\s]+/g, ' ').trim()
  if (taken.has(name)) return uniqueName(taken, `${name} `)
  taken.add(name)
  return name
}
