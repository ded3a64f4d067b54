// Requests that set text, from the page through to the real engine.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findFont, untagged } from '../../../engine/testing'
import type { SystemFontFace } from '../../../host/contract'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { app } from '../../core/app'
import { withEngine } from '../../core/document/engine-client'
import { registerFace } from './fonts'
import './prepare'

const { files, bridge } = startPage()
files.set('/fonts/kr.otf', findFont('cjk/NotoSansKR-Regular.otf')!)
const KOREAN = {
  file: '/fonts/kr.otf',
  index: 0,
  family: 'Korean',
  ps: 'KR',
  cff: true,
  embed: true
}
bridge.fonts = async () =>
  [{ ...KOREAN, file: '/forbidden', embed: false }, KOREAN] as SystemFontFace[]
bridge.fontsCovering = async (_, faces) => faces.slice(0, 1)

/** The fonts that a line is set in, by an engine of its own. */
const fontsOf = (text: string) =>
  withEngine(async engine => {
    await engine.call('open', 'doc', await makePdf([{}]))
    await engine.call('addText', 'doc', 0, {
      font: 'Courier',
      size: 10,
      lines: [{ text, x: 9, y: 50 }]
    })
    return (await engine.call('objects', 'doc', 0)).map(({ font }) => untagged(font))
  })

test('standard fonts are embedded unless the user turned that off', async t => {
  assert.deepEqual(await fontsOf('Text'), ['Cousine-Regular'])
  app.settings.embedFonts = false
  t.after(() => Object.assign(app.settings, { embedFonts: true }))
  assert.deepEqual(await fontsOf('Text'), ['Courier'])
})

test('every engine gets the installed face that its text needs', async () => {
  for (const _ of ['first engine', 'restarted engine'])
    assert.deepEqual(await fontsOf('in 한'), ['Cousine-Regular', 'NotoSansKR-Regular'])
})

test('two styles with one PostScript name stay two faces', () =>
  withEngine(async engine => {
    const register = (style: string) => registerFace(engine, { ...KOREAN, style } as SystemFontFace)
    assert.notEqual(await register('Regular'), await register('Italic'))
  }))
