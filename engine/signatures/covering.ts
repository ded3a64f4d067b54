// Drawing a page as it was signed and as it is now, to find what its objects alone don't tell: whether
// annotations wipe out its content, and whether new resources change it.
import { sameBytes } from '../file/object-diff'
import type { EngineHost } from '../host'
import type { Bounds } from '../polygons'
import { paint, RGBA } from '../reading/rendering'
import type { PagePixels } from '../types'

/** PDFium's documents of the two revisions. */
export type RevisionPair = Record<'signed' | 'whole', number>

/** Where an annotation that was added, changed or removed lies. */
export interface Overlay {
  page: number
  /** In PDF user space. */
  box: Bounds
  isNew: boolean
}

const PIXELS_PER_POINT = 1.5
const MAX_PIXELS = 2000
/** In points: enough around an annotation to see the colour of the paper. */
const SURROUNDINGS = 12
const ANNOTATIONS = 1

/** A part of a page or all of it; null when the box lies beside the page. */
function draw(host: EngineHost, docPtr: number, index: number, annots: boolean, box?: Bounds) {
  const { m, mem } = host
  const page = m.FPDF_LoadPage(docPtr, index)
  if (!page) throw new Error('The page cannot be drawn.')
  const info = annots ? m.PDFiumExt_OpenFormFillInfo() : 0
  const form = info && m.PDFiumExt_InitFormFillEnvironment(docPtr, info)
  try {
    const [w, h] = [m.FPDF_GetPageWidthF(page), m.FPDF_GetPageHeightF(page)].map(Math.ceil)
    const toDevice = (x: number, y: number) =>
      mem.with(8, ptr => {
        m.FPDF_PageToDevice(page, 0, 0, w, h, 0, x, y, ptr, ptr + 4)
        return [mem.i32(ptr), mem.i32(ptr + 4)]
      })
    const [[x1, y1], [x2, y2]] = box
      ? [toDevice(box.left, box.bottom), toDevice(box.right, box.top)]
      : [
          [0, 0],
          [w, h]
        ]
    const span = (a: number, b: number, limit: number) => {
      const from = Math.max(0, Math.min(a, b) - SURROUNDINGS)
      return [from, Math.min(limit, Math.max(a, b) + SURROUNDINGS) - from]
    }
    const [[x, width], [y, height]] = [span(x1, x2, w), span(y1, y2, h)]
    if (width <= 0 || height <= 0) return null
    const scale = Math.min(PIXELS_PER_POINT, MAX_PIXELS / Math.max(width, height))
    const [left, top, right, bottom] = [-x, -y, w, h].map(length => Math.round(length * scale))
    const flags = RGBA | (annots ? ANNOTATIONS : 0)
    if (form) m.FORM_OnAfterLoadPage(page, form)
    const drawOn = (bitmap: number) => {
      m.FPDF_RenderPageBitmap(bitmap, page, left, top, right, bottom, 0, flags)
      if (form) m.FPDF_FFLDraw(form, bitmap, page, left, top, right, bottom, 0, flags)
    }
    const area = { x, y, w: width, h: height }
    return paint(host, { area, scale }, drawOn, image => ({ ...image, data: image.data.slice() }))
  } finally {
    if (form) {
      m.FORM_OnBeforeClosePage(page, form)
      m.PDFiumExt_ExitFormFillEnvironment(form)
    }
    if (info) m.PDFiumExt_CloseFormFillInfo(info)
    m.FPDF_ClosePage(page)
  }
}

/** Without its annotations. */
export function looksTheSame(host: EngineHost, { signed, whole }: RevisionPair, page: number) {
  return sameBytes(draw(host, signed, page, false)!.data, draw(host, whole, page, false)!.data)
}

/** Checks the overlays of all signatures of one file, and draws each place of the whole file once. */
export class CoverCheck {
  private readonly places = new Map<string, { bare: PagePixels; now: PagePixels } | null>()
  /** The places where something new was found to wipe out content. */
  private readonly wiping = new Set<string>()

  constructor(private readonly host: EngineHost) {}

  /**
   * Whether content that showed when the page was signed is wiped out now, or the other way round.
   * Highlights, strokes and notes wipe out nothing: they leave no blank paper where there was ink.
   */
  isAnyCovered(revisions: RevisionPair, overlays: Overlay[]): boolean {
    if (overlays.some(overlay => overlay.isNew && this.wiping.has(placeOf(overlay)))) return true
    // The newest is new to the most signatures.
    const found = overlays.findLast(overlay => this.isCovered(revisions, overlay))
    if (found?.isNew) this.wiping.add(placeOf(found))
    return !!found
  }

  private isCovered({ signed, whole }: RevisionPair, overlay: Overlay): boolean {
    const { host, places } = this
    const { page, box, isNew } = overlay
    const key = placeOf(overlay)
    if (!places.has(key)) {
      const bare = draw(host, whole, page, false, box)
      places.set(key, bare && { bare, now: draw(host, whole, page, true, box)! })
    }
    const place = places.get(key)
    // What is new can only hide something.
    if (!place || (isNew && !differsInWiping(place.bare, place.bare, place.now))) return false
    return differsInWiping(place.bare, draw(host, signed, page, true, box)!, place.now)
  }
}

const placeOf = ({ page, box }: Overlay) => JSON.stringify([page, box])

/** Differences of a colour channel: what stands out from the paper, and what can't be told from it. */
const [INK, PAPER] = [96, 24]
/** Ink that is less high is a rule or a row of dots, on which answers and signatures are put. */
const LEAST_ROWS = 5

/** Whether ink of the bare page shows in one of the two pictures, and is blank paper in the other. */
function differsInWiping(bare: PagePixels, before: PagePixels, after: PagePixels): boolean {
  const paper = commonestColor(bare)
  const contrast = ({ data }: PagePixels, at: number) =>
    Math.max(
      Math.abs(data[at] - paper[0]),
      Math.abs(data[at + 1] - paper[1]),
      Math.abs(data[at + 2] - paper[2])
    )
  const isWiped = (at: number) => {
    if (contrast(bare, at) <= INK) return false
    const [then, now] = [contrast(before, at), contrast(after, at)]
    return Math.max(then, now) > INK && Math.min(then, now) < PAPER
  }
  const { w, h } = bare
  for (let y = 0, rows = 0; y < h; y++) {
    let x = 0
    while (x < w && !isWiped(4 * (y * w + x))) x++
    rows = x < w ? rows + 1 : 0
    if (rows === LEAST_ROWS) return true
  }
  return false
}

function commonestColor({ data }: PagePixels): number[] {
  const counts = new Map<number, number>()
  for (let at = 0; at < data.length; at += 4 * 13) {
    const color = (data[at] << 16) | (data[at + 1] << 8) | data[at + 2]
    counts.set(color, (counts.get(color) ?? 0) + 1)
  }
  const [color] = [...counts].reduce((a, b) => (b[1] > a[1] ? b : a))
  return [color >> 16, (color >> 8) & 255, color & 255]
}
