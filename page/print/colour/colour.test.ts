import assert from 'node:assert/strict'
import { copyFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { srgbIcc } from '../../../engine/colour/srgb'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { openProgram } from '../../../tests/window'

const folder = mkdtempSync(join(tmpdir(), 'vellumora-colour-'))
const path = join(folder, 'patches.pdf')
// From the left: 400 % of ink, exactly 300 %, and a screen colour.
const PATCHES = ['1 1 1 1 k', '.5 .5 1 1 k', '1 0 0 rg']
writeFileSync(
  path,
  fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 100]/Contents 4 0 R>>',
    stream(PATCHES.map((color, i) => `${color} ${i * 100} 0 100 100 re f`).join('\n'))
  ])
)
const { page, expectError } = await openProgram([path])
after(() => rmSync(folder, { recursive: true, force: true }))
await page.waitForSelector('.page:not([data-blank])')

async function openDialog(command: string): Promise<void> {
  await page.evaluate(`__vellumora.toasts.length = 0; void __vellumoraCmds.run('${command}')`)
  await page.waitForSelector('.profile-pick')
}

async function notice(): Promise<unknown> {
  await page.waitForFunction('__vellumora.toasts.length')
  return page.evaluate('__vellumora.toasts.splice(0).map(t => t.kind + ": " + t.text).join()')
}

async function closeDialog(): Promise<void> {
  await page.keyboard.press('Escape')
  await page.waitForSelector('.modal', { hidden: true })
}

test('the ink preview shows the inks of the file, and where they are too much', async () => {
  await openDialog('separations')
  await page.waitForFunction('window.__inkAt?.(50, 50)')
  assert.deepEqual(await page.evaluate('__inkAt(50, 50)'), [255, 255, 255, 255])
  assert.equal(await page.$('input[aria-label="Page"]'), null)

  await page.click('[aria-label="Black alone"]')
  await page.click('.separations-row .check-box')
  await page.hover('.separations canvas')
  await page.waitForSelector('::-p-text(Total ink here: 300%)')
  const shown = await page.$eval('.separations canvas', canvas =>
    [1, 3, 5].map(sixth => {
      const { data } = canvas.getContext('2d')!.getImageData((canvas.width * sixth) / 6, 9, 1, 1)
      return data.slice(0, 3).join()
    })
  )
  assert.deepEqual(shown, ['0,200,255', '35,31,32', '255,255,255'])
  await closeDialog()
  assert.equal(await page.evaluate('"__inkAt" in window'), false)
})

test('the picker refuses an RGB profile and remembers the last six others', async () => {
  const recent = () => page.evaluate('__vellumora.settings.tools.colors?.recentProfiles')
  const choose = async (file: string) => {
    await page.evaluate(`window.__velmTest = { openDialog: async () => [${JSON.stringify(file)}] }`)
    await page.select('.profile-pick select', '*')
  }
  const chosen = (file: string) =>
    page.waitForFunction(
      `document.querySelector('.profile-pick select')?.value === ${JSON.stringify(file)}`
    )
  await openDialog('colors-to-cmyk')
  writeFileSync(join(folder, 'screen.icc'), srgbIcc())
  expectError(/is not a CMYK profile/)
  await choose(join(folder, 'screen.icc'))
  assert.match(
    String(await notice()),
    /^error: That profile cannot be used\. .* not a CMYK profile/
  )
  await chosen('')
  assert.equal(await recent(), undefined)

  const fileAt = (i: number) => join(folder, `${i}.icc`)
  for (const file of [1, 2, 3, 4, 5, 6, 7, 4].map(fileAt)) {
    copyFileSync('icc/Tindlecraft-Coated.icc', file)
    await choose(file)
    await chosen(file)
  }
  assert.deepEqual(await recent(), [4, 7, 6, 5, 3, 2].map(fileAt))
  await closeDialog()
})

test('a conversion is one undo step, and none when there is nothing to change', async () => {
  const convert = async () => {
    await openDialog('colors-to-rgb')
    await page.click('.modal .button-main')
    return notice()
  }
  const changed = 'ok: Changed print colors (CMYK) to screen colors (RGB) in 1 drawing.'
  assert.equal(await convert(), changed)
  assert.equal(await convert(), 'info: This document has no print colors (CMYK) to change.')
  await page.evaluate('__vellumoraCmds.run("undo")')
  assert.equal(await page.evaluate('__vellumora.doc.canUndo'), false)
  assert.equal(await convert(), changed)
})
