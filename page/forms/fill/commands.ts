// The commands, the page layer and the pane for filling in a form.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import type { Doc } from '../../core/document/doc'
import { endTyping } from '../../core/document/typing'
import { lazy } from '../../core/lazy'
import { firstOf } from '../../core/util'
import { registerLayer } from '../../viewer/overlay/layers'
import { registerPane } from '../../viewer/panes/panes'

registerLayer({
  id: 'fields',
  shows: ({ doc, annots, pointing }) =>
    pointing && !doc.designForms && annots.some(annot => 'field' in annot),
  Show: lazy(async () => (await import('./field-layer')).FieldLayer)
})

registerPane(
  'fields',
  lazy(async () => (await import('./fields-pane')).FieldsPane)
)

/** Says so when it has none. */
async function hasFields(doc: Doc): Promise<boolean> {
  await endTyping(doc)
  const fields = await doc.engine.call('fieldAnswers', doc.id)
  if (!fields.length) (await import('../data/answers')).tellNoFields()
  return fields.length > 0
}

defs([
  {
    id: 'form-clear',
    label: 'Clear form',
    icon: 'eraser',
    tab: 'Forms',
    tip: 'Empty every field.',
    act: 'fill',
    filePages: 'form',
    async run() {
      const doc = app.doc!
      if (!(await hasFields(doc))) return
      const question = 'Empty every field in this PDF? You can Undo this.'
      if (!(await app.confirm('Clear the form?', question, 'Clear'))) return
      const kept = await (await import('../logic/values')).clearForm(doc)
      const named = firstOf(kept, 3)
      if (kept.length) app.toast(`The form is cleared. Read-only fields keep their text: ${named}.`)
    }
  },
  {
    id: 'form-flatten',
    label: 'Flatten form',
    icon: 'layers-2',
    tab: 'Forms',
    tip: 'Make the filled-in values part of the page; the fields go away.',
    act: 'modify',
    filePages: 'form',
    async run() {
      const doc = app.doc!
      if (!(await hasFields(doc))) return
      const warning =
        'The values stay on the pages but can no longer be changed, and the fields are removed. You can Undo this until you close the file.'
      if (!(await app.confirm('Flatten the form?', warning, 'Flatten'))) return
      await (await import('../logic/values')).flattenForm(doc)
      app.toast('The form is flattened.', 'ok')
    }
  }
])
