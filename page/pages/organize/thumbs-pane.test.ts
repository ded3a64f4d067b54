// The pane of thumbnails in the real program.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { RenderOptions } from '../../../engine/types'
import { testFolder } from '../../../host/testing'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'

const folder = testFolder()
const file = join(folder, 'pages.pdf')
writeFileSync(file, await makePdf(Array(12).fill({ text: ['Pears'] })))

const { page } = await openProgram([file])

/** Waits until every thumbnail has its picture and nothing more is being drawn. */
const allDrawn = () =>
  page.waitForFunction(() => {
    const doc = window.__vellumora.doc
    const shown = document.querySelectorAll('.thumb').length
    return shown > 2 && doc?.thumbs.size === shown && !doc.queue.running
  })

test('each thumbnail is drawn once', async () => {
  await allDrawn()
  const asked = await page.evaluateHandle(() => {
    const doc = window.__vellumora.doc!
    const { worker } = doc.engine
    const send = worker.postMessage.bind(worker)
    const pages: number[] = []
    worker.postMessage = (request, transfer) => {
      const [, page, options] = request.args as [string, number, RenderOptions]
      // The viewer's pictures are larger, and that of the recent list has no fields.
      if (request.op === 'bitmap' && options.scale < 0.4 && options.forms) pages.push(page)
      send(request, transfer)
    }
    doc.thumbs.clear()
    doc.touch()
    return pages
  })
  await allDrawn()
  const pages = await asked.jsonValue()
  assert.ok(pages.length > 2, `${pages}`)
  assert.deepEqual(pages, [...new Set(pages)])
})

test('the window goes on when the pane redraws for a document that was just closed', async () => {
  await allDrawn()
  await page.evaluate(async () => {
    const app = window.__vellumora
    const list = document.querySelector('.thumbs')!
    await app.closeDoc(app.doc!, false)
    // The pane stays until the window's next frame.
    list.dispatchEvent(new Event('scroll'))
  })
  await page.waitForSelector('.start-page', { timeout: 10_000 })
})
