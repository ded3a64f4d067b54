// How a window's page comes up: settings, the frame, then the documents that wait for it.

import { h, render } from 'preact'
import { noteFault } from '../../common/faults'
import type { WindowItem } from '../../host/contract'
import { showLanguage } from '../backstage/translation/language'
import { app } from '../core/app'
import { bindKeys, enrichCommands, run } from '../core/commands'
import { errorText, isQuiet } from '../core/errors'
import { closeWindow, openPaths } from '../core/files/files'
import { openMovedDoc } from '../core/files/moving'
import { keepWork, offerRecovery, startAutosave } from '../core/files/recovery'
import { applyTheme } from '../core/theme'
import { basename } from '../core/util'
import { velm } from '../core/velm'
import { stopPresenting } from '../viewer/presenting/presenting'
import { afterDialogs } from './arriving-files'
import { installBars } from './bars/bars'
import { installKeys } from './keys'
import { AppWindow } from './window'

const WELCOME_AFTER_MS = 400

/** The page is hidden and works for a command line; the user's windows aren't its own. */
let isJob = false

export async function startApp(): Promise<void> {
  logFaults()
  keepTypingOffDisk()
  listenToHost()
  // Asked before it is needed: the first document is read while the frame is drawn.
  const waiting = Promise.all([velm.ready(), velm.cliJob().catch(() => null)])
  await app.init()
  const automated = app.info.test ? import('./automation') : null
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', () =>
    applyTheme(app.settings)
  )
  enrichCommands()
  // The window is in English already.
  if (app.settings.uiLang !== 'en') void showLanguage(app.settings)
  bindKeys()
  const [items, job] = await waiting
  if (job) {
    isJob = true
    await automated
    return (await import('./jobs')).runCliJob(job)
  }
  // Opening may wait for a password while other files come in.
  startAutosave()
  app.starting = items.length > 0
  const opened = openItems(items).finally(() => {
    app.starting = false
    app.notify()
  })
  render(h(AppWindow, null), document.getElementById('app')!)
  installBars()
  installKeys()
  velm.onUiAction(({ action, files }) =>
    action === 'combine' ? app.dialog('combine', { doc: app.doc, files }) : run(action)
  )
  await opened
  // In a further window they would be open twice.
  if (!items.length && app.settings.reopen && (await velm.windowCount()) === 1)
    await reopenSession()
  if (!app.info.test) {
    const welcome = () => {
      if (!items.length && !app.settings.welcomed && !app.docs.length)
        setTimeout(() => app.dialog('welcome'), WELCOME_AFTER_MS)
    }
    // Unsaved work comes first.
    offerRecovery().then(welcome, welcome)
  }
  void tellUnreadableStores()
  void tellNothingIsKept()
  await automated
  Object.assign(window, { __vellumoraStarted: true })
}

function listenToHost(): void {
  velm.onOpenFiles(openItems)
  velm.onSettings(patch => app.takeSettings(patch))
  velm.onFullscreen(on => {
    app.ui.fullscreen = on
    if (!on) stopPresenting()
    app.notify()
  })
  velm.onEnding(async () => {
    if (!isJob) await app.saveSettings({ session: openPaths() }).catch(() => {})
    await keepWork().finally(() => velm.readyToEnd())
  })
  velm.onCloseRequest(() => closeWindow().catch(failure => app.error(failure)))
}

async function openItems(items: WindowItem[]): Promise<void> {
  await afterDialogs(items.map(item => (typeof item === 'string' ? item : item.name)))
  for (const item of items) {
    try {
      if (typeof item === 'string') await app.openPath(item)
      else await openMovedDoc(item)
    } catch (failure) {
      app.error(
        failure,
        `Vellumora could not open ${typeof item === 'string' ? basename(item) : item.name}.`
      )
    }
  }
}

/** Saved signatures, recipes and more would else seem to have gone. */
async function tellUnreadableStores(): Promise<void> {
  for (const path of await velm.unreadableStores()) {
    const name = basename(path).replace(/ \(unreadable.*\)/, '')
    const show = { label: 'Show the file', run: () => velm.showInFolder(path) }
    const text = `Vellumora could not read its file ${name} and starts it anew. The old one is kept as ${basename(path)}.`
    app.toast(text, 'error', show, 15_000)
  }
}

/** Else people would count on copies of their unsaved work that nobody makes. */
async function tellNothingIsKept(): Promise<void> {
  if ((await velm.keepsData()) || (await velm.windowCount()) > 1) return
  const text = `Vellumora cannot write to its folder ${app.info.userData}. Until it can, your settings and recent files are forgotten when you close it, and there are no copies of unsaved work. The disk may be full or read-only, or the folder belong to somebody else.`
  app.toast(text, 'error', undefined, 20_000)
}

async function reopenSession(): Promise<void> {
  for (const path of app.settings.session) {
    if (!(await velm.exists(path).catch(() => false))) continue
    await app.openPath(path).catch(noteFault)
  }
}

/** The browser saves what is typed into fields in its session file: words to redact, for one. */
function keepTypingOffDisk(): void {
  window.addEventListener('focusin', ({ target }) => {
    if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)
      target.autocomplete = 'off'
  })
}

/** Writes what nobody caught to the problem log. */
function logFaults(): void {
  const log = (kind: string, text: string) => void velm.log(kind, text).catch(() => {})
  window.addEventListener('error', ({ message, filename, lineno, error }) =>
    log('page', `${message} at ${filename}:${lineno}\n${error?.stack ?? ''}`)
  )
  window.addEventListener('unhandledrejection', event => {
    const { reason } = event
    // Nor does the browser report what was called off.
    if (isQuiet(reason)) event.preventDefault()
    else log('promise', `${errorText(reason)}\n${reason?.stack ?? ''}`)
  })
}

/** The last resort: a window that says why it is empty. */
export function showStartFailure(failure: unknown): void {
  const text = (failure instanceof Error && failure.stack) || errorText(failure)
  const trace = document.createElement('pre')
  trace.textContent = `Vellumora could not start:\n${text}`
  document.body.replaceChildren(trace)
}
