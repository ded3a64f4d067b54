// Small pictures of a document's pages, to move around by.
import { useLayoutEffect, useMemo, useRef } from 'preact/hooks'
import type { PageInfo } from '../../../engine/types'
import { app } from '../../core/app'
import type { CachedBitmap, Doc } from '../../core/document/doc'
import { useRedraw } from '../../core/redraw'
import { clamp } from '../../core/util'
import { pictureVersion } from '../../viewer/drawing/pictures'
import { goPage } from '../../viewer/navigate'
import { PaneHeader } from '../../viewer/panes/pane-header'
import './thumbs-pane.css'

/** Thumbnails this far outside the visible part are drawn as well. */
const NEAR_PX = 300
const PADDING = 6
/** What a thumbnail is higher than its picture: frame, label and the gap to the next one. */
const AROUND = 38
/** Above this many pictures the far ones go, so that a long document doesn't fill the memory. */
const MOST_KEPT = 60

export function ThumbsPane({ doc }: { doc: Doc }) {
  return (
    <div class="thumbs-pane">
      <PaneHeader title="Pages" />
      <ThumbList doc={doc} width={clamp(app.ui.leftWidth - 60, 80, 220)} />
    </div>
  )
}

/** The size on screen of a page's picture; wide pages may be wider than the given width. */
export function thumbSize({ w, h }: PageInfo, width: number) {
  const ratio = w > 0 && h > 0 ? h / w : 1.3
  const shown = ratio > 1.2 ? width : Math.min(1.35 * width, (0.9 * width) / Math.max(0.6, ratio))
  return { w: Math.round(shown), h: Math.round(shown * ratio) }
}

/** Where each thumbnail starts, and at last where the list ends. */
function layOut(pages: PageInfo[], width: number): number[] {
  const tops = [PADDING]
  for (const page of pages) tops.push(tops.at(-1)! + thumbSize(page, width).h + AROUND)
  return tops
}

/** The last page whose thumbnail starts at or above `y`. */
function pageAt(tops: number[], y: number): number {
  let low = 0
  let high = tops.length - 2
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (tops[middle]! <= y) low = middle
    else high = middle - 1
  }
  return low
}

function ThumbList({ doc, width }: { doc: Doc; width: number }) {
  const list = useRef<HTMLDivElement>(null)
  const redraw = useRedraw()
  const { pages } = doc
  const current = doc.view.page
  const tops = useMemo(() => layOut(pages, width), [pages, width])

  const { scrollTop = 0, clientHeight = 0 } = list.current ?? {}
  const first = pageAt(tops, scrollTop - NEAR_PX)
  const last = pageAt(tops, scrollTop + clientHeight + NEAR_PX)
  const near: number[] = []
  for (let page = first; page <= last && page < pages.length; page++) near.push(page)

  useLayoutEffect(() => {
    const box = list.current
    if (!box) return
    const [top, bottom] = [tops[current]!, tops[current + 1]!]
    if (top < box.scrollTop) box.scrollTop = top - PADDING
    else if (bottom > box.scrollTop + box.clientHeight) box.scrollTop = bottom - box.clientHeight
    redraw()
  }, [current, tops])

  useLayoutEffect(() => {
    const watch = new ResizeObserver(() => redraw())
    if (list.current) watch.observe(list.current)
    return () => watch.disconnect()
  }, [])

  const pressed = (event: KeyboardEvent) => {
    const step = STEPS[event.key]
    if (step === undefined || event.ctrlKey || event.altKey) return
    event.preventDefault()
    event.stopPropagation()
    goPage(
      doc,
      step === Infinity || step === -Infinity ? (step > 0 ? doc.count - 1 : 0) : current + step
    )
  }
  return (
    <div
      class="thumbs"
      role="listbox"
      aria-label="Pages"
      aria-activedescendant={`thumb-${current}`}
      tabIndex={0}
      ref={list}
      onScroll={() => redraw()}
      onKeyDown={pressed}
    >
      <div style={{ height: `${tops.at(-1)}px` }} role="presentation">
        {near.map(page => (
          <Thumb
            key={page}
            doc={doc}
            page={page}
            top={tops[page]!}
            size={thumbSize(pages[page]!, width)}
            current={page === current}
          />
        ))}
      </div>
    </div>
  )
}

const STEPS: Record<string, number> = {
  ArrowDown: 1,
  ArrowRight: 1,
  ArrowUp: -1,
  ArrowLeft: -1,
  Home: -Infinity,
  End: Infinity
}

interface ThumbProps {
  doc: Doc
  page: number
  top: number
  size: { w: number; h: number }
  current: boolean
}

function Thumb({ doc, page, top, size, current }: ThumbProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const picture = useThumbPicture(doc, page, size.w)
  useLayoutEffect(() => {
    if (!picture || !canvas.current) return
    canvas.current.width = picture.w
    canvas.current.height = picture.h
    canvas.current.getContext('2d')?.drawImage(picture.bmp, 0, 0)
  }, [picture])
  const label = doc.pages[page]!.label
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the list takes the keys
    // biome-ignore lint/a11y/useFocusableInteractive: the list has the focus
    <div
      id={`thumb-${page}`}
      class={current ? 'thumb on' : 'thumb'}
      role="option"
      aria-selected={current}
      aria-label={`Page ${label}`}
      style={{ top: `${top}px`, width: `${size.w + 12}px` }}
      onClick={() => goPage(doc, page)}
    >
      <canvas ref={canvas} style={{ width: `${size.w}px`, height: `${size.h}px` }} />
      <span>{label}</span>
    </div>
  )
}

/** The page's small picture. A missing or stale one is asked for; it comes after the viewer's. */
function useThumbPicture(doc: Doc, page: number, widthPx: number): CachedBitmap | undefined {
  const redraw = useRedraw()
  const picture = doc.thumbs.get(page)
  const ver = pictureVersion(doc, page)
  const scale = (widthPx * devicePixelRatio) / doc.pages[page]!.w
  // Only when one of these changes, never for a redraw alone: a job that brings no picture, as that
  // of a closed document, would otherwise ask for the next one without an end.
  useLayoutEffect(() => {
    const fresh = picture?.ver === ver && Math.abs(picture.scale / scale - 1) < 0.15
    if (fresh || !doc.canDraw(page)) return
    const key = `t${page}`
    doc.queue.add({
      key,
      prio: 1000 + Math.abs(page - doc.view.page),
      run: async () => {
        await drawThumb(doc, page, scale)
        redraw()
      }
    })
    return () => doc.queue.cancel(queued => queued === key)
  }, [picture, ver, scale])
  return picture
}

async function drawThumb(doc: Doc, page: number, scale: number) {
  if (doc.closed) return
  const ver = pictureVersion(doc, page)
  const { bmp, w, h } = await doc.engine.call('bitmap', doc.id, page, {
    scale,
    annots: true,
    forms: true
  })
  if (doc.closed || ver !== pictureVersion(doc, page)) {
    bmp.close()
    return
  }
  doc.thumbs.get(page)?.bmp.close()
  doc.thumbs.set(page, { bmp, w, h, scale, ver })
  if (doc.thumbs.size <= MOST_KEPT) return
  const distance = (other: number) => Math.abs(other - page)
  const farthest = [...doc.thumbs.keys()].reduce((a, b) => (distance(b) > distance(a) ? b : a))
  doc.thumbs.get(farthest)?.bmp.close()
  doc.thumbs.delete(farthest)
}
