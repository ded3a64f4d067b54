// Pictures on the browser's canvas.

import type { PagePixels } from '../types'

export function toImageData({ data, w, h }: PagePixels): ImageData {
  const bytes = data as Uint8Array<ArrayBuffer>
  return new ImageData(new Uint8ClampedArray(bytes.buffer, bytes.byteOffset, bytes.length), w, h)
}

/** The platform's own encoder, as a browser's worker has it. */
export async function encodeOnCanvas(
  image: PagePixels,
  type: string,
  quality: number
): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(image.w, image.h)
  canvas.getContext('2d')!.putImageData(toImageData(image), 0, 0)
  const file = await canvas.convertToBlob({ type, quality })
  return new Uint8Array(await file.arrayBuffer())
}
