// At deep zooms the visible part of a page gets a sharp picture of its own over the page's picture.

import { useEffect, useLayoutEffect, useRef } from 'preact/hooks'
import { noteFault } from '../../../common/faults'
import type { Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { clamp } from '../../core/util'
import type { ViewerCtl } from '../controller'
import { freeCanvas, putPixels, withPixels } from './canvases'
import { baseScale, pictureVersion, pixels, wantedScale } from './pictures'

/** The longest side in device pixels. */
const TILE_MAX_SIDE = 5200
/** After a change of the zoom or the page; scrolling asks at once, one tile after the other. */
const DELAY_MS = 140
const AHEAD = 0.1

/** A page's size in device pixels. */
interface Sheet {
  w: number
  h: number
}

interface TileProps {
  doc: Doc
  page: number
  ppp: number
  vc: ViewerCtl
}

export function DetailTile({ doc, page, ppp, vc }: TileProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const drawing = useRef(false)
  /** What the tile shows, in pixels of the page. */
  const shown = useRef<{ area: Rect; look: string } | null>(null)
  const ver = pictureVersion(doc, page)
  const hide = !!doc.hideAnnots
  const scale = wantedScale(ppp)
  const look = [ver, hide, scale].join()
  const isNeeded = scale > 1.02 * baseScale(doc, page, ppp)

  /** The page's size and the part in view, in device pixels. */
  const measure = () => {
    const info = doc.pages[page]
    const part = doc.closed || !info ? null : vc.visibleRect(page)
    if (!info || !part) return null
    const sheet = { w: pixels(info.w, scale), h: pixels(info.h, scale) }
    const [x, y] = [sheet.w / info.w, sheet.h / info.h]
    return { sheet, x, y, part: { x: part.x * x, y: part.y * y, w: part.w * x, h: part.h * y } }
  }

  /** `ahead`: the part of the view that the tile shall reach past it, where the page goes on. */
  const draw = async (ahead: number) => {
    const now = measure()
    if (!now || drawing.current) return
    const { sheet, x, y, part } = now
    const { current } = shown
    if (current?.look === look && holds(current.area, part, sheet, ahead)) return
    const area = tileArea(part, sheet)
    const options = {
      scale: scale * Math.min(1, TILE_MAX_SIDE / Math.max(area.w, area.h)),
      rect: { x: area.x / x, y: area.y / y, w: area.w / x, h: area.h / y },
      annots: !hide,
      forms: true
    }
    drawing.current = true
    const isDrawn = await withPixels(doc, page, options, pixels => {
      if (canvas.current && ver === pictureVersion(doc, page))
        show(canvas.current, pixels, area, sheet)
      return true
      // The picture of the whole page stays as it is.
    }).catch(noteFault)
    drawing.current = false
    // The view may have moved on meanwhile.
    if (isDrawn && canvas.current) latest.current(0)
  }

  const show = (target: HTMLCanvasElement, pixels: ImageData, area: Rect, sheet: Sheet) => {
    putPixels(target, pixels)
    // In shares of the page, so that the tile stays in place while a zoom goes on.
    const share = (part: number, whole: number) => `${(100 * part) / whole}%`
    target.style.left = share(area.x, sheet.w)
    target.style.top = share(area.y, sheet.h)
    target.style.width = share(area.w, sheet.w)
    target.style.height = share(area.h, sheet.h)
    target.hidden = false
    shown.current = { area, look }
  }

  /** `ahead` after scrolling only. */
  const consider = (ahead?: number) => {
    if (!isNeeded) {
      clearTimeout(timer.current)
      timer.current = undefined
      if (!shown.current) return
      shown.current = null
      canvas.current!.hidden = true
      freeCanvas(canvas.current!)
    } else if (ahead === undefined) {
      clearTimeout(timer.current)
      timer.current = setTimeout(() => {
        timer.current = undefined
        void draw(0)
      }, DELAY_MS)
    } else if (timer.current === undefined) void draw(ahead)
  }
  const latest = useRef(consider)
  latest.current = consider

  useLayoutEffect(() => consider(), [look, isNeeded])
  useEffect(() => {
    const tile = canvas.current!
    const stop = vc.onPage(page, scrolled => latest.current(scrolled ? AHEAD : undefined))
    return () => {
      stop()
      freeCanvas(tile)
      clearTimeout(timer.current)
    }
  }, [])

  return <canvas class="page-tile" ref={canvas} hidden />
}

/**
 * The visible part with a quarter of its size around it, inside the page. It lies on whole pixels, as a
 * tile that doesn't is blurred.
 */
function tileArea(part: Rect, page: Sheet): Rect {
  const [x, w] = widen(part.x, part.w, page.w)
  const [y, h] = widen(part.y, part.h, page.h)
  return { x, y, w, h }
}

function widen(start: number, length: number, whole: number): [start: number, length: number] {
  const margin = clamp((TILE_MAX_SIDE - length) / 2 - 1, 0, length / 4)
  const from = Math.max(0, Math.floor(start - margin))
  return [from, Math.min(Math.ceil(length + 2 * margin) + 1, whole - from)]
}

function holds(area: Rect, part: Rect, page: Sheet, ahead: number): boolean {
  const reaches = (start: number, length: number, at: number, size: number, whole: number) =>
    start <= Math.max(0, at - ahead * size) + 1 &&
    start + length >= Math.min(whole, at + size + ahead * size) - 1
  return (
    reaches(area.x, area.w, part.x, part.w, page.w) &&
    reaches(area.y, area.h, part.y, part.h, page.h)
  )
}
