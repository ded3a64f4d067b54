// Large files show before all of them is read, in the real program.
import assert from 'node:assert/strict'
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { toBytes } from '../../../engine/file/pdf-syntax'
import { testFolder } from '../../../host/testing'
import { scanOf } from '../../../tests/scan-pdf'
import { openProgram } from '../../../tests/window'
import type { saveDoc } from './saving'

declare global {
  interface Window {
    __vellumoraSave: typeof saveDoc
  }
}

const folder = testFolder()
const scan = scanOf(8)
/** Saved in parts. */
const larger = scanOf(14)
const program = await openProgram()

function put(name: string, file: Uint8Array): string {
  const path = join(folder, name)
  writeFileSync(path, file)
  return path
}

test('a large file can be changed and saved as soon as it shows', async () => {
  const path = put('scan.pdf', larger)
  const saved = await program.page.evaluate(async path => {
    const app = window.__vellumora
    const opening = app.openPath(path)
    while (!app.doc) await new Promise(done => setTimeout(done, 5))
    const { doc } = app
    const isArriving = doc.engine.arrival !== null
    await doc.change('Turn page', () => doc.engine.call('rotatePages', doc.id, [7], 1), [7])
    const result = await window.__vellumoraSave(doc)
    await opening
    await app.closeDoc(doc, false)
    return { isArriving, result }
  }, path)
  assert.deepEqual(saved, { isArriving: true, result: true })
  const file = readFileSync(path)
  assert.ok(file.length > 0.99 * larger.length)
  assert.ok(file.includes('/Rotate 90'))
})

test('the recovery copy of a large file has its changes', async () => {
  await program.page.evaluate(
    async path => {
      const app = window.__vellumora
      const doc = (await app.openPath(path))!
      await doc.change('Turn page', () => doc.engine.call('rotatePages', doc.id, [7], 1), [7])
      dispatchEvent(new Event('blur'))
    },
    put('copied.pdf', larger)
  )
  await program.page.waitForFunction(() => {
    const { doc } = window.__vellumora
    return doc!.recoverVer === doc!.edits
  })
  const copies = join(program.userData, 'recovery')
  const name = readdirSync(copies).find(name => name.endsWith('.pdf'))!
  const copy = readFileSync(join(copies, name))
  assert.ok(copy.length > 0.99 * larger.length)
  assert.ok(copy.includes('/Rotate 90'))
  await program.page.evaluate(() => window.__vellumora.closeDoc(window.__vellumora.doc!, false))
})

test('work on a large file whose disk was pulled out outlives an engine that stops, and is saved elsewhere', async () => {
  program.expectError(/stopped on pulled\.pdf/)
  const path = put('pulled.pdf', larger)
  const elsewhere = join(folder, 'elsewhere.pdf')
  await program.page.evaluate(async path => {
    const { openParts } = window.velm
    const asFar = async (path: string) => {
      const place = await openParts(path)
      return place && { ...place, isFar: true }
    }
    window.__velmTest = { openParts: asFar } as Partial<typeof window.velm> as typeof window.velm
    const doc = (await window.__vellumora.openPath(path))!
    await doc.change('Turn page', () => doc.engine.call('rotatePages', doc.id, [7], 1), [7])
  }, path)
  await program.page.waitForFunction(() => window.__vellumora.doc!.kept.isCurrent)
  rmSync(path)
  const isSaved = await program.page.evaluate(async elsewhere => {
    const doc = window.__vellumora.doc!
    const { engine } = doc
    engine.crashed('Test')
    while (doc.engine === engine) await new Promise(done => setTimeout(done, 5))
    const isSaved = await window.__vellumoraSave(doc, elsewhere)
    await window.__vellumora.closeDoc(doc, false)
    window.__velmTest = undefined
    return isSaved
  }, elsewhere)
  assert.ok(isSaved)
  assert.ok(readFileSync(elsewhere).includes('/Rotate 90'))
})

test('damage that shows only once a large file is there is repaired', async () => {
  // The object of page 7 stands elsewhere than the cross-reference table says.
  const file = scan.slice()
  const at = Buffer.from(file).indexOf('\n16 0 obj') + 1
  const entry = String(at).padStart(10, '0')
  file.set(toBytes(String(at + 9).padStart(10, '0')), Buffer.from(file).lastIndexOf(entry))
  const found = await program.page.evaluate(
    async path => {
      const app = window.__vellumora
      const doc = (await app.openPath(path))!
      const { pages } = doc
      await app.closeDoc(doc, false)
      return pages.map(({ objectNumber }) => objectNumber)
    },
    put('damaged.pdf', file)
  )
  assert.deepEqual(found, [4, 6, 8, 10, 12, 14, 16, 18])
})

test('nothing is taken of a large file that another program has written into', async () => {
  const path = put('changing.pdf', scan)
  const ask = (address: string) =>
    program.page.evaluate(async address => {
      const answer = await fetch(`${address}?from=9&to=20`)
      return [answer.status, (await answer.arrayBuffer()).byteLength]
    }, address)
  const { address } = (await program.page.evaluate(path => window.velm.openParts(path), path))!
  assert.deepEqual(await ask(address), [200, 11])
  program.expectError(/status of 410 .*\/parts\//)
  program.expectError(/status of 404 .*\/parts\//)
  writeFileSync(path, scan.toReversed())
  assert.deepEqual(await ask(address), [410, 0])
  await program.page.evaluate(address => window.velm.closeParts(address), address)
  assert.deepEqual(await ask(address), [404, 0])
})
