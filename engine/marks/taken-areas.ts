// Whether new text at a page's edge would land on something: text, lines, pictures, fields or comments.
import { parseHexColor } from '../colour/hex-color'
import { objectsOf } from '../content/loaded-page'
import { MarkNames } from '../content/mark-names'
import { artifactsOf } from '../content/marks'
import type { OpenDocument } from '../open-document'
import { render } from '../reading/rendering'
import type { PagePixels, Rect } from '../types'

/** Of 255. Pale watermarks, tints and the noise of scans stay below it. */
const CLEAR_CONTRAST = 64
/** Specks of dust don't hide text. */
const FEWEST_PIXELS = 8
/** They lie under or over whole pages, so they take no place. */
const PAGE_WIDE = ['Watermark', 'Background']

/**
 * Tells for each area whether text of that colour could not be read there. Pagination artifacts of the
 * subtypes `leaving` count as gone. `scale` must be enough to tell small print from its paper.
 */
export function takenAreas(
  doc: OpenDocument,
  page: number,
  areas: Rect[],
  { color, leaving, scale }: { color: string; leaving: string[]; scale: number }
): boolean[] {
  const { engine } = doc
  const { m } = engine
  const ctx = doc.forReading().pageCache.acquire(page)
  const names = new MarkNames(doc)
  const hidden = objectsOf(engine, ctx).filter((object, k) =>
    artifactsOf(engine, object, (mark, key) => names.find(page, k, mark, key)).some(
      ({ sub }) => sub !== undefined && (PAGE_WIDE.includes(sub) || leaving.includes(sub))
    )
  )
  const show = (isShown: boolean) => {
    for (const object of hidden) m.FPDFPageObj_SetIsActive(object, isShown)
  }
  show(false)
  try {
    return areas.map(rect => {
      // On transparent ground, since the pictures that are kept of a page have all of its objects.
      const look = { rect, scale, annots: true, transparent: true }
      return isTaken(render(doc, page, look), grayOf(parseHexColor(color)))
    })
  } finally {
    show(true)
    ctx.release()
    // PDFium takes these objects for changed ones and would regenerate the content stream.
    if (hidden.length && !ctx.isInUse) ctx.close()
  }
}

const grayOf = ([r, g, b]: number[]) => (299 * r + 587 * g + 114 * b) / 1000

function isTaken({ data }: PagePixels, textGray: number): boolean {
  const counts = new Uint32Array(256)
  for (let at = 0; at < data.length; at += 4) {
    const gray = grayOf([data[at], data[at + 1], data[at + 2]])
    counts[Math.round(255 + ((gray - 255) * data[at + 3]) / 255)]++
  }
  const ground = counts.indexOf(Math.max(...counts))
  const inked = counts.reduce(
    (sum, count, gray) => (Math.abs(gray - ground) >= CLEAR_CONTRAST ? sum + count : sum),
    0
  )
  return inked >= FEWEST_PIXELS || Math.abs(textGray - ground) < CLEAR_CONTRAST
}
