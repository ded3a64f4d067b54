// Whether the file manager gets its pictures of PDFs from this program: the setting, and its registration.
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { ShellPreviewState } from '../contract'
import { changeSettings, readSettings } from '../files/stores'
import type { Handlers } from '../handlers'
import { logLine } from '../log'
import { thisRun } from '../this-run'
import * as linux from './linux-thumbnailer'
import * as windows from './windows-extension'

/** How a system's file manager is told of the program. */
interface Registration {
  /** Whether its file manager can use the program. */
  available(): boolean
  /** Whether it now uses this very copy. */
  isOn(): Promise<boolean>
  set(on: boolean): Promise<void>
}

const REGISTRATIONS: Partial<Record<NodeJS.Platform, Registration>> = { linux, win32: windows }

/** Put there by an installer, not started from a folder of the user's. */
const isInstalled = () =>
  thisRun().packaged && existsSync(join(dirname(process.execPath), 'Uninstall Vellumora.exe'))

async function shellState(): Promise<ShellPreviewState> {
  const system = REGISTRATIONS[process.platform]
  if (!system?.available()) return { available: false, on: false }
  return { available: true, on: await system.isOn(), installed: isInstalled() }
}

async function shellSet(on: boolean): Promise<ShellPreviewState> {
  const system = REGISTRATIONS[process.platform]
  if (system?.available())
    await system.set(on).catch((failure: Error) => {
      logLine('explorer', `${on ? 'register' : 'unregister'}: ${failure.message}`)
    })
  return shellState()
}

/** Makes the registration what the settings say; an installed copy is used unless they say no. */
export async function syncShellPreviews(): Promise<void> {
  const { available, on, installed } = await shellState()
  const wanted = readSettings().shellPreviews ?? installed
  if (available && on !== wanted) await shellSet(Boolean(wanted))
}

export const previewHandlers = {
  async shellPreviews(on?: boolean) {
    if (on === undefined) return shellState()
    changeSettings({ shellPreviews: Boolean(on) })
    return shellSet(Boolean(on))
  }
} satisfies Partial<Handlers>
