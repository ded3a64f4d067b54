// Sound annotations and their sound objects (ISO 32000-1, 12.5.6.16 and 13.3).
import { dictionary } from '../file/edited-file'
import type { OpenDocument } from '../open-document'
import {
  addMediaAnnot,
  appearance,
  filtersOf,
  findAnnot,
  type MediaAnnotSpec,
  wholeData
} from './media-annots'

/** One channel of samples from -1 to 1. */
export interface Sound {
  /** Samples per second. */
  rate: number
  samples: Float32Array<ArrayBuffer>
}

const SPEAKER = [
  '0.2 0.2 0.2 rg 3 7 m 7 7 l 12 3 l 12 17 l 7 13 l 3 13 l h f',
  '0.2 0.2 0.2 RG 1.3 w 14.5 7 m 16 9 16 11 14.5 13 c S 16.5 5 m 19 8 19 12 16.5 15 c S'
].join(' ')
/** The annotation flags Print, NoZoom and NoRotate. */
const FLAGS = 4 + 8 + 16
/** The sampling rates that the audio output takes. */
const [LOWEST_RATE, HIGHEST_RATE] = [3000, 768_000]

export function addSound(
  doc: OpenDocument,
  page: number,
  spec: MediaAnnotSpec,
  sound: Sound
): true {
  const format = dictionary({
    Type: '/Sound',
    R: String(sound.rate),
    C: '1',
    B: '16',
    E: '/Signed'
  })
  addMediaAnnot(doc, page, spec, file =>
    dictionary({
      Subtype: '/Sound',
      Name: '/Speaker',
      Sound: file.addCompressed(format, pcm16(sound.samples)),
      F: String(FLAGS),
      C: ['0.118', '0.533', '0.898'],
      CA: '1',
      AP: appearance(file, dictionary({ BBox: ['0', '0', '20', '20'] }), SPEAKER)
    })
  )
  return true
}

/** Big-endian, two's complement. */
function pcm16(samples: Float32Array): Uint8Array {
  const data = new DataView(new ArrayBuffer(2 * samples.length))
  for (let i = 0; i < samples.length; i++)
    data.setInt16(2 * i, Math.max(-32768, Math.min(32767, Math.round(samples[i] * 32767))))
  return new Uint8Array(data.buffer)
}

/** The first channel of a sound comment; null when it has nothing that can be played. */
export function soundOf(
  doc: OpenDocument,
  page: number,
  name: string
): (Sound & { seconds: number }) | null {
  const { file, annot } = findAnnot(doc, page, name)
  const stream = file.stream(annot.get('Sound'))
  if (!stream || filtersOf(file, stream).some(filter => filter !== '/FlateDecode')) return null
  const format = file.dict(stream.value)
  const number = (key: string, standard: number) =>
    Number(file.resolve(format.get(key))) || standard
  const [rate, channels, bits] = [number('R', 8000), Math.floor(number('C', 1)), number('B', 8)]
  const isUsable =
    rate >= LOWEST_RATE && rate <= HIGHEST_RATE && channels > 0 && [8, 16, 24, 32].includes(bits)
  // /CO names a compression of the samples themselves; no format is defined for it.
  const data = isUsable && !format.has('CO') && wholeData(file, stream)
  if (!data) return null
  const width = bits / 8
  const expand = sampleDecoder(String(file.resolve(format.get('E'))), bits)
  const samples = new Float32Array(Math.floor(data.length / (width * channels)))
  for (let i = 0; i < samples.length; i++) {
    let code = 0
    for (let byte = 0; byte < width; byte++) code = code * 256 + data[i * width * channels + byte]
    samples[i] = expand(code)
  }
  return samples.length ? { rate, samples, seconds: samples.length / rate } : null
}

/** From the unsigned value of a sample's bytes to -1 to 1. */
function sampleDecoder(encoding: string, bits: number): (code: number) => number {
  const half = 2 ** (bits - 1)
  if (encoding === '/Signed') return code => (code < half ? code : code - 2 * half) / half
  if (bits === 8 && encoding === '/muLaw') return muLaw
  if (bits === 8 && encoding === '/ALaw') return aLaw
  return code => (code - half) / half
}

// ITU-T G.711: a sign bit, three bits of exponent and four of mantissa.

function muLaw(code: number): number {
  const plain = ~code
  const size = ((((plain & 15) << 3) + 0x84) << ((plain >> 4) & 7)) - 0x84
  return (plain & 0x80 ? -size : size) / 32768
}

function aLaw(code: number): number {
  const plain = code ^ 0x55
  const exponent = (plain >> 4) & 7
  const mantissa = ((plain & 15) << 4) + 8
  const size = exponent ? (mantissa + 0x100) << (exponent - 1) : mantissa
  return (plain & 0x80 ? size : -size) / 32768
}
