// A document's thumbnails in a column or a grid: selecting, dragging, keys, the menu and dropped files.
import { useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { can, keyName, run } from '../../core/commands'
import type { Doc } from '../../core/document/doc'
import {
  allPages,
  selectedPages,
  selPages,
  setPageSelection
} from '../../core/document/page-selection'
import { useRedraw } from '../../core/redraw'
import { clamp } from '../../core/util'
import { velm } from '../../core/velm'
import { ctl } from '../../viewer/controller'
import { isContinuous } from '../../viewer/layout'
import { goPage } from '../../viewer/navigate'
import { withOps } from './load-ops'
import { followPress } from './page-drag'
import { PageThumb } from './page-thumb'
import { cellOf, type DropSpot, dropIndex, dropSpotAt, layOut, pagesBetween } from './thumb-layout'
import { thumbMenu } from './thumb-menu'
import './thumb-list.css'

/** Thumbnails this far outside the visible part are drawn as well. */
const NEAR_PX = 300

interface ThumbListProps {
  doc: Doc
  grid?: boolean
  /** The width of an upright page's picture. */
  width: number
}

export function ThumbList({ doc, grid = false, width }: ThumbListProps) {
  const list = useRef<HTMLDivElement>(null)
  const redraw = useRedraw()
  /** The page last pressed without Shift. */
  const anchor = useRef<number | null>(null)
  const [room, setRoom] = useState(0)
  const [drop, setDrop] = useState<DropSpot | null>(null)
  const [dragging, setDragging] = useState(false)
  const { pages } = doc
  const current = doc.view.page
  const layout = useMemo(() => layOut(pages, width, room, grid), [pages, width, room])
  const selected = useMemo(() => new Set(selectedPages(doc)), [doc.sel, pages, current])

  const range = (beyond: number) => {
    const { scrollTop = 0, clientHeight = 0 } = list.current ?? {}
    return pagesBetween(layout, scrollTop - beyond, scrollTop + clientHeight + beyond)
  }
  const [first, end] = room ? range(NEAR_PX) : [0, 0]
  const reveal = (page: number) => {
    const box = list.current!
    const { y, h } = cellOf(layout, clamp(page, 0, pages.length - 1))
    if (y < box.scrollTop) box.scrollTop = y - 6
    else if (y + h > box.scrollTop + box.clientHeight) box.scrollTop = y + h - box.clientHeight
    redraw()
  }

  useLayoutEffect(() => {
    const box = list.current!
    const measure = () => {
      setRoom(box.clientWidth)
      redraw()
    }
    // A new layout can bring or remove the scroll bar, which resizes the box again. Inside the
    // observer's callback that is an error ("ResizeObserver loop"), so it waits for the next frame.
    let frame = 0
    const watch = new ResizeObserver(() => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(measure)
    })
    watch.observe(box)
    measure()
    if (grid) box.focus()
    return () => {
      watch.disconnect()
      cancelAnimationFrame(frame)
    }
  }, [])

  // The column follows the reader. The grid stays where it is worked in, unless its rows change.
  const firstInView = useRef<number | null>(null)
  useLayoutEffect(() => {
    if (!room) return
    if (!grid || firstInView.current === null) return reveal(current)
    list.current!.scrollTop =
      firstInView.current && cellOf(layout, Math.min(firstInView.current, pages.length - 1)).y
    redraw()
  }, [grid || current, width, layout.columns, !room])

  const scrolled = () => {
    const [from, to] = range(0)
    const kept = firstInView.current ?? -1
    // It stays the same page while the size changes step by step.
    if (kept < from || kept >= Math.min(to, from + layout.columns)) firstInView.current = from
    if (String(range(NEAR_PX)) !== String([first, end])) redraw()
  }

  const spotAt = (clientX: number, clientY: number) => {
    const corner = list.current!.firstElementChild!.getBoundingClientRect()
    return dropSpotAt(layout, clientX - corner.left, clientY - corner.top)
  }
  const showDrop = (spot: DropSpot | null) =>
    setDrop(old => (old?.page === spot?.page && old?.after === spot?.after ? old : spot))

  const selectOnly = (page: number) => {
    anchor.current = page
    // As if it were read now, also in the grid: once that closes, what counts is the page that shows.
    setPageSelection(doc, [page], page)
    if (!grid) goPage(doc, page)
  }

  const pressed = (event: PointerEvent) => {
    const page = pageOf(event)
    if (page === null) return
    const isRight = event.button === 2
    const isPlain = !event.shiftKey && !event.ctrlKey && !event.metaKey
    // A press on one of several selected pages may be the start of dragging them all.
    const waits = selected.has(page) && (isRight || (isPlain && selected.size > 1))
    if (!waits) {
      if (event.shiftKey && anchor.current !== null) {
        const [from, to] = [Math.min(anchor.current, page), Math.max(anchor.current, page)]
        setPageSelection(doc, allPages(doc).slice(from, to + 1))
      } else if (event.ctrlKey || event.metaKey) {
        anchor.current = page
        const others = [...selected].filter(other => other !== page)
        setPageSelection(doc, selected.has(page) ? others : [...others, page])
      } else selectOnly(page)
    }
    if (isRight || !selectedPages(doc).length) return
    followPress(event, {
      doc,
      pages: selectedPages(doc),
      list: list.current!,
      spotAt,
      show(state) {
        setDragging(!!state)
        showDrop(state?.spot ?? null)
      },
      clicked: () => waits && selectOnly(page)
    })
  }

  const open = (page: number | null) => {
    if (page === null) return
    app.ui.organize = false
    goPage(doc, page)
  }

  const isInView = (page: number) => page >= range(0)[0] && page < range(0)[1]
  const showCurrent = () => {
    selectOnly(current)
    reveal(current)
  }

  const keyPressed = (event: KeyboardEvent) => {
    const { key, altKey, shiftKey } = event
    const command = event.ctrlKey || event.metaKey
    const chosen = selPages(doc)
    const target = command || altKey ? undefined : KEY_TARGETS[key]?.(chosen, doc.count)
    if (target !== undefined) {
      const page = clamp(target, 0, doc.count - 1)
      selectOnly(page)
      if (grid) goPage(doc, page)
      reveal(page)
    } else if (command && !shiftKey && key.toLowerCase() === 'a')
      setPageSelection(doc, allPages(doc))
    else if (keyName(event) === 'Ctrl+C' && !can('copy'))
      app.toast("Pages can't be copied with Ctrl+C. Right-click them to duplicate or extract them.")
    else if (command || altKey) return
    // In the grid the current page may be far away, and one page is deleted without a question.
    else if (key === 'Delete' && grid && !selected.size && !isInView(current)) showCurrent()
    else if (key === 'Delete') void withOps(ops => ops.deletePages(doc, chosen))
    else if (key === 'Enter') open(chosen[0]!)
    else if (grid || (key !== 'PageDown' && key !== 'PageUp')) return
    else if (!isContinuous(doc.view.mode)) void run(key === 'PageDown' ? 'page-next' : 'page-prev')
    // The browser scrolls whatever has the focus after this handler.
    else return ctl(doc)?.el?.focus({ preventScroll: true })
    event.preventDefault()
    event.stopPropagation()
  }

  const showMenu = (event: MouseEvent) => {
    event.preventDefault()
    // The keyboard's menu key aims at the list itself.
    const page =
      event.target === list.current && event.button !== 2 ? selPages(doc)[0]! : pageOf(event)
    if (page === null) return
    const chosen = selectedPages(doc)
    app.openMenu(
      event.clientX,
      event.clientY,
      thumbMenu(doc, chosen.includes(page) ? chosen : [page])
    )
  }

  const filesOver = (event: DragEvent) => {
    if (!event.dataTransfer?.types.includes('Files')) return
    event.preventDefault()
    showDrop(spotAt(event.clientX, event.clientY))
  }
  const filesDropped = (event: DragEvent) => {
    const files = [...(event.dataTransfer?.files ?? [])]
    setDrop(null)
    if (!files.length) return
    event.preventDefault()
    void insertFiles(doc, files, dropIndex(spotAt(event.clientX, event.clientY)))
  }

  return (
    <div
      class={grid ? 'thumbs thumbs-grid' : 'thumbs'}
      role="listbox"
      aria-label="Pages"
      aria-multiselectable="true"
      aria-activedescendant={`thumb-${current}`}
      data-dragging={dragging || undefined}
      tabIndex={0}
      ref={list}
      onScroll={scrolled}
      onKeyDown={keyPressed}
      onPointerDown={pressed}
      onDblClick={event => open(pageOf(event))}
      onContextMenu={showMenu}
      onDragEnter={filesOver}
      onDragOver={filesOver}
      onDragLeave={event => list.current!.contains(event.relatedTarget as Node) || setDrop(null)}
      onDrop={filesDropped}
    >
      <div style={{ height: `${layout.tops.at(-1)}px` }} role="presentation">
        {Array.from({ length: end - first }, (_, i) => first + i).map(page => (
          <PageThumb
            key={page}
            doc={doc}
            page={page}
            cell={cellOf(layout, page)}
            size={layout.sizes[page]!}
            selected={selected.has(page)}
            current={page === current}
            drop={drop?.page !== page ? undefined : drop.after ? 'after' : 'before'}
          />
        ))}
      </div>
    </div>
  )
}

/** The page that a key goes to from the chosen ones. */
const KEY_TARGETS: Record<string, ((pages: number[], count: number) => number) | undefined> = {
  ArrowDown: pages => pages.at(-1)! + 1,
  ArrowRight: pages => pages.at(-1)! + 1,
  ArrowUp: pages => pages[0]! - 1,
  ArrowLeft: pages => pages[0]! - 1,
  Home: () => 0,
  End: (_, count) => count - 1
}

function pageOf({ target }: Event): number | null {
  const thumb = (target as Element).closest<HTMLElement>('.thumb')
  return thumb && Number(thumb.dataset.page)
}

/** Each file is an undo step of its own; one that fails doesn't keep the others out. */
async function insertFiles(doc: Doc, files: File[], index: number): Promise<void> {
  let at = index
  for (const file of files)
    await withOps(async ops => {
      const path = await velm.pathForFile(file)
      if (path) at += await ops.insertFile(doc, path, at)
    })
}
