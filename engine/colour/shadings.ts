// Converts shadings (ISO 32000-1, 8.7.4.5): their function, or the colours of their mesh's vertices.
import { zlibSync } from 'fflate'
import { storedAs } from '../content/content-edits'
import type { EditedFile } from '../file/edited-file'
import { decimal, type PdfDict } from '../file/pdf-syntax'
import { BitReader, BitWriter } from './bits'
import { type Conversion, type SpaceConverter, toByte, unitRanges } from './color-spaces'

interface Shading {
  value: PdfDict
  data?: Uint8Array
}

/** It throws for a shading that is malformed. */
export function convertShading(
  spaces: SpaceConverter,
  conversion: Conversion,
  { value: old, data }: Shading
): Shading {
  const { file, device } = spaces
  const value = new Map(old).set('ColorSpace', device.name)
  if (old.has('Background'))
    value.set('Background', conversion.tone(file.numbers(old.get('Background'))).map(decimal))
  if (old.has('Function')) {
    value.set('Function', spaces.functionFor(old.get('Function'), conversion))
    return { value, data }
  }
  const mesh = zlibSync(convertMesh(file, conversion, old, file.decoded({ value: old, data })))
  const decode = [...file.numbers(old.get('Decode')).slice(0, 4), ...unitRanges(device.channels)]
  value.set('Decode', decode.map(decimal)).set('BitsPerComponent', '8')
  return { value: storedAs(value, mesh, '/FlateDecode'), data: mesh }
}

/** How many points and colours follow an edge flag. A patch with a flag shares an edge with the last. */
function recordOf(type: number, flag: number): [points: number, colors: number] {
  if (type < 6) return [1, 1]
  const points = type === 6 ? 12 : 16
  return flag ? [points - 4, 2] : [points, 4]
}

function convertMesh(file: EditedFile, conversion: Conversion, dict: PdfDict, data: Uint8Array) {
  const { channels, tone } = conversion
  const number = (key: string) => Number(file.resolve(dict.get(key))) || 0
  const type = number('ShadingType')
  const flagBits = type === 5 ? 0 : number('BitsPerFlag')
  const [pointBits, colorBits] = [number('BitsPerCoordinate'), number('BitsPerComponent')]
  const decode = file.numbers(dict.get('Decode')).slice(4)
  const areValid = [pointBits, colorBits, flagBits || 1].every(bits => bits > 0 && bits <= 32)
  if (type < 4 || !areValid || decode.length < channels * 2)
    throw new Error('A shading is malformed.')

  const [reader, writer] = [new BitReader(data), new BitWriter()]
  const component = (_: unknown, i: number) =>
    decode[i * 2] +
    (reader.read(colorBits) / (2 ** colorBits - 1)) * (decode[i * 2 + 1] - decode[i * 2])
  for (;;) {
    const flag = reader.read(flagBits)
    const [points, colors] = recordOf(type, flag & 3)
    if (reader.bitsLeft < points * 2 * pointBits + colors * channels * colorBits) break
    writer.write(flag, flagBits)
    for (let i = 0; i < points * 2; i++) writer.write(reader.read(pointBits), pointBits)
    for (let i = 0; i < colors; i++)
      for (const ink of tone(Array.from({ length: channels }, component)))
        writer.write(toByte(ink), 8)
    reader.align()
    writer.align()
  }
  return Uint8Array.from(writer.bytes)
}
