import assert from 'node:assert/strict'
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { words, writeTables } from '../../engine/text/opentype/sfnt'
import { FONT_FILES } from '../../scripts/font-files.mjs'
import type { SystemFontFace } from '../contract'
import { readFaces } from './font-file'
import { configuredDirs, fontsAsWide, fontsCovering, listFonts } from './installed'

const folder = mkdtempSync(join(tmpdir(), 'fonts-'))
after(() => rmSync(folder, { recursive: true }))

/** A font of these family names, by platform, and these tables. */
function font(names: [platform: number, text: string][], tables: Record<string, number[]> = {}) {
  const texts = names.map(([platform, text]) =>
    platform === 1 ? Buffer.from(text, 'latin1') : Buffer.from(text, 'utf16le').swap16()
  )
  const records = names.flatMap(([platform], i) => {
    const offset = Buffer.concat(texts.slice(0, i)).length
    return [platform, 0, platform === 3 ? 0x409 : 0, 1, texts[i].length, offset]
  })
  const name = Buffer.concat([
    words([0, names.length, 6 + 12 * names.length, ...records]),
    ...texts
  ])
  const others = Object.entries(tables).map(([tag, values]) => [tag, words(values)] as const)
  return writeTables(new Map([['name', name], ...others]))
}

function facesOf(bytes: Uint8Array) {
  writeFileSync(join(folder, 'one'), bytes)
  return readFaces(join(folder, 'one'))
}

const os2 = (fsType: number) => ({ 'OS/2': [0, 0, 700, 0, fsType, ...Array(26).fill(0), 0x21] })
const PLAIN: [number, string][] = [[3, 'Plain']]

const FACES: [string, Uint8Array, Partial<SystemFontFace> | null][] = [
  ['a Macintosh name', font([[1, 'Old']]), { family: 'Old', style: 'Regular', weight: 400 }],
  ['a Windows name too', font([[1, 'Old'], ...PLAIN]), { family: 'Plain' }],
  ['a restricted licence', font(PLAIN, os2(2)), { embed: false }],
  [
    'editable embedding',
    font(PLAIN, os2(8)),
    { embed: true, bold: true, italic: true, weight: 700 }
  ],
  [
    'CFF2 outlines',
    font(PLAIN, { 'CFF ': [0], CFF2: [0], fvar: [0] }),
    { cff: false, variable: true }
  ],
  ['a hidden family', font([[3, '.Hidden']]), null],
  ['half a table directory', font(PLAIN).subarray(0, 20), null]
]
for (const [name, bytes, wanted] of FACES)
  test(`a face with ${name}`, async () => {
    const faces = await facesOf(bytes)
    assert.deepEqual(faces, wanted ? [{ ...faces[0], ...wanted }] : [])
  })

test('a collection yields at most 64 faces', async () => {
  const face = Buffer.from(font(PLAIN))
  const start = 12 + 4 * 100
  face.writeUInt32BE(face.readUInt32BE(20) + start, 20)
  const header = words([1, 0, 0, 100, ...Array(100).fill([0, start]).flat()])
  const faces = await facesOf(Buffer.concat([Buffer.from('ttcf'), header, face]))
  assert.deepEqual([faces.length, faces.at(-1)?.index], [64, 63])
})

test('fonts are found five folders down, by the characters they have, and by how wide those are', async () => {
  const deep = join(folder, ...'abcde')
  mkdirSync(join(deep, 'f'), { recursive: true })
  copyFileSync(FONT_FILES['LiberationMono-Bold.ttf'], join(folder, 'a.TTF'))
  copyFileSync(FONT_FILES['NotoNaskhArabic-Regular.ttf'], join(deep, 'b.ttf'))
  writeFileSync(join(deep, 'f', 'c.ttf'), font(PLAIN))
  const faces = await listFonts([folder, join(folder, 'missing')])
  assert.deepEqual(faces.map(({ family, mono, bold }) => [family, mono, bold]).sort(), [
    ['Cousine', true, true],
    ['Noto Naskh Arabic', false, false]
  ])
  const covering = async (text: string) =>
    (await fontsCovering(text, faces)).map(({ family }) => family).sort()
  assert.deepEqual(await covering('ب😀'), ['Noto Naskh Arabic'])
  assert.deepEqual(await covering('بż'), ['Cousine', 'Noto Naskh Arabic'])
  const asWide = async (...ems: number[]) =>
    (
      await fontsAsWide(
        [...'ab'].map((char, i) => [char, ems[i]!]),
        faces
      )
    ).map(({ ps }) => ps)
  assert.deepEqual([await asWide(0.6, 0.6), await asWide(0.5, 0.6)], [['Cousine-Bold'], []])
})

test('the folders that fontconfig names have fonts, too', () => {
  const conf = join(folder, 'conf.d')
  mkdirSync(conf)
  writeFileSync(
    join(conf, '65-tex.conf'),
    '<fontconfig> <dir>/usr/share/tex/fonts</dir>\n</fontconfig>'
  )
  writeFileSync(join(conf, 'README'), '<dir>/no</dir>')
  assert.deepEqual(configuredDirs(conf), ['/usr/share/tex/fonts'])
  assert.deepEqual(configuredDirs(join(folder, 'none')), [])
})
