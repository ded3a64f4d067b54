import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../testing'
import { savePath, showOnce } from './dialogs'

const folder = testFolder()
writeFileSync(join(folder, 'report.pdf'), '')

/** What is typed into one dialog after the other ("" cancels), the offered endings, the file's name. */
const NAMES: [typed: string[], endings: string[], saved: string | null][] = [
  [['Report v1.2'], ['pdf'], 'Report v1.2.pdf'],
  [['a.PDF'], ['pdf'], 'a.PDF'],
  [['a.csv'], ['xlsx', 'csv'], 'a.csv'],
  [['notes'], ['*'], 'notes'],
  [['report.pdf'], ['pdf'], 'report.pdf'],
  [['report', 'report.pdf'], ['pdf'], 'report.pdf'],
  [['report', 'other'], ['pdf'], 'other.pdf'],
  [['report', ''], ['pdf'], null]
]
for (const [typed, extensions, saved] of NAMES)
  test(`typing ${JSON.stringify(typed)} for ${extensions} saves ${saved}`, async () => {
    const left = [...typed]
    const choose = async () => left.splice(0, 1).flatMap(name => (name ? join(folder, name) : []))
    const path = await savePath({ filters: [{ name: 'Files', extensions }] }, choose)
    assert.deepEqual([path, left], [saved && join(folder, saved), []])
  })

test('a dialog that is asked for twice opens once, comes back in front, and opens again when it has closed', async () => {
  let choose = (_: string[]) => {}
  let raised = 0
  const show = (shown: { toFront?: () => void }) =>
    new Promise<string[]>(resolve => {
      shown.toFront = () => raised++
      choose = resolve
    })
  const options = { title: 'Add a picture' }
  for (const name of ['a.png', 'b.png']) {
    const first = showOnce(options, show)
    assert.deepEqual(await showOnce(options, () => assert.fail('a second dialog')), [])
    choose([name])
    assert.deepEqual(await first, [name])
  }
  assert.equal(raised, 2)
})
