// Neither PDF/A nor PDF/X allows LZW, so such data is compressed again with Flate. No sample changes.
import { zlibSync } from 'fflate'
import type { Image } from '../colour/image-samples'
import { storedAs } from '../content/content-edits'
import { decodedOrNull } from '../content/content-walker'
import type { EditedFile } from '../file/edited-file'
import type { PdfDict } from '../file/pdf-syntax'
import type { SavedObject } from '../file/saved-file'
import { type Copy, liveObjects, nameOf, noteCount, type Pace } from './copy'

export const LZW_PROBLEM =
  'Part of the file is compressed the old LZW way, which the copy may not use.'

const filtersOf = (file: EditedFile, dict: PdfDict) =>
  file.items(dict.get('Filter')).map(filter => nameOf(file, filter))

export const usesLzw = (file: EditedFile, dict: PdfDict): boolean =>
  filtersOf(file, dict).includes('LZWDecode')

/** Null when the data can't be decoded. The filters that follow LZW, such as an image codec, stay. */
export function withFlate(file: EditedFile, stream: SavedObject): Image | null {
  const dict = file.dict(stream.value)
  const filters = filtersOf(file, dict).map(name => `/${name}`)
  const parameters = filters.map((_, i) => file.items(dict.get('DecodeParms'))[i] ?? 'null')
  const end = filters.lastIndexOf('/LZWDecode') + 1
  const undone = new Map(dict)
    .set('Filter', filters.slice(0, end))
    .set('DecodeParms', parameters.slice(0, end))
  const plain = decodedOrNull(file, { value: undone, data: stream.data })
  if (!plain) return null
  const data = zlibSync(plain)
  const value = storedAs(dict, data).set('Filter', ['/FlateDecode', ...filters.slice(end)])
  if (end < filters.length) value.set('DecodeParms', ['null', ...parameters.slice(end)])
  return { value, data }
}

export async function replaceLzw(copy: Copy, pace: Pace): Promise<void> {
  const { file } = copy
  const streams = [...liveObjects(file)].filter(
    ([, { value, data }]) => data && usesLzw(file, file.dict(value))
  )
  let count = 0
  for (const [num, stream] of streams) {
    const made = withFlate(file, stream)
    if (!made) continue
    file.set(num, made.value, made.data)
    await pace(++count, streams.length)
  }
  noteCount(copy, count, 'Compressed # part(s) of the file again that used the old LZW way')
}
