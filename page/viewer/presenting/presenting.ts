// Presenting: one page at a time fills the screen. What floats over it is in present-extras.tsx.
import { app } from '../../core/app'
import { run } from '../../core/commands'
import type { Doc } from '../../core/document/doc'
import { velm } from '../../core/velm'
import { clearSearch } from '../search/search'

interface PresentOptions {
  /** How pages come in. */
  transition: 'none' | 'fade' | 'slide'
  /** The pointer is a red dot. */
  pointer: boolean
  timer: boolean
}

export function presentOpts(): PresentOptions {
  return app.toolProps<PresentOptions>('present', {
    transition: 'fade',
    pointer: true,
    timer: true
  })
}

export function startPresenting(): void {
  const { doc, ui } = app
  if (!doc || ui.presenting) return
  ui.presenting = true
  ui.backstage = null
  if (ui.find) {
    // Its marks aren't for the audience.
    ui.find = false
    clearSearch(doc)
  }
  doc.presentSaved = { ...doc.view }
  showFrom(doc, { mode: 'single', fit: 'page' })
  window.addEventListener('click', turnPage, true)
  for (const name of COVERED) window.addEventListener(name, keepFromPages, true)
  setFullScreen(true)
}

/** Whether a presentation was running. */
export function stopPresenting(): boolean {
  if (!app.ui.presenting) return false
  app.ui.presenting = false
  window.removeEventListener('click', turnPage, true)
  for (const name of COVERED) window.removeEventListener(name, keepFromPages, true)
  for (const doc of app.docs) {
    if (!doc.presentSaved) continue
    showFrom(doc, doc.presentSaved)
    doc.presentSaved = undefined
  }
  setFullScreen(false)
  return true
}

/** Changes how a document is shown, but not which page. */
function showFrom(doc: Doc, view: Partial<Doc['view']>): void {
  const { page } = doc.view
  Object.assign(doc.view, view)
  doc.goTo({ page })
}

function setFullScreen(on: boolean): void {
  app.notify()
  // Without it, the page still fills the window.
  velm.win('fullscreen', on).catch(() => {})
}

/** False for dialogs, and for the bars that float over the pages, whose buttons do their work. */
function isForPages({ target }: Event): boolean {
  const floats = target instanceof Element && target.closest('.notice, .read-bar, .find-bar')
  return !app.dialogs.length && !floats
}

function turnPage(event: MouseEvent): void {
  if (!isForPages(event)) return
  event.stopPropagation()
  event.preventDefault()
  void run('page-next')
}

/** What would select text, follow a link or open a menu. */
const COVERED = ['pointerdown', 'dblclick', 'contextmenu'] as const

function keepFromPages(event: Event): void {
  if (!isForPages(event)) return
  event.stopPropagation()
  event.preventDefault()
}
