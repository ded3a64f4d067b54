import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { chmodSync, mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { removeLeftFolders, runFolder } from './run-folders'
import { ON_POSIX, testFolder } from './testing'

const folder = testFolder()
const { pid: ended } = spawnSync(process.execPath, ['--version'])

test('the folders of killed runs go, and those of running ones stay', async () => {
  const parent = join(folder, 'own')
  mkdirSync(parent, { mode: 0o700 })
  const own = runFolder('job', parent)
  const kept = ['vellumora-notes', `vellumora-cli-${process.ppid}-a1`]
  for (const name of [...kept, `vellumora-cli-${ended}-b2`, `vellumora-print-${ended}-c3`])
    mkdirSync(join(parent, name, 'inside'), { recursive: true })
  await removeLeftFolders(parent)
  assert.deepEqual(
    readdirSync(parent)
      .map(name => join(parent, name))
      .sort(),
    [own, ...kept.map(name => join(parent, name))].sort()
  )
})

test(
  'where other users can write, nothing is deleted, and no run keeps its files',
  ON_POSIX,
  async () => {
    const shared = join(folder, 'shared')
    mkdirSync(join(shared, `vellumora-job-${ended}-d4`), { recursive: true })
    chmodSync(shared, 0o1777)
    const { TMPDIR } = process.env
    process.env.TMPDIR = shared
    const own = runFolder('job')
    process.env.TMPDIR = TMPDIR
    await removeLeftFolders(shared)
    assert.deepEqual(readdirSync(shared), [`vellumora-job-${ended}-d4`])
    assert.ok(own.startsWith(join(folder, 'userData')))
  }
)
