// One thumbnail, and the small pictures that a document keeps for them.
import { useLayoutEffect, useRef } from 'preact/hooks'
import type { Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import type { CachedBitmap } from '../../core/document/doc-view'
import { useRedraw } from '../../core/redraw'
import { editState } from '../../edit/tool/state'
import { pictureVersion } from '../../viewer/drawing/pictures'

/** Above this many pictures, those go that no thumbnail shows: a long document would fill the memory. */
const MOST_KEPT = 60

/** The pictures that are on screen. */
const shown = new WeakSet<CachedBitmap>()

interface PageThumbProps {
  doc: Doc
  page: number
  cell: Rect
  size: { w: number; h: number }
  selected: boolean
  current: boolean
  /** The side at which a drop would go. */
  drop?: 'before' | 'after'
}

export function PageThumb({ doc, page, cell, size, selected, current, drop }: PageThumbProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const picture = useThumbPicture(doc, page, size.w)
  // Without a picture the canvas keeps the last one, so that a change never leaves an empty frame.
  useLayoutEffect(() => {
    if (!picture || !canvas.current) return
    canvas.current.width = picture.w
    canvas.current.height = picture.h
    canvas.current.getContext('2d')?.drawImage(picture.bmp, 0, 0)
    shown.add(picture)
    return () => void shown.delete(picture)
  }, [picture])
  const label = doc.pages[page]!.label || String(page + 1)
  return (
    <div
      class="thumb-cell"
      role="presentation"
      data-drop={drop}
      style={`left:${cell.x}px;top:${cell.y}px;width:${cell.w}px;height:${cell.h}px`}
    >
      {/* biome-ignore lint/a11y/useFocusableInteractive: the list has the focus */}
      <div
        id={`thumb-${page}`}
        class={current ? 'thumb on' : 'thumb'}
        role="option"
        aria-selected={selected}
        aria-label={`Page ${label}`}
        data-page={page}
        style={{ width: `${size.w + 12}px` }}
      >
        <canvas ref={canvas} style={{ width: `${size.w}px`, height: `${size.h}px` }} />
        <span>{label}</span>
      </div>
    </div>
  )
}

/** The page's small picture. A missing or stale one is asked for; it comes after the viewer's. */
function useThumbPicture(doc: Doc, page: number, widthPx: number): CachedBitmap | undefined {
  const redraw = useRedraw()
  const picture = doc.thumbs.get(page)
  const ver = pictureVersion(doc, page)
  const scale = (widthPx * devicePixelRatio) / doc.pages[page]!.w
  // The page itself goes without the text that stands in the editor.
  const { editing } = editState
  const waits = !!picture && editing?.doc === doc && editing.page === page
  // Only when one of these changes, never for a redraw alone: a job that brings no picture, as that
  // of a closed document, would otherwise ask for the next one without an end.
  useLayoutEffect(() => {
    const fresh = picture?.ver === ver && Math.abs(picture.scale / scale - 1) < 0.15
    if (fresh || waits || !doc.canDraw(page)) return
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
  }, [picture, ver, scale, waits])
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
  const distance = (other: number) => Math.abs(other - page)
  const spare = [...doc.thumbs].filter(([other, picture]) => other !== page && !shown.has(picture))
  spare.sort(([a], [b]) => distance(b) - distance(a))
  for (const [other, picture] of spare.slice(0, Math.max(0, doc.thumbs.size - MOST_KEPT))) {
    picture.bmp.close()
    doc.thumbs.delete(other)
  }
}
