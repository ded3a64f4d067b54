import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openProgram } from '../../tests/window'

test('text, formatted text and a picture are copied together and pasted again', async () => {
  const { page } = await openProgram()
  const pasted = await page.evaluate(async () => {
    const { velm } = window
    const canvas = new OffscreenCanvas(3, 2)
    canvas.getContext('2d')
    const image = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())
    await velm.writeClipboard({ text: 'Grüße', html: '<b>Grüße</b>', image })
    const all = await velm.readClipboard()
    const picture = await createImageBitmap(new Blob([all.image as Uint8Array<ArrayBuffer>]))
    await velm.writeClipboard({ text: 'only text' })
    const { text, html, image: none } = await velm.readClipboard()
    return [all.text, all.html, picture.width, picture.height, text, html, none ?? null]
  })
  assert.deepEqual(pasted, ['Grüße', '<b>Grüße</b>', 3, 2, 'only text', '', null])
})
