/*
 * Checks reading and writing of JPEG files with PDFium as an independent decoder: a file goes
 * through the code under test, is placed on an empty page, and its pixels are read back. One test
 * expects an exact match, as coefficients are only recoded. The other starts from pixels and
 * allows for the loss of quantising.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { readJpeg, writeJpeg } from './jpeg'
import { newJpeg } from './jpeg-dct'

const docs = await startDocuments()
after(() => docs.closeAll())

/** 40 by 24 pixels, progressive, with 4:2:0 chroma subsampling. */
const PROGRESSIVE =
  '/9j/4AAQSkZJRgABAQAAAQABAAD/2wBDAA0JCgsKCA0LCgsODg0PEyAVExISEyccHhcgLikxMC4pLSwzOko+MzZGNy' +
  'wtQFdBRkxOUlNSMj5aYVpQYEpRUk//2wBDAQ4ODhMREyYVFSZPNS01T09PT09PT09PT09PT09PT09PT09PT09PT09P' +
  'T09PT09PT09PT09PT09PT09PT09PT0//wgARCAAYACgDASIAAhEBAxEB/8QAGAABAQEBAQAAAAAAAAAAAAAAAAIDAQ' +
  'X/xAAZAQACAwEAAAAAAAAAAAAAAAABAgAEBQP/2gAMAwEAAhADEAAAAfPiVi9pnNKaZui86aebnQ5gQf/EABoQAAMA' +
  'AwEAAAAAAAAAAAAAAAABEQIQIEH/2gAIAQEAAQUCLxRiZSwxHrxn/8QAGxEAAwACAwAAAAAAAAAAAAAAAAERAgQDIU' +
  'H/2gAIAQMBAT8BWxDLYvaFzovgnCn/xAAaEQACAgMAAAAAAAAAAAAAAAAAAQQSERNh/9oACAECAQE/AVEHGaNHCqyV' +
  'RRH/xAAUEAEAAAAAAAAAAAAAAAAAAAAw/9oACAEBAAY/An//xAAdEAACAgMAAwAAAAAAAAAAAAAAARExECFBUWGR/9' +
  'oACAEBAAE/IXrtlh0SJ8wbzWFpEOD3SNvJOR8H/9oADAMBAAIAAwAAABDlzD8EP//EABoRAAMBAAMAAAAAAAAAAAAA' +
  'AAABESEQMVH/2gAIAQMBAT8QYlucQ9MLYamDbs//xAAZEQEBAQADAAAAAAAAAAAAAAABABEhQWH/2gAIAQIBAT8QQM' +
  'GeFIOcxj4QvV//xAAeEAEAAgICAwEAAAAAAAAAAAABABEhMUFRYYGhcf/aAAgBAQABPxDEu0WAX7dRrgnio1bH7HoR' +
  'mb1buCXXyndVeYh/ga1DJyaqDshfNRoVjvqLeV19nAWhmUrA+0//2Q=='

/** What PDFium sees in a JPEG. */
async function pixelsOf(data: Uint8Array): Promise<Uint8Array> {
  docs.open('doc', await makePdf([{}]))
  OPS.addImage(docs, 'doc', 0, { data, mime: 'image/jpeg', rect: { x: 0, y: 0, w: 40, h: 24 } })
  // These are the image's own pixels as RGBA, so the rect has no influence on them.
  return OPS.imagePixels(docs, 'doc', 0, 0)!.data
}

test('a progressive JPEG is written again without any loss', async () => {
  const file = new Uint8Array(Buffer.from(PROGRESSIVE, 'base64'))
  const written = writeJpeg(readJpeg(file)!)
  assert.deepEqual(await pixelsOf(written), await pixelsOf(file))
  // Equal pixels could hide small differences that rounding swallows, so the coefficients and
  // tables are compared as well.
  assert.deepEqual(readJpeg(written)!.components, readJpeg(file)!.components)
})

test('a new JPEG shows its pixels', async () => {
  // Smooth waves between 8 and 248, at a different pace in each channel, so that neither clipping
  // nor hard edges add to the error.
  const pixels = Uint8Array.from({ length: 40 * 24 * 3 }, (_, i) =>
    Math.round(128 + 120 * Math.sin(i / 3 / 40 / (1 + (i % 3))))
  )
  const shown = await pixelsOf(writeJpeg(newJpeg(40, 24, 3, pixels)))
  // The input has three bytes a pixel and the result four: value 7 is channel 1 of pixel 2, found
  // at 2 * 4 + 1 = 9.
  const far = pixels.filter(
    (value, i) => Math.abs(value - shown[Math.floor(i / 3) * 4 + (i % 3)]) > 8
  )
  assert.equal(far.length, 0)
})
