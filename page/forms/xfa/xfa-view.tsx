// The built pages of an XFA form, in place of the page viewer.
import { useLayoutEffect, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import type { XfaState } from '../../core/document/file-pages'
import { guardText } from '../../core/document/selected-text'
import { dropTyping, openTyping, type Typing, tellRefusal } from '../../core/document/typing'
import type { ViewState } from '../../core/document/view-state'
import { clamp, PX } from '../../core/util'
import { setZoom, zoomOf } from '../../viewer/navigate'
import { builtForm, type Control, controlsIn, type XfaForm } from './xfa-form'
import './xfa.css'

/** In pixels: around the pages, and between them. */
const EDGE = 16
const GAP = 14

type Size = { w: number; h: number }

/** Pixels per point. */
function scaleFor({ fit, zoom }: Pick<ViewState, 'fit' | 'zoom'>, pages: Size[], view: Size) {
  const width = Math.max(view.w - 2 * EDGE - 2, 100)
  const height = Math.max(view.h - 2 * EDGE, 100)
  const fitted = {
    width: width / Math.max(...pages.map(({ w }) => w)),
    height: height / pages[0].h,
    page: Math.min(width / pages[0].w, height / pages[0].h)
  }
  return clamp(fit ? fitted[fit] : zoom * PX, 0.08 * PX, 8 * PX)
}

/** The page that lies a third of the way down the view. */
function pageInView({ pages }: XfaState, scale: number, { scrollTop, clientHeight }: Element) {
  let bottom = EDGE
  const found = pages.findIndex(({ h }) => {
    bottom += h * scale + GAP
    return bottom > scrollTop + clientHeight / 3
  })
  return found < 0 ? pages.length - 1 : found
}

export function XfaView({ doc, active }: { doc: Doc; active: boolean }) {
  const form = builtForm(doc)
  const view = useRef<HTMLElement>(null)
  const [size, setSize] = useState<Size>({ w: 0, h: 0 })
  const scale = scaleFor(doc.view, form.pages, size)
  const drawnScale = useRef(scale)
  /** Settles once the file's permissions and signatures have let the form be filled in. */
  const allowed = useRef<Promise<void> | null>(null)
  const turnTo = (page: number) => {
    if (page === form.page) return
    form.page = page
    doc.touch()
  }

  useLayoutEffect(() => {
    const observer = new ResizeObserver(([{ target }]) => {
      if (target.clientWidth) setSize({ w: target.clientWidth, h: target.clientHeight })
    })
    observer.observe(view.current!)
    return () => observer.disconnect()
  }, [])

  useLayoutEffect(() => {
    form.goPage = page => {
      const to = view.current!.children[page]
      if (!to) return
      turnTo(page)
      const { top } = view.current!.getBoundingClientRect()
      view.current!.scrollTop += to.getBoundingClientRect().top - top - EDGE
    }
    return () => {
      form.goPage = undefined
    }
  }, [form])

  useLayoutEffect(() => {
    // The document has each answer with the key that ends it, except one that its field refuses.
    const typing: Typing<string | undefined> = {
      doc,
      text: () => form.refusal,
      refusal: reason => reason,
      write: into => form.sync(into),
      leave: () => view.current?.querySelector<HTMLElement>(':focus')?.blur(),
      giveUp: () => form.giveUpRefused()
    }
    openTyping(typing)
    return () => dropTyping(typing)
  }, [doc, form])

  useLayoutEffect(() => {
    if (active && document.activeElement === document.body) view.current!.focus()
  }, [active])

  // The place that is being read stays in view.
  useLayoutEffect(() => {
    view.current!.scrollTop *= scale / drawnScale.current
    drawnScale.current = scale
    // The last page may have stood below the top, where the view couldn't be scrolled on.
    if (pageInView(form, scale, view.current!) !== form.page) form.goPage?.(form.page)
  }, [form, scale])

  useLayoutEffect(() => {
    if (!size.w || Math.abs(doc.view.zoom - scale / PX) < 1e-6) return
    doc.view.zoom = scale / PX
    doc.touch()
  })

  const answered = async ({ target }: Event) => {
    const control = target as Control
    try {
      allowed.current ??= doc.mustEdit('fill')
      await allowed.current
      form.take(control)
    } catch (failure) {
      allowed.current = null
      app.error(failure)
    }
    const dataId = form.fieldOf(control)?.dataId
    form.showAnswers(controlsIn(view.current!).filter(one => form.fieldOf(one)?.dataId === dataId))
  }
  /** Numbers and dates show in the form's way, and are typed in a plain one. */
  const entered = ({ target }: Event) => form.showAnswers([target as Control])
  const left = ({ target }: Event) => {
    const control = target as Control
    // The whole window was left: the field keeps its cursor.
    if (!form.fieldOf(control) || !document.hasFocus() || doc.closed) return
    if (form.refusal) {
      // The question may be about this answer.
      if (app.dialogs.length) return
      tellRefusal(form.refusal)
      control.focus()
    } else {
      form.endDraft()
      form.showAnswers([control])
    }
  }
  const scrolled = () => turnTo(pageInView(form, scale, view.current!))
  const zoomByWheel = (event: WheelEvent) => {
    if (!event.ctrlKey) return
    event.preventDefault()
    setZoom(doc, zoomOf(doc) * 1.001 ** -event.deltaY)
  }
  return (
    <section
      ref={view}
      class="xfa-view"
      aria-label="Form pages"
      tabIndex={-1}
      data-plain={!app.settings.highlightFields || undefined}
      style={{ '--xfa-scale': scale.toFixed(3), padding: `${EDGE}px`, gap: `${GAP}px` }}
      onInput={answered}
      onFocusIn={entered}
      onFocusOut={left}
      onScroll={scrolled}
      onWheel={zoomByWheel}
      {...guardText(doc)}
    >
      {size.w > 0 && form.pages.map((_, page) => <XfaPage key={page} form={form} page={page} />)}
    </section>
  )
}

/** Drawn once: zooming only scales it, so the field that is being typed in keeps its cursor. */
function XfaPage({ form, page }: { form: XfaForm; page: number }) {
  const box = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => void form.draw(page, box.current!, 'display'), [form, page])
  const { w, h } = form.pages[page]
  return <div ref={box} class="xfa-page" style={{ '--w': `${w}px`, '--h': `${h}px` }} />
}
