// The help names buttons; each must be there. The sample must be the form that it says it is.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { FieldWidget } from '../../../engine/types'
import { startPage } from '../../../tests/page'
import { app } from '../../core/app'
import { CMDS, enrichCommands } from '../../core/commands'
import { FULL_RIBBON, type RibbonItem, TABS } from '../../window/ribbon/ribbon-layout'
import '../../window/features'
import { HELP_TOPICS } from './help-topics'
import { openSample } from './sample-pdf'

// Both calls come before the label set is built, because that happens while the module loads and
// reads CMDS at once, not inside a test.
startPage()
enrichCommands()

/**
 * A ribbon item comes in three shapes: a bare command id, a menu with the ids inside it, or an id
 * with a label of its own. A menu yields its own name and the label of each command in it, so the
 * help may name either. An item with its own label yields that and the command's label. An id that
 * CMDS lacks gives undefined, which is why the return type allows it.
 */
const labelsOf = (item: RibbonItem): (string | undefined)[] => {
  if (typeof item === 'string') return [CMDS.get(item)?.label]
  if ('menu' in item) return [item.menu, ...item.ids.map(id => CMDS.get(id)?.label)]
  return [item.label, CMDS.get(item.id)?.label]
}
/**
 * Starts with the one File entry that the help may name; the loop below adds the rest from the
 * ribbon, as "Tab title > label".
 */
const buttons = new Set(['File > Options'])
// Goes by TABS, so the titles are those that the ribbon shows, while FULL_RIBBON is looked up by
// id. A tab without a layout adds nothing. The flat() is needed because a group's items can be
// nested in arrays.
for (const [id, title] of TABS)
  for (const item of (FULL_RIBBON[id] ?? []).flatMap(({ items }) => items.flat()))
    for (const label of labelsOf(item)) buttons.add(`${title} > ${label}`)

for (const [, title, paragraphs] of HELP_TOPICS)
  test(`"${title}" names only buttons that exist`, () => {
    // The titles go into the pattern unescaped, so one with a character that is special in a
    // regular expression would need escaping first. "Fill & Sign" has none.
    const tabs = [...TABS.map(([, name]) => name), 'File'].join('|')
    for (const text of paragraphs)
      for (const { index } of text.matchAll(new RegExp(`\\b(${tabs}) > `, 'g'))) {
        // Prose does not mark where a label ends, so the rest of the paragraph is kept from the
        // tab name on and must start with a known button. "Home > Hand) drags the page" passes
        // because it starts with "Home > Hand". The same text is the failure message, which shows
        // the name that was not found.
        const named = text.slice(index)
        assert.ok(
          [...buttons].some(button => named.startsWith(button)),
          named
        )
      }
  })

test('the sample opens unchanged, with the form that its first page speaks of', async () => {
  // openSample may give null; the assertion that follows would then throw on doc.name and fail the
  // test.
  const doc = (await openSample())!
  assert.deepEqual([doc.name, doc.count, doc.dirty], ['Welcome to Vellumora.pdf', 2, false])
  // Pages count from 0 here, so 1 is the second page, the one with the form. The cast holds as
  // long as that page carries form fields and no other annotations. The names must come in the
  // order in which samplePdf adds the fields: the three text fields, then the check box.
  const fields = (await doc.annots(1)).map(annot => (annot as FieldWidget).field.name)
  assert.deepEqual(fields, ['name', 'email', 'color', 'agree'])
  assert.equal(app.doc, doc)
})
