// The window's one store: open documents, settings, interface state, dialogs, notices and long
// tasks. Components read it and are drawn again after `notify`.
import type { AppInfo, RecentEntry } from '../../host/contract'
import type { MenuItem } from './controls/menu-item'
import type { Doc } from './document/doc'
import type { FileKey } from './document/protection'
import { errorText, isQuiet, Refusal, sentenceOf } from './errors'
import { hook, signal } from './hook'
import { defaultSettings, type Settings } from './settings'
import { usableSettings } from './settings-checks'
import { applyTheme } from './theme'
import { fmtVersion } from './util'
import { velm } from './velm'

export type { Settings } from './settings'

/** Left and right, or top and bottom. */
export type SplitDirection = 'lr' | 'tb'

interface UiState {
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
  split: { id: string; dir: SplitDirection } | null
  aiPane: boolean
  /** Somebody has just opened the AI pane, to type in it. */
  aiFocus?: boolean
  aiWidth: number
  /** Text of the status bar. */
  message: string
  /** The find bar is open. */
  find?: boolean
  /** Id of the document shown beside the active one. */
  side?: string | null
  /** Id of the only document that it is shown beside, when it isn't any. */
  sidePartner?: string
  sideSync?: boolean
  /** Id of the document shown in the reading view. */
  reflow?: string | null
  /** How the view scrolls by itself: "down at speed 3" or "paused". */
  autoScroll?: string | null
  /** The pan-and-zoom window is open. */
  panzoom?: boolean
  aiSetup?: boolean
}

export interface ToastAction {
  label: string
  run: () => unknown
  /** The id of the document that it works on: the notice goes when that closes. */
  docId?: string
  /** The notice comes true with the document's next save. */
  saves?: boolean
}

interface Toast {
  id: number
  text: string
  kind: 'info' | 'ok' | 'error'
  action?: ToastAction
}

/** The running long task. */
interface BusyState {
  label: string
  cancel?: () => void
  done?: number
  total?: number
  /** The dialogs that were open when the task began; any other is a question that it waits for. */
  behind: DialogEntry[]
}

/** Work that goes on beside what the user does. */
interface SideTask {
  label: string
  cancel: () => void
}

export interface DialogEntry {
  name: string
  props: Record<string, unknown>
  /** Completes the `dialog` call that opened it. */
  resolve: (result: unknown) => void
  /** What the user saw behind it. It can't outlive that document, which it may be about to change. */
  doc: Doc | null
}

export interface OpenMenu {
  x: number
  y: number
  items: MenuItem[]
  /** The button that opened it. */
  button?: Element
}

/** The part of the text that is being read aloud. */
export interface ReadingState {
  doc: Doc
  page: number
  start: number
  end: number
  paused?: boolean
}

const MAX_TOASTS = 4
const ERROR_TOAST_MS = 8000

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
  /** Those that take a while. */
  sideTasks: SideTask[] = []
  recent: RecentEntry[] = []
  reading: ReadingState | null = null
  /** The window's first documents are on their way. */
  starting = false
  /** The page runs a command-line job. */
  cli = false
  /** Paths of documents closed in this window, the newest last. */
  closedPaths: string[] = []
  /** Puts the focus into the command search box. */
  readonly focusTellMe = hook<() => void>('focusTellMe')

  /** Told of every change of the settings, with the changed keys. */
  readonly settingsChanged = signal<[patch: Partial<Settings>]>()

  readonly #redraws = new Set<() => void>()
  #frameAsked = false
  #tasks: BusyState[] = []
  #toastSeq = 0

  get doc(): Doc | null {
    return this.docs[this.active] ?? null
  }

  // Opening and closing lie in files.ts and restarting in recovery.ts, which need the store.
  /** Null when the user cancelled or the failure was shown; fails when the file can't be read. */
  readonly openPath =
    hook<(path: string, options?: { password?: string }) => Promise<Doc | null>>('openPath')
  readonly openBytes =
    hook<
      (
        bytes: Uint8Array,
        name: string,
        path?: string | null,
        key?: FileKey,
        more?: {
          /** Tells the document what it has that its file hasn't, before anybody can close its tab. */
          markUnsaved?(doc: Doc): void
        }
      ) => Promise<Doc | null>
    >('openBytes')
  readonly applyDefaultView = hook<(doc: Doc) => void>('applyDefaultView')
  readonly rememberView = hook<(doc: Doc) => void>('rememberView')
  /** Gives a document whose engine died a new one. */
  readonly restartEngine = hook<(doc: Doc, reason: string) => Promise<void>>('restartEngine')
  /** False when the user kept the document open. */
  readonly closeDoc = hook<(doc: Doc, ask?: boolean) => Promise<boolean>>('closeDoc')

  /** Subscribes a redraw; answers what unsubscribes it. */
  onUI(redraw: () => void): () => void {
    this.#redraws.add(redraw)
    return () => this.#redraws.delete(redraw)
  }

  /** Redraws at the next frame, once however often it is called before. */
  notify(): void {
    if (this.#frameAsked) return
    this.#frameAsked = true
    requestAnimationFrame(() => {
      this.#frameAsked = false
      this.now()
    })
  }

  /** Redraws at once. */
  now(): void {
    for (const redraw of this.#redraws) redraw()
  }

  async init(): Promise<void> {
    const [info, stored, recent] = await Promise.all([velm.info(), velm.settings(), velm.recent()])
    this.info = info
    this.recent = recent
    // Copies: settings are changed in place.
    this.settings = { ...structuredClone(defaultSettings), ...usableSettings(stored) }
    const { settings, ui } = this
    if (!settings.author) {
      settings.author = nameFromLogin(info.username)
      this.#takeFullName(settings.author).catch(() => {})
    }
    ui.leftPane = settings.leftPane
    ui.leftWidth = settings.leftWidth || 220
    ui.collapsed = settings.ribbonCollapsed
    applyTheme(settings)
  }

  /** Changes and stores whole top-level keys. */
  async saveSettings(patch: Partial<Settings>): Promise<void> {
    Object.assign(this.settings, patch)
    // It holds for this window even if it can't be stored.
    this.#showSettings(patch)
    await velm.setSettings(patch)
  }

  /** Takes over what another window has changed. */
  takeSettings(patch: Partial<Settings>): void {
    Object.assign(this.settings, patch)
    this.#showSettings(patch)
  }

  #showSettings(patch: Partial<Settings>): void {
    applyTheme(this.settings)
    this.settingsChanged(patch)
    this.notify()
  }

  /** A tool's or dialog's remembered choices over its defaults. */
  toolProps<Props extends object>(id: string, defaults: Props): Props {
    return { ...defaults, ...this.settings.tools[id] }
  }

  async setToolProps(id: string, choices: object): Promise<void> {
    const { tools } = this.settings
    await this.saveSettings({ tools: { ...tools, [id]: { ...tools[id], ...choices } } })
  }

  toast(text: string, kind: Toast['kind'] = 'info', action?: ToastAction, timeMs = 5000): void {
    const toast: Toast = { id: ++this.#toastSeq, text, kind, action }
    // A job says at its end what it would have shown.
    if (this.cli) {
      this.toasts.push(toast)
      return
    }
    // Said again, it stands once.
    if (action?.saves) this.dropSaveNotices(action.docId)
    const others = this.toasts.filter(other => other.text !== text)
    this.toasts = [...others.slice(1 - MAX_TOASTS), toast]
    this.notify()
    const shownMs = kind === 'error' ? Math.max(timeMs, ERROR_TOAST_MS) : timeMs
    setTimeout(() => {
      this.toasts = this.toasts.filter(({ id }) => id !== toast.id)
      this.notify()
    }, shownMs)
  }

  /** Takes away what asks to save the document, or says what its next save will bring. */
  dropSaveNotices(docId?: string): void {
    this.toasts = this.toasts.filter(({ action }) => !action?.saves || action.docId !== docId)
  }

  /** Takes away what offers to work on a document that has closed. */
  dropNotices(docId: string): void {
    this.toasts = this.toasts.filter(({ action }) => action?.docId !== docId)
  }

  /** Shows and logs a failure. Quiet errors are neither. */
  error(error: unknown, prefix = ''): void {
    if (isQuiet(error)) return
    if (error instanceof Refusal) {
      this.toast(error.message, 'error', error.action)
      return
    }
    const text = errorText(error)
    const trace = (error instanceof Error && error.stack) || ''
    const details = `${prefix ? `${prefix} ` : ''}${text}\n${trace}`.trim()
    // A full disk must not hide the failure that it caused.
    velm.log('error', details).catch(() => {})
    this.toast(`${prefix} ${sentenceOf(error)}`.trim(), 'error', {
      label: 'Copy details',
      run: () => copyDetails(details)
    })
  }

  /** Runs a long task behind the busy box. */
  async working<Result>(
    label: string,
    task: (progress: (done: number, total: number) => void) => Promise<Result> | Result,
    cancel?: () => void
  ): Promise<Result> {
    const busy: BusyState = { label, cancel, behind: this.dialogs }
    this.#tasks.push(busy)
    this.busy = busy
    this.now()
    try {
      return await task((done, total) => {
        Object.assign(busy, { done, total })
        this.notify()
      })
    } finally {
      // A task inside another: the box shows the outer one again.
      this.#tasks = this.#tasks.filter(other => other !== busy)
      this.busy = this.#tasks.at(-1) ?? null
      this.notify()
    }
  }

  /** Opens a registered dialog; null when it closes without an answer. */
  dialog<Result = unknown>(
    name: string,
    props: Record<string, unknown> = {}
  ): Promise<Result | null> {
    if (this.cli) return Promise.reject(unanswered(name, props))
    // A double click on a button asks for its dialog twice.
    const isOpen = this.dialogs.some(
      open => open.name === name && hasSameEntries(open.props, props)
    )
    if (isOpen) return Promise.resolve(null)
    return new Promise(resolve => {
      const answer = (result: unknown) => resolve((result ?? null) as Result | null)
      this.dialogs = [...this.dialogs, { name, props, resolve: answer, doc: this.doc }]
      this.notify()
    })
  }

  closeDialog(entry: DialogEntry, result?: unknown): void {
    this.dialogs = this.dialogs.filter(open => open !== entry)
    this.notify()
    entry.resolve(result)
  }

  /** "unasked": it comes by itself, maybe while somebody types, so Enter must lose nothing. */
  async confirm(
    title: string,
    text: string,
    ok = 'OK',
    cancel = 'Cancel',
    danger: boolean | 'unasked' = false,
    remember?: string
  ): Promise<boolean> {
    const { dontAsk } = this.settings
    if (remember && dontAsk[remember]) return true
    const answer = await this.dialog<boolean | { ok: boolean; remember?: boolean }>('confirm', {
      title,
      text,
      ok,
      cancel,
      danger,
      remember
    })
    if (answer === null || typeof answer === 'boolean') return answer === true
    if (answer.ok && answer.remember && remember)
      await this.saveSettings({ dontAsk: { ...dontAsk, [remember]: true } })
    return answer.ok
  }

  /** The index of the chosen button; the last one when the dialog is closed otherwise. */
  async ask(title: string, text: string, buttons: string[]): Promise<number> {
    const chosen = await this.dialog<number>('ask', { title, text, buttons })
    return chosen ?? buttons.length - 1
  }

  prompt(
    title: string,
    label: string,
    value = '',
    options: {
      type?: string
      multiline?: boolean
      ok?: string
      /** Hears of each key. */
      onText?: (text: string) => void
    } = {}
  ): Promise<string | null> {
    return this.dialog<string>('prompt', { title, label, value, ...options })
  }

  openMenu(x: number, y: number, items: MenuItem[], button?: Element): void {
    this.menu = { x, y, items, button }
    this.notify()
  }

  setActive(index: number): void {
    this.active = index
    this.#showTitle()
    this.ui.backstage = null
    this.notify()
  }

  /** Takes an opened document into the window and shows it. */
  attach(doc: Doc): void {
    doc.onChange = () => {
      if (doc === this.doc) this.#showTitle()
      this.notify()
    }
    doc.engine.onCrash = reason => this.restartEngine(doc, reason)
    this.docs.push(doc)
    this.setActive(this.docs.length - 1)
  }

  #title = ''

  #showTitle(): void {
    const { doc } = this
    const title = doc ? `${doc.name}${doc.dirty ? ' •' : ''} - Vellumora` : 'Vellumora'
    // Documents change with every scrolled page; their titles hardly ever.
    if (title === this.#title) return
    this.#title = title
    velm.win('title', title).catch(() => {})
  }

  /** The account's full name in place of the derived one, unless the user typed a name meanwhile. */
  async #takeFullName(derived: string): Promise<void> {
    const name = (await velm.fullName()).trim()
    const { author, nameSet } = this.settings
    if (name && !nameSet && author === derived) await this.saveSettings({ author: name })
  }
}

const hasSameEntries = (one: Record<string, unknown>, other: Record<string, unknown>) =>
  Object.keys({ ...one, ...other }).every(key => {
    const [a, b] = [one[key], other[key]]
    // Each click makes its own list of the selected pages.
    return Object.is(a, b) || (Array.isArray(a) && Array.isArray(b) && a.join() === b.join())
  })

/** A command-line job has nobody to ask, so its questions become its failure. */
function unanswered(dialog: string, { name, title, text, label }: Record<string, unknown>): Error {
  if (dialog === 'password') return new Refusal(`${name} is protected by a password.`)
  const question = [title, text ?? label].filter(Boolean).join(' ')
  return new Refusal(question || 'This needs an answer, and nobody is there to give it.')
}

/** "jane.doe" is Jane Doe. */
function nameFromLogin(login: string): string {
  return login.replace(/[._]+/g, ' ').replace(/(^|\s)\S/g, letter => letter.toUpperCase())
}

export const app = new AppStore()

/** Puts a support report with this text on the clipboard. */
export async function copyDetails(text: string): Promise<void> {
  const { doc, info } = app
  const memory = info.memory ? `, ${info.memory} MB memory` : ''
  const lines = [`Vellumora ${info.version} on ${info.os || info.platform} (${info.arch})${memory}`]
  if (doc?.info) {
    const { version, fileSize } = doc.info
    const pdf = version ? fmtVersion(version) : '?'
    lines.push(`Document: ${doc.count} pages, PDF ${pdf}, ${Math.round(fileSize / 1024)} KB`)
  }
  lines.push(new Date().toISOString(), '', text)
  await velm.writeClipboard({ text: lines.join('\n') })
  app.toast('Copied. Paste it into an email to whoever helps you with Vellumora.', 'ok')
}
