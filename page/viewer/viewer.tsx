// One document in a scrolling area: its pages as far as they are in view, and where it scrolls to.
import './viewer.css'
import type { VNode } from 'preact'
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks'
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'
import type { DocView } from '../core/document/doc-view'
import { controllers, ViewerCtl, viewScrolled } from './controller'
import { PageView } from './drawing/page-view'
import { drawAhead, trimBitmaps } from './drawing/pictures'
import { computeLayout, isContinuous, pagesBetween } from './layout'
import { listenToPointer } from './pointer'
import type { PointerState } from './presses'
import { currentPage, endGlide, placeOf, reachTarget } from './scroll-target'
import { currentTool } from './tools/tools'
import './tools/select-tool'
import { TALLEST } from './tall-view'
import { watchSize } from './view-size'

/** How far above and below the view pages are drawn, in viewport heights. */
const BAND = 0.6
const NUMBER_MS = 900
/** A document that has been out of sight for so long keeps only the pictures that it shows next. */
const BACKGROUND_MS = 10_000

interface ViewerProps {
  doc: Doc
  /** The user works in this view, so that the Space bar pans it. */
  active: boolean
  /** The half of a split view that it shows. */
  own?: DocView
}

export function Viewer({ doc, active, own = doc.mainView }: ViewerProps) {
  return <View key={own.viewKey} doc={doc} active={active} own={own} />
}

function View(props: Required<ViewerProps>) {
  const { doc, own } = props
  const [vc] = useState(() => new ViewerCtl(doc, own))
  vc.doc = doc
  const scroller = useRef<HTMLDivElement>(null)
  const [, setDrawing] = useState(0)
  const [pointer, setPointer] = useState<PointerState>({ panning: false, space: false })
  const [scrolling, setScrolling] = useState(false)
  const latest = useRef(props)
  // Scrolling draws only the pages that come into view. All pages are drawn anew when the document
  // was touched or the window redraws, which arrives with new props.
  const pages = useRef<{ props: typeof props; touched: boolean; nodes: Map<number, VNode> }>({
    props,
    touched: true,
    nodes: new Map()
  })
  /** Hides the floating page number. */
  const numberTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const scroll = useRef({ last: 0, top: 0, drawnAhead: vc.visible })

  const draw = () => setDrawing(count => count + 1)

  const measured = vc.vw > 0
  const lay = computeLayout({ pages: doc.pages, view: own.view }, vc.vw || 800, vc.vh || 600)
  const before = vc.lay
  // Whatever changes the layout, the reader stays at the same place of the page.
  if (lay !== before) own.scrollTo ??= placeOf(vc)
  vc.lay = lay

  const fresh = pages.current.touched || pages.current.props !== props
  const nodes = new Map<number, VNode>()
  for (const page of vc.visible) {
    const box = vc.box(page)
    if (!box || !doc.pages[page]) continue
    const kept = fresh ? undefined : pages.current.nodes.get(page)
    nodes.set(page, kept ?? <PageView key={page} doc={doc} box={box} ppp={lay.ppp} vc={vc} />)
  }
  pages.current = { props, touched: false, nodes }
  latest.current = props

  /** Brings the pages in view and the current page up to date with the scroll position. */
  const followScroll = () => {
    const { vh, top } = vc
    if (!vh || !vc.isShown) return
    const visible = pagesBetween(vc.lay, top - BAND * vh, top + (1 + BAND) * vh)
    if (visible.join() !== vc.visible.join()) {
      vc.visible = visible
      draw()
    }
    const { view } = vc.own
    if (!isContinuous(view.mode)) return
    const page = currentPage(vc)
    if (page === view.page) return
    view.page = page
    app.notify()
  }

  const onScroll = () => {
    const el = vc.el!
    const moved = el.scrollTop - scroll.current.last
    vc.pace.scrolledBy(moved)
    vc.followBar(moved)
    scroll.current.last = el.scrollTop
    followScroll()
    viewScrolled(vc.doc, el)
    for (const page of vc.visible) vc.emitPage(page, true)
    setScrolling(true)
    clearTimeout(numberTimer.current)
    numberTimer.current = setTimeout(() => setScrolling(false), NUMBER_MS)
  }

  useLayoutEffect(() => {
    const key = own.viewKey
    controllers.set(key, vc)
    own.place = () => placeOf(vc)
    vc.redraw = () => {
      pages.current.touched = true
      draw()
    }
    doc.listeners.add(vc.redraw)
    vc.el = scroller.current
    const stopMeasuring = watchSize(vc)
    const stopListening = listenToPointer(vc, () => latest.current.active, setPointer)
    return () => {
      stopListening()
      stopMeasuring()
      clearTimeout(numberTimer.current)
      clearTimeout(vc.restTimer)
      doc.listeners.delete(vc.redraw)
      if (controllers.get(key) !== vc) return
      controllers.delete(key)
      own.place = undefined
    }
  }, [])

  // After each drawing and before the screen shows it.
  useLayoutEffect(() => {
    if (!measured) return
    reachTarget(vc)
    if (!vc.isShown) return
    // A fitted zoom is known only now; the status bar shows it.
    if (lay !== before && own.view.fit) app.notify()
    followScroll()
    // By now the pages in view have asked for their pictures, so these come after them.
    if (scroll.current.drawnAhead !== vc.visible && nodes.size) {
      const { top } = vc
      drawAhead(vc, top >= scroll.current.top)
      Object.assign(scroll.current, { top, drawnAhead: vc.visible })
    }
  })

  useEffect(() => {
    if (props.active) {
      drawAhead(vc, true)
      return
    }
    const timer = setTimeout(trimBitmaps, BACKGROUND_MS, vc, 0)
    return () => clearTimeout(timer)
  }, [props.active])

  const tool = currentTool()
  const classes = ['viewer', pointer.space ? 'tool-hand' : tool?.cls, pointer.panning && 'panning']
  const page = doc.pages[own.view.page]
  return (
    <div class="view">
      <div
        class={classes.filter(Boolean).join(' ')}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the pages scroll with the keyboard
        tabIndex={0}
        role="document"
        aria-label={doc.name}
        data-doc={doc.id}
        data-touch={tool?.id === 'select' || tool?.id === 'hand' ? 'scrolls' : 'draws'}
        onScroll={onScroll}
        onScrollEnd={() => {
          endGlide(vc)
          followScroll()
        }}
        ref={scroller}
      >
        <div
          class="viewer-content"
          style={{ width: `${lay.W}px`, height: `${Math.min(lay.H, TALLEST)}px` }}
        >
          {[...nodes.values()]}
        </div>
      </div>
      <div class="viewer-number" data-shown={scrolling} aria-hidden="true">
        {page && `${page.label || own.view.page + 1} / ${doc.count}`}
      </div>
    </div>
  )
}
