// The document windows: making them, their place on the screen, which one is in front, closing.
import { setTimeout as wait } from 'node:timers/promises'
import type { HostMessages, WindowItem } from './contract'
import { changeSettings, readSettings } from './files/stores'
import { logLine } from './log'
import { fittingPlace, newPlace } from './place'
import { openView, quit, type RuntimeOptions, tell } from './runtime'
import type { Place, View } from './runtime/view'

export interface HostWindow {
  readonly id: number
  /** What its page is to open once it is ready. */
  pending: WindowItem[]
  /** Its page has said that it is ready. */
  ready: boolean
  /** It closes without asking its page. */
  closeAllowed: boolean
  /** Set while the program waits for its page before ending. */
  readyToEnd?: () => void
}

/** The document windows in the order they were made. A job's hidden window isn't among them. */
export const windows: HostWindow[] = []

const views = new WeakMap<HostWindow, Promise<View>>()
let front: HostWindow | undefined
let lastId = 0

/** The browser's side of a window, once it has opened. */
export const viewOf = (window: HostWindow) => views.get(window) as Promise<View>

/** The window last focused or made. Requests from no document window act on it. */
export const frontWindow = (): HostWindow | undefined => front

/** Whether the last window is closing, or has closed. */
export const isEnding = (): boolean => lastId > 0 && windows.every(window => window.closeAllowed)

export const isOpen = (window: HostWindow): boolean => windows.includes(window)

/** Sends a page one of the host's messages. */
export function send<Name extends keyof HostMessages>(
  window: HostWindow,
  message: Name,
  value: HostMessages[Name]
): void {
  void tell(window.id, message, value)
}

interface WindowBounds extends Partial<Place> {
  maximized?: boolean
}

const storedBounds = () => (readSettings().windowBounds ?? {}) as WindowBounds

/** Nobody knows the screen before the browser runs. With a far larger window, it would fail. */
const ANY_SCREEN = { x: 0, y: 0, width: 7680, height: 4320 }

/** The window that `createWindow` makes first. It opens in its place, together with the browser. */
export function firstWindow(): RuntimeOptions['first'] {
  return { window: 1, place: newPlace(storedBounds(), ANY_SCREEN) }
}

/** Opens a document window; `at` is the screen point where a document's tab was dropped. */
export async function createWindow(
  items: WindowItem[] = [],
  at?: { x: number; y: number }
): Promise<HostWindow> {
  const before = front
  const window = register(items)
  windows.push(window)
  const view = await viewOf(window)
  if (before) {
    const beforeView = await viewOf(before)
    const beforePlace = await beforeView.place()
    const area = await beforeView.screenAt(at ?? beforePlace)
    await view.setPlace(newPlace(storedBounds(), area, at, beforePlace))
  } else if (storedBounds().maximized) await view.setState('maximized')
  else if ((await view.state()) === 'normal') {
    const place = fittingPlace(await view.place(), await view.screen())
    if (place) await view.setPlace(place)
  }
  return window
}

/** The hidden window of a command-line job: it is in front, but no document window. */
export async function createJobWindow(): Promise<HostWindow> {
  const window = register([])
  window.closeAllowed = true
  await viewOf(window)
  return window
}

function register(items: WindowItem[]): HostWindow {
  const window = { id: ++lastId, pending: [...items], ready: false, closeAllowed: false }
  const events = { mayClose: () => mayClose(window), closed: () => forget(window) }
  views.set(window, openView(window.id, events))
  front = window
  return window
}

function mayClose(window: HostWindow): boolean {
  void rememberPlace(window)
  if (!window.closeAllowed) send(window, 'onCloseRequest', undefined)
  return window.closeAllowed
}

async function rememberPlace(window: HostWindow): Promise<void> {
  const view = await viewOf(window)
  const maximized = (await view.state()) === 'maximized'
  const windowBounds = { ...(await view.place()), maximized }
  try {
    changeSettings({ windowBounds })
  } catch (error) {
    // On a full disk the window closes all the same.
    logLine('main', error)
  }
}

/** Closes a window whose page has nothing left to ask. */
export async function closeWindow(window: HostWindow): Promise<void> {
  window.closeAllowed = true
  // Files that come in from now on open elsewhere.
  if (front === window) front = windows.findLast(other => !other.closeAllowed) ?? window
  await rememberPlace(window)
  await (await viewOf(window)).close()
}

/** A page that is frozen doesn't keep the program from ending. */
const LAST_WORK_MS = 10_000

/** Lets every page write its recovery copies, because the program is about to end. */
export async function warnOfEnd(): Promise<void> {
  const answers = windows
    .filter(({ ready }) => ready)
    .map(
      window =>
        new Promise<void>(resolve => {
          window.readyToEnd = resolve
          send(window, 'onEnding', undefined)
        })
    )
  await Promise.race([Promise.all(answers), wait(LAST_WORK_MS)])
}

function forget(window: HostWindow): void {
  window.readyToEnd?.()
  const place = windows.indexOf(window)
  if (place >= 0) windows.splice(place, 1)
  if (front === window) front = windows.at(-1)
  if (!windows.length) void quit()
}

/** The user has turned to a window. */
export function focused(window: HostWindow): void {
  front = window
}

/** Restores a window when it is minimised and puts it before all others. */
export async function bringToFront(window: HostWindow): Promise<void> {
  front = window
  await (await viewOf(window)).toFront()
}
