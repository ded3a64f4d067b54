/*
 * Checks two choices of blankImage on tiny images in hand-made files: which colour fills a JPEG
 * block that is covered in part, and whether a single-pixel image is touched at all. The tests
 * share one set of documents, closed after the last.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { EditedFile } from '../file/edited-file'
import { Ref, toText } from '../file/pdf-syntax'
import { readJpeg, writeJpeg } from '../images/jpeg'
import { inverseDct, newJpeg } from '../images/jpeg-dct'
import { rectangle } from '../polygons'
import { startDocuments } from '../testing'
import { blankImage } from './image-blanking'

const docs = await startDocuments()
after(() => docs.closeAll())

test('a neighbour’s ink that reaches into a block leaves no shadow in what is blanked', () => {
  const [w, h] = [64, 24]
  /** In pixels from the top: the end of a "y", and where the area begins. */
  const [tail, top] = [8, 10]
  const pixels = new Uint8Array(w * h).fill(255)
  // Rows 8 and 9 of the second block column are black, so ink is all that stays of that block once
  // rows 10 and below are blanked.
  for (let y = tail; y < top; y++) pixels.fill(0, y * w + 8, y * w + 16)
  const jpeg = toText(writeJpeg(newJpeg(w, h, 1, pixels)))
  const entries = `/Subtype/Image/Width ${w}/Height ${h}/BitsPerComponent 8/ColorSpace/DeviceGray/Filter/DCTDecode`
  const file = new EditedFile(docs.engine, fileOf(['<</Type/Catalog>>', stream(jpeg, entries)]))
  const area = rectangle({ left: 0, bottom: 0, right: 1, top: 1 - top / h })
  const blank = file.stream(blankImage(docs.engine, file, file.stream(new Ref(2))!, [area])!)!
  const [gray] = readJpeg(file.decoded(blank))!.components
  // The block in the second row and column: with 8 columns, index 9, at coefficient 576.
  const block = inverseDct(gray, (gray.columns + 1) * 64)
  // Samples from 16 on are the blanked rows. They must take the white of the neighbouring blocks,
  // not the black median of their own.
  assert.ok(Math.min(...block.slice(8 * (top - tail))) > block[0] + 200, String(block))
})

test('a band of colour that is a single pixel stays where it goes on at both ends of an area', () => {
  const entries = '/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray'
  const file = new EditedFile(docs.engine, fileOf(['<</Type/Catalog>>', stream('\x60', entries)]))
  const blanked = (right: number) => {
    const area = rectangle({ left: 0.1, bottom: 0, right, top: 1 })
    return blankImage(docs.engine, file, file.stream(new Ref(2))!, [area]) !== null
  }
  // Both areas are wide enough to count, at 0.8 and 0.9 of the pixel; only the second reaches
  // corners of the image.
  assert.deepEqual([blanked(0.9), blanked(1)], [false, true])
})
