// The reading view: the document's text in one column, at a size of one's choice.
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, IconButton, onEscape, Segmented, useFocusReturn } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { guardText } from '../../core/document/selected-text'
import { attempt } from '../../core/job'
import { useRedraw } from '../../core/redraw'
import { clamp, plural } from '../../core/util'
import { goPage, leaveReadingView } from '../navigate'
import { openLink } from '../overlay/links'
import { choices, choose, LARGEST, READING_THEMES, SMALLEST, stepTextSize } from './choices'
import { Column, type Place } from './column'
import { clearFound, markFound } from './found-words'
import { ReadingPages } from './reading-pages'
import './reading-view.css'

const [NARROWEST, WIDEST] = [20, 80]
/** Pages are drawn this many view heights above and below the view, and stay for a little longer. */
const AHEAD = 1.5
const KEPT = 3
const EARLIER_PAGES = 10
/** One notch of a wheel, or a part of a pinch. */
const WHEEL_STEP = 50

/** What stays in its place while the pages around it get their text. */
interface Held extends Place {
  /** How many pixels below the view's top. */
  below?: number
  /** The column's very beginning, with the button for earlier pages. */
  isStart?: boolean
}

export function ReadingView({ doc }: { doc: Doc }) {
  const { size, width, theme } = choices()
  const scroller = useRef<HTMLDivElement>(null)
  const [column] = useState(() => new Column(doc.view.page, doc.count))
  const [pages] = useState(() => new ReadingPages(doc))
  const [drawn, setDrawn] = useState<[first: number, last: number]>([column.start, column.start])
  const redraw = useRedraw()
  const close = () => void leaveReadingView(doc)
  const held = useRef<Held>({ page: column.start, share: 0, isStart: true })
  /** Where the pages will show when they come back: any other place was chosen elsewhere. */
  const shown = useRef(doc.scrollTo)
  /** What is at the view's top stays there when the text gets another size or width. */
  const atTop = useRef<Place>(held.current)
  const measure = `${size} ${width}`
  const drawnMeasure = useRef(measure)
  const wheeled = useRef(0)
  const hit = `${doc.search?.index} ${doc.search?.query}`
  /** The search result that was last brought into view. */
  const shownHit = useRef(hit)

  /** The sections' own top, below the button for earlier pages. */
  const sectionsTop = () =>
    scroller.current!.querySelector<HTMLElement>('.reading-pages')!.offsetTop
  const place = () => column.placeAt(scroller.current!.scrollTop - sectionsTop())

  const heldAt = (to: Place): Held => ({ ...to, isStart: to.page === column.start && !to.share })

  const goTo = (to: Place) => {
    column.start = Math.min(column.start, to.page)
    held.current = heldAt(to)
    setDrawn([to.page, Math.min(to.page + 1, doc.count - 1)])
    redraw()
  }

  /** Draws and reads the pages around the view, and notes which one is being read. */
  const follow = () => {
    const view = scroller.current
    // Its last scroll event can come when it is closed.
    if (!view) return
    const height = view.clientHeight
    const top = view.scrollTop - sectionsTop()
    atTop.current = column.placeAt(top)
    const reach = (heights: number): [first: number, last: number] => [
      column.placeAt(top - heights * height).page,
      column.placeAt(top + (1 + heights) * height).page
    ]
    const [first, last] = reach(AHEAD)
    const [farFirst, farLast] = reach(KEPT)
    const fits = (page: number, a: number, b: number) => page >= a && page <= b
    if (!fits(drawn[0], farFirst, first) || !fits(drawn[1], last, farLast)) setDrawn([first, last])
    // The first page that begins in view, else the one that fills it.
    let { page } = column.placeAt(top)
    if (column.topOf(page) < top && column.topOf(page + 1) < top + height) page++
    held.current = { page, share: 0, below: column.topOf(page) - top }
    const now = column.placeAt(top + 0.2 * height).page
    const around = Array.from({ length: last - first + 1 }, (_, i) => first + i)
    // Downwards from the one being read, then those before it.
    pages.want([...around.filter(page => page >= now), ...around.filter(p => p < now).reverse()])
    // A place that was chosen elsewhere comes with the next drawing.
    if (now === doc.view.page || doc.scrollTo !== shown.current) return
    doc.view.page = now
    shown.current = doc.frontView.scrollTo = { page: now }
    app.notify()
  }

  useFocusReturn()
  useEffect(() => {
    scroller.current?.focus({ preventScroll: true })
    pages.run(redraw).catch(failure => {
      app.error(failure)
      close()
    })
    const release = onEscape(close)
    return () => {
      release()
      pages.end()
      clearFound()
    }
  }, [])

  // After each drawing: the pages' real heights are known.
  useLayoutEffect(() => {
    if (measure !== drawnMeasure.current) {
      drawnMeasure.current = measure
      column.forgetHeights()
      held.current = heldAt(atTop.current)
    }
    if (doc.scrollTo !== shown.current) {
      // It was chosen in the status bar, or by a key, a bookmark or a search result.
      shown.current = doc.scrollTo
      goTo({ page: doc.view.page, share: 0 })
      return
    }
    const sections = [...scroller.current!.querySelectorAll<HTMLElement>('.reading-page')]
    const heights = sections.map(section => section.getBoundingClientRect().height)
    const isNew = sections.map((section, i) => {
      const page = Number(section.dataset.page)
      return pages.read.has(page) && column.setHeight(page, heights[i]!)
    })
    const { page, share, below = 0, isStart } = held.current
    const section = sections.find(({ dataset }) => Number(dataset.page) === page)
    const wanted = isStart ? 0 : section && section.offsetTop + share * section.offsetHeight - below
    const { scrollTop } = scroller.current!
    if (wanted !== undefined && Math.abs(wanted - scrollTop) > 1)
      scroller.current!.scrollTop = wanted
    // The room for the other pages depends on them.
    if (isNew.includes(true)) redraw()
    else follow()
  })

  useLayoutEffect(() => {
    const view = scroller.current!
    const found = markFound(view, doc)
    if (!found || hit === shownHit.current) return
    shownHit.current = hit
    const { top, bottom } = found.getBoundingClientRect()
    const seen = view.getBoundingClientRect()
    if (top >= seen.top && bottom <= seen.bottom) return
    view.scrollTop += top - seen.top - seen.height / 3
    follow()
  })

  const showEarlier = () => {
    const before = place()
    column.start -= earlier
    goTo(before)
    // The button may go, and the keys with it.
    scroller.current!.focus({ preventScroll: true })
  }

  const click = (event: MouseEvent) => {
    const link = event.target instanceof Element && event.target.closest('a')
    if (!link) return
    event.preventDefault()
    void attempt(() => openLink(link.textContent, link.href))
  }

  const zoomByWheel = (event: WheelEvent) => {
    if (!event.ctrlKey) return
    event.preventDefault()
    wheeled.current += event.deltaY
    if (Math.abs(wheeled.current) < WHEEL_STEP) return
    const direction = wheeled.current < 0 ? 1 : -1
    wheeled.current = 0
    void attempt(() => stepTextSize(direction))
  }

  /** At once: the browser's own way there would end where a page on the way gets its text. */
  const jump = (event: KeyboardEvent) => {
    const ends: Record<string, Place> = {
      Home: { page: column.start, share: 0 },
      End: { page: doc.count - 1, share: 1 }
    }
    const end = ends[event.key]
    if (!end || event.ctrlKey || event.shiftKey || event.altKey) return
    event.preventDefault()
    goTo(end)
  }

  const [first, last] = drawn
  const earlier = Math.min(EARLIER_PAGES, column.start)
  const sections = []
  for (let page = first; page <= last; page++)
    sections.push(
      <ReadingPage
        key={page}
        doc={doc}
        page={page}
        html={pages.read.get(page)}
        height={column.heightOf(page)}
      />
    )
  const isReading = sections.some((_, i) => !pages.read.has(first + i))
  const end = column.topOf(doc.count)
  return (
    <div class="reading-view" data-theme={theme}>
      <div class="reading-bar" role="toolbar" aria-label="Reading view">
        <b>Reading view</b>
        <IconButton
          icon="a-arrow-down"
          label="Smaller text"
          disabled={size <= SMALLEST}
          onClick={() => attempt(() => stepTextSize(-1))}
        />
        <IconButton
          icon="a-arrow-up"
          label="Larger text"
          disabled={size >= LARGEST}
          onClick={() => attempt(() => stepTextSize(1))}
        />
        <IconButton
          icon="chevrons-right-left"
          label="Narrower column"
          disabled={width <= NARROWEST}
          onClick={() => attempt(() => choose({ width: clamp(width - 4, NARROWEST, WIDEST) }))}
        />
        <IconButton
          icon="chevrons-left-right"
          label="Wider column"
          disabled={width >= WIDEST}
          onClick={() => attempt(() => choose({ width: clamp(width + 4, NARROWEST, WIDEST) }))}
        />
        <Segmented
          label="Colors"
          value={theme}
          options={READING_THEMES}
          onChange={theme => attempt(() => choose({ theme }))}
        />
        <span class="reading-status" role="status">
          {isReading && 'Reading the pages…'}
        </span>
        <Button icon="files" label="Back to the pages" onClick={close} />
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: links in the text are followed here */}
      <div
        class="reading-scroller"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the text scrolls with the keyboard
        tabIndex={0}
        ref={scroller}
        onScroll={follow}
        onWheel={zoomByWheel}
        onClick={click}
        onKeyDown={event => {
          jump(event)
          if (!event.ctrlKey || !/^[ac]$/i.test(event.key)) return
          // Selected text is copied by the browser, not by the command for text on the pages.
          event.stopPropagation()
          // The browser would select only the pages that are drawn.
          if (event.key.toLowerCase() === 'a') event.preventDefault()
        }}
        {...guardText(doc)}
      >
        <div class="reading-column" style={{ fontSize: `${size}px`, maxWidth: `${width}em` }}>
          {earlier > 0 && (
            <div class="reading-earlier">
              <Button
                label={`Show the ${earlier === 1 ? 'page' : plural(earlier, 'page')} before this`}
                onClick={showEarlier}
              />
            </div>
          )}
          <div class="reading-pages">
            <div style={{ height: `${column.topOf(first)}px` }} />
            {sections}
            <div style={{ height: `${end - column.topOf(last + 1)}px` }} />
          </div>
          <p class="reading-end">End of the document</p>
        </div>
      </div>
    </div>
  )
}

interface PageProps {
  doc: Doc
  page: number
  /** None until the page was read. */
  html: string | undefined
  height: number
}

function ReadingPage({ doc, page, html, height }: PageProps) {
  const body = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (html) body.current!.innerHTML = html
  }, [html])
  return (
    <section
      class="reading-page"
      data-page={page}
      style={html === undefined ? { height: `${height}px` } : undefined}
    >
      <button
        type="button"
        class="reading-head"
        data-tip="Go to this page"
        onClick={() => {
          leaveReadingView(doc)
          goPage(doc, page)
        }}
      >
        Page {doc.pages[page]?.label || page + 1}
      </button>
      <div ref={body} translate={false} />
      {html === '' && (
        <p class="reading-none">
          (No words on this page. If it is a scan, use Convert &gt; Recognize text.)
        </p>
      )}
    </section>
  )
}
