import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { beginJob, jobHandlers } from './job'
import { testFolder } from './testing'

const ENDS: Record<string, { happens: () => unknown; says: RegExp }> = {
  'a page that crashed and asks again': {
    happens: jobHandlers.cliJob,
    says: /^Vellumora stopped working in the middle\..*\n$/
  },
  'a browser that has ended': {
    happens: () => process.exit(1),
    says: /^Vellumora ended before the work was done\.\n$/
  }
}

const end = ENDS[process.argv[2]!]
if (end) {
  beginJob({ kind: 'print', inputs: ['/a.pdf'] })
  jobHandlers.cliJob()
  end.happens()
} else {
  testFolder()
  for (const [what, { says }] of Object.entries(ENDS))
    test(`a job fails, and says so, after ${what}`, () => {
      const program = [fileURLToPath(import.meta.url), what]
      const { status, stderr } = spawnSync(process.execPath, program, { encoding: 'utf8' })
      assert.equal(status, 1)
      assert.match(stderr, says)
    })
}
