// Paper has a tone and a grain. Recognition measures each line's tones between its letters, and takes the grain for
// faint strokes where there is more paper than ink, as round the digits of a table.
import { histogramOf, quantile } from './marks'
import { channelsOf, type Samples } from './page-samples'

/** What is darker than this is no paper. */
const DARKEST = 150
/** The share of the paper's tone from which on all is grain. */
const GRAIN = 0.95

/** Stretches the tones of a scan so that its paper is white throughout. */
export function whitenPaper(image: Samples): void {
  const { data } = image
  const channels = channelsOf(image)
  const tables = Array.from({ length: channels }, (_, channel) => {
    const paper = quantile(histogramOf(data.subarray(channel), 7 * channels), 0.5)
    // White paper has no grain.
    const white = paper < DARKEST || paper === 255 ? 255 : GRAIN * paper
    return Uint8Array.from({ length: 256 }, (_, tone) => Math.min(255, (255 * tone) / white + 0.5))
  })
  for (const [channel, table] of tables.entries())
    for (let at = channel; at < data.length; at += channels) data[at] = table[data[at]]
}
