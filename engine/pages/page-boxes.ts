// A page's rotation and its page boundaries (ISO 32000-1, 14.11.2).

import { wrappedContents } from '../content/state-isolation'
import { editDocument } from '../file/document-edit'
import { pageRefs } from '../file/page-tree'
import { decimal } from '../file/pdf-syntax'
import { pageToPdf } from '../geometry'
import type { OpenDocument } from '../open-document'
import type { Margins, PageBox, PageGeometry, PageInfo, Rect } from '../types'
import { pageNumbers } from './page-order'
import { userUnits } from './user-units'

/** New boxes for a page, by their keys in the page dictionary. */
type BoxChange = Partial<
  Record<'MediaBox' | 'CropBox' | 'BleedBox' | 'TrimBox' | 'ArtBox', PageBox>
> & {
  /** Clockwise quarter turns, 0 to 3. */
  turns?: number
  /** The content is clipped to this box. */
  clip?: PageBox
}

/** Sets the boxes and rotation that `change` computes from each page's current geometry. */
export function changeBoxes(
  doc: OpenDocument,
  pages: number[],
  change: (geo: PageGeometry, info: PageInfo, page: number) => BoxChange | null
): true {
  const frames = new Map<number, BoxChange>()
  for (const page of pages) {
    const frame = change(doc.geo(page), doc.pages[page], page)
    if (frame) frames.set(page, frame)
  }
  const numbers = pageNumbers(doc)
  editDocument(doc, file => {
    const refs = pageRefs(file, numbers)
    for (const [page, { turns, clip, ...boxes }] of frames) {
      const dict = new Map(file.dict(refs[page]))
      if (turns !== undefined) dict.set('Rotate', String(turns * 90))
      if (clip && dict.has('Contents'))
        dict.set('Contents', wrappedContents(file, dict, clipping(clip)))
      for (const [name, box] of Object.entries(boxes)) dict.set(name, boxEntry(box))
      file.set(refs[page].num, dict)
    }
  })
  return true
}

function clipping({ left, bottom, right, top }: PageBox): string {
  return `${[left, bottom, right - left, top - bottom].map(decimal).join(' ')} re W n`
}

/** A box as a PDF rectangle array. */
export function boxEntry({ left, bottom, right, top }: PageBox): string[] {
  return [left, bottom, right, top].map(decimal)
}

/** Turns pages clockwise by quarter turns. */
export function rotatePages(doc: OpenDocument, pages: number[], turns: number): true {
  return changeBoxes(doc, pages, ({ rot }) => ({ turns: (((rot + turns) % 4) + 4) % 4 }))
}

/** The smallest width or height that a crop leaves. */
const MIN_SIZE = 9

function inside({ w, h }: PageGeometry, { l, t, r, b }: Margins): Rect {
  // A box beyond the page's edge would leave a page of no size.
  const x = Math.min(l, Math.max(0, w - MIN_SIZE))
  const y = Math.min(t, Math.max(0, h - MIN_SIZE))
  return { x, y, w: Math.max(MIN_SIZE, w - x - r), h: Math.max(MIN_SIZE, h - y - b) }
}

/** A page-space rectangle in PDF space. */
export function pageRectToPdf(geo: PageGeometry, { x, y, w, h }: Rect): PageBox {
  const [ax, ay] = pageToPdf(geo, x, y)
  const [bx, by] = pageToPdf(geo, x + w, y + h)
  return normalized({ left: ax, bottom: ay, right: bx, top: by })
}

function normalized({ left, top, right, bottom }: PageBox): PageBox {
  return {
    left: Math.min(left, right),
    bottom: Math.min(top, bottom),
    right: Math.max(left, right),
    top: Math.max(top, bottom)
  }
}

/** Margins in points as lengths of each page, whose unit may be larger. */
function marginsOn(doc: OpenDocument, { l, t, r, b }: Margins) {
  const units = userUnits(doc)
  return (page: number): Margins => {
    const unit = units.get(page) ?? 1
    return { l: l / unit, t: t / unit, r: r / unit, b: b / unit }
  }
}

/** Shows only a part of each page: a rectangle, or what lies inside of margins. */
export function cropPages(
  doc: OpenDocument,
  pages: number[],
  rect: Rect | null,
  margins?: Margins
): true {
  const own = margins && marginsOn(doc, margins)
  return changeBoxes(doc, pages, (geo, _, page) => {
    const part = own ? inside(geo, own(page)) : rect
    return part && { CropBox: pageRectToPdf(geo, part) }
  })
}

/** Crops each page by margins of its own. */
export function cropEach(doc: OpenDocument, crops: [page: number, Margins][]): true {
  const margins = new Map(crops)
  return changeBoxes(doc, [...margins.keys()], (geo, _, page) => ({
    CropBox: pageRectToPdf(geo, inside(geo, margins.get(page)!))
  }))
}

/** Resets the crop box to the media box. */
export function uncropPages(doc: OpenDocument, pages: number[]): true {
  return changeBoxes(doc, pages, (_, { mediaBox }) => (mediaBox ? { CropBox: mediaBox } : null))
}

const BOX_NAMES = { trim: 'TrimBox', bleed: 'BleedBox', art: 'ArtBox', media: 'MediaBox' } as const

/** Sets the trim, bleed, art or media box by margins from the visible page. */
export function setPageBox(
  doc: OpenDocument,
  pages: number[],
  kind: keyof typeof BOX_NAMES,
  margins: Margins
): true {
  const name = BOX_NAMES[kind]
  if (!name) throw new Error(`There is no page box named ${kind}.`)
  const own = marginsOn(doc, margins)
  return changeBoxes(doc, pages, (geo, _, page) => {
    const box = pageRectToPdf(geo, inside(geo, own(page)))
    return { [name]: box, ...(kind === 'media' && { CropBox: box }) }
  })
}

/** Maps displayed margins to left, bottom, right and top in user space, by the page's rotation. */
const SIDES: ((margins: Margins) => [number, number, number, number])[] = [
  ({ l, t, r, b }) => [l, b, r, t],
  ({ l, t, r, b }) => [t, l, b, r],
  ({ l, t, r, b }) => [r, t, l, b],
  ({ l, t, r, b }) => [b, r, t, l]
]

/** ISO 32000-1, annex C. */
const MAX_SIZE = 14_400

/** Adds white space around pages. */
export function addMargins(doc: OpenDocument, pages: number[], added: Margins): true {
  const own = marginsOn(doc, added)
  return changeBoxes(doc, pages, (geo, { mediaBox }, page) => {
    if (!mediaBox) return null
    const margins = own(page)
    const [left, bottom, right, top] = SIDES[geo.rot](margins)
    // The crop box may reach past the media box, so start from what is visible.
    const shown = pageRectToPdf(geo, { x: 0, y: 0, w: geo.w, h: geo.h })
    const crop = {
      left: shown.left - left,
      bottom: shown.bottom - bottom,
      right: shown.right + right,
      top: shown.top + top
    }
    const grown = [geo.w + margins.l + margins.r, geo.h + margins.t + margins.b]
    if (Math.max(...grown) > Math.max(MAX_SIZE, geo.w, geo.h))
      throw new Error('A page cannot be larger than 200 inches (508 cm). Choose smaller margins.')
    const media = normalized(mediaBox)
    const sides = Object.keys(media) as (keyof PageBox)[]
    const isCropped = sides.some(side => Math.abs(media[side] - shown[side]) > 0.01)
    return {
      // What a crop had hidden would show in the margins.
      ...(isCropped && { clip: shown }),
      MediaBox: {
        left: Math.min(crop.left, media.left),
        bottom: Math.min(crop.bottom, media.bottom),
        right: Math.max(crop.right, media.right),
        top: Math.max(crop.top, media.top)
      },
      CropBox: crop
    }
  })
}
