import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { click } from '../../../tests/gestures'
import { makePdf } from '../../../tests/pdf'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import { answering, openFile } from '../../protect/testing'
import { waitsForTool } from '../../viewer/tools/tools'
import { barcodePdf } from './barcodes'
import './commands'

after(() => {
  for (const doc of app.docs) doc.dispose()
})

test('a click that comes before the tool has loaded places the code', async () => {
  const doc = (await openFile(await makePdf([{}])))!
  answering({ ...(await barcodePdf('code39', 'A')), label: 'barcode' })
  const placing = run('barcode-add')
  // The dialog has closed.
  await Promise.resolve()
  let clicked: Promise<unknown> | undefined
  const press = () => {
    clicked = click(doc, [300, 300])
  }
  assert.ok(waitsForTool(press, true))
  await placing
  await clicked
  assert.deepEqual(
    doc.undoStack.map(({ label }) => label),
    ['Add barcode']
  )
})
