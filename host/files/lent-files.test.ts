/*
 * Lends files the way a page does, lets an act stand in for the program that opens them, and then
 * asks as a later start would. A folder's name carries the time and the kind, and `lendFile` gives
 * that time to the file, so `isStillNeeded` can tell a changed file by its time. The last test
 * goes through `dropMailCopies` instead, which deletes by name.
 */
import assert from 'node:assert/strict'
import { appendFileSync, chmodSync, existsSync, mkdirSync, statSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../testing'
import { userFolder } from '../this-run'
import { fileHandlers } from './files'
import { isStillNeeded, lentFileHandlers } from './lent-files'

testFolder()

/** A lent file. It is as old as its folder's name says. */
async function lend(kind: string, ageDays = 0): Promise<string> {
  // The age decides for mails only: 6 days lie within the seven that a mail may wait, 8 don't.
  const time = Date.now() - ageDays * 24 * 60 * 60_000
  const path = join(userFolder('temp'), `${time}-0123ab-${kind}`, 'report.docx')
  mkdirSync(dirname(path))
  writeFileSync(path, 'old')
  await lentFileHandlers.lendFile(path)
  return path
}

/**
 * A lent copy has mode 0o400, so the append needs the `chmodSync` first. It moves the file's time
 * to now, far from the folder's.
 */
const force = (path: string) => {
  chmodSync(path, 0o600)
  appendFileSync(path, 'new')
}
const beside = (name: string) => (path: string) => writeFileSync(join(dirname(path), name), 'new')

const LENT: [what: string, kind: string, ageDays: number, act: (path: string) => void, boolean][] =
  [
    ['read only', 'copy', 1, () => {}, false],
    ['saved all the same', 'copy', 1, force, true],
    ['saved beside it', 'copy', 1, beside('report 2.odt'), true],
    ['saved under a name like that of a lock', 'copy', 1, beside('~report.docx'), true],
    ['open when its program crashed', 'copy', 1, beside('.~lock.report.docx#'), false],
    ['a picture that was changed', 'picture', 1, force, true],
    ['a mail that waits', 'mail', 6, () => {}, true],
    ['a mail that was sent long ago', 'mail', 8, () => {}, false]
  ]
for (const [what, kind, ageDays, act, isNeeded] of LENT)
  test(`a later start ${isNeeded ? 'keeps' : 'deletes'} a lent file: ${what}`, async () => {
    const path = await lend(kind, ageDays)
    assert.equal(statSync(path).mode & 0o200, kind === 'picture' ? 0o200 : 0)
    act(path)
    assert.equal(await isStillNeeded(basename(dirname(path))), isNeeded)
  })

test('the folders that pages name are known', async () => {
  for (const kind of ['copy', 'picture', 'mail']) {
    // `lendFile` throws for a folder whose name it can't read, so this also fails if `tempPath`
    // changes its pattern.
    const path = join(fileHandlers.tempPath(kind), 'a.txt')
    mkdirSync(dirname(path))
    writeFileSync(path, 'old')
    await lentFileHandlers.lendFile(path)
    assert.equal(await isStillNeeded(basename(dirname(path))), kind === 'mail')
  }
})

test('a document that hides more takes its older copies for mail along, but for what others changed', async () => {
  const [old, changed, other] = [
    await lend('mail', 1),
    await lend('mail', 2),
    await lend('copy', 3)
  ]
  // Its time is now that of the append, no longer two days ago, so it counts as somebody's work.
  force(changed)
  await lentFileHandlers.dropMailCopies('report.docx')
  assert.deepEqual([old, changed, other].map(existsSync), [false, true, true])
})
