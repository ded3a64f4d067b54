// A missing Japanese font is downloaded, and its text shows. Another server stands in for the real one.
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { openProgram } from '../../../tests/window'

const folder = mkdtempSync(join(tmpdir(), 'vellumora-cjk-'))
const asked: string[] = []
const server = createServer(({ url = '' }, response) => {
  asked.push(url)
  response.end(readFileSync(url.replace(/^\/npm\/(.*)@1\.0\.0\//, 'node_modules/$1/')))
})
await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
after(() => {
  server.close()
  rmSync(folder, { recursive: true, force: true })
})

const file = join(folder, 'a.pdf')
writeFileSync(
  file,
  fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 200 200]>>',
    '<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>',
    stream('BT /F 150 Tf 20 40 Td <88a0> Tj ET'),
    '<</Type/Font/Subtype/Type0/BaseFont/Gothic/Encoding/90ms-RKSJ-H/DescendantFonts[6 0 R]>>',
    '<</Type/Font/Subtype/CIDFontType2/BaseFont/Gothic/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 2>>/FontDescriptor 7 0 R>>',
    '<</Type/FontDescriptor/FontName/Gothic/Flags 4>>'
  ])
)

test('the font is fetched once it is asked for, and the text shows', async () => {
  const { page } = await openProgram([file], {
    env: {
      VELLUMORA_NO_SYSTEM_CJK: '1',
      VELLUMORA_DOWNLOAD_FROM: `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    }
  })
  const darkPixels = () =>
    page.evaluate(async () => {
      const { engine, id } = window.__vellumora.doc!
      const { data } = await engine.call('render', id, 0, { scale: 1 })
      return data.filter((value, at) => at % 4 === 0 && value < 99).length
    })
  await page.waitForSelector('.message button:not(.icon-button)')
  assert.deepEqual([await darkPixels(), asked.length], [0, 0])
  await page.locator('.message button:not(.icon-button)').click()
  await page.waitForFunction(() =>
    window.__vellumora.toasts.some(({ text }) => text === 'The Japanese text shows now.')
  )
  assert.equal(asked.length, 1)
  assert.ok((await darkPixels()) > 1000)
  assert.equal(await page.$('.message'), null)
})
