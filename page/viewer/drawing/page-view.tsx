// One page of a view: its picture, the detail tile over it, and what lies on the page.
import './page-view.css'
import { useLayoutEffect, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import type { CachedBitmap } from '../../core/document/doc-view'
import { UNIT_PT, unitOf } from '../../core/util'
import type { ViewerCtl } from '../controller'
import { type LayoutBox, rotTransform } from '../layout'
import { PageLayers } from '../overlay/overlay'
import { place } from '../overlay/place'
import { DetailTile } from './detail-tile'
import { baseScale, hasFreshPicture, pictureVersion, requestPicture, snapBox } from './pictures'

/** A page that shows an older picture waits for the end of a zoom gesture. */
const REDRAW_DELAY_MS = 120

interface PageProps {
  doc: Doc
  box: LayoutBox
  ppp: number
  vc: ViewerCtl
}

export function PageView({ doc, box, ppp, vc }: PageProps) {
  const page = box.i
  const info = doc.pages[page]!
  const { rot } = vc.lay
  const { bitmaps } = vc.own
  const holder = useRef<HTMLDivElement>(null)
  const painted = useRef<unknown>(null)
  const wasBlank = useRef(true)
  const drawnAt = useRef<number | null>(null)
  const turnsOf = () => bitmaps.get(page)?.turns ?? 0
  const turns = useRef(0)
  const [, setDrawing] = useState(0)

  /** Shows the newest picture, when that is another one than before. */
  const paint = () => {
    const picture = bitmaps.get(page)
    // A thumbnail is better than an empty page.
    const thumb = picture ? undefined : doc.thumbs.get(page)
    const newest = picture?.bmp ?? thumb?.bmp
    if (!newest || !holder.current) return
    // A canvas that was closed has left the page, and may come back with a newer picture.
    if (painted.current === newest && holder.current.firstChild) return
    holder.current.replaceChildren(picture?.bmp ?? copyOf(thumb!))
    painted.current = newest
  }

  const ver = pictureVersion(doc, page)
  const scale = baseScale(doc, page, ppp)
  const hide = !!doc.hideAnnots
  useLayoutEffect(() => {
    paint()
    const zooms = drawnAt.current !== null && drawnAt.current !== scale
    drawnAt.current = scale
    if (hasFreshPicture(doc, page, ppp, vc.own)) return
    // Edits show at once, and so does a page that has turned or just come into view.
    if (!zooms || !bitmaps.has(page) || turnsOf()) {
      requestPicture(vc, page)
      return
    }
    const timer = setTimeout(() => requestPicture(vc, page), REDRAW_DELAY_MS)
    return () => clearTimeout(timer)
  }, [ver, scale, hide])
  useLayoutEffect(
    () =>
      vc.onPage(page, scrolled => {
        if (scrolled) return
        paint()
        if ((wasBlank.current && bitmaps.has(page)) || turns.current !== turnsOf())
          setDrawing(count => count + 1)
      }),
    []
  )

  const { left, top, width, height } = snapBox({ x: box.x, y: box.y - vc.shift }, info, ppp)
  const turned = rot % 2 === 1
  const blank = !bitmaps.has(page) && !doc.thumbs.has(page)
  wasBlank.current = blank
  turns.current = turnsOf()
  const [pictureW, pictureH] = turns.current % 2 ? [height, width] : [width, height]
  return (
    <div
      class="page"
      data-page={page}
      data-blank={blank || undefined}
      style={turned ? place(left, top, height, width) : place(left, top, width, height)}
    >
      <div
        class="page-frame"
        style={{
          ...place(0, 0, width, height),
          transform: rotTransform(rot, width, height),
          '--view-turn': rot
        }}
      >
        <div
          class="page-picture"
          ref={holder}
          style={{
            ...place(0, 0, pictureW, pictureH),
            transform: rotTransform(turns.current, pictureW, pictureH)
          }}
        />
        <DetailTile doc={doc} page={page} ppp={ppp} vc={vc} />
        <PageLayers doc={doc} i={page} ppp={ppp} vc={vc} />
        {app.settings.showGrid && !app.ui.presenting && (
          <PageGrid ppp={ppp / unitOf(doc.pages[page])} />
        )}
      </div>
      {blank &&
        (doc.canDraw(page) ? (
          <>
            <div class="page-spinner" />
            {doc.heavyPages.drawing.has(page) && (
              <p class="page-undrawn page-slow">This page takes long to draw.</p>
            )}
          </>
        ) : (
          <UndrawnPage doc={doc} page={page} />
        ))}
    </div>
  )
}

function UndrawnPage({ doc, page }: { doc: Doc; page: number }) {
  if (!doc.heavyPages.givenUp.has(page))
    return <p class="page-undrawn">This page is damaged and cannot be drawn.</p>
  return (
    <p class="page-undrawn">
      This page takes long to draw.{' '}
      <button type="button" onClick={() => doc.heavyPages.tryAgain(page)}>
        Try again
      </button>
    </p>
  )
}

function copyOf({ bmp, w, h }: CachedBitmap): HTMLCanvasElement {
  const canvas = document.createElement('canvas')
  canvas.width = w
  canvas.height = h
  canvas.getContext('2d', { alpha: false })!.drawImage(bmp, 0, 0)
  return canvas
}

/** The distance of the grid's lines in points. */
function gridStep(): number {
  const { gridStep: step, units } = app.settings
  if (step > 0) return step
  if (units === 'cm' || units === 'mm') return 5 * UNIT_PT.mm
  return units === 'pt' ? 12 : 18
}

/** Lines over the page on screen, every fourth one stronger. */
function PageGrid({ ppp }: { ppp: number }) {
  const step = gridStep() * ppp
  const lines = (direction: string, size: number, strength: string) =>
    `repeating-linear-gradient(${direction}, var(--grid-${strength}) 0 1px, transparent 1px ${size}px)`
  const background = [
    lines('to right', 4 * step, 'strong'),
    lines('to bottom', 4 * step, 'strong'),
    lines('to right', step, 'faint'),
    lines('to bottom', step, 'faint')
  ]
  return <div class="page-grid" style={{ backgroundImage: background.join() }} />
}
