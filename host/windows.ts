// The document windows: making them, their place on the screen, which one is in front, closing.
import type { HostMessages, WindowItem } from './contract'

export interface HostWindow {
  readonly id: number
  /** What its page is to open once it is ready. */
  pending: WindowItem[]
  /** Its page has said that it is ready. */
  ready: boolean
  /** It closes without asking its page. */
  closeAllowed: boolean
}

/** The document windows in the order they were made. A job's hidden window isn't among them. */
export const windows: HostWindow[] = []

let front: HostWindow | undefined

/** The window last focused or made. Requests from no document window act on it. */
export const frontWindow = (): HostWindow | undefined => front

export const isOpen = (window: HostWindow): boolean => windows.includes(window) || window === front

/** Sends a page one of the host's messages. */
export function send<Name extends keyof HostMessages>(
  window: HostWindow,
  message: Name,
  value: HostMessages[Name]
): void {
  throw new Error(`Not sent yet: ${window.id} ${message} ${value}`)
}

/** Opens a document window; `at` is the screen point where a document's tab was dropped. */
export async function createWindow(
  items: WindowItem[] = [],
  at?: { x: number; y: number }
): Promise<HostWindow> {
  throw new Error(`Not opened yet: ${items.length} ${at?.x}`)
}

/** The hidden window of a command-line job: it is in front, but no document window. */
export async function createJobWindow(): Promise<HostWindow> {
  throw new Error('Not opened yet')
}

/** Restores a window when it is minimised and puts it before all others. */
export async function bringToFront(window: HostWindow): Promise<void> {
  throw new Error(`Not brought to the front yet: ${window.id}`)
}
