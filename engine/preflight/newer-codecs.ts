// PDF/X-1a and PDF/X-3 are older than JBIG2 and JPEG 2000, so such images are compressed again without
// loss. They keep their colour spaces and masks.
import { codecOf, type Image, jpxComponents, readSamples } from '../colour/image-samples'
import { deflated, paced } from '../colour/images'
import type { EditedFile } from '../file/edited-file'
import { describeImage } from '../images/image-xobjects'
import type { PdfEngine } from '../pdf-engine'
import { bilevelOf, bilevelStream } from '../scans/bilevel'
import { type Copy, liveObjects, noteCount, type Pace } from './copy'

const NEWER = ['/JBIG2Decode', '/JPXDecode']

const usesNewerCodec = (file: EditedFile, image: Image): boolean =>
  NEWER.includes(codecOf(file, image))

export async function replaceNewerCodecs(engine: PdfEngine, copy: Copy, pace: Pace): Promise<void> {
  const { file } = copy
  const images = [...liveObjects(file)].flatMap(([num, { value, data }]) => {
    const image = data && { value: file.dict(value), data }
    return image && usesNewerCodec(file, image) ? [{ num, image }] : []
  })
  let count = 0
  for (const [i, { num, image }] of images.entries()) {
    const pause = () => pace(i, images.length)
    await pause()
    const made = await compressedAgain(engine, file, image, pause)
    if (!made) continue
    file.set(num, made.value, made.data)
    count++
  }
  noteCount(copy, count, 'Compressed # picture(s) again that used JBIG2 or JPEG 2000')
}

/** Null when its samples can't be had. */
async function compressedAgain(
  engine: PdfEngine,
  file: EditedFile,
  image: Image,
  pause: () => Promise<void>
): Promise<Image | null> {
  const isBilevel = codecOf(file, image) === '/JBIG2Decode'
  if (!isBilevel && jpxComponents(file, image) !== 1) return null
  const opaque = new Map(image.value)
  opaque.delete('ImageMask')
  const samples = await paced(readSamples(engine, file, { ...image, value: opaque }, 1), pause)
  if (!samples) return null
  const { w, h, data: pixels, step } = samples
  if (!isBilevel) {
    const data = Uint8Array.from({ length: w * h }, (_, i) => pixels[i * step])
    const value = new Map(image.value).set('BitsPerComponent', '8')
    if (!value.has('ColorSpace')) value.set('ColorSpace', '/DeviceGray')
    return paced(deflated(value, { w, h, channels: 1, data }), pause)
  }
  const bits = bilevelOf(pixels, w * h, step)
  if (!bits) return null
  const stream = bilevelStream(bits, w, h)
  const value = describeImage(new Map(image.value), stream)
  // The samples are the same, and so is what they mean.
  for (const key of ['ColorSpace', 'Decode']) {
    const old = image.value.get(key)
    if (old) value.set(key, old)
    else value.delete(key)
  }
  return { value, data: stream.data }
}
