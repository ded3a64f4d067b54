// The words that recognition was unsure of. They are kept for review while their document is open.
import type { Doc } from '../../core/document/doc'
import type { OcrWord } from './ocr-result'

/** Its box is in page points. */
export interface OcrDoubt extends OcrWord {
  page: number
}

export const DOUBT_BELOW = 75

const doubts = new WeakMap<Doc, OcrDoubt[]>()

/** By page, then from the top, then from the left. */
export function ocrDoubts(doc: Doc): OcrDoubt[] {
  return (doubts.get(doc) ?? []).filter(({ page }) => page < doc.count)
}

/** Replaces the page's doubtful words by those among `words`. */
export function noteDoubts(doc: Doc, page: number, words: OcrWord[]): void {
  const others = ocrDoubts(doc).filter(doubt => doubt.page !== page)
  const doubtful = words.filter(
    ({ conf, text }) => conf < DOUBT_BELOW && /[\p{L}\p{N}]/u.test(text)
  )
  const all = [...others, ...doubtful.map(word => ({ ...word, page }))]
  doubts.set(
    doc,
    all.sort((a, b) => a.page - b.page || a.y - b.y || a.x - b.x)
  )
}

export function dropDoubts(doc: Doc, settled: OcrDoubt[]): void {
  const gone = new Set(settled)
  doubts.set(
    doc,
    ocrDoubts(doc).filter(doubt => !gone.has(doubt))
  )
}

/** Corrects the word on its page; answers 1 when it was still there, else 0. */
export async function fixDoubt(doc: Doc, doubt: OcrDoubt, corrected: string): Promise<number> {
  const { page, text, x, y, w, h, angle } = doubt
  const notFound = new Error('The word is gone.')
  const replace = async () => {
    const box = { x, y, w, h, angle }
    // Failing leaves no empty undo step.
    if (!(await doc.engine.call('replaceWord', doc.id, page, box, text, corrected))) throw notFound
    return 1
  }
  const found = await doc.change('Correct a recognized word', replace, [page]).catch(failure => {
    if (failure !== notFound) throw failure
    return 0
  })
  dropDoubts(doc, [doubt])
  return found
}
