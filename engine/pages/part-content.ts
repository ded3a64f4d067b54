// What a part of a page keeps of the page's content, when each part becomes a page of its own. What only
// the other parts show leaves it: a crop box would hide it, but searching and copying find it.
import { isolateState } from '../content/state-isolation'
import type { PdfDict, Ref } from '../file/pdf-syntax'
import { type Polygon, rectangle } from '../polygons'
import { removeAlternateText } from '../redaction/redact-traces'
import type { ContentRedactor } from '../redaction/redactor'
import { removeUnpainted, strayContents } from '../redaction/superseded-objects'
import { removeUnusedCharProcs } from '../redaction/type3-glyphs'
import type { PageBox } from '../types'

/** Farther than any page reaches (ISO 32000-1, C.2). */
const FAR = 30_000
/** How far beyond a cut drawings and pictures go on, in points: what is drawn at its edge takes from there. */
const DRAWN_BEYOND = 1
const PICTURED_BEYOND = 0.25

/** The page of a part, given with the whole page's content. */
export function partOfContent(
  redactor: ContentRedactor,
  page: PdfDict,
  part: PageBox,
  whole: PageBox
): PdfDict {
  const { file } = redactor
  const content = file.joined(page.get('Contents'))
  const { before, after } = isolateState(content)
  const rest = redactor.redact({
    text: `${before}${content}${after}`,
    resources: file.dict(file.inherited(page, 'Resources')),
    areas: beyond(part, whole, DRAWN_BEYOND),
    inPictures: beyond(part, whole, PICTURED_BEYOND),
    onlyUnseen: true,
    state: { settings: {} },
    structParents: page.has('StructParents') ? Number(page.get('StructParents')) : undefined,
    depth: 0
  })
  if (!rest) return page
  return new Map(page)
    .set('Contents', file.addCompressed(new Map(), rest.text))
    .set('Resources', rest.resources)
}

/** All that lies behind the cuts. What the whole page had cropped away stays with its neighbour. */
function beyond(part: PageBox, whole: PageBox, margin: number): Polygon[] {
  const all = { left: -FAR, bottom: -FAR, right: FAR, top: FAR }
  const isCut = (side: keyof PageBox) => Math.abs(part[side] - whole[side]) > 0.01
  return [
    ...(isCut('left') ? [{ ...all, right: part.left - margin }] : []),
    ...(isCut('right') ? [{ ...all, left: part.right + margin }] : []),
    ...(isCut('bottom') ? [{ ...all, top: part.bottom - margin }] : []),
    ...(isCut('top') ? [{ ...all, bottom: part.top + margin }] : [])
  ].map(rectangle)
}

/** Removes from the file what no page shows any more since its content was parted. */
export function dropUnseen({ file, ...redactor }: ContentRedactor, pages: Ref[]): void {
  removeAlternateText(file, redactor.tags)
  removeUnpainted(file, pages, redactor.replaced)
  for (const num of strayContents(file, pages, redactor.oldContents)) file.set(num, 'null')
  removeUnusedCharProcs(file, redactor.glyphs)
}
