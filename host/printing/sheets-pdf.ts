// The PDF that carries sheet pictures to CUPS. It is written as it goes, one picture in memory at a time,
// and a PNG's deflated rows become the image's stream as they are.
import { createWriteStream } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { operands } from '../../common/operands'
import { readPng } from '../../common/png'
import type { PrinterPaper } from '../contract'
import type { SpoolSheet } from './spool-job'

type Piece = string | Uint8Array

export function writeSheetsPdf(
  path: string,
  sheets: SpoolSheet[],
  media: PrinterPaper
): Promise<void> {
  return pipeline(fileOf(objectsOf(sheets, media)), createWriteStream(path))
}

/** Centres the picture, turned counter-clockwise where its direction isn't the paper's. */
function imageMatrix(sheet: SpoolSheet, media: PrinterPaper): number[] {
  const isTurned = sheet.w > sheet.h !== media.w > media.h
  const [across, down] = isTurned ? [sheet.h, sheet.w] : [sheet.w, sheet.h]
  const [w, h] = [72 * across, 72 * down]
  const [x, y] = [(72 * media.w - w) / 2, (72 * media.h - h) / 2]
  return isTurned ? [0, h, -w, 0, x + w, y] : [w, 0, 0, h, x, y]
}

/** Object 1 is the catalog and 2 the page tree; the pages follow, then an image and content for each picture. */
async function* objectsOf(sheets: SpoolSheet[], media: PrinterPaper): AsyncGenerator<Piece[]> {
  // Uncollated copies repeat their sheets.
  const pictures = new Map(sheets.map(sheet => [sheet.file, sheet]))
  const images = new Map([...pictures.keys()].map((file, i) => [file, 3 + sheets.length + 2 * i]))
  const kids = sheets.map((_, i) => `${3 + i} 0 R`).join(' ')
  const box = operands(0, 0, 72 * media.w, 72 * media.h)
  yield ['<</Type/Catalog/Pages 2 0 R>>']
  yield [`<</Type/Pages/Count ${sheets.length}/Kids[${kids}]>>`]
  for (const { file } of sheets) {
    const image = images.get(file)!
    const resources = `/Resources<</XObject<</Sheet ${image} 0 R>>>>`
    yield [`<</Type/Page/Parent 2 0 R/MediaBox[${box}]${resources}/Contents ${image + 1} 0 R>>`]
  }
  for (const sheet of pictures.values()) {
    const { w, h, components, data } = readPng(await readFile(sheet.file))
    const space = components === 1 ? 'DeviceGray' : 'DeviceRGB'
    const image = `/Subtype/Image/Width ${w}/Height ${h}/ColorSpace/${space}/BitsPerComponent 8`
    const filter = `/Filter/FlateDecode/DecodeParms<</Predictor 15/Colors ${components}/Columns ${w}>>`
    yield stream(image + filter, data)
    yield stream('', [`q ${operands(...imageMatrix(sheet, media))} cm /Sheet Do Q`])
  }
}

function stream(entries: string, data: Piece[]): Piece[] {
  const length = data.reduce((sum, piece) => sum + piece.length, 0)
  return [`<<${entries}/Length ${length}>>\nstream\n`, ...data, '\nendstream']
}

async function* fileOf(objects: AsyncIterable<Piece[]>): AsyncGenerator<Piece> {
  const header = '%PDF-1.4\n'
  const xref = ['0000000000 65535 f \n']
  let offset = header.length
  yield header
  for await (const object of objects) {
    const pieces = [`${xref.length} 0 obj\n`, ...object, '\nendobj\n']
    xref.push(`${String(offset).padStart(10, '0')} 00000 n \n`)
    for (const piece of pieces) offset += piece.length
    yield* pieces
  }
  yield `xref\n0 ${xref.length}\n${xref.join('')}`
  yield `trailer\n<</Size ${xref.length}/Root 1 0 R>>\nstartxref\n${offset}\n%%EOF\n`
}
