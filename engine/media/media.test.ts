/*
 * Puts hand-made sound and clip annotations into small PDFs and checks what the engine reads back,
 * then adds some itself and reads them after a save. Rows of the tables pair annotation entries
 * with expected results, and withAnnot turns the entries into an open document and the arguments
 * for the read. The tests share one set of documents, so ids must not clash. The last group needs
 * qpdf and covers encryption, cropping and rotation.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { degrees, type PDFContext, PDFName, PDFString } from '@cantoo/pdf-lib'
import { judge, needs } from '../../tests/judges'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
/**
 * Doubles as a damaged deflate stream: the low four bits of a zlib header's first byte must be 8,
 * and here they are 1.
 */
const BYTES = Uint8Array.of(1, 2, 3, 0, 255)
const text = PDFString.of
let opened = 0

/** Opens a page with one nameless annotation of these entries. */
async function withAnnot(entries: (context: PDFContext) => object) {
  const id = `doc${opened++}`
  const pdf = await makePdf([{}], doc => {
    const { context } = doc
    // The given entries come last, so they win over these. None of the rows sets an NM, so the id
    // has to be asked of OPS.annots.
    const annot = context.obj({ Type: 'Annot', Rect: [10, 10, 90, 90], ...entries(context) })
    doc.getPage(0).node.set(PDFName.of('Annots'), context.obj([context.register(annot)]))
  })
  OPS.open(docs, id, pdf, '')
  return [docs, id, 0, OPS.annots(docs, id, 0)[0].id] as const
}

const embedded = (c: PDFContext, name: string, stream = c.flateStream(BYTES)) =>
  c.register(c.obj({ UF: text(name), EF: { F: c.register(stream) } }))

/**
 * The configuration points at the first file alone, while the Names lists hold them all: with
 * player.swf configured, a.mp4 is still the clip expected.
 */
function richMedia(c: PDFContext, Subtype: string, names: string[]) {
  const files = names.map(name => embedded(c, name))
  const Kids = names.map((name, i) => ({ Names: [text(name), files[i]] }))
  const Configurations = [{ Subtype, Instances: [{ Asset: files[0] }] }]
  return { Subtype: 'RichMedia', RichMediaContent: { Assets: { Kids }, Configurations } }
}

/**
 * The comparison is strict: a key left out here, such as `bytes` for the 3D model, must be missing
 * from the result too.
 */
const CLIPS: [string, (c: PDFContext) => object, object][] = [
  [
    'a video inside a Flash player',
    c => richMedia(c, 'Flash', ['player.swf', 'old.flv', 'a.mp4']),
    { kind: 'video', name: 'a.mp4', mime: 'video/mp4', bytes: BYTES }
  ],
  [
    'Flash alone',
    c => richMedia(c, 'Flash', ['game.swf']),
    { kind: 'flash', name: 'game.swf', mime: 'application/x-shockwave-flash', bytes: BYTES }
  ],
  [
    'a 3D model',
    c => richMedia(c, '3D', ['m.u3d']),
    { kind: '3d', name: 'm.u3d', mime: 'model/u3d' }
  ],
  [
    'a selector rendition that starts when the page opens',
    c => {
      // D holds the stream itself, without a file specification that could name it; the row
      // expects 'clip' as the name.
      const clip = { S: 'MR', C: { CT: text('audio/mpeg'), D: c.register(c.stream(BYTES)) } }
      return {
        Subtype: 'Screen',
        A: { S: 'URI' },
        AA: { PO: { S: 'Rendition', R: { S: 'SR', R: [clip] } } }
      }
    },
    { kind: 'sound', name: 'clip', mime: 'audio/mpeg', bytes: BYTES }
  ],
  [
    'a movie on the web',
    () => ({ Subtype: 'Movie', Movie: { F: text('HTTPS://a.test/b.mov') } }),
    {
      kind: 'video',
      name: 'HTTPS://a.test/b.mov',
      mime: 'video/quicktime',
      url: 'HTTPS://a.test/b.mov'
    }
  ],
  [
    'a damaged stream',
    c => ({
      Subtype: 'Movie',
      Movie: { F: embedded(c, 'a.mp4', c.stream(BYTES, { Filter: 'FlateDecode' })) }
    }),
    { kind: 'none', name: 'a.mp4', mime: 'video/mp4' }
  ],
  [
    'a screen without an action',
    () => ({ Subtype: 'Screen' }),
    { kind: 'none', name: '', mime: '' }
  ]
]
for (const [name, entries, clip] of CLIPS)
  test(`the clip of ${name}`, async () =>
    assert.deepEqual(OPS.clipOf(...(await withAnnot(entries))), clip))

// The G.711 values are those of the standard's tables.
const SOUNDS: [format: Record<string, string | number>, data: number[], values: number[] | null][] =
  [
    [{}, [0, 128, 192], [-32768, 0, 16384]],
    [{ E: 'Signed', C: 2 }, [0x80, 9, 0x40, 9, 1], [-32768, 16384]],
    [{ B: 16 }, [0, 0, 0xc0, 1], [-32768, 16385]],
    [{ B: 24, E: 'Signed' }, [0xff, 0xfe, 0], [-2]],
    [{ E: 'muLaw' }, [0x00, 0x80, 0xef], [-32124, 32124, 132]],
    [{ E: 'ALaw' }, [0xd5, 0x55, 0xaa, 0x2a], [8, -8, 32256, -32256]],
    [{ Filter: 'ASCIIHexDecode' }, [0x34, 0x31], null],
    [{ Filter: 'FlateDecode' }, [1, 2, 3], null],
    [{ R: 1 }, [1], null]
  ]
// In the two-channel row, five bytes make floor(5 / 2) = 2 samples: 0x80 gives -1 and 0x40 gives
// 64 / 128, while the 9s belong to the other channel and the last byte is dropped.
for (const [format, data, values] of SOUNDS)
  test(`a sound of ${JSON.stringify(format)}`, async () => {
    // The data is stored as it stands, so a Filter in the format is a mere claim that the bytes
    // needn't fulfil.
    const entries = (c: PDFContext) => ({
      Subtype: 'Sound',
      Sound: c.register(c.stream(Uint8Array.from(data), format))
    })
    const sound = OPS.soundOf(...(await withAnnot(entries)))
    // Scaling by a power of two is exact, so 16-bit values compare without a tolerance; a null
    // passes through.
    assert.deepEqual(sound && Array.from(sound.samples, sample => sample * 32768), values)
  })

for (const turn of [0, 90, 180, 270])
  test(
    `a sound and a clip come back from an encrypted, cropped page turned by ${turn}°`,
    needs('qpdf'),
    async () => {
      const pdf = await makePdf([{}], doc => {
        doc.getPage(0).setRotation(degrees(turn))
        doc.getPage(0).setCropBox(30, 40, 400, 500)
      })
      OPS.open(docs, 'plain', pdf, '')
      OPS.encrypt(docs, 'plain', '', 'owner', -4)
      OPS.open(docs, 'a', OPS.save(docs, 'plain'), '')
      const spec = (id: string, width: number) => ({
        id,
        author: 'Жанна',
        contents: id,
        rect: { origin: { x: 50, y: 60 }, size: { width, height: 20 } }
      })
      // Two samples lie outside -1 to 1 on purpose, to reach both limits of the 16-bit range.
      OPS.addSound(docs, 'a', 0, spec('s', 20), {
        rate: 22050,
        samples: Float32Array.of(0.25, -2, 2)
      })
      OPS.addClip(docs, 'a', 0, spec('c', 180), {
        name: 'Гимн.mp3',
        mime: 'audio/mpeg',
        data: BYTES
      })
      const saved = OPS.save(docs, 'a')
      assert.match(judge('qpdf', saved, '--check'), /AESv3[\s\S]*No syntax/)

      OPS.open(docs, 'b', saved, '')
      assert.deepEqual(
        OPS.annots(docs, 'b', 0).map(({ id, author, contents, rect }) => ({
          id,
          author,
          contents,
          rect
        })),
        [spec('s', 20), spec('c', 180)]
      )
      // 0.25 * 32767 = 8191.75 is rounded to 8192, which reads as 0.25 again; -2 and 2 are stored
      // as -32768 and 32767.
      assert.deepEqual([...OPS.soundOf(docs, 'b', 0, 's')!.samples], [0.25, -1, 32767 / 32768])
      assert.deepEqual(OPS.clipOf(docs, 'b', 0, 'c'), {
        kind: 'sound',
        name: 'Гимн.mp3',
        mime: 'audio/mpeg',
        bytes: BYTES
      })
      for (const id of ['plain', 'a', 'b']) OPS.close(docs, id)
    }
  )
