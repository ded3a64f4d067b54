// A colour JPEG turns grey without being decoded: its luma is a component of its own, which stays as
// it was compressed.
import type { EditedFile } from '../file/edited-file'
import { grayJpeg, type Jpeg, type JpegComponent, readJpeg } from '../images/jpeg'
import { inverseDct } from '../images/jpeg-dct'
import { codecOf, type Image } from './image-samples'

/** The colour transform flag of an Adobe segment that says YCbCr. */
const YCBCR = 1

/** Null for an image whose samples aren't luma and chroma, or have another meaning in the file. */
export function lumaOfJpeg(
  file: EditedFile,
  image: Image
): { w: number; h: number; hasColor: boolean; data: Uint8Array } | null {
  const { value } = image
  const hasMeaning =
    value.has('Decode') ||
    Array.isArray(file.resolve(value.get('Mask'))) ||
    file.dict(value.get('SMask')).has('Matte') ||
    file.items(value.get('DecodeParms')).some(one => file.dict(one).has('ColorTransform'))
  if (codecOf(file, image) !== '/DCTDecode' || hasMeaning) return null
  const jpeg = readJpeg(file.decoded(image))
  if (!jpeg || !hasLuma(jpeg)) return null
  const { width, height, components } = jpeg
  const hasChroma = components.slice(1).some(hasColor)
  return { w: width, h: height, hasColor: hasChroma, data: grayJpeg(jpeg) }
}

function hasLuma({ components, adobeSegment }: Jpeg): boolean {
  const [luma] = components
  const isWhole = components.every(({ h, v }) => h <= luma.h && v <= luma.v)
  const isRgb = String.fromCharCode(...components.map(({ id }) => id)) === 'RGB'
  const transform = adobeSegment?.[11] ?? (isRgb ? 0 : YCBCR)
  return components.length === 3 && isWhole && transform === YCBCR
}

/** Whether any chroma sample differs from that of grey once it is rounded. */
function hasColor(chroma: JpegComponent): boolean {
  for (let at = 0; at < chroma.coefficients.length; at += 64)
    if (chroma.coefficients.subarray(at, at + 64).some(value => value))
      if (inverseDct(chroma, at).some(sample => Math.abs(sample) >= 0.5)) return true
  return false
}
