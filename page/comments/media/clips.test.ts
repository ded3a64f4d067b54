/*
 * Checks the size and place a new clip gets, the search for a video track in a container's bytes,
 * and the file name proposed on saving. The first two call plain functions with small made-up
 * pages and containers. The saving tests go through the started app: each opens a PDF, adds a clip
 * through the engine, saves it and looks for the same bytes in `files`.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import '../../window/features'
import { app } from '../../core/app'
import { toE } from '../../core/util'
import { clipSize, freePlace } from './clip-adding'
import { hasVideoTrack } from './clip-probe'
import { saveClip } from './media'

const { files, bridge } = startPage()
await app.init()
const LETTER = { w: 612, h: 792 }

test('clips fit the page and keep clear of each other', () => {
  assert.deepEqual(clipSize(LETTER, 1080 / 1920), { w: 360, h: 202.5 })
  assert.equal(Math.round(clipSize(LETTER, 2).h), 475)
  const size = clipSize(LETTER, null)
  const first = freePlace(LETTER, size, [])
  assert.deepEqual(first, { x: 216, y: 252, w: 180, h: 44 })
  assert.equal(freePlace(LETTER, size, [first]).y, 198)
  assert.equal(Math.round(freePlace(LETTER, size, [{ x: 0, y: 0, ...LETTER }]).y), 273)
})

/**
 * The size counts its own 8 bytes of header and is written into one byte, so the content must stay
 * under 248 characters.
 */
const box = (type: string, content: string) =>
  `\0\0\0${String.fromCharCode(8 + content.length)}${type}${content}`
const handler = (type: string) => box('hdlr', `${'\0'.repeat(8)}${type}`)
/**
 * The sound-only MP4 has a `vide` handler inside its `mdat`, which must not count: only the `moov`
 * box is searched.
 */
const CONTAINERS: [string, string, boolean][] = [
  [
    'MP4 with a picture',
    box('mdat', 'data') + box('moov', handler('soun') + handler('vide')),
    true
  ],
  ['MP4 of sound only', box('mdat', handler('vide')) + box('moov', handler('soun')), false],
  ['Matroska with a picture', '\x1aE\xdf\xa3\x86\x90V_MPEGH/ISO/HEVC', true],
  ['Matroska of sound only', '\x1aE\xdf\xa3\x86\x86A_OPUS', false],
  ['Ogg with a picture', 'OggS\x80theora', true]
]
for (const [name, bytes, hasPicture] of CONTAINERS)
  test(name, () =>
    assert.equal(hasVideoTrack(Uint8Array.from(Buffer.from(bytes, 'latin1'))), hasPicture)
  )

for (const [name, path] of [
  ['clip', '/home/Report clip.mp4'],
  ['../a:b.MOV', '/home/_a_b.MOV'],
  ['intro', '/home/intro.mp4']
] as const)
  test(`a clip named ${name} is saved as ${path}`, async () => {
    files.set('/home/Report.pdf', await makePdf([{}]))
    const doc = (await app.openPath('/home/Report.pdf'))!
    const data = Uint8Array.of(1, 2, 3)
    const spec = { id: name, rect: toE({ x: 0, y: 0, w: 90, h: 50 }), author: '', contents: '' }
    await doc.engine.call('addClip', doc.id, 0, spec, { name, mime: 'video/mp4', data })
    // Accepting the proposed path unchanged makes the file land under exactly the name that
    // `saveClip` worked out.
    bridge.saveDialog = async ({ defaultPath }) => defaultPath!
    await saveClip(doc, 0, spec)
    assert.deepEqual(files.get(path), data)
  })
