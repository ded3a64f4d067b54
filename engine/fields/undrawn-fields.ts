// Fields whose looks a file leaves to its readers: they came without an appearance stream, or their form says
// that theirs may be old.
import { FIELD_FLAGS } from '../../common/forms/form-types'
import { changeCatalog } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import type { PdfDict, PdfValue, Ref } from '../file/pdf-syntax'
import type { PdfEngine } from '../pdf-engine'
import {
  drawField,
  drawOffState,
  isMisshapen,
  lacksAppearance,
  nameStates
} from './field-appearance'
import { acroForm, isToggle, isTyped, textOf, type Widget } from './field-tree'
import { type FileForm, type Form, formIn } from './open-form'

/** ISO 32000-1, 12.7.2: the appearance streams of such a form needn't show its values. */
export const needsAppearances = (file: EditedFile): boolean =>
  file.resolve(acroForm(file).get('NeedAppearances')) === 'true'

/**
 * Gives an appearance stream to each field that came without a valid one, or only to the widgets that
 * `isWanted`. The readers would each draw it their own way, without formats or embedded fonts, or not at all.
 */
export function drawMissing(form: FileForm, isWanted: (widget: Widget) => boolean = () => true) {
  const { file, fields } = form
  const isStale = needsAppearances(file)
  for (const field of fields.values()) {
    if (isToggle(field)) nameStates(file, field)
    const lacksOne = (widget: Widget) =>
      lacksAppearance(form, field, widget) ||
      (isStale && (isTyped(field) || (isToggle(field) && isMisshapen(form, widget))))
    const wanted = field.widgets.filter(isWanted)
    const bare = wanted.filter(lacksOne)
    if (bare.length) drawField(form, field, bare)
    if (isStale && isToggle(field)) for (const widget of wanted) drawOffState(form, field, widget)
  }
}

/** The same question about one annotation, for which nobody has to read the whole form. */
export function isUndrawn(file: EditedFile, annot: PdfValue): boolean {
  const dict = file.dict(annot)
  if (dict.get('Subtype') !== '/Widget') return false
  const normal = file.dict(dict.get('AP')).get('N')
  if (!normal) return !isBlank(file, dict)
  // A button has an appearance stream for each state, and /AS says which one it is in.
  const isDrawn = file.stream(normal) || (file.dict(normal).size && dict.has('AS'))
  return !isDrawn || needsAppearances(file)
}

/** Most forms have many such fields, in boxes that are printed on the page. */
function isBlank(file: EditedFile, widget: PdfDict): boolean {
  if (['BG', 'BC'].some(key => file.dict(widget.get('MK')).has(key))) return false
  const [type, flags, value] = ['FT', 'Ff', 'V'].map(key => file.inherited(widget, key))
  const isBox = type === '/Tx' || (type === '/Ch' && !!(Number(flags) & FIELD_FLAGS.COMBO))
  return isBox && !textOf(file, value).trim()
}

/** The same for a document's whole form, which then does without NeedAppearances. */
export function completeAppearances(form: Form): void {
  const { file } = form
  // Whoever checks a signature would find every field changed.
  if (!needsAppearances(file) || form.doc.signatureFields().signatures.length) return
  drawAll(form)
}

function drawAll(form: FileForm): void {
  drawMissing(form)
  if (needsAppearances(form.file))
    changeCatalog(form.file, ['AcroForm'], dict => dict.delete('NeedAppearances'))
}

/** The same for a file from which pages are taken. */
export function drawUndrawn(engine: PdfEngine, file: EditedFile, pages: Ref[]): void {
  if (!acroForm(file).size) return
  const annots = pages.flatMap(page => file.list(file.dict(page).get('Annots')))
  if (annots.some(annot => isUndrawn(file, annot))) drawAll(formIn(engine, file, numbersOf(pages)))
}

/** The same for a file that gets pages with other fields: readers that obey the flag lose ticks and formats. */
export function dropNeedAppearances(engine: PdfEngine, file: EditedFile, pages: Ref[]): void {
  if (needsAppearances(file)) drawAll(formIn(engine, file, numbersOf(pages)))
}

const numbersOf = (pages: Ref[]) => pages.map(({ num }) => num)
