import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { after, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { needs } from '../../tests/judges'
import { WINDOW_CLASS } from './desktop-entry'
import { DialogWindow } from './dialog-window'

const SCREEN = { ...needs('Xvfb', 'openbox', 'xdotool', 'zenity'), timeout: 30_000 }

function start(command: string, ...args: string[]) {
  const child = spawn(command, args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
  after(() => child.kill())
  return child
}

const xdotool = (...args: string[]) =>
  execFileSync('xdotool', args, { encoding: 'utf8', stdio: 'pipe' }).trim()

/** Tries until it succeeds; the test's time limit ends it. */
async function until<Result>(look: () => Result): Promise<Result> {
  for (;;) {
    try {
      return look()
    } catch {
      await wait(50)
    }
  }
}

const windowOf = (name: string) =>
  until(() => xdotool('search', '--onlyvisible', '--name', `^${name}$`).split('\n').at(-1)!)
const isActive = (window: string) => assert.equal(xdotool('getactivewindow'), window)

/** Goes to a window, as a click on it does. `gets` is the one that then has the keyboard. */
const goTo = (window: string, gets = window) =>
  until(() => {
    xdotool('windowactivate', window)
    isActive(gets)
  })

test("the file dialog can't get lost behind its window", SCREEN, async () => {
  // Or it would begin anew, and turn away whoever is coming, each time its only client leaves.
  const screen = start('Xvfb', '-displayfd', '3', '-noreset', '-screen', '0', '1000x800x24')
  const [number] = await once(screen.stdio[3]!, 'data')
  process.env.DISPLAY = `:${String(number).trim()}`
  process.env.GDK_BACKEND = 'x11'
  start('openbox', '--sm-disable')
  start('zenity', '--info', `--class=${WINDOW_CLASS}`, '--title=Document', '--text=Text')
  const owner = await windowOf('Document')
  start('zenity', '--info', '--title=Stranger', '--text=Text')
  const stranger = await windowOf('Stranger')
  await goTo(stranger)

  const shown = await DialogWindow.open()
  assert.equal(String(shown?.owner), owner)
  const tool = start('zenity', '--file-selection', '--modal', '--title=Choose')
  await shown!.attach(tool.pid!)
  const dialog = await windowOf('Choose')
  await goTo(stranger)
  await goTo(owner, dialog)

  await goTo(stranger)
  await shown!.toFront()
  await until(() => isActive(dialog))
  shown!.end()
})
