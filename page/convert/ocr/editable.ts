// Editable scans: the words are painted out of the page's pictures and typed again as real text.
// A word that can't be replaced as a whole stays as it was scanned, under invisible text.
import type { OcrWord } from '../../../engine/content/content-types'
import type { RecognizedPage } from '../../../engine/scans/recognized-text'
import type { Doc } from '../../core/document/doc'
import { textFonts } from '../../edit/fonts/prepare'
import { DOUBT_BELOW } from './doubts'
import type { OcrResult } from './ocr-result'

export type EditableStyle = 'sans' | 'serif'

/** Degrees of skew from which the page is straightened, since Edit text takes only level lines. */
const CROOKED = 1

type RetypedLayer = Omit<RecognizedPage, 'page' | 'hasHidden'>

/**
 * What makes the page editable, for `putRecognized`, and for each word whether its ink shows another one.
 * `result` is in page points.
 */
export async function retypedLayer(
  doc: Doc,
  page: number,
  { words, lines }: OcrResult,
  style: EditableStyle
): Promise<{ layer: RetypedLayer; misread: boolean[] }> {
  const { engine, id } = doc
  const fonts = await textFonts(engine, words)
  const how = { family: style === 'serif' ? style : 'sans', leastConf: DOUBT_BELOW, fonts } as const
  const { typed, misread, pictures, skew } = await engine.call('retype', id, page, lines, how)
  const turn = Math.abs(skew) < CROOKED ? undefined : skew
  // The page is straightened with its text, so the words that stay must slope like their scan.
  const sloping = (word: OcrWord) =>
    turn && word.baseline
      ? { ...word, baseline: { ...word.baseline, angle: (word.angle ?? 0) - turn } }
      : word
  const text = words.map((word, i) => typed[i] ?? sloping(word))
  return { layer: { text, fonts, pictures, skew: turn }, misread }
}
