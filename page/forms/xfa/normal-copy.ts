// An XFA form as an ordinary one: its pages printed blank, with a field where each control was.
import { FIELD } from '../../../common/annot-subtypes'
import { FIELD_FLAGS, type FieldValue, type NewField } from '../../../common/forms/form-types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { withEngine } from '../../core/document/engine-client'
import { mustAllow } from '../../core/document/permissions'
import { openUnsaved } from '../../core/files/results'
import { attempt } from '../../core/job'
import { clamp } from '../../core/util'
import { staticPdf, withPaper } from './paper'
import { builtForm, type Control, controlsIn, isToggle, type XfaForm } from './xfa-form'

const ID = 'copy'
/** In points. */
const SMALLEST_CONTROL = 2
const TOGGLE_LOOK = { fill: '', border: '#333333', borderW: 0.75 }

const stemOf = (doc: Doc) => doc.name.replace(/\.pdf$/i, '')

/** "form1[0].Rows[1].Name[0]" becomes "form1.Rows.Name". */
const withoutIndices = (path: string) => path.replace(/\[\d+\]/g, '').replaceAll('\\.', '_')

function shapeOf(control: Control, page: Element): Pick<NewField, 'type' | 'rect' | 'look'> | null {
  const { left, top, width: w, height: h } = control.getBoundingClientRect()
  if (w < SMALLEST_CONTROL || h < SMALLEST_CONTROL) return null
  const corner = page.getBoundingClientRect()
  const rect = { x: left - corner.left, y: top - corner.top, w, h }
  if (isToggle(control)) {
    const side = Math.min(h, Math.max(w, 8), 14)
    return {
      type: control.type === 'radio' ? FIELD.RADIO : FIELD.CHECKBOX,
      rect: { x: rect.x, y: rect.y + (h - side) / 2, w: side, h: side },
      look: TOGGLE_LOOK
    }
  }
  const { fontSize, textAlign } = getComputedStyle(control)
  const size = clamp(Math.round(Number.parseFloat(fontSize) * 2) / 2 || 10, 6, 24)
  const align = Math.max(['left', 'center', 'right'].indexOf(textAlign), 0)
  const look = { fill: '', border: '', borderW: 0, size, align }
  if (!(control instanceof HTMLSelectElement)) return { type: FIELD.TEXT, rect, look }
  const opts = Array.from(control.options, ({ value, text }) => ({ value, label: text }))
  const type = control.multiple ? FIELD.LIST : FIELD.COMBO
  return { type, rect, look: { ...look, opts: opts.filter(({ value }) => value) } }
}

function flagsOf(control: Control): number {
  const { MULTILINE, MULTISELECT, READONLY, REQUIRED } = FIELD_FLAGS
  const kind = { textarea: MULTILINE, 'select-multiple': MULTISELECT }[control.type] ?? 0
  const isFixed = control.matches(':disabled, [readonly]')
  return kind | (isFixed ? READONLY : 0) | (control.required ? REQUIRED : 0)
}

/** The widgets of the copy, and the answers by field name. */
function xfaFieldBoxes(form: XfaForm) {
  return withPaper(form, 1, (_, boxes) => {
    const widgets: NewField[] = []
    const answers = new Map<string, FieldValue>()
    /** Controls of one kind that share their data become one field. */
    const names = new Map<string, string>()
    const counts = new Map<string, number>()
    for (const [page, box] of boxes.entries())
      for (const control of controlsIn(box)) {
        const [field, shape] = [form.fieldOf(control), shapeOf(control, box)]
        if (!field || !shape) continue
        const key = `${shape.type} ${field.dataId}`
        if (!names.has(key)) {
          const path = withoutIndices(field.path) || 'Field'
          const count = counts.get(path) ?? 0
          counts.set(path, count + 1)
          names.set(key, `${path}[${count}]`)
        }
        const name = names.get(key)!
        const tooltip = control.ariaLabel ?? undefined
        const fmt = form.scriptFormatOf(field)
        const own = { flags: flagsOf(control), state: field.on, scripts: fmt && { fmt } }
        widgets.push({ ...shape, ...own, name, page, tooltip })
        // Numbers are stored plain, and dates as they show.
        const answer = fmt?.kind === 'number' ? form.answerTo(field) : form.textFor(field)
        if (isToggle(control) ? control.checked : answer)
          answers.set(name, control.type === 'select-multiple' ? answer.split('\n') : answer)
      }
    return { widgets, answers }
  })
}

async function normalCopy(doc: Doc): Promise<Uint8Array> {
  const form = builtForm(doc)
  mustAllow(doc, 'copy')
  const blank = await staticPdf(form, true)
  const { widgets, answers } = await xfaFieldBoxes(form)
  return withEngine(async engine => {
    const { pageCount } = await engine.call('open', ID, blank)
    await engine.call(
      'addFields',
      ID,
      widgets.filter(({ page }) => page < pageCount)
    )
    await engine.call('fillFields', ID, answers)
    const title = doc.info?.metadata.title || stemOf(doc)
    await engine.call('setMetadata', ID, { title, producer: 'Vellumora', creator: 'Vellumora' })
    return engine.call('save', ID)
  })
}

export function makeNormalCopy(doc: Doc): Promise<void> {
  return attempt(async () => {
    const bytes = await app.working('Making a normal copy of the form', () => normalCopy(doc))
    if (!(await openUnsaved(bytes, `${stemOf(doc)} (normal copy).pdf`, doc))) return
    app.toast(
      'This copy is an ordinary PDF form: it works in any PDF program. Save it to keep it.',
      'ok'
    )
  }, 'Vellumora could not make a normal copy of this form.')
}
