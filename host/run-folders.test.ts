import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { removeLeftFolders, runFolder } from './run-folders'
import { testFolder } from './testing'

test('the folders of killed runs go, and those of running ones stay', async () => {
  const parent = testFolder()
  const { pid: ended } = spawnSync(process.execPath, ['--version'])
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
