// At deep zooms the visible part of a page gets a sharp picture of its own over the page's picture.
import { useEffect, useLayoutEffect, useRef } from 'preact/hooks'
import type { PageInfo, Rect } from '../../engine/types'
import type { Doc } from '../core/doc'
import type { ViewerCtl } from './controller'
import { baseScale, pictureVersion, wantedScale } from './pictures'

/** The longest side in device pixels. */
const TILE_MAX_SIDE = 5200
const DELAY_MS = 140

interface TileProps {
  doc: Doc
  page: number
  ppp: number
  vc: ViewerCtl
}

export function DetailTile({ doc, page, ppp, vc }: TileProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  /** What the tile shows. */
  const shown = useRef<{ area: Rect; look: string } | null>(null)
  const ver = pictureVersion(doc, page)
  const hide = !!doc.hideAnnots
  const scale = wantedScale(ppp)
  const look = [ver, hide, scale].join()

  const draw = async () => {
    const part = doc.closed ? null : vc.visibleRect(page)
    const info = doc.pages[page]
    if (!part || !info) return
    if (shown.current?.look === look && holds(shown.current.area, part)) return
    const area = tileArea(part, info)
    const answer = await doc.engine
      .call('bitmap', doc.id, page, {
        scale: Math.min(scale, TILE_MAX_SIDE / Math.max(area.w, area.h)),
        rect: area,
        annots: !hide,
        forms: true
      })
      // The picture of the whole page stays as it is.
      .catch(() => null)
    if (!answer) return
    const target = canvas.current
    if (!target || ver !== pictureVersion(doc, page)) {
      answer.bmp.close()
      return
    }
    target.width = answer.w
    target.height = answer.h
    // Takes the picture over instead of copying it.
    target.getContext('bitmaprenderer')!.transferFromImageBitmap(answer.bmp)
    // In shares of the page, so that the tile stays in place while a zoom goes on.
    const share = (part: number, whole: number) => `${(100 * part) / whole}%`
    target.style.left = share(area.x, info.w)
    target.style.top = share(area.y, info.h)
    target.style.width = share(area.w, info.w)
    target.style.height = share(area.h, info.h)
    target.hidden = false
    shown.current = { area, look }
  }

  const consider = () => {
    clearTimeout(timer.current)
    if (scale > 1.02 * baseScale(doc, page, ppp)) {
      timer.current = setTimeout(draw, DELAY_MS)
    } else if (shown.current) {
      shown.current = null
      canvas.current!.hidden = true
    }
  }
  const latest = useRef(consider)
  latest.current = consider

  useLayoutEffect(consider)
  useEffect(() => {
    const stop = vc.onPage(page, () => latest.current())
    return () => {
      stop()
      clearTimeout(timer.current)
    }
  }, [])

  return <canvas class="page-tile" ref={canvas} hidden />
}

/** The visible part with a quarter of its size around it, inside the page. */
export function tileArea(part: Rect, page: Pick<PageInfo, 'w' | 'h'>): Rect {
  const x = Math.max(0, part.x - part.w / 4)
  const y = Math.max(0, part.y - part.h / 4)
  return {
    x,
    y,
    w: Math.min(1.5 * part.w, page.w - x),
    h: Math.min(1.5 * part.h, page.h - y)
  }
}

function holds(area: Rect, part: Rect): boolean {
  const slack = 0.01
  return (
    part.x >= area.x - slack &&
    part.y >= area.y - slack &&
    part.x + part.w <= area.x + area.w + slack &&
    part.y + part.h <= area.y + area.h + slack
  )
}
