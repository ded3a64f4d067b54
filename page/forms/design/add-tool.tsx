// The tool "Add field": a drag draws a field, a click puts one of the usual size.
import type { Rect } from '../../../engine/types'
import { app } from '../../core/app'
import { attempt } from '../../core/job'
import { clamp } from '../../core/util'
import { ctl } from '../../viewer/controller'
import { boxTool, type Drag } from '../../viewer/tools/box-tool'
import { registerTool, setTool } from '../../viewer/tools/tools'
import { adding, FIELD_KINDS } from '../fields/field-kinds'
import { createField, USUAL_CHOICES } from '../fields/new-fields'
import { SMALLEST_FIELD } from './arranging'
import { boxesOn, select, setDesigning } from './boxes'
import './design-tool'
import { fieldOutlines } from './field-outlines'

const drawing = boxTool({
  id: 'field-add',
  clickPlaces: true,
  label: 'Add field',
  cls: 'tool-cross',
  look: 'new-field-frame',
  hint() {
    const label = FIELD_KINDS[adding.kind].label.toLowerCase()
    const hint = `Drag to draw the ${label}, or click for the usual size.`
    return adding.kind === 'radio'
      ? `${hint} Buttons you add one after another form one group.`
      : hint
  },
  activate: () => setDesigning(true),
  deactivate: () => setDesigning(false),
  done(rect, _, drag) {
    last = last.then(() => attempt(() => add(rect, drag), 'Vellumora could not add the field.'))
    return last
  }
})

/** One after another: a radio button has to know the group that the click before it began. */
let last = Promise.resolve()

registerTool({
  ...drawing,
  overlay: (doc, page, ppp) => (
    <>
      {fieldOutlines(boxesOn(doc, page), ppp)}
      {drawing.overlay!(doc, page, ppp)}
    </>
  )
})

async function add(drawn: Rect, { doc, page, from }: Drag): Promise<void> {
  const { kind } = adding
  const usual = FIELD_KINDS[kind]
  const sheet = doc.pages[page]
  const isClick = Math.min(drawn.w, drawn.h) < SMALLEST_FIELD
  const box = isClick ? { ...usual, x: from.x, y: from.y - usual.h / 2 } : drawn
  const [w, h] = [Math.min(box.w, sheet.w), Math.min(box.h, sheet.h)]
  const rect = { x: clamp(box.x, 0, sheet.w - w), y: clamp(box.y, 0, sheet.h - h), w, h }
  const options = kind === 'combo' || kind === 'list' ? await askChoices(usual.label) : undefined
  if (options?.length === 0) return
  const id = await createField(doc, page, kind, rect, { options })
  const isStillChosen = app.ui.tool === 'field-add' && adding.kind === kind
  if (!id || !isStillChosen || kind === 'radio') return
  // The new field is ready to be moved, resized or opened with Enter.
  setTool('form-design')
  select(doc, page, [id])
  ctl(doc)?.el?.focus({ preventScroll: true })
}

async function askChoices(title: string): Promise<string[]> {
  const usual = USUAL_CHOICES.join('\n')
  const text = await app.prompt(title, 'The choices, one per line:', usual, { multiline: true })
  return (text ?? '').split('\n').flatMap(line => line.trim() || [])
}
