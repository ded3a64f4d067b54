// Saving to what never answers, in the real program: a named pipe that nobody reads.
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { lstatSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../../host/testing'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'
import type { saveDoc, saveSigned } from './saving'

/**
 * Only types are imported from the saving code, so the test's own process never loads it; the
 * functions run in the page.
 */
declare global {
  interface Window {
    __vellumoraSave: typeof saveDoc
    __vellumoraMods: { signing(): Promise<{ saveSigned: typeof saveSigned }> }
  }
}

test('saves that hang hold up no other, and end with Cancel', {
  skip: process.platform === 'win32'
}, async () => {
  const folder = testFolder()
  // More than the threads that all file calls share.
  const names = ['a', 'b', 'c', 'd', 'e', 'f']
  const files = names.map(name => join(folder, `${name}.pdf`))
  // "a" gets no pipe: its ordinary save is the one that must get through.
  const pipes = names.slice(1).map(name => join(folder, `pipe-${name}.pdf`))
  for (const file of files) writeFileSync(file, await makePdf([{}]))
  // Opening a pipe to write blocks until somebody opens it to read, so these saves can't end by
  // themselves.
  execFileSync('mkfifo', pipes)
  const { page } = await openProgram(files)
  await page.waitForFunction(count => window.__vellumora.docs.length === count, {}, names.length)
  // Nothing here awaits the saves, or this call would hang with them. The pipes start at the
  // second document: pipe 0 belongs to docs[1], "b".
  await page.evaluate(paths => {
    for (const [i, path] of paths.entries())
      void window.__vellumoraSave(window.__vellumora.docs[i + 1]!, path)
  }, pipes)
  // All five must be under way first, or the save of "a" could slip through before they block
  // anything.
  await page.waitForFunction(
    count => window.__vellumora.sideTasks.length === count,
    {},
    pipes.length
  )

  const before = readFileSync(files[0]!)
  const saved = await page.evaluate(async () => {
    const doc = window.__vellumora.docs[0]!
    // Turning the page makes the new bytes differ, so the comparison below shows that the file was
    // really written.
    await doc.change('Turn page', () => doc.engine.call('rotatePages', doc.id, [0], 1))
    return window.__vellumoraSave(doc)
  })
  // A failed save answers false instead of throwing, so the answer itself has to be checked.
  assert.equal(saved, true)
  assert.notDeepEqual(readFileSync(files[0]!), before)

  for (const _ of pipes) await page.locator('.notice ::-p-text(Cancel)').click()
  await page.waitForFunction(() => !window.__vellumora.sideTasks.length)
  // A cancelled save mustn't have put an ordinary file in the pipe's place.
  assert.ok(pipes.every(pipe => lstatSync(pipe).isFIFO()))
})

test('a signed file that nobody could open replaces nothing', async () => {
  const path = join(testFolder(), 'a.pdf')
  writeFileSync(path, await makePdf([{}]))
  const before = readFileSync(path)
  const { page } = await openProgram([path])
  await page.waitForFunction(() => window.__vellumora.doc)
  const failure = await page.evaluate(async path => {
    const { saveSigned } = await window.__vellumoraMods.signing()
    // The facts are fresh, so the save can't fail because the file seems changed by another
    // program.
    const known = await window.velm.stat(path)
    // Zeros alone have no PDF header, so the engine can't open them.
    const torn = new Uint8Array(20_000_000)
    return saveSigned(window.__vellumora.doc!, torn, path, known).then(
      () => null,
      ({ message }: Error) => message
    )
  }, path)
  assert.match(failure!, /not a PDF/)
  assert.deepEqual(readFileSync(path), before)
  // What was written beside it goes, too.
  while (readdirSync(dirname(path)).length > 1) await page.evaluate(() => {})
})

test('a question that comes by itself while somebody types deletes nothing at Enter', async () => {
  const { page } = await openProgram()
  await page.waitForFunction(() => window.__vellumora?.settings)
  // Not awaited yet: the question stays open until the key is pressed below.
  const answer = page.evaluate(() =>
    window.__vellumora.confirm('Delete the copy?', 'It is old.', 'Delete', 'Keep it', 'unasked')
  )
  await page.waitForSelector('.modal')
  await page.keyboard.press('Enter')
  assert.equal(await answer, false)
})
