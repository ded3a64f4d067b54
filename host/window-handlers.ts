// What a page asks of its window.
import type { WindowCommands } from './contract'
import { changeSettings } from './files/stores'
import type { Handlers } from './handlers'
import { askingWindow } from './requests'
import { thisRun } from './this-run'
import {
  closeWindow,
  createWindow,
  focused,
  type HostWindow,
  send,
  viewOf,
  windows
} from './windows'

type Commands = {
  [Name in keyof WindowCommands]: (
    window: HostWindow,
    argument: WindowCommands[Name]
  ) => void | Promise<void>
}

const NOT_KEPT =
  'This lasts only until you close Vellumora: the disk with its settings is full or read-only.'

/** What pages opened later take over. */
const shared = { spell: true, zoom: 1 }

const COMMANDS: Commands = {
  async fullscreen(window, on) {
    if (thisRun().test) return
    const view = await viewOf(window)
    const full = (await view.state()) === 'fullscreen'
    if (full !== (on ?? !full)) await view.setState(full ? 'normal' : 'fullscreen')
  },
  async title(window, title) {
    await (await viewOf(window)).run(text => {
      document.title = text
    }, String(title))
  },
  async spell(_, on) {
    shared.spell = Boolean(on)
    await takeOverAll()
  },
  async zoom(_, factor) {
    shared.zoom = Math.min(Math.max(Number(factor) || 1, 0.8), 2)
    await takeOverAll()
  },
  async overlay(window, { color }) {
    await (await viewOf(window)).run(value => {
      document.querySelector('meta[name="theme-color"]')?.setAttribute('content', value)
    }, String(color))
  },
  devtools: async window => (await viewOf(window)).toggleDevTools()
}

/** Gives a window what all document windows share. */
async function takeOver(window: HostWindow): Promise<void> {
  const view = await viewOf(window)
  await view.setZoom(shared.zoom)
  await view.run(on => document.documentElement.setAttribute('spellcheck', on), `${shared.spell}`)
}

/** Changes all windows; one that is closing keeps what it has. */
async function takeOverAll(): Promise<void> {
  await Promise.all(windows.map(window => takeOver(window).catch(() => {})))
}

export const windowHandlers = {
  async newWindow(items, at): Promise<true> {
    await createWindow(items, at)
    return true
  },
  windowCount: () => windows.length,
  setSettings(patch) {
    for (const other of windows) if (other !== askingWindow()) send(other, 'onSettings', patch)
    try {
      return changeSettings(patch)
    } catch (cause) {
      throw new Error(NOT_KEPT, { cause })
    }
  },
  async closeNow(): Promise<true> {
    const window = askingWindow()
    if (window) await closeWindow(window)
    return true
  },
  readyToEnd(): true {
    askingWindow()?.readyToEnd?.()
    return true
  },
  async win(command, argument): Promise<true> {
    const window = askingWindow()
    if (window && Object.hasOwn(COMMANDS, command))
      await COMMANDS[command](window, argument as never)
    return true
  },
  async windowPicture({ size } = {}) {
    const window = askingWindow()
    return window ? (await viewOf(window)).picture(size) : null
  },
  focused() {
    const window = askingWindow()
    if (window) focused(window)
  },
  async moved() {
    const window = askingWindow()
    // The window remembers its place for the time when it fills the screen. One that is closing may have none any more.
    if (window) await (await viewOf(window)).place().catch(() => {})
  },
  async filePath(held) {
    const window = askingWindow()
    return window ? (await viewOf(window)).filePath(`__velmFiles.get(${Number(held)})`) : ''
  }
} satisfies Partial<Handlers>
