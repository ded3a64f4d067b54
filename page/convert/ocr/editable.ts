// Editable scans: the words are painted out of the page's pictures and typed again as real text.
// A word that can't be replaced as a whole stays as it was scanned, under invisible text.
import type { RecognizedPage } from '../../../engine/scans/recognized-text'
import type { PageInfo } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { textFonts } from '../../edit/fonts/prepare'
import { DOUBT_BELOW } from './doubts'
import type { OcrResult, OcrWord } from './ocr-result'

export type EditableStyle = 'sans' | 'serif'

/** Degrees of skew from which the page is straightened, since Edit text takes only level lines. */
const CROOKED = 1

/** What makes the page editable, for `putRecognized`. `result` is in page points. */
export async function retypedLayer(
  doc: Doc,
  page: number,
  { words, lines }: OcrResult,
  style: EditableStyle
): Promise<Omit<RecognizedPage, 'page' | 'hasHidden'>> {
  const { engine, id } = doc
  const fonts = await textFonts(engine, words)
  const how = { family: style === 'serif' ? style : 'sans', leastConf: DOUBT_BELOW, fonts } as const
  const { typed, pictures, skew } = await engine.call('retype', id, page, lines, how)
  const text = words.map((word, i) => typed[i] ?? word)
  return { text, fonts, pictures, skew: Math.abs(skew) < CROOKED ? undefined : skew }
}

/** Where a word is once its page has been straightened about its centre. */
export function straightened(word: OcrWord, skew: number, { w, h }: PageInfo): OcrWord {
  const [cos, sin] = [Math.cos((skew * Math.PI) / 180), Math.sin((skew * Math.PI) / 180)]
  const [dx, dy] = [word.x + (word.w - w) / 2, word.y + (word.h - h) / 2]
  return { ...word, x: word.x + dx * (cos - 1) + dy * sin, y: word.y - dx * sin + dy * (cos - 1) }
}
