import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { installedCjkFont } from './cjk-fonts'

test('the best installed font stands in, wherever its distribution puts it', () => {
  const folder = mkdtempSync(join(tmpdir(), 'vellumora-cjk-'))
  after(() => rmSync(folder, { recursive: true }))
  const found = (code: 'SC' | 'KR') =>
    installedCjkFont(code, [join(folder, 'missing'), folder])?.slice(folder.length + 1)
  const install = (...path: string[]) => {
    mkdirSync(join(folder, ...path.slice(0, -1)), { recursive: true })
    writeFileSync(join(folder, ...path), '')
  }
  install('truetype', 'Arial.ttf')
  assert.equal(found('SC'), undefined)
  install('truetype', 'wqy', 'wqy-zenhei.ttc')
  assert.deepEqual(
    [found('SC'), found('KR')],
    [join('truetype', 'wqy', 'wqy-zenhei.ttc'), undefined]
  )
  install('noto', 'NotoSansCJK-Regular.ttc')
  assert.equal(found('SC'), join('noto', 'NotoSansCJK-Regular.ttc'))
})
