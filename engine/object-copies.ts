// Copies of page objects, on the same page or on others.
import { OBJECT } from './content-types'
import { pageToPdf } from './geometry'
import type { EngineHost } from './host'
import { drawWithMasks, isSeeThrough, jpegOf, setPicture } from './images'
import { type LoadedPage, objectsOf, removeObject } from './loaded-page'
import {
  drawModeOf,
  fillOf,
  fontSizeOf,
  matrixOf,
  strokeOf,
  strokeWidthOf,
  textOf
} from './object-reading'
import { editPage } from './page-edit'
import { addPoints, pathPoints, readPoints } from './path-points'

/** Copies objects onto a page, moved by page-space points; answers where the copies are. */
export function duplicateObjects(
  host: EngineHost,
  id: string,
  source: number,
  ks: number[],
  target: number,
  dx: number,
  dy: number
): { made: number[]; skipped: number } {
  const { m, mem } = host
  const geo = host.geo(id, target)
  // A move has no position, so it is the difference of two converted points: whatever offset the
  // page adds to both cancels out, and its rotation stays in.
  const [ox, oy] = pageToPdf(geo, 0, 0)
  const [px, py] = pageToPdf(geo, dx, dy)
  // Ascending order keeps the copies stacked as their originals are, and an object named twice is
  // copied once: [10, 9, 10] becomes [9, 10].
  const sorted = [...new Set(ks)].sort((a, b) => a - b)
  const duplicate = (page: LoadedPage, from: LoadedPage) => {
    const all = objectsOf(host, from)
    // An index without an object is dropped here and doesn't count as skipped. All copies are made
    // before the first is inserted, so the indices still hold when source and target are one page.
    const copies = sorted
      .filter(k => all[k] !== undefined)
      .map(k => copyObject(host, from, all[k]) || objectAsForm(host, from, k))
    const ready = copies.filter(copy => copy !== 0)
    const made = mem.withF32([1, 0, 0, 1, px - ox, py - oy], ptr =>
      ready.map(copy => {
        // Applied on top of the matrix that the copy already has. Inserting then hands the copy to
        // the page, at the end of its objects, which is why its index is the count less one.
        m.FPDFPageObj_TransformF(copy, ptr)
        m.FPDFPage_InsertObject(page.pagePtr, copy)
        return m.FPDFPage_CountObjects(page.pagePtr) - 1
      })
    )
    return { made, skipped: copies.length - ready.length }
  }
  return editPage(host, id, target, duplicate, source)
}

/** A new object that looks like this one; 0 when only a form object can show it. */
function copyObject(host: EngineHost, page: LoadedPage, object: number): number {
  const { m, mem } = host
  // Comes first, since the copies below would show the parts that the clip hides.
  if (isClipped(host, object)) return 0
  const type = m.FPDFPageObj_GetType(object)
  const copy =
    type === OBJECT.text
      ? copyText(host, page, object)
      : type === OBJECT.image
        ? copyPicture(host, page, object)
        : type === OBJECT.path
          ? copyPath(host, object)
          : 0
  if (!copy) return 0
  // The helpers leave the position to this line. It must come before the bounds are compared, or
  // the text would be measured in the wrong place.
  mem.withF32(matrixOf(host, object), ptr => m.FPDFPageObj_SetMatrix(copy, ptr))
  // Text in odd encodings or with spread letters comes out otherwise.
  if (type !== OBJECT.text || sameBounds(host, object, copy)) return copy
  // The copy is on no page yet, so nothing else would free it.
  m.FPDFPageObj_Destroy(copy)
  return 0
}

type Bounds = [left: number, bottom: number, right: number, top: number]

function boundsOf({ m, mem }: EngineHost, object: number): Bounds | null {
  return mem.with(16, ptr =>
    m.FPDFPageObj_GetBounds(object, ptr, ptr + 4, ptr + 8, ptr + 12)
      ? [mem.f32(ptr), mem.f32(ptr, 1), mem.f32(ptr, 2), mem.f32(ptr, 3)]
      : null
  )
}

function sameBounds(host: EngineHost, a: number, b: number): boolean {
  // Bounds that can't be read count as different, which sends the text to a form object. A side at
  // 100 matches one at 100.4, but not one at 100.5.
  const bounds = boundsOf(host, b)
  return !!bounds && !!boundsOf(host, a)?.every((side, i) => Math.abs(side - bounds[i]) < 0.5)
}

/** Whether a clip path cuts something off the object. New objects can't have one. */
function isClipped(host: EngineHost, object: number): boolean {
  const { m } = host
  const clip = m.FPDFPageObj_GetClipPath(object)
  const bounds = boundsOf(host, object)
  if (!bounds) return false
  // PDFium answers -1 when there is no clip path to count, and then the loop doesn't run.
  for (let path = m.FPDFClipPath_CountPaths(clip) - 1; path >= 0; path--) {
    const points = readPoints(host, m.FPDFClipPath_CountPathSegments(clip, path), i =>
      m.FPDFClipPath_GetPathSegment(clip, path, i)
    )
    const xs = points.map(point => point.x)
    const ys = points.map(point => point.y)
    // True for an upright rectangle, whose points all lie at corners of their own bounding box. In
    // a box from 0 to 10, a point at (5, 10) makes it false.
    const square = points.every(
      ({ x, y }) =>
        (x === Math.min(...xs) || x === Math.max(...xs)) &&
        (y === Math.min(...ys) || y === Math.max(...ys))
    )
    const [left, bottom, right, top] = bounds
    const inside =
      Math.min(...xs) <= left + 0.5 &&
      Math.max(...xs) >= right - 0.5 &&
      Math.min(...ys) <= bottom + 0.5 &&
      Math.max(...ys) >= top - 0.5
    // Clip paths intersect, so one that cuts is enough. Any other shape counts as cutting even if
    // the object fits within it; that costs no more than a form object.
    if (!square || !inside) return true
  }
  return false
}

function copyText(host: EngineHost, page: LoadedPage, object: number): number {
  const { m, mem } = host
  const font = m.FPDFTextObj_GetFont(object)
  const size = fontSizeOf(host, object, 12)
  const copy = font ? m.FPDFPageObj_CreateTextObj(page.docPtr, font, size) : 0
  if (!copy) return 0
  // The font has to find its own codes for this Unicode text. Whether it did is judged by
  // copyObject, from the bounds.
  mem.withUtf16(textOf(host, page, object), ptr => m.FPDFText_SetText(copy, ptr))
  m.FPDFTextObj_SetTextRenderMode(copy, m.FPDFTextObj_GetTextRenderMode(object))
  copyObjectStyle(host, object, copy)
  return copy
}

function copyPicture(host: EngineHost, page: LoadedPage, object: number): number {
  const { m } = host
  const copy = m.FPDFPageObj_NewImageObj(page.docPtr)
  // A masked picture is drawn together with its masks, as its bare JPEG data would lose them. Only
  // without masks is the JPEG taken over as it is.
  const masked = isSeeThrough(host, page, object)
  const jpeg = masked ? null : jpegOf(host, object)
  if (jpeg) setPicture(host, copy, jpeg, 'image/jpeg')
  else {
    const bitmap = masked ? drawWithMasks(host, page, object) : m.FPDFImageObj_GetBitmap(object)
    const set = bitmap && m.FPDFImageObj_SetBitmap(0, 0, copy, bitmap)
    // Destroyed whether or not it was set, as both ways of getting it leave it to the caller.
    if (bitmap) m.FPDFBitmap_Destroy(bitmap)
    if (!set) {
      m.FPDFPageObj_Destroy(copy)
      return 0
    }
  }
  const fill = fillOf(host, object)
  // Carries over the opacity of a see-through picture; an opaque one needs no call.
  if (fill && fill[3] < 255) m.FPDFPageObj_SetFillColor(copy, ...fill)
  return copy
}

function copyPath(host: EngineHost, object: number): number {
  const copy = addPoints(host, 0, pathPoints(host, object))
  if (!copy) return 0
  const mode = drawModeOf(host, object)
  if (mode) host.m.FPDFPath_SetDrawMode(copy, mode.fill, mode.stroke)
  copyObjectStyle(host, object, copy)
  return copy
}

/** Gives an object the colours and line style of another. */
function copyObjectStyle(host: EngineHost, from: number, to: number): void {
  const { m, mem } = host
  const fill = fillOf(host, from)
  if (fill) m.FPDFPageObj_SetFillColor(to, ...fill)
  const stroke = strokeOf(host, from)
  if (stroke) m.FPDFPageObj_SetStrokeColor(to, ...stroke)
  const width = strokeWidthOf(host, from)
  if (width) m.FPDFPageObj_SetStrokeWidth(to, width)
  const cap = m.FPDFPageObj_GetLineCap(from)
  // 0 is what a new object has anyway, and -1 means that PDFium couldn't tell. The same goes for
  // the join.
  if (cap > 0) m.FPDFPageObj_SetLineCap(to, cap)
  const join = m.FPDFPageObj_GetLineJoin(from)
  if (join > 0) m.FPDFPageObj_SetLineJoin(to, join)
  const dashes = m.FPDFPageObj_GetDashCount(from)
  if (dashes > 0)
    mem.with((dashes + 1) * 4, ptr => {
      // One buffer takes the dashes and, after them, the phase: two dashes need 12 bytes, with the
      // phase at byte 8.
      const phase = ptr + dashes * 4
      if (m.FPDFPageObj_GetDashArray(from, ptr, dashes) && m.FPDFPageObj_GetDashPhase(from, phase))
        m.FPDFPageObj_SetDashArray(to, ptr, dashes, mem.f32(phase))
    })
}

/** A form object that shows one object of a page where it was; 0 when it can't be made. */
function objectAsForm(host: EngineHost, from: LoadedPage, k: number): number {
  const { m, mem } = host
  const single = m.FPDF_CreateNewDocument()
  let xobject = 0
  try {
    const copied = mem.with(4, ptr => {
      m.pdfium.HEAP32[ptr >> 2] = from.pageIdx
      return m.FPDF_ImportPagesByIndex(single, from.docPtr, ptr, 1, 0)
    })
    if (!copied) return 0
    const pagePtr = m.FPDF_LoadPage(single, 0)
    // Only the page handle is filled in, so what is called with this page may use nothing else of
    // it.
    const copy = { pagePtr } as LoadedPage
    const all = objectsOf(host, copy)
    // The imported page has the same objects in the same order, so `k` finds its counterpart
    // there.
    for (const object of all.toReversed()) if (object !== all[k]) removeObject(host, copy, object)
    // Without this, the XObject would still show the whole page, since it is made from the written
    // content and not from the loaded objects.
    const written = m.FPDFPage_GenerateContent(pagePtr)
    m.FPDF_ClosePage(pagePtr)
    if (!written) return 0
    xobject = m.FPDF_NewXObjectFromPage(from.docPtr, single, 0)
    return xobject ? m.FPDF_NewFormObjectFromXObject(xobject) : 0
  } finally {
    // Runs on the early returns too. The form object outlives both handles, since the XObject was
    // made in the document of `from`.
    if (xobject) m.FPDF_CloseXObject(xobject)
    m.FPDF_CloseDocument(single)
  }
}
