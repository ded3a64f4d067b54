// Requests that set text, from the page through to the real engine.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { FREE_TEXT } from '../../../common/annot-subtypes'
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
// Must be set before the first request for fonts, because systemFonts keeps its first listing. The
// face with embed off has to be filtered out before ranking.
bridge.fonts = async () =>
  [{ ...KOREAN, file: '/forbidden', embed: false }, KOREAN] as SystemFontFace[]
// Answers the best ranked face without looking at the characters.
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
  // The settings are shared by the whole process, and the next test expects embedded fonts again,
  // even if this one fails.
  t.after(() => Object.assign(app.settings, { embedFonts: true }))
  assert.deepEqual(await fontsOf('Text'), ['Courier'])
})

test('every engine gets the installed face that its text needs', async () => {
  // The second round asks for the same missing character, so fallbackFaces can reuse its last
  // answer. The face must still be registered again, as registrations are kept per engine.
  for (const _ of ['first engine', 'restarted engine'])
    assert.deepEqual(await fontsOf('in 한'), ['Cousine-Regular', 'NotoSansKR-Regular'])
})

test('two styles with one PostScript name stay two faces', () =>
  withEngine(async engine => {
    const register = (style: string) => registerFace(engine, { ...KOREAN, style } as SystemFontFace)
    // The style is part of the registered name, giving sys:KR:Regular and sys:KR:Italic. Without
    // it the second call would get the first one's name back.
    assert.notEqual(await register('Regular'), await register('Italic'))
  }))

test('a text box names the characters that no font has, but not each time it moves', () =>
  withEngine(async engine => {
    await engine.call('open', 'doc', await makePdf([{}]))
    const rect = { origin: { x: 50, y: 50 }, size: { width: 200, height: 40 } }
    const box = { type: FREE_TEXT, contents: 'A \u{1f1e9} b', rect, pageIndex: 0, id: 'box' }
    app.toasts = []
    await engine.call('createAnnot', 'doc', 0, box)
    assert.match(app.toasts[0]?.text ?? '', /^No font .*U\+1F1E9/)
    // Emptied so that the last check sees only messages from the two updates.
    app.toasts = []
    // Only the origin differs, so the character without a font is still in the contents and must
    // not be reported twice.
    const moved = { ...rect, origin: { x: 60, y: 50 } }
    await engine.call('updateAnnot', 'doc', 0, { ...box, rect: moved })
    // New contents do not bring a message either when the installed face covers them.
    await engine.call('updateAnnot', 'doc', 0, { ...box, contents: 'in 한' })
    assert.deepEqual(app.toasts, [])
  }))
