// A signature field and a date field for each person who is to sign, at the end of the document.
import { POPUP } from '../../../common/annot-subtypes'
import { OBJECT } from '../../../common/page-objects'
import type { Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { mayBreakSignatures } from '../../core/document/permissions'
import { fromE } from '../../core/util'
import { claimName, createField, takenNames } from '../fields/new-fields'

const ROW_HEIGHT = 70
const BELOW_TEXT = 30
/** Where the rows start on a page of their own. */
const TOP = 72
/** The page's margin, and some air above it. */
const KEPT_FREE = 36 + 20
/** On a narrower page the row shrinks to fit. */
const ROW_WIDTH = 458
const LABEL_SIZE = 9
/** In ems, on the wide side. */
const LETTER_WIDTH = 0.55

/** Answers the number of signature boxes added. */
export async function prepareForSigning(doc: Doc, given: string[]): Promise<number> {
  const names = given.map(name => name.trim()).filter(Boolean)
  if (!names.length) return 0
  const consequence = 'Adding boxes changes its pages, so the signatures will no longer be valid.'
  if (!(await mayBreakSignatures(doc, consequence))) return 0
  const last = doc.undoStack.at(-1)
  try {
    await addRows(doc, names)
  } finally {
    // One Undo takes all of it back, also when it has stopped halfway.
    const steps = doc.undoStack.slice(doc.undoStack.indexOf(last!) + 1)
    for (const _ of steps.slice(1)) doc.mergeLastSteps('Add signature boxes')
  }
  return names.length
}

async function addRows(doc: Doc, names: string[]): Promise<void> {
  const { w, h, unit } = doc.pages[doc.count - 1]
  const taken = await takenNames(doc)
  let y = (await lowestContent(doc, doc.count - 1)) + BELOW_TEXT
  for (const [at, name] of names.entries()) {
    // The boxes stay together on one page when they can.
    const rows = at ? 1 : names.length
    if (y + rows * ROW_HEIGHT > h - KEPT_FREE) {
      const addPage = () => doc.engine.call('insertBlank', doc.id, doc.count, w, h, 1, unit)
      await doc.change('Add signing page', addPage)
      y = Math.min(TOP, h / 4)
    }
    await addRow(doc, name, y, taken)
    y += ROW_HEIGHT
  }
}

/** The bottom edge of all that the page shows: a scan has no text, and the boxes would hide it. */
async function lowestContent(doc: Doc, page: number): Promise<number> {
  const [objects, annots] = await Promise.all([
    doc.engine.call('objects', doc.id, page),
    doc.annots(page)
  ])
  const hasText = objects.some(({ type }) => type === OBJECT.text)
  // Beside text, a path is a frame or the page's background; without any, it may be outlined text.
  const content = objects
    .filter(({ type }) => type !== OBJECT.path || !hasText)
    .map(({ box }) => box)
  const marks = annots.filter(({ type }) => type !== POPUP).map(({ rect }) => fromE(rect))
  return [...content, ...marks].reduce((lowest, { y, h }) => Math.max(lowest, y + h), 0)
}

async function addRow(doc: Doc, signer: string, y: number, taken: Set<string>): Promise<void> {
  const page = doc.count - 1
  const scale = Math.min(1, doc.pages[page].w / ROW_WIDTH)
  const signature = { x: 72 * scale, y, w: 220 * scale, h: 44 }
  const date = { x: 312 * scale, y: y + 22, w: 110 * scale, h: 20 }
  const addLabel = (text: string, { x, w }: Rect) => {
    // A name with its titles mustn't run into the next label.
    const size = Math.min(LABEL_SIZE, w / (LETTER_WIDTH * text.length))
    const label = { lines: [{ text, x, y: y + 56 }], font: 'Helvetica', size, color: '#444444' }
    return doc.engine.call('addText', doc.id, page, label)
  }
  const addLabels = async () => {
    await addLabel(signer, signature)
    await addLabel('Date', date)
  }
  await createField(doc, page, 'sig', signature, { name: freeName(taken, `Signature ${signer}`) })
  await doc.change('Add date field', addLabels, [page])
  await createField(doc, page, 'date', date, { name: freeName(taken, `Date ${signer}`) })
}

/** A period would make the field the child of another, and a taken name one more widget of that field. */
function freeName(taken: Set<string>, wanted: string): string {
  return claimName(taken, wanted.replace(/[.\s]+/g, ' ').trim())
}
