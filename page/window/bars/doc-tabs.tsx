// One tab for each open document, with its menu.
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import { Icon, IconButton, type MenuItem, StripEnds, scrollAcross } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { moveToNewWindow } from '../../core/files/moving'
import { attempt } from '../../core/job'
import { velm } from '../../core/velm'
import { setSide, sideDoc, workIn } from '../../viewer/side-by-side'
import { ToolHint } from './tool-hint'
import { WhileUnsaved } from './while-unsaved'
import './doc-tabs.css'

/**
 * The tab's index travels under a type of its own, not as plain text. The drop handlers here don't
 * read it; they go by `dragged`.
 */
const DRAG_TYPE = 'text/x-vellumora-tab'

/**
 * Draws from `app` and keeps only the dragged index itself. A drag can end in three ways: on
 * another tab, which reorders them; beside the window, where `onDragEnd` moves the document out;
 * or on the page of a window that fills the screen, where the listeners on `document` do so.
 */
export function DocTabs() {
  /** Index of the tab being dragged. */
  const [dragged, setDragged] = useState<number | null>(null)
  const row = useRef<HTMLDivElement>(null)
  // The row is in the page only while a document is open, so the effect that observes it depends
  // on this too.
  const any = app.docs.length > 0
  // Of a window that fills the screen, no tab can be dragged out: there, the page takes it.
  useEffect(() => {
    const doc = dragged === null ? undefined : app.docs[dragged]
    // Measured once, as the drag begins. In a smaller window no listeners are added, and a drop on
    // the page does nothing here.
    if (!doc || !fillsScreen()) return
    const isOff = ({ target }: Event) => !(target as Element).closest('.doc-tabs')
    // A browser sends `drop` only to a place whose `dragover` was cancelled. The strip is left out
    // because its tabs handle their own drops.
    const over = (event: DragEvent) => isOff(event) && event.preventDefault()
    const drop = (event: DragEvent) => {
      if (!isOff(event)) return
      event.preventDefault()
      const at = { x: event.screenX, y: event.screenY }
      // The `dragend` that follows does not move the document again, since its point lies inside
      // the window.
      void attempt(() => moveToNewWindow(doc, at))
    }
    document.addEventListener('dragover', over)
    document.addEventListener('drop', drop)
    return () => {
      document.removeEventListener('dragover', over)
      document.removeEventListener('drop', drop)
    }
  }, [dragged])
  // Only when another one comes forward or the room changes: the user may be looking through the tabs.
  useLayoutEffect(() => {
    if (!row.current) return
    const showActive = () =>
      row.current?.querySelector('.on')?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    // An observer also reports once when it starts, so this brings the active tab into view at
    // first as well as after a change of width.
    const observer = new ResizeObserver(showActive)
    observer.observe(row.current)
    return () => observer.disconnect()
  }, [app.doc, any])
  // Stands below the hooks, which have to run in the same order at each drawing.
  if (!any) return null
  return (
    <div class="doc-tabs">
      <div class="doc-tabs-place">
        <div
          ref={row}
          class="doc-tabs-row"
          role="tablist"
          aria-label="Open documents"
          onWheel={scrollAcross}
        >
          {app.docs.map((doc, at) => (
            // biome-ignore lint/a11y/noStaticElementInteractions: the tab inside takes the keys
            <div
              key={doc.id}
              class={`doc-tab ${at === app.active ? 'on' : ''} ${at === dragged ? 'dragged' : ''}`}
              role="presentation"
              data-doc={doc.id}
              data-beside={doc === sideDoc() || undefined}
              draggable
              onMouseDown={event => pressTab(event, doc)}
              onContextMenu={event => {
                event.preventDefault()
                docTabMenu(doc, event.clientX, event.clientY)
              }}
              onDragStart={event => {
                setDragged(at)
                event.dataTransfer?.setData(DRAG_TYPE, String(at))
              }}
              onDragOver={event => dragged !== null && event.preventDefault()}
              onDrop={event => {
                // Something other than a tab is being dropped, such as a file: the event is left
                // to other handlers.
                if (dragged === null) return
                event.preventDefault()
                moveTab(dragged, at)
                setDragged(null)
              }}
              onDragEnd={event => {
                // Comes after each drag, even one that was called off, so that `dragged` never
                // outlasts it.
                setDragged(null)
                const at = { x: event.screenX, y: event.screenY }
                if (isOutside(at)) void attempt(() => moveToNewWindow(doc, at))
              }}
            >
              <button
                type="button"
                class="doc-tab-name"
                translate={false}
                role="tab"
                title={doc.path ?? doc.name}
                aria-selected={at === app.active}
                tabIndex={at === app.active ? 0 : -1}
                onClick={() => app.active !== at && workIn(doc)}
                onKeyDown={event => tabKey(event, doc)}
              >
                <Icon name="file-text" size={14} />
                <span>{doc.name}</span>
                <WhileUnsaved doc={doc}>
                  <i title="Not saved" role="img" aria-label="Not saved" />
                </WhileUnsaved>
              </button>
              <IconButton
                class="doc-tab-close"
                icon="x"
                size={12}
                label={`Close ${doc.name}`}
                tabIndex={at === app.active ? 0 : -1}
                onClick={event => (event.detail ? close(doc) : closeWithKeyboard(doc))}
              />
            </div>
          ))}
        </div>
        <StripEnds strip={row} drawn={app.docs.length} />
      </div>
      <IconButton
        class="doc-tab-add"
        icon="plus"
        label="Open a file"
        keys="Ctrl+O"
        id="open"
        onClick={() => run('open')}
      />
      <ToolHint />
    </div>
  )
}

/** Whether the window leaves hardly any room beside it. */
const fillsScreen = () =>
  outerWidth > 0.9 * screen.availWidth && outerHeight > 0.9 * screen.availHeight

/** Whether a screen point lies beside the window. Some systems report 0, 0 for a drag that was called off. */
function isOutside({ x, y }: { x: number; y: number }): boolean {
  if (!x && !y) return false
  // The right and lower edges count as outside: with `screenX` 100 and `outerWidth` 800, x = 899
  // is still inside and x = 900 is not.
  return x < screenX || y < screenY || x >= screenX + outerWidth || y >= screenY + outerHeight
}

/**
 * Acts on the press, before a drag can begin. A left press on the close button does not switch to
 * that document, while the middle button closes from anywhere on the tab.
 */
function pressTab(event: MouseEvent, doc: Doc) {
  const onClose = (event.target as Element).closest('.doc-tab-close')
  if (event.button === 1) {
    // Otherwise the middle button starts the browser's own scrolling.
    event.preventDefault()
    void close(doc)
  } else if (event.button === 0 && !onClose && app.doc !== doc) workIn(doc)
}

function tabKey(event: KeyboardEvent, doc: Doc) {
  const { active, docs } = app
  // Other keys give undefined. Home gives 0, so the test below must not be for a truthy value.
  const to = { ArrowRight: active + 1, ArrowLeft: active - 1, Home: 0, End: -1 }[event.key]
  if (to !== undefined) {
    const tabs = (event.currentTarget as Element).closest('.doc-tabs-row')
    // Wraps around at both ends. Adding the length first keeps the remainder from being negative:
    // of three tabs, ArrowRight on the last gives (3 + 3) % 3 = 0, and End gives (-1 + 3) % 3 = 2.
    const next = (to + docs.length) % docs.length
    app.setActive(next)
    tabs?.querySelectorAll<HTMLElement>('[role=tab]')[next]?.focus()
  } else if (event.key === 'Delete') void closeWithKeyboard(doc)
  else return
  // Reached only with a key that was handled; Tab, Enter and the others keep their usual effect.
  event.preventDefault()
}

/** Closes a document whose tab has the focus, which then goes on to the next one. */
async function closeWithKeyboard(doc: Doc) {
  // A document that stays open keeps its tab, and the focus is not moved.
  if (!(await close(doc))) return
  app.now()
  // After the redraw.
  setTimeout(() => document.querySelector<HTMLElement>('.doc-tab.on [role="tab"]')?.focus())
}

async function close(doc: Doc): Promise<boolean> {
  try {
    // The `await` is needed: without it, a rejection would pass by the `catch` and reach the
    // callers, some of which don't wait for the result.
    return await app.closeDoc(doc)
  } catch (error) {
    app.error(error)
    return false
  }
}

/** Closes the documents in turn and stops at the first that the user keeps open. */
async function closeAll(docs: Doc[]) {
  // One at a time, so that each answer is known before the next document's turn. An error counts
  // as staying open and stops the row, too.
  for (const doc of docs) if (!(await close(doc))) return
}

/** Puts a document's tab at another place; the active document stays active. */
export function moveTab(from: number, to: number): void {
  if (from === to) return
  // Taken before the order changes, because `app.active` is an index and would then point to
  // another document.
  const { doc } = app
  const docs = [...app.docs]
  // The inner splice runs first, so `to` counts in the list without the tab. Moving 0 to 2 in A,
  // B, C leaves B, C and then gives B, C, A: the tab ends at index `to` in either direction.
  docs.splice(to, 0, ...docs.splice(from, 1))
  app.docs = docs
  app.active = doc ? docs.indexOf(doc) : 0
  app.notify()
}

function docTabMenu(doc: Doc, x: number, y: number): void {
  app.openMenu(x, y, tabItems(doc))
}

/**
 * Built anew each time the menu opens, so what is disabled reflects the documents at that moment.
 */
function tabItems(doc: Doc): MenuItem[] {
  const { docs } = app
  const { path } = doc
  const right = docs.slice(docs.indexOf(doc) + 1)
  return [
    { label: 'Close', icon: 'x', keys: 'Ctrl+W', run: () => close(doc) },
    {
      label: 'Close the others',
      disabled: docs.length < 2,
      run: () => closeAll(docs.filter(other => other !== doc))
    },
    {
      label: 'Close the tabs to the right',
      disabled: right.length === 0,
      run: () => closeAll(right)
    },
    {
      label: 'Reopen closed tab',
      icon: 'rotate-ccw',
      disabled: !app.closedPaths.length,
      run: () => run('reopen-closed')
    },
    { sep: true },
    {
      label: 'Side by side with the current document',
      icon: 'columns-2',
      disabled: doc === app.doc,
      run: () => setSide(doc)
    },
    {
      label: 'Move to a new window',
      icon: 'external-link',
      run: () => attempt(() => moveToNewWindow(doc))
    },
    {
      label: 'Copy the file location',
      icon: 'copy',
      disabled: !path,
      // The path is there, since the item is disabled without one.
      run: () => attempt(() => velm.writeClipboard({ text: path! }))
    },
    {
      label: 'Show in folder',
      icon: 'folder',
      disabled: !path,
      run: () => attempt(() => velm.showInFolder(path!))
    }
  ]
}
