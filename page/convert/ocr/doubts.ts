// The words that recognition was unsure of. They are kept for review while their document is open, and
// belong to a page wherever it moves, however it is turned, and also when an undo brings it back.
import { pageToPdf, pdfToPage, shownBox } from '../../../common/page-space'
import type { PageInfo, Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { inRect } from '../../core/util'
import type { OcrWord } from './ocr-result'

/** Its box is in page points. */
export interface OcrDoubt extends OcrWord {
  page: number
}

/** A doubtful word as it lies on its page, however that is shown. */
interface StoredDoubt {
  /** The page's object number. */
  owner: number
  text: string
  conf: number
  /** Opposite corners of its box, in PDF user space. */
  corners: [number, number][]
  /** The quarter turn of its baseline in degrees, counter-clockwise in PDF user space. */
  angle: number
}

export const DOUBT_BELOW = 75

/** The word for review, however sure its recognition was. */
export const doubted = (word: OcrWord): OcrWord => ({
  ...word,
  conf: Math.min(word.conf, DOUBT_BELOW - 1)
})

const stored = new WeakMap<Doc, StoredDoubt[]>()
/** The stored words behind those that were handed out. */
const originals = new WeakMap<OcrDoubt, StoredDoubt>()

/** By page, then from the top, then from the left. */
export function ocrDoubts(doc: Doc): OcrDoubt[] {
  const all = stored.get(doc) ?? []
  if (!all.length) return []
  const places = new Map(doc.pages.map(({ objectNumber }, page) => [objectNumber, page]))
  return all
    .flatMap(doubt => {
      const page = places.get(doubt.owner)
      const shown = page === undefined ? null : shownOn(doc.pages[page]!, doubt)
      if (!shown) return []
      const found: OcrDoubt = { ...shown, page: page! }
      originals.set(found, doubt)
      return found
    })
    .sort((a, b) => a.page - b.page || a.y - b.y || a.x - b.x)
}

/** Null for a word that was cropped away. */
function shownOn(info: PageInfo, { text, conf, corners, angle }: StoredDoubt): OcrWord | null {
  const geometry = geometryOf(info)
  const box = boxOf(corners.map(([x, y]) => pdfToPage(geometry, x, y)))
  const isShown = inRect({ x: 0, y: 0, w: info.w, h: info.h }, box.x + box.w / 2, box.y + box.h / 2)
  return isShown ? { ...box, text, conf, angle: wholeTurn(angle - 90 * info.rot) } : null
}

const wholeTurn = (degrees: number) => ((degrees % 360) + 360) % 360

function boxOf([[ax, ay], [bx, by]]: [number, number][]): Rect {
  return { x: Math.min(ax, bx), y: Math.min(ay, by), w: Math.abs(bx - ax), h: Math.abs(by - ay) }
}

function geometryOf({ w, h, rot, mediaBox, cropBox }: PageInfo) {
  const { left, bottom } = shownBox(mediaBox, cropBox)
  return { w, h, rot, ox: left, oy: bottom }
}

/** Replaces the page's doubtful words by those among `words`. */
export function noteDoubts(doc: Doc, page: number, words: OcrWord[]): void {
  const info = doc.pages[page]!
  const geometry = geometryOf(info)
  const doubtful = words.filter(
    ({ conf, text }) => conf < DOUBT_BELOW && /[\p{L}\p{N}]/u.test(text)
  )
  const own = doubtful.map(({ x, y, w, h, text, conf, angle }): StoredDoubt => {
    const corners = [pageToPdf(geometry, x, y), pageToPdf(geometry, x + w, y + h)]
    return {
      owner: info.objectNumber,
      text,
      conf,
      corners,
      angle: wholeTurn(angle + 90 * info.rot)
    }
  })
  const others = (stored.get(doc) ?? []).filter(({ owner }) => owner !== info.objectNumber)
  stored.set(doc, [...others, ...own])
}

/** After these pages, by their indices before, were cut into so many parts: each part keeps its words. */
export function shareDoubts(doc: Doc, cut: number[], parts: number): void {
  const all = stored.get(doc) ?? []
  const sorted = [...new Set(cut)].sort((a, b) => a - b)
  const copies = sorted.flatMap((page, i) => {
    const first = page + i * (parts - 1)
    const [own, ...others] = doc.pages.slice(first, first + parts)
    return all
      .filter(({ owner }) => owner === own!.objectNumber)
      .flatMap(doubt => others.map(({ objectNumber }) => ({ ...doubt, owner: objectNumber })))
  })
  if (copies.length) stored.set(doc, [...all, ...copies])
}

export function dropDoubts(doc: Doc, settled: OcrDoubt[]): void {
  const gone = new Set(settled.map(doubt => originals.get(doubt)))
  stored.set(
    doc,
    (stored.get(doc) ?? []).filter(doubt => !gone.has(doubt))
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
