// Keys that work everywhere in the window, in the order in which they get their turn.

import { app } from '../core/app'
import { can, cmd, commandForKey, handleKey, isTextField, keyName, run } from '../core/commands'
import type { Doc } from '../core/document/doc'
import { tryToEndTyping } from '../core/document/typing'
import { attempt } from '../core/job'
import { velm } from '../core/velm'
import { ctl } from '../viewer/controller'
import { stopPresenting } from '../viewer/presenting/presenting'
import { currentTool, setTool } from '../viewer/tools/tools'
import { hideKeyTips, keyTipKey, keyTipsOn, showKeyTips } from './ribbon/key-tips'
import { shownTab, TABS, toggleRibbon } from './ribbon/ribbon'

/** Alt was pressed and nothing else since. */
let altAlone = false
/** The element under the pointer, for help about it. */
let pointed: Element | null = null
/** A key that was taken from the browser before its field got it. */
let guarded: KeyboardEvent | null = null

/** Saving leaves the field as it is: typing goes on. Closing asks about what a field refuses. */
const STAYING = /^(save|close)/
/** Besides those for files, these commands work from within every field. */
const LEAVING = /^(find|next-doc|prev-doc)$/

export function installKeys(): void {
  // After the element with the focus, which may have its own use for a key.
  window.addEventListener('keydown', pressed)
  window.addEventListener('keyup', released)
  window.addEventListener('keydown', ignoreHeld, { capture: true })
  // Many fields let no key through to here, and the browser would save or reload the page.
  window.addEventListener('keydown', guardField, { capture: true })
  const guardWheel = (event: WheelEvent) => {
    // The browser would enlarge the whole window, and again at every later start.
    if (event.ctrlKey || changesNumber(event)) event.preventDefault()
  }
  window.addEventListener('wheel', guardWheel, { passive: false })
  // Alt with a press of the mouse belongs to a tool.
  window.addEventListener('beforeinput', keepHistoryApart, { capture: true })
  window.addEventListener('pointerdown', () => {
    altAlone = false
  })
  window.addEventListener('pointerover', event => {
    pointed = event.target as Element
  })
}

/** Whoever scrolls on over the number that they have just typed would change it unseen. */
const changesNumber = ({ target }: WheelEvent): boolean =>
  target === document.activeElement && (target as HTMLInputElement).type === 'number'

/**
 * The browser has one undo history for all text fields of a window. When the field that has the focus has
 * nothing left to undo, it would go on in another one and move the focus there.
 */
function keepHistoryApart(event: InputEvent): void {
  const isOwn = document.activeElement?.contains(event.target as Node)
  if (/^history/.test(event.inputType) && !isOwn) event.preventDefault()
}

function guardField(event: KeyboardEvent): void {
  if (!isTextField(event.target) || !isBrowserKey(event)) return
  event.preventDefault()
  guarded = event
  const { id = '', tab } = commandForKey(keyName(event)) ?? {}
  if (covered() || !(tab === 'File' || LEAVING.test(id)) || !can(id)) return
  event.stopPropagation()
  const { doc } = app
  // What is typed on a page belongs to the file. The find bar ends the typing by taking the focus at once.
  void attempt(async () => {
    // What can't be stored waits there, and whoever needs it says so.
    if (doc && id !== 'find' && !STAYING.test(id)) await tryToEndTyping(doc)
    await run(id)
  })
}

/** A key held a moment too long would close one document or delete one page after the other. */
function ignoreHeld(event: KeyboardEvent): void {
  if (!event.repeat || (isTextField(event.target) && !isBrowserKey(event))) return
  const row = commandForKey(keyName(event))
  if (row ? row.repeats : event.key !== 'Delete') return
  event.preventDefault()
  event.stopImmediatePropagation()
}

function covered(): boolean {
  return app.dialogs.length > 0 || app.busy !== null
}

function pressed(event: KeyboardEvent): void {
  altAlone = event.key === 'Alt' && !event.ctrlKey && !event.shiftKey && !event.metaKey
  if (event.defaultPrevented && event !== guarded) return
  const taken =
    !covered() &&
    (keyTipKey(event) || windowKey(event) || documentKey(event) || leaveFullScreen(event))
  if (taken) {
    event.preventDefault()
    event.stopPropagation()
    return
  }
  if (!covered() && commandKey(event)) return
  if (isBrowserKey(event) || selectsWindow(event)) event.preventDefault()
}

const TEXT_FIELD =
  'textarea, [contenteditable], input:not([type=checkbox], [type=radio], [type=range], [type=color])'

/** Outside text fields, the browser would select all that the window says. */
const selectsWindow = (event: KeyboardEvent): boolean =>
  keyName(event) === 'Ctrl+A' && !(event.target as Element).matches(TEXT_FIELD)

/** What a presentation has no room for, so that it can't be turned on behind its back. */
const HIDDEN_WHILE_PRESENTING = /^(pane-|tool-|edit-|(ai-pane|read-mode|view-rulers)$)/

/** Runs the command of a key where one can see what it does. */
function commandKey(event: KeyboardEvent): boolean {
  const name = keyName(event)
  const { id = '', tab } = commandForKey(name) ?? {}
  if (app.ui.presenting && HIDDEN_WHILE_PRESENTING.test(id)) return false
  const needsPages = app.ui.backstage && tab !== 'File' && tab !== 'Help'
  // Single letters choose tools.
  if ((needsPages && name.length === 1) || !handleKey(event)) return false
  if (needsPages) {
    app.ui.backstage = null
    app.notify()
  }
  return true
}

function released(event: KeyboardEvent): void {
  if (event.key !== 'Alt' || !altAlone || covered()) return
  altAlone = false
  event.preventDefault()
  if (keyTipsOn()) hideKeyTips()
  else showKeyTips()
}

/** The keys of the window itself. */
function windowKey(event: KeyboardEvent): boolean {
  const { key, ctrlKey, altKey, shiftKey } = event
  if (key === 'F1' && !ctrlKey) showHelp()
  else if (key === 'F6' && !ctrlKey && !altKey) focusRegion(shiftKey ? -1 : 1)
  else if (key === 'Escape' && stopPresenting()) return true
  else if (key === 'Escape' && app.ui.readMode) void run('read-mode')
  else if (key === 'Escape' && app.ui.backstage) {
    app.ui.backstage = null
    app.notify()
  } else if (altKey && !ctrlKey && key.toLowerCase() === 'q') app.focusTellMe()
  else if (key === 'F1') void toggleRibbon()
  else if (key === 'F12' && ctrlKey && shiftKey) void velm.win('devtools')
  else return false
  return true
}

/** The last use of Escape: whatever else is open closes first, and a field loses the focus. */
function leaveFullScreen({ key, target }: KeyboardEvent): boolean {
  if (key !== 'Escape' || !app.ui.fullscreen) return false
  if (isTextField(target)) (target as HTMLElement).blur()
  else void run('full-screen')
  return true
}

/** Help about the command under the pointer or with the focus, else about the ribbon's tab. */
function showHelp(): void {
  const id = [pointed, document.activeElement]
    .map(element => element?.closest<HTMLElement>('[data-cmd]')?.dataset.cmd)
    .find(id => id && cmd(id))
  const tab = TABS.find(([id]) => id === shownTab())?.[1]
  void app.dialog('help', id ? { cmd: id } : { tab })
}

/** What F6 steps through, and what takes the focus in each. */
const REGIONS: [region: string, target: string][] = [
  ['.ribbon', '.ribbon-tab[aria-selected="true"], .ribbon-tab'],
  ['.left-pane', ':is(input, button, select, textarea, [tabindex]):not(:disabled)'],
  ['.doc-column:not([hidden]) .viewer', ''],
  ['.ai-pane', ':is(textarea, select, input):enabled'],
  ['.status-bar', ':is(button, input):enabled']
]

function focusRegion(step: 1 | -1): void {
  const shown = REGIONS.flatMap(([region, target]) => {
    const element = document.querySelector<HTMLElement>(region)
    const focusable = target ? element?.querySelector<HTMLElement>(target) : element
    return element?.checkVisibility() && focusable ? [{ element, focusable }] : []
  })
  const current = shown.findIndex(({ element }) => element.contains(document.activeElement))
  const next =
    current < 0 && step < 0 ? shown.length - 1 : (current + step + shown.length) % shown.length
  shown[next]?.focusable.focus()
}

/** Keys for the document, unless they are typed into a field: first the tool's own. */
function documentKey(event: KeyboardEvent): boolean {
  const { doc } = app
  // The reading view scrolls by itself, and its keys must not change what is selected on the pages.
  if (!doc || isTextField(event.target) || app.ui.reflow === doc.id) return false
  if (!app.ui.presenting && currentTool()?.key?.(event, doc)) return true
  if (event.key === 'Escape' && app.ui.tool !== 'select') {
    setTool('select')
    return true
  }
  if (event.key === 'Escape' && app.reading) {
    void run('read-stop')
    return true
  }
  if (event.ctrlKey || event.altKey || event.metaKey) return false
  // Buttons and lists have their own use for these keys.
  if (!inViewer(event.target) && !turnsSlides(event)) return false
  // Where nothing has the focus, these keys scroll the pages.
  if (event.target === document.body && /^(Arrow|Page)/.test(event.key))
    ctl(doc)?.el?.focus({ preventScroll: true })
  const id = pageCommand(event, doc)
  if (!id || !can(id)) return false
  void run(id)
  return true
}

/** After a press on a button that floats over a presentation, the arrow keys still turn its pages. */
function turnsSlides({ key, target }: KeyboardEvent): boolean {
  return app.ui.presenting && /^(Arrow|Page)/.test(key) && target instanceof HTMLButtonElement
}

function inViewer(target: EventTarget | null): boolean {
  // A form that builds its own pages needs the keys for itself, except in a presentation.
  const views = app.ui.presenting ? '.viewer, .xfa-view' : '.viewer'
  return target === document.body || (target instanceof Element && !!target.closest(views))
}

/** The command that a key turns the page with; the pages that scroll on leave most keys to scrolling. */
function pageCommand({ key, shiftKey }: KeyboardEvent, doc: Doc): string | null {
  const { mode } = doc.view
  if (app.ui.presenting) {
    if (/^( |ArrowRight|ArrowDown|PageDown)$/.test(key)) return shiftKey ? 'page-prev' : 'page-next'
    return /^(ArrowLeft|ArrowUp|PageUp)$/.test(key) ? 'page-prev' : null
  }
  if (mode !== 'single' && mode !== 'two')
    return key === 'Home' ? 'page-first' : key === 'End' ? 'page-last' : null
  const el = ctl(doc)?.el
  const atTop = !el || el.scrollTop <= 2
  const atEnd = !el || el.scrollTop + el.clientHeight >= el.scrollHeight - 2
  if (key === ' ') return shiftKey ? 'page-prev' : 'page-next'
  if (key === 'ArrowRight' || key === 'PageDown' || (key === 'ArrowDown' && atEnd))
    return 'page-next'
  if (key === 'ArrowLeft' || key === 'PageUp' || (key === 'ArrowUp' && atTop)) return 'page-prev'
  return null
}

const EDITING_KEYS = /^([acvxyz]|Arrow.*|Backspace|Delete|Home|End|Enter|Insert)$/i

/**
 * Whether the browser below the window would do something of its own with the key: load the page
 * again, search in it, print it, show its history.
 */
function isBrowserKey({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  // Those that close the window and open the menu of what has the focus.
  if ((altKey && key === 'F4') || (shiftKey && key === 'F10')) return false
  if (/^F\d+$/.test(key)) return true
  if (altKey) return /^(Arrow(Left|Right)|Home)$/.test(key)
  return (ctrlKey || metaKey) && !EDITING_KEYS.test(key)
}
