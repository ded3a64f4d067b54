// A folder of its own for each test file that needs one: `userData` in it, and room for documents.
import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after } from 'node:test'

/** Makes the folder and runs the host's code as in automation mode; both end with the tests. */
export function testFolder(): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'vellumora-test-')))
  process.env.VELLUMORA_TEST = '1'
  process.env.VELLUMORA_USERDATA = join(folder, 'userData')
  after(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}
