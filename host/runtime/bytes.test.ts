import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { createHash, randomFillSync } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openProgram } from '../../tests/window'
import { testFolder } from '../testing'
import { fileBytes } from './bytes'

test('bytes of any size cross the bridge whole, and a refused file is not sent to its end', async () => {
  const folder = join(testFolder(), 'files')
  mkdirSync(folder)
  const path = join(folder, 'large.bin')
  // More than one piece, and no whole number of pieces.
  const bytes = randomFillSync(new Uint8Array(40_000_001))
  writeFileSync(path, bytes)
  const { page } = await openProgram()

  const answers = await page.evaluate(async path => {
    const large = await window.velm.readFile(path)
    const refusal = window.velm.writeFile('no/path', large).catch(error => error.message)
    return [
      await window.velm.writeFile(`${path}.copy`, large),
      await window.velm.writeFile(`${path}.empty`, new Uint8Array()),
      (await window.velm.readFile(`${path}.empty`)).length,
      await window.velm.readFile(`${path}.none`).catch(({ code, message }) => [code, message]),
      await refusal
    ]
  }, path)

  assert.deepEqual(answers, [
    true,
    true,
    0,
    ['ENOENT', `ENOENT: no such file or directory, open '${path}.none'`],
    'That is not a file path Vellumora can use.'
  ])
  const sum = (data: Uint8Array) => createHash('sha256').update(data).digest('hex')
  assert.equal(sum(readFileSync(`${path}.copy`)), sum(bytes))
  assert.deepEqual(readdirSync(folder).sort(), ['large.bin', 'large.bin.copy', 'large.bin.empty'])
})

test('a page that goes away in the middle of a save leaves no half file', async () => {
  const folder = join(testFolder(), 'half')
  mkdirSync(folder)
  const path = join(folder, 'a.pdf')
  writeFileSync(path, 'old')
  const { page } = await openProgram()
  await page.evaluate(path => {
    void window.velm.writeFile(path, new Uint8Array(300_000_000))
  }, path)
  while (readdirSync(folder).length < 2) await new Promise(done => setTimeout(done, 5))
  await page.evaluate(() => {
    // The page may be gone before it hears of it.
    window.velm.newWindow().catch(() => {})
  })
  await page.close()
  while (readdirSync(folder).length > 1) await new Promise(done => setTimeout(done, 5))
  assert.equal(readFileSync(path, 'utf8'), 'old')
})

test('a named pipe is refused at once', { skip: process.platform === 'win32' }, async () => {
  const pipe = join(testFolder(), 'pipe.pdf')
  execFileSync('mkfifo', [pipe])
  await assert.rejects(fileBytes(pipe), /no ordinary file/)
})
