// The status bar: where the reader is in the document, and how the pages are shown.
import { useEffect, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { cmd, on, run } from '../../core/commands'
import { closedByClick, IconButton, type MenuItem } from '../../core/controls'
import type { IconName } from '../../core/controls/icons'
import type { Doc } from '../../core/document/doc'
import { shownXfa } from '../../core/document/file-pages'
import { selectedPages } from '../../core/document/page-selection'
import { clamp, fmtSize, paperName, plural, sizeOf } from '../../core/util'
import { PointerPosition } from '../../viewer/guides/pointer-position'
import { findPage, goPage, setZoom, zoomOf } from '../../viewer/navigate'
import './status-bar.css'

export function StatusBar() {
  const { doc } = app
  return <footer class="status-bar">{doc ? <DocStatus doc={doc} /> : <span>Ready</span>}</footer>
}

function DocStatus({ doc }: { doc: Doc }) {
  // A shown XFA form has pages and a position of its own, so the page field and its buttons, which
  // work on doc.view.page, give way to a plain count.
  const xfa = shownXfa(doc)
  return (
    <>
      {xfa ? (
        <span class="status-count">{`Form page ${xfa.page + 1} of ${xfa.pages.length}`}</span>
      ) : (
        <PageControls doc={doc} />
      )}
      <PageSize doc={doc} />
      {app.settings.showRulers && <PointerPosition />}
      <span class="status-message" role="status">
        {message(doc)}
      </span>
      <ViewButtons doc={doc} />
      <ZoomControls doc={doc} />
    </>
  )
}

/**
 * The on state stays undefined for a command without a checked property, so a plain command isn't
 * drawn as a switch that is off.
 */
function StatusButton({ id, icon, label }: { id: string; icon: IconName; label: string }) {
  return (
    <IconButton
      class="status-button"
      icon={icon}
      label={label}
      id={id}
      on={cmd(id)?.checked ? on(id) : undefined}
      onClick={() => run(id)}
    />
  )
}

/**
 * A page index outside the document gives an empty label.
 */
function pageLabel(doc: Doc, page: number): string {
  return doc.pages[page]?.label ?? ''
}

function PageControls({ doc }: { doc: Doc }) {
  const { page } = doc.view
  // The label may differ from the position: a third page labelled "1" shows "1" in the field and
  // "(3)" after the count.
  const label = pageLabel(doc, page)
  const [text, setText] = useState(label)
  // The field holds a draft while the reader types. It falls back to the label when the page
  // moves, and also when the document changes: two documents can both stand at a page "1", and the
  // label alone wouldn't show the switch.
  useEffect(() => setText(label), [doc, page, doc.count, label])

  // The page has to change before the blur, because the blur handler refills the field from
  // doc.view.page. An entry that findPage doesn't know gives null, so the blur just puts the
  // current label back.
  const go = (field: HTMLInputElement) => {
    const target = findPage(
      doc.pages.map(info => info.label),
      field.value
    )
    if (target !== null) goPage(doc, target)
    field.blur()
  }
  return (
    <>
      <StatusButton id="page-prev" icon="chevron-left" label="Previous page (Ctrl+Page Up)" />
      <span class="status-word">Page</span>
      <input
        class="status-page"
        aria-label="Page number"
        value={text}
        autocomplete="off"
        onInput={event => setText(event.currentTarget.value)}
        onFocus={event => event.currentTarget.select()}
        onBlur={() => setText(pageLabel(doc, doc.view.page))}
        onKeyDown={event => event.key === 'Enter' && go(event.currentTarget)}
      />
      <span class="status-count">
        of {doc.count}
        {label !== String(page + 1) && ` (${page + 1})`}
      </span>
      <StatusButton id="page-next" icon="chevron-right" label="Next page (Ctrl+Page Down)" />
    </>
  )
}

/** "8.50 × 11.00 in · Letter" */
function PageSize({ doc }: { doc: Doc }) {
  const xfa = shownXfa(doc)
  const shown = xfa ? xfa.pages[xfa.page] : doc.pages[doc.view.page]
  // Nothing is drawn for a page that isn't there or has no width or height yet.
  if (!shown?.w || !shown.h) return null
  const size = sizeOf(shown)
  const { units } = app.settings
  const name = paperName(size.w, size.h)
  return (
    <span class="status-size">
      {fmtSize(size, units)}
      {name && ' · '}
      {name}
    </span>
  )
}

/**
 * The first case that applies wins: a message set in app.ui, then automatic scrolling, reading
 * aloud, selected comments, selected pages, and last a running search.
 */
function message(doc: Doc): string {
  const { sel, search } = doc
  if (app.ui.message) return app.ui.message
  const { autoScroll } = app.ui
  // Has to come before the general test below, which would show "paused" as if it were a speed.
  if (autoScroll === 'paused') return 'Scrolling paused: Space goes on, Esc stops'
  if (autoScroll)
    return `Scrolling by itself, ${autoScroll}: Up and Down change the speed, Space pauses, Esc stops`
  if (app.reading) return `Reading page ${app.reading.page + 1} aloud…`
  if (sel?.kind === 'annots')
    return `${plural(sel.ids.length, 'comment')} selected — Delete removes, arrow keys nudge`
  const pages = selectedPages(doc).length
  if (pages) return `${plural(pages, 'page')} selected`
  return search?.running ? 'Searching…' : ''
}

/**
 * The first four are commands and take their state from the command table. The two fits compare
 * view.fit themselves, and setZoom takes either a fit's name or a number.
 */
function ViewButtons({ doc }: { doc: Doc }) {
  return (
    <>
      <StatusButton id="mode-single" icon="file" label="Single page" />
      <StatusButton id="mode-continuous" icon="files" label="Scrolling" />
      <StatusButton id="mode-two-cont" icon="columns-2" label="Two pages scrolling" />
      <StatusButton id="read-mode" icon="book-open-text" label="Read mode (Ctrl+H)" />
      <hr class="status-line" />
      <IconButton
        class="status-button"
        icon="stretch-horizontal"
        label="Fit width"
        on={doc.view.fit === 'width'}
        onClick={() => setZoom(doc, 'width')}
      />
      <IconButton
        class="status-button"
        icon="shrink"
        label="Fit page"
        on={doc.view.fit === 'page'}
        onClick={() => setZoom(doc, 'page')}
      />
    </>
  )
}

/** The slider's middle is 100%; its ends stand for 1/64 and 64 times that. */
export function zoomToSlider(zoom: number): number {
  // The scale is logarithmic, so equal distances multiply the zoom by equal factors: 25 positions
  // are a factor of 8. Zoom 8 is half of 64 in logarithms, so it gives 0.5 * 50 + 50 = 75. A zoom
  // beyond either end stays at that end.
  return clamp(Math.round((Math.log(zoom) / Math.log(64)) * 50 + 50), 0, 100)
}

export function sliderToZoom(position: number): number {
  // The inverse, rounded to whole percents: position 75 gives 64 ** 0.5 = 8, and position 25 gives
  // 0.125, rounded to 0.13, which zoomToSlider still places at 25.
  return Math.round(64 ** ((position - 50) / 50) * 100) / 100
}

function ZoomControls({ doc }: { doc: Doc }) {
  const zoom = zoomOf(doc)
  const percent = Math.round(zoom * 100)
  return (
    <>
      <StatusButton id="zoom-out" icon="minus" label="Zoom out (Ctrl+-)" />
      <input
        class="status-zoom"
        type="range"
        min={0}
        max={100}
        aria-label="Zoom"
        aria-valuetext={`${percent}%`}
        value={zoomToSlider(zoom)}
        onInput={event => setZoom(doc, sliderToZoom(event.currentTarget.valueAsNumber))}
      />
      <StatusButton id="zoom-in" icon="plus" label="Zoom in (Ctrl++)" />
      <button
        type="button"
        class="status-percent"
        data-tip="Choose a zoom"
        aria-label={`${percent}%, choose a zoom`}
        aria-haspopup="menu"
        onClick={event => {
          const button = event.currentTarget
          // If this click has just closed the button's menu, opening it here would bring it
          // straight back.
          if (closedByClick(button)) return
          const box = button.getBoundingClientRect()
          // The menu opens upwards by a fixed distance. The 330 doesn't follow the number of rows
          // in zoomItems, so look at it again when rows are added or removed.
          app.openMenu(box.left - 60, box.top - 330, zoomItems(doc), button)
        }}
      >
        {percent}%
      </button>
    </>
  )
}

/**
 * In percent, in the order of the menu rows.
 */
const ZOOM_CHOICES = [25, 50, 75, 100, 125, 150, 200, 300, 400, 800]

export function zoomItems(doc: Doc): MenuItem[] {
  // While a fit is set, no percentage is checked, even if the zoom happens to equal one. Otherwise
  // the zoom is rounded first, so 0.999 checks 100%, and a zoom between the choices, such as 110%,
  // checks none.
  const { fit } = doc.view
  const zoom = zoomOf(doc)
  return [
    ...ZOOM_CHOICES.map(percent => ({
      label: `${percent}%`,
      checked: !fit && Math.round(zoom * 100) === percent,
      // setZoom counts in factors, not percents: 125 becomes 1.25.
      run: () => setZoom(doc, percent / 100)
    })),
    { sep: true },
    { label: 'Fit width', run: () => setZoom(doc, 'width') },
    { label: 'Fit page', run: () => setZoom(doc, 'page') },
    { label: 'Other…', run: () => run('zoom-to') }
  ]
}
