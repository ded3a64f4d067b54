// Reading pictures with Tesseract's WebAssembly core. This runs in the OCR worker.
import {
  type Ends,
  mapResult,
  type OcrResult,
  resultOf,
  type TesseractLine,
  turned
} from './ocr-result'

/** Stands at a word of the recognised page. */
interface ResultIterator {
  Begin(): void
  /** False at the end. */
  Next(level: number): boolean
  Empty(level: number): boolean
  IsAtBeginningOf(level: number): boolean
  GetUTF8Text(level: number): string
  Confidence(level: number): number
  getBoundingBox(level: number): Ends
  getBaseline(level: number): Ends & { has_baseline: boolean }
  getRowAttributes(): { row_height: number }
  __destroy__(): void
}

interface BaseApi {
  Init(dataPath: null, langs: string, engineMode: number): number
  SetVariable(name: string, value: string): boolean
  /** Reads the file "/input"; 1 is a failure. */
  SetImageFile(exifOrientation: number, radians: number): number
  Recognize(monitor: null): number
  GetIterator(): ResultIterator
  Clear(): void
}

export interface CoreModule {
  FS: { writeFile(path: string, data: Uint8Array): void }
  /** With `isOwn` the file has the data itself, not a copy. */
  FS_createDataFile(
    folder: string,
    name: string,
    data: Uint8Array,
    canRead: boolean,
    canWrite: boolean,
    isOwn: boolean
  ): void
  FS_unlink(path: string): void
  TessBaseAPI: new () => BaseApi
}

export interface ReadOptions {
  /** Also read a picture that lies on its side or upside down. */
  anyWayUp?: boolean
  /** By how many degrees the lines fall to the right: the picture is levelled before it is read. */
  slant?: number
  /** Pixels an inch. Without it Tesseract guesses, and takes the rules of many tables for letters. */
  ppi?: number
  /** The picture has lines of text under each other, and nothing else. */
  isBlock?: boolean
}

/** Takes a PNG or a Netpbm file. */
export type ReadPicture = (picture: Uint8Array, options?: ReadOptions) => OcrResult

const LSTM_ONLY = 1
/** Page segmentation modes. */
const AUTO = '3'
const SINGLE_BLOCK = '6'

/**
 * In heights of a digit: the narrowest gap between columns. By itself Tesseract takes less, and parts amounts at their
 * points where all characters are equally wide.
 */
const COLUMN_GAP = '1.3'

/** The levels of a page that its iterator knows. */
const [PARAGRAPH, LINE, WORD] = [1, 2, 3]

/** EXIF orientations. */
const AS_IT_IS = 1
const HALF_TURNED = 3
/** Letters that stand upside down are read with a mean confidence of about 35. */
const UPRIGHT_CONFIDENCE = 60
const SURE = 75

/** `data`: each language's trained data by its code, the main language first. */
export function startTesseract(core: CoreModule, data: Map<string, Uint8Array>): ReadPicture {
  for (const [code, file] of data) core.FS.writeFile(`./${code}.traineddata`, file)
  const api = new core.TessBaseAPI()
  if (api.Init(null, [...data.keys()].join('+'), LSTM_ONLY) !== 0)
    throw new Error('The data of that language could not be read.')
  api.SetVariable('textord_tabfind_aligned_gap_fraction', COLUMN_GAP)

  return (picture, { anyWayUp = false, slant = 0, ppi = 0, isBlock = false } = {}) => {
    api.SetVariable('user_defined_dpi', String(Math.round(ppi)))
    putInput(core, picture)
    const { w, h } = sizeOf(picture)
    const read = (orientation: number, mode = AUTO) => {
      api.SetVariable('tessedit_pageseg_mode', mode)
      if (api.SetImageFile(orientation, (-slant * Math.PI) / 180) === 1)
        throw new Error('Vellumora could not read that picture.')
      api.Recognize(null)
      const paragraphs = paragraphsOf(api)
      api.Clear()
      // Pictures and rules count as blank words.
      const texts = paragraphs.map(textOf).filter(text => text.trim())
      const result = resultOf([{ paragraphs }], texts.join('\n\n'), isBlock)
      return turned(result, slant, { x: w / 2, y: h / 2 })
    }
    if (isBlock) return read(AS_IT_IS, SINGLE_BLOCK)
    const best = read(AS_IT_IS)
    if (!best.words.length && !best.unread) {
      // Layout analysis overlooks a lone word. But without it any photo has "words".
      const block = read(AS_IT_IS, SINGLE_BLOCK)
      return meanConfidence(block) >= SURE ? block : best
    }
    if (!anyWayUp || meanConfidence(best) >= UPRIGHT_CONFIDENCE) return best
    // Tesseract turns vertical lines by itself, but only one way: half a turn gives it the other.
    const other = read(HALF_TURNED)
    return sureLetters(other) > 2 * sureLetters(best)
      ? mapResult(other, [-1, 0, 0, -1, w, h])
      : best
  }
}

/** As it is: copying a picture into new memory takes longer than decoding it. */
function putInput(core: CoreModule, picture: Uint8Array): void {
  // There may be none yet.
  core.FS.writeFile('/input', new Uint8Array())
  core.FS_unlink('/input')
  core.FS_createDataFile('/', 'input', picture, true, true, true)
}

/** Word by word: Tesseract's own reports also tell of each letter, which takes a tenth of the recognition's time. */
function paragraphsOf(api: BaseApi): { lines: TesseractLine[] }[] {
  const paragraphs: { lines: TesseractLine[] }[] = []
  const at = api.GetIterator()
  at.Begin()
  do {
    if (at.Empty(WORD)) continue
    if (at.IsAtBeginningOf(PARAGRAPH)) paragraphs.push({ lines: [] })
    const { lines } = paragraphs.at(-1)!
    if (at.IsAtBeginningOf(LINE)) {
      const rowAttributes = { rowHeight: at.getRowAttributes().row_height }
      lines.push({ words: [], baseline: at.getBaseline(LINE), rowAttributes })
    }
    lines.at(-1)!.words.push({
      text: at.GetUTF8Text(WORD),
      confidence: Math.trunc(at.Confidence(WORD)),
      bbox: at.getBoundingBox(WORD)
    })
  } while (at.Next(WORD))
  at.__destroy__()
  return paragraphs
}

const textOf = ({ lines }: { lines: TesseractLine[] }) =>
  lines.map(({ words }) => words.map(({ text }) => text).join(' ')).join('\n')

function sizeOf(picture: Uint8Array): { w: number; h: number } {
  const start = new TextDecoder('latin1').decode(picture.subarray(0, 40))
  const [, w, h] = /^P[56]\n(\d+) (\d+)\n/.exec(start) ?? []
  if (w && h) return { w: Number(w), h: Number(h) }
  // A PNG's IHDR chunk comes first, with the width and the height.
  const header = new DataView(picture.buffer, picture.byteOffset)
  return { w: header.getUint32(16), h: header.getUint32(20) }
}

function meanConfidence({ words, unread }: OcrResult): number {
  return words.reduce((sum, { conf }) => sum + conf, 0) / (words.length + unread || 1)
}

function sureLetters({ words }: OcrResult): number {
  return words.reduce((sum, { text, conf }) => sum + (conf >= SURE ? text.length : 0), 0)
}
