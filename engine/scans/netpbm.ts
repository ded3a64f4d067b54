// Pictures for text recognition. As Netpbm files they need no compression, which takes longer than sending them.
import { channelsOf, type Samples } from './page-samples'

/** A picture in gray or RGB. */
export function netpbm({ w, h, data }: Samples): Uint8Array {
  const channels = channelsOf({ w, h, data })
  const header = new TextEncoder().encode(`P${channels === 1 ? 5 : 6}\n${w} ${h}\n255\n`)
  const file = new Uint8Array(header.length + data.length)
  file.set(header)
  file.set(data, header.length)
  return file
}
