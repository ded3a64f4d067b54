// What only a browser's worker can do: encoding pictures, and reporting progress on the way.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { imagesOn } from '../engine/images/images'
import { OPS } from '../engine/ops'
import { startDocuments } from '../engine/testing'
import { testFolder } from '../host/testing'
import type { AppStore } from '../page/core/app'
import { makePdf } from './pdf'
import { makePng } from './picture-files'
import { openProgram } from './window'

declare global {
  interface Window {
    __vellumora: AppStore
  }
}

const folder = testFolder()
const file = join(folder, 'picture.pdf')
writeFileSync(
  file,
  await makePdf([{ size: [200, 200] }], async doc => {
    // A smooth change from red to green, with a little noise that packs badly.
    const picture = makePng(600, 600, (x, y) => [240 - x / 3, x / 3, (x * y) % 7])
    doc.getPage(0).drawImage(await doc.embedPng(picture), { width: 200, height: 200 })
  })
)

const { page } = await openProgram([file])
await page.waitForSelector('.page:not([data-blank])')
const docs = await startDocuments()
after(() => docs.closeAll())

/** Runs the operation on the open document; what it reports, and how the page looks then. */
async function run(op: 'compress' | 'grayscale', ...args: [] | [ppi: number, quality: number]) {
  const { saved, ...report } = await page.evaluate(
    async (op, args) => {
      const { engine, id } = window.__vellumora.doc!
      const steps: number[][] = []
      const addStep = (done: number, total: number) => steps.push([done, total])
      const result = await engine.withProgress(op, addStep, id, ...args)
      return { steps, result, saved: [...(await engine.call('save', id))] }
    },
    op,
    args
  )
  docs.open('doc', new Uint8Array(saved))
  const { w, data } = OPS.render(docs, 'doc', 0, { scale: 1 })
  const colorAt = (x: number) => [...data.subarray((100 * w + x) * 4, (100 * w + x) * 4 + 3)]
  const [{ px, filter }] = imagesOn(docs.get('doc'), 0)
  return { ...report, px, filter, left: colorAt(5), right: colorAt(195) }
}

const near = (color: number[], wanted: number[]) =>
  assert.ok(
    color.every((part, i) => Math.abs(part - wanted[i]) < 12),
    `${color} is not ${wanted}`
  )

test('a picture is made smaller in the worker, and keeps its colours', async () => {
  const { steps, px, filter, left, right } = await run('compress', 72, 0.8)
  assert.deepEqual([steps, px, filter], [[[1, 1]], [200, 200], 'DCTDecode'])
  near(left, [235, 5, 3])
  near(right, [45, 195, 3])
})

test('then it turns grey', async () => {
  const { result, left, right } = await run('grayscale')
  assert.match(JSON.stringify(result), /"hadColor":true.*"picture":0/)
  near(left, [74, 74, 74])
  near(right, [128, 128, 128])
})
