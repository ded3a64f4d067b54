// The window's one store: open documents, settings, interface state, dialogs, notices and long
// tasks. Components read it and are drawn again after `notify`.
import type { AppInfo, RecentEntry } from '../../host/contract'
import type { MenuItem } from './controls'
import type { Doc } from './doc'
import { defaultSettings, type Settings } from './settings'

export type { Settings } from './settings'

export interface UiState {
  /** Ribbon tab. */
  tab: string
  /** The open page of the File view, or null. */
  backstage: string | null
  /** The open side pane, or null. */
  leftPane: string | null
  leftWidth: number
  tool: string
  /** The page organiser is on. */
  organize: boolean
  fullscreen: boolean
  readMode: boolean
  presenting: boolean
  /** The ribbon shows its tabs only. */
  collapsed: boolean
  /** The magnifier is on. */
  loupe: boolean
  /** The document shown in two halves. */
  split: { id: string; dir: 'h' | 'v' } | null
  aiPane: boolean
  aiWidth: number
  /** Text of the status bar. */
  message: string
  /** The find bar is open. */
  find?: boolean
  /** Id of the document shown beside the active one. */
  side?: string | null
  sideSync?: boolean
  /** Id of the document shown in the reading view. */
  reflow?: string | null
  autoScroll?: boolean
  panzoom?: boolean
  aiSetup?: boolean
}

export interface ToastAction {
  label: string
  run: () => unknown
}

export interface Toast {
  id: number
  text: string
  kind: 'info' | 'ok' | 'error'
  action?: ToastAction
}

/** The running long task. */
export interface BusyState {
  label: string
  cancel?: () => void
  done?: number
  total?: number
}

export interface DialogEntry {
  name: string
  props: Record<string, unknown>
  /** Completes the `dialog` call that opened it. */
  resolve: (result: unknown) => void
}

export interface OpenMenu {
  x: number
  y: number
  items: MenuItem[]
}

/** The part of the text that is being read aloud. */
export interface ReadingState {
  doc: Doc
  page: number
  start: number
  end: number
  paused?: boolean
}

export class AppStore {
  docs: Doc[] = []
  /** Index into `docs`, -1 for none. */
  active = -1
  settings: Settings = { ...defaultSettings }
  info = {} as AppInfo
  ui: UiState = {
    tab: 'home',
    backstage: null,
    leftPane: 'thumbs',
    leftWidth: 220,
    tool: 'select',
    organize: false,
    fullscreen: false,
    readMode: false,
    presenting: false,
    collapsed: false,
    loupe: false,
    split: null,
    aiPane: false,
    aiWidth: 360,
    message: ''
  }
  /** The newest last. */
  dialogs: DialogEntry[] = []
  menu: OpenMenu | null = null
  toasts: Toast[] = []
  busy: BusyState | null = null
  recent: RecentEntry[] = []
  reading: ReadingState | null = null
  /** The page runs a command-line job. */
  cli = false
  /** Paths of documents closed in this window, the newest last. */
  closedPaths: string[] = []
  /** Puts the focus into the command search box; the window frame sets it. */
  focusTellMe: (() => void) | null = null

  get doc(): Doc | null {
    return this.docs[this.active] ?? null
  }

  // Opening and closing lie in files.ts, which needs the store and so puts them here itself.
  /** Null when the user cancelled or the failure was shown; fails when the file can't be read. */
  openPath!: (path: string, options?: { password?: string }) => Promise<Doc | null>
  openBytes!: (
    bytes: Uint8Array,
    name: string,
    path?: string | null,
    password?: string
  ) => Promise<Doc | null>
  applyDefaultView!: (doc: Doc) => void
  rememberView!: (doc: Doc) => void
  /** False when the user kept the document open. */
  closeDoc!: (doc: Doc, ask?: boolean) => Promise<boolean>

  /** Subscribes a redraw; answers what unsubscribes it. */
  onUI(_redraw: () => void): () => void {
    throw new Error('TODO')
  }
  /** Redraws at the next frame, once however often it is called before. */
  notify(): void {
    throw new Error('TODO')
  }
  /** Redraws at once. */
  now(): void {
    throw new Error('TODO')
  }
  init(): Promise<void> {
    throw new Error('TODO')
  }
  /** Changes and stores whole top-level keys. */
  saveSettings(_patch: Partial<Settings>): Promise<void> {
    throw new Error('TODO')
  }
  /** A tool's or dialog's remembered choices over its defaults. */
  toolProps<Props extends object>(_id: string, _defaults: Props): Props {
    throw new Error('TODO')
  }
  setToolProps(_id: string, _choices: object): Promise<void> {
    throw new Error('TODO')
  }
  toast(_text: string, _kind: Toast['kind'] = 'info', _action?: ToastAction, _timeMs = 5000): void {
    throw new Error('TODO')
  }
  /** Shows and logs a failure. Quiet errors are neither. */
  error(_error: unknown, _prefix = ''): void {
    throw new Error('TODO')
  }
  /** Runs a long task behind the busy box. */
  working<Result>(
    _label: string,
    _task: (progress: (done: number, total: number) => void) => Promise<Result> | Result,
    _cancel?: () => void
  ): Promise<Result> {
    throw new Error('TODO')
  }
  /** Opens a registered dialog; null when it closes without an answer. */
  dialog<Result = unknown>(
    _name: string,
    _props: Record<string, unknown> = {}
  ): Promise<Result | null> {
    throw new Error('TODO')
  }
  closeDialog(_entry: DialogEntry, _result: unknown): void {
    throw new Error('TODO')
  }
  confirm(
    _title: string,
    _text: string,
    _ok = 'OK',
    _cancel = 'Cancel',
    _danger = false,
    _remember?: string
  ): Promise<boolean> {
    throw new Error('TODO')
  }
  /** The index of the chosen button; the last one when the dialog is closed otherwise. */
  ask(_title: string, _text: string, _buttons: string[]): Promise<number> {
    throw new Error('TODO')
  }
  prompt(
    _title: string,
    _label: string,
    _value = '',
    _options: { type?: string; multiline?: boolean } = {}
  ): Promise<string | null> {
    throw new Error('TODO')
  }
  openMenu(_x: number, _y: number, _items: MenuItem[]): void {
    throw new Error('TODO')
  }
  setActive(_index: number): void {
    throw new Error('TODO')
  }
  /** Takes an opened document into the window and shows it. */
  attach(_doc: Doc): void {
    throw new Error('TODO')
  }
}

export const app = new AppStore()
