// A scan of 300 MB: opening it, turning its pages, and the memory that 100 steps of undo take.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { dictionary } from '../engine/file/edited-file'
import { Ref, toBytes } from '../engine/file/pdf-syntax'
import { type SavedObject, writeObjects } from '../engine/file/saved-file'
import { writeJpeg } from '../engine/images/jpeg'
import { newJpeg } from '../engine/images/jpeg-dct'
import * as inPage from './in-page'
import { type Bench, type Figure, median, ms } from './kit'
import { HAS_PROC, privateMemoryMb } from './processes'

/**
 * Builds a PDF of noise pictures and measures it in the running program. The file is opened and
 * closed once for the opening time, then opened again and left open, because `turnPage` works on
 * the current document. Memory is read before and after the 100 timed turns, and the difference is
 * what those undo steps added.
 */
const FILE_BYTES = 300_000_000
const TURNS = 100
const [WIDTH, HEIGHT] = [1240, 1754]

export async function large(bench: Bench): Promise<Figure[]> {
  const file = join(bench.folder, 'scan.pdf')
  writeFileSync(file, makeScan())
  return bench.withProgram(null, async program => {
    const { page } = program
    await page.evaluate(inPage.definePresented)
    const opened = await page.evaluate(inPage.openAndClose, file)
    // `void` keeps the page from handing the opened document back as the result, which would have
    // to be serialized.
    await page.evaluate(async path => void (await window.__vellumora.openPath(path)), file)
    const memory = () => (HAS_PROC ? privateMemoryMb(program) : Number.NaN)
    // Two turns outside the figures, so that what the first turns set up once is already in
    // `before`.
    await page.evaluate(inPage.turnPage, 2)
    const before = memory()
    const { turned, sharp } = await page.evaluate(inPage.turnPage, TURNS)
    const more = memory() - before
    return [
      { name: 'Opening a scan of 300 MB to a sharp page', value: ms(opened) },
      {
        name: 'Turning one of its pages',
        value: ms(median(turned)),
        beside: `${ms(median(sharp))} until it is sharp`
      },
      { name: `Memory for ${TURNS} steps of undo`, value: `${Math.round(more)} MB` }
    ]
  })
}

/** Pages of noise, which nothing can compress. */
function makeScan(): Uint8Array {
  // Three bytes for each pixel, 1240 × 1754 × 3 = 6,524,880. The array cuts each random number
  // down to a whole one from 0 to 255.
  const noise = new Uint8Array(WIDTH * HEIGHT * 3)
  for (let i = 0; i < noise.length; i++) noise[i] = Math.random() * 256
  const data = writeJpeg(newJpeg(WIDTH, HEIGHT, 3, noise))
  const image = dictionary({
    Type: '/XObject',
    Subtype: '/Image',
    Width: String(WIDTH),
    Height: String(HEIGHT),
    ColorSpace: '/DeviceRGB',
    BitsPerComponent: '8',
    Filter: '/DCTDecode'
  })
  const [root, tree, content] = [new Ref(1), new Ref(2), new Ref(3)]
  const objects = new Map<number, SavedObject>()
  // One content stream serves every page: it stretches `Im0` over 595 × 842 points, and each
  // page's own resources say which picture that name means.
  objects.set(content.num, { value: new Map(), data: toBytes('q 595 0 0 842 0 0 cm /Im0 Do Q') })
  // Rounded up, so the pictures alone reach `FILE_BYTES`. They all point to the same `data`, so
  // the JPEG is held in memory once here, however many pages there are.
  const pages = Array.from({ length: Math.ceil(FILE_BYTES / data.length) }, (_, i) => {
    // Numbers 1 to 3 are taken, so page 0 gets objects 4 and 5, page 1 gets 6 and 7.
    const [page, picture] = [new Ref(2 * i + 4), new Ref(2 * i + 5)]
    objects.set(picture.num, { value: image, data })
    const Resources = dictionary({ XObject: dictionary({ Im0: picture }) })
    const MediaBox = ['0', '0', '595', '842']
    const value = dictionary({
      Type: '/Page',
      Parent: tree,
      MediaBox,
      Resources,
      Contents: content
    })
    objects.set(page.num, { value })
    return page
  })
  objects.set(root.num, { value: dictionary({ Type: '/Catalog', Pages: tree }) })
  const Count = String(pages.length)
  objects.set(tree.num, { value: dictionary({ Type: '/Pages', Count, Kids: pages }) })
  // One more than the highest object number. With 3 pages the last picture is 2 * 2 + 5 = 9, and
  // `Size` is 10.
  const Size = String(2 * pages.length + 4)
  return writeObjects(toBytes('%PDF-1.7\n'), objects, dictionary({ Root: root, Size }))
}
