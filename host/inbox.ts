// Files and actions on their way from command lines to the page of the front window.
import { pdfArgs, uiAction } from './command-line'
import type { UiAction, WindowItem } from './contract'
import type { Handlers } from './handlers'
import { askingWindow } from './requests'
import type { Start } from './single-instance'
import { bringToFront, frontWindow, type HostWindow, isEnding, send } from './windows'

/** Later starts within this time are one: the file manager starts the program once a chosen file. */
const GATHER_MS = 900
/** A page that has just said "ready" needs a moment to listen. */
const SETTLE_MS = 400

interface Windows {
  frontWindow: typeof frontWindow
  send: typeof send
  bringToFront: typeof bringToFront
  isEnding: typeof isEnding
}

export class Inbox {
  /** Files for a window that doesn't exist yet. */
  private files: string[] = []
  /** What the front window's page is to do once it is ready. */
  private action: UiAction | undefined
  /** The files of the starts with "--combine" that are being gathered. */
  private combining: string[] | undefined

  constructor(private readonly windows: Windows) {}

  /** The program's own command line: it waits for the first window. */
  onFirstStart({ args, cwd }: Start): void {
    const action = uiAction(args, cwd)
    if (action) this.action = action
    else this.files.push(...pdfArgs(args, cwd))
  }

  /** False when the program is about to end and takes nothing more. */
  onSecondInstance({ args, cwd }: Start): boolean {
    if (this.windows.isEnding()) return false
    const front = this.windows.frontWindow()
    if (front) void this.windows.bringToFront(front)
    const action = uiAction(args, cwd)
    if (action?.action === 'combine') this.combine(action.files ?? [])
    else if (action) this.sendUi(action)
    else this.sendFiles(pdfArgs(args, cwd))
    return true
  }

  private combine(files: string[]): void {
    if (this.combining) {
      this.combining.push(...files)
      return
    }
    const gathered = [...files]
    this.combining = gathered
    setTimeout(() => {
      this.combining = undefined
      this.sendUi({ action: 'combine', files: gathered })
    }, GATHER_MS)
  }

  sendFiles(paths: string[]): void {
    if (!paths.length) return
    const front = this.windows.frontWindow()
    if (front?.ready) this.windows.send(front, 'onOpenFiles', paths)
    else (front?.pending ?? this.files).push(...paths)
  }

  sendUi(action: UiAction): void {
    const front = this.windows.frontWindow()
    if (front?.ready) this.windows.send(front, 'onUiAction', action)
    else this.action = action
  }

  /** The files that wait for a window. */
  takeFiles(): string[] {
    return this.files.splice(0)
  }

  /** A window's page is ready: what it is to open. */
  ready(window: HostWindow): WindowItem[] {
    window.ready = true
    const { action } = this
    this.action = undefined
    if (action) setTimeout(() => this.sendUi(action), SETTLE_MS)
    return [...window.pending.splice(0), ...this.takeFiles()]
  }
}

export const inbox = new Inbox({ frontWindow, send, bringToFront, isEnding })

export const inboxHandlers = {
  ready() {
    const window = askingWindow()
    return window ? inbox.ready(window) : []
  }
} satisfies Partial<Handlers>
