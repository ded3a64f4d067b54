// The pictures of whole pages: when one is fresh, how a new one is asked for, and which are kept.
import { noteFault } from '../../../common/faults'
import type { Point } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import type { DocView } from '../../core/document/doc-view'
import { ctl, type ViewerCtl } from '../controller'
import { isContinuous, type LayoutBox, PAGE_GAP, pagesBetween } from '../layout'
import { pageCanvas, withPixels } from './canvases'

/** The longest side of a page picture in device pixels; a tile shows what needs more. */
const BITMAP_MAX_SIDE = 3200
/** The longest side of the picture that a page gets while it flies past, or before its sharp one. */
const PREVIEW_SIDE = 500
/** A sharp picture that comes as soon as this needs no preview: nobody would see it. */
const QUICK_MS = 50
/** Pages that take longer are hard to draw at any size: a preview would only hold the sharp one up. */
const HARD_MS = 150
/** Beyond this many pictures, or bytes of them, the far ones go. */
const KEPT = 10
const KEPT_BYTES = 120_000_000
/** A view that has drawn nothing for a while keeps others beside those that it shows only up to this size. */
const KEPT_AT_REST_BYTES = 30_000_000
const REST_MS = 5000
/** Pages drawn ahead of the scrolling, and how many viewport heights they may lie ahead. */
const AHEAD = 5
const AHEAD_HEIGHTS = 3

/** Changes with every edit of the page's content or comments. */
export function pictureVersion(doc: Doc, page: number): number {
  return (doc.pageVer[page] ?? 0) * 100_000 + (doc.annVer[page] ?? 0)
}

/** Device pixels per point that the zoom asks for. */
export function wantedScale(ppp: number): number {
  return ppp * (devicePixelRatio || 1)
}

export function baseScale(doc: Doc, page: number, ppp: number): number {
  const { w, h } = doc.pages[page]!
  return Math.min(wantedScale(ppp), BITMAP_MAX_SIDE / Math.max(w, h))
}

/** Whether the page's picture shows what it should, at the size that the zoom (or `scale`) asks. */
export function hasFreshPicture(
  doc: Doc,
  page: number,
  ppp: number,
  { bitmaps }: Pick<DocView, 'bitmaps'> = doc,
  scale = baseScale(doc, page, ppp)
): boolean {
  const cached = bitmaps.get(page)
  return (
    !!cached &&
    cached.ver === pictureVersion(doc, page) &&
    // Text blurs as soon as a picture is stretched or shrunk by a single pixel.
    cached.w === pixels(doc.pages[page]!.w, scale) &&
    cached.hide === !!doc.hideAnnots
  )
}

/** Queues the picture of a page: empty ones in view first, then the nearest to the current page. */
export function requestPicture(vc: ViewerCtl, page: number): void {
  const { doc, own } = vc
  const turn = !vc.visibleRect(page) ? 2 : own.bitmaps.has(page) ? 1 : 0
  doc.queue.add({
    key: keyPrefix(vc) + page,
    prio: turn * 100 + Math.abs(page - own.view.page),
    run: () => drawPicture(vc, page)
  })
}

/** The two halves of a split view have pictures of their own. */
function keyPrefix({ doc, own }: ViewerCtl): string {
  return own === doc.twinOwn ? 'wb' : 'b'
}

async function drawPicture(vc: ViewerCtl, page: number): Promise<void> {
  const { doc, own } = vc
  const info = doc.pages[page]
  if (doc.closed || !info) return
  // The zoom may have changed since the job was queued: what counts is the one on screen now.
  const { ppp } = vc.lay
  const full = baseScale(doc, page, ppp)
  const fliesPast = vc.pace.outruns((vc.box(page)?.h ?? 0) + PAGE_GAP)
  const isPreview =
    fliesPast || (needsPreview(vc) && !own.bitmaps.has(page) && vc.visibleRect(page))
  const scale = isPreview ? Math.min(full, PREVIEW_SIDE / Math.max(info.w, info.h)) : full
  const drawAgain = () => {
    // A page that comes back into view asks by itself, but one that has never left it doesn't.
    if (vc.mountedPages.includes(page) && !doc.closed) requestPicture(vc, page)
  }
  if (fliesPast) vc.pace.whenStill(drawAgain)
  if (hasFreshPicture(doc, page, ppp, own, scale)) return
  const ver = pictureVersion(doc, page)
  const hide = !!doc.hideAnnots
  const asked = performance.now()
  await withPixels(doc, page, { scale, annots: !hide, forms: true }, pixels => {
    if (scale === full) vc.pace.drawMs = (vc.pace.drawMs + performance.now() - asked) / 2
    const old = own.bitmaps.get(page)
    // A late picture still beats an older one of the same page, but not an empty place: that may
    // belong to another page by now.
    const late = ver !== pictureVersion(doc, page) && !(old && old.ver < ver)
    if (doc.closed || late) return
    // First, so that the new picture finds a canvas to take over.
    if (old) old.bmp.close()
    else trimBitmaps(vc, KEPT_BYTES - pixels.data.length, KEPT - 1)
    own.bitmaps.set(page, { ...picture(pixels), scale, ver, hide })
    trimAtRest(vc)
    vc.emitPage(page)
    if (isPreview && !fliesPast) drawAgain()
  })
}

function trimAtRest(vc: ViewerCtl): void {
  clearTimeout(vc.restTimer)
  vc.restTimer = setTimeout(trimBitmaps, REST_MS, vc, KEPT_AT_REST_BYTES)
}

function picture(pixels: ImageData) {
  return { bmp: pageCanvas(pixels), w: pixels.width, h: pixels.height }
}

function needsPreview({ pace: { drawMs } }: ViewerCtl): boolean {
  return drawMs > QUICK_MS && drawMs < HARD_MS
}

/**
 * Draws the page that an opened document starts with, while the window still makes room for it.
 * Small, so that it shows at once; the engine has then read the page and its fonts for the sharp one.
 */
export async function drawEarly(doc: Doc): Promise<void> {
  const { page } = doc.view
  const info = doc.pages[page]
  if (!info || !doc.canDraw(page)) return
  const ver = pictureVersion(doc, page)
  const scale = PREVIEW_SIDE / Math.max(info.w, info.h)
  await withPixels(doc, page, { scale, annots: true, forms: true }, pixels => {
    if (doc.closed || doc.bitmaps.has(page) || ver !== pictureVersion(doc, page)) return
    doc.bitmaps.set(page, { ...picture(pixels), scale, ver, hide: false })
    ctl(doc)?.emitPage(page)
    // When it can't be drawn, the page itself shows that.
  }).catch(noteFault)
}

/** Frees pictures of pages out of view, farthest from the current page first, until no more remain than this. */
export function trimBitmaps(vc: ViewerCtl, bytes: number, count = KEPT): void {
  const { bitmaps, view } = vc.own
  const { page } = view
  const shown = new Set(vc.visible)
  const far = [...bitmaps.keys()]
    .filter(i => !shown.has(i))
    .sort((a, b) => Math.abs(b - page) - Math.abs(a - page))
  let size = 0
  for (const { w, h } of bitmaps.values()) size += 4 * w * h
  for (const i of far) {
    if (size <= bytes && bitmaps.size <= count) break
    const { bmp, w, h } = bitmaps.get(i)!
    bmp.close()
    bitmaps.delete(i)
    size -= 4 * w * h
  }
}

/**
 * Draws the pages that the scrolling will reach next, and drops what is queued for pages that it
 * has passed.
 */
export function drawAhead(vc: ViewerCtl, down: boolean): void {
  const { doc, own, lay, visible } = vc
  const edge = vc.box(down ? visible.at(-1)! : visible[0]!)
  if (!edge) return
  const next = isContinuous(own.view.mode)
    ? pagesScrolledTo(vc, edge, down)
    : pagesTurnedTo(doc, visible)
  next.length = Math.min(next.length, AHEAD)

  const prefix = keyPrefix(vc)
  const wanted = new Set([...visible, ...next, ...vc.mountedPages].map(page => prefix + page))
  doc.queue.cancel(key => /^w?b\d/.test(key) && key.startsWith(prefix) && !wanted.has(key))
  for (const page of next)
    if (!hasFreshPicture(doc, page, lay.ppp, vc.own)) requestPicture(vc, page)
}

function pagesScrolledTo({ lay, visible, vh }: ViewerCtl, edge: LayoutBox, down: boolean) {
  const [top, bottom] = down
    ? [edge.y + edge.h, edge.y + edge.h + AHEAD_HEIGHTS * vh]
    : [edge.y - AHEAD_HEIGHTS * vh, edge.y]
  const next = pagesBetween(lay, top, bottom).filter(page => !visible.includes(page))
  return down ? next : next.reverse()
}

/** Where pages are shown one by one, those of the next turn aren't laid out yet. */
function pagesTurnedTo(doc: Doc, visible: number[]): number[] {
  const [first, last] = [Math.min(...visible), Math.max(...visible)]
  return [last + 1, last + 2, first - 1, first - 2].filter(page => doc.pages[page])
}

/** As the engine rounds the size of a picture. */
export function pixels(points: number, scale: number): number {
  return Math.max(1, Math.round(points * scale))
}

/** Where a page stands on whole device pixels, so that its picture isn't blurred. */
export function snapBox(at: Point, page: { w: number; h: number }, ppp: number) {
  const ratio = devicePixelRatio || 1
  const snap = (value: number) => Math.round(value * ratio) / ratio
  const size = (points: number) => pixels(points, wantedScale(ppp)) / ratio
  return { left: snap(at.x), top: snap(at.y), width: size(page.w), height: size(page.h) }
}
