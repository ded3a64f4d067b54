// The page boundaries that print shops go by (ISO 32000-1, 14.11.2).
import type { EditedFile } from '../file/edited-file'
import type { PdfDict } from '../file/pdf-syntax'
import { boxEntry } from '../pages/page-boxes'
import type { Bounds } from '../polygons'

/** What readers take for a page without a usable media box. */
const LETTER: Bounds = { left: 0, bottom: 0, right: 612, top: 792 }

const isEmpty = ({ left, bottom, right, top }: Bounds) => right <= left || top <= bottom

/** The part of a box that lies inside another; the other one when there is none. */
function within(outer: Bounds, { left, bottom, right, top }: Bounds): Bounds {
  const part = {
    left: Math.max(left, outer.left),
    bottom: Math.max(bottom, outer.bottom),
    right: Math.min(right, outer.right),
    top: Math.min(top, outer.top)
  }
  return isEmpty(part) ? outer : part
}

export function mediaBoxOf(file: EditedFile, page: PdfDict): Bounds {
  const box = file.box(file.inherited(page, 'MediaBox'))
  return isEmpty(box) ? LETTER : box
}

export const cropBoxOf = (file: EditedFile, page: PdfDict): Bounds =>
  within(mediaBoxOf(file, page), file.box(file.inherited(page, 'CropBox')))

export const lacksTrimBox = (page: PdfDict): boolean => !page.has('TrimBox') && !page.has('ArtBox')

/** Nests the boxes of a copy's page as PDF/X asks. Answers whether it needed a trim box. */
export function nestBoxes(file: EditedFile, page: PdfDict): boolean {
  const isNew = lacksTrimBox(page)
  if (isNew) page.set('TrimBox', boxEntry(cropBoxOf(file, page)))
  // A page has one of the two, not both.
  if (page.has('TrimBox')) page.delete('ArtBox')
  const key = page.has('TrimBox') ? 'TrimBox' : 'ArtBox'
  const media = mediaBoxOf(file, page)
  const trim = within(media, file.box(page.get(key)))
  page.set('MediaBox', boxEntry(media)).set(key, boxEntry(trim))
  if (page.has('BleedBox')) {
    const bleed = within(media, file.box(page.get('BleedBox')))
    const holdsTrim = String(boxEntry(within(bleed, trim))) === String(boxEntry(trim))
    page.set('BleedBox', boxEntry(holdsTrim ? bleed : trim))
  }
  return isNew
}
