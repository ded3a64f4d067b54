import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { beginJob, jobHandlers } from './job'
import { testFolder } from './testing'

if (process.argv[2] === 'crash') {
  beginJob({ kind: 'print', inputs: ['/a.pdf'] })
  jobHandlers.cliJob()
  jobHandlers.cliJob()
} else {
  testFolder()
  test('a job whose page has crashed fails instead of starting again', () => {
    const program = [fileURLToPath(import.meta.url), 'crash']
    const { status, stderr } = spawnSync(process.execPath, program, { encoding: 'utf8' })
    assert.deepEqual([status, stderr.slice(0, 39)], [1, 'Vellumora stopped working in the middle'])
  })
}
