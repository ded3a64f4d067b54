// Metadata inside the data of images: a photograph's Exif (place, camera, a thumbnail of the uncropped
// picture), XMP, IPTC and comments. The compressed samples are copied as they are.
import { byName } from '../../common/by-name'
import { joinPieces } from '../../common/pieces'
import type { EditedFile } from '../file/edited-file'
import { toText } from '../file/pdf-syntax'
import { nameIn } from './dictionaries'

const STRIPPERS = byName<(data: Uint8Array) => Uint8Array>({
  '/DCTDecode': strippedJpeg,
  '/DCT': strippedJpeg,
  '/JPXDecode': strippedJpeg2000
})

/** Answers how many images had any. */
export function removePictureMetadata(file: EditedFile): number {
  let count = 0
  for (let num = 1; num < file.end; num++) {
    const image = file.object(num)
    if (!image?.data) continue
    const entries = new Map(file.dict(image.value))
    const filters = file.items(entries.get('Filter')).map(filter => String(file.resolve(filter)))
    const codec = filters.at(-1) ?? ''
    const strip = STRIPPERS.get(codec)
    if (!strip || nameIn(file, entries, 'Subtype') !== 'Image') continue
    const parameters = file.items(entries.get('DecodeParms'))
    const outer = new Map([
      ['Filter', filters.slice(0, -1)],
      ['DecodeParms', parameters.slice(0, filters.length - 1)]
    ])
    const data = file.decoded({ value: outer, data: image.data })
    const stripped = strip(data)
    if (stripped.length === data.length) continue
    entries.set('Filter', codec).set('Length', String(stripped.length))
    entries.set('DecodeParms', parameters[filters.length - 1] ?? 'null').delete('DL')
    if (file.resolve(entries.get('DecodeParms')) === 'null') entries.delete('DecodeParms')
    file.set(num, entries, stripped)
    count++
  }
  return count
}

// ITU-T T.81, B.1.
const [SOI, EOI, APP0, APP15, COM] = [0xd8, 0xd9, 0xe0, 0xef, 0xfe]

/** The application segments that say what the colours mean, by the way they begin. */
const COLOUR_SEGMENT = /^(\xe0..JFIF|\xe2..ICC_PROFILE|\xee..Adobe)/s

/** A stuffed zero, a fill byte or a restart marker: none begins a segment. */
const isInScan = (code: number) => code <= 1 || code === 0xff || (code >= 0xd0 && code <= SOI)

/** What follows the end of the image goes too: cameras keep previews there. */
function strippedJpeg(data: Uint8Array): Uint8Array {
  if (data[0] !== 0xff || data[1] !== SOI) return data
  const kept: Uint8Array[] = []
  let [from, end] = [0, data.length]
  for (let at = data.indexOf(0xff, 2); at >= 0; ) {
    const code = data[at + 1]
    if (code === EOI) {
      // A line break that a producer has counted into the stream is nothing to report.
      if (toText(data.subarray(at + 2)).replace(/[\s\0]/g, '')) end = at + 2
      break
    }
    const next = isInScan(code) ? at + 1 : at + 2 + ((data[at + 2] << 8) | data[at + 3])
    const isExtra = code === COM || (code >= APP0 && code <= APP15)
    if (isExtra && next <= end && !COLOUR_SEGMENT.test(toText(data.subarray(at + 1, at + 16)))) {
      kept.push(data.subarray(from, at))
      from = next
    }
    at = data.indexOf(0xff, next)
  }
  return from || end < data.length ? joinPieces([...kept, data.subarray(from, end)]) : data
}

/** ISO 15444-1, I.7: XMP and Exif lie in UUID boxes. */
const METADATA_BOXES = ['xml ', 'uuid', 'uinf', 'jp2i']

function strippedJpeg2000(data: Uint8Array): Uint8Array {
  const typeAt = (box: number) => toText(data.subarray(box + 4, box + 8))
  if (typeAt(0) !== 'jP  ') return data
  const view = new DataView(data.buffer, data.byteOffset, data.length)
  const kept: Uint8Array[] = []
  let at = 0
  while (at + 8 <= data.length) {
    const length = view.getUint32(at)
    // 0 and 1 stand for a codestream that runs to the end, or is very long.
    if (length < 8 || at + length > data.length) break
    // A fragment table finds the codestream by its offset in the file.
    if (typeAt(at) === 'ftbl') return data
    if (!METADATA_BOXES.includes(typeAt(at))) kept.push(data.subarray(at, at + length))
    at += length
  }
  return joinPieces([...kept, data.subarray(at)])
}
