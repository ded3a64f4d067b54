/*
 * Renders a page whose only object, a black form XObject, sets its own full opacity inside, and
 * checks that an alpha given to the form still fades it, both in the engine and in pdftoppm's
 * rendering of the saved file.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { judgeBytes, needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { OPS } from '../../ops'
import { startDocuments } from '../../testing'

test('a form XObject that sets its own alpha fades as a whole', needs('pdftoppm'), async () => {
  const docs = await startDocuments()
  const pdf = await makePdf([{ size: [10, 10] }], doc => {
    const { context } = doc
    const form = context.flateStream('/Solid gs 0 0 10 10 re f', {
      Subtype: 'Form',
      BBox: [0, 0, 10, 10],
      Resources: { ExtGState: { Solid: { ca: 1 } } }
    })
    const { node } = doc.getPage(0)
    const name = node.newXObject('Fm', context.register(form))
    node.addContentStream(context.register(context.stream(`${name} Do`)))
  })
  OPS.open(docs, 'a', pdf)
  // The second replaces the first.
  for (const alpha of [64, 153]) {
    OPS.setObjectsAlpha(docs, 'a', 0, [0], alpha)
    const [own] = OPS.render(docs, 'a', 0, { scale: 1 }).data
    // The gray image ends in 100 bytes for 10 by 10 pixels, so -45 lies near the middle. Alpha 153
    // over white gives 102; multiplied with the earlier 64 it would give about 217.
    const other = judgeBytes('pdftoppm', '-gray', '-r', '72', OPS.save(docs, 'a')).at(-45)!
    for (const gray of [own, other]) assert.ok(Math.abs(gray - (255 - alpha)) < 3, `${gray}`)
  }
})
