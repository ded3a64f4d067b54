import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { test } from 'node:test'
import { openProgram } from '../tests/window'
import { fittingPlace, newPlace } from './place'
import { testFolder } from './testing'

const AREA = { x: 0, y: 0, width: 1920, height: 1040 }
const BEFORE = { x: 100, y: 60, width: 900, height: 700 }
const PLACES: [string, Parameters<typeof newPlace>, ReturnType<typeof newPlace>][] = [
  ['the first one ever', [{}, AREA], { x: undefined, y: undefined, width: 1320, height: 880 }],
  [
    'larger than the screen',
    [{ x: 5, y: 6, width: 3000, height: 2000 }, AREA],
    { x: 5, y: 6, width: 1920, height: 1040 }
  ],
  ['tiny', [{ x: 5, y: 6, width: 10, height: 10 }, AREA], { x: 5, y: 6, width: 760, height: 520 }],
  [
    'behind another',
    [{ x: 5, y: 6, width: 1000, height: 700 }, AREA, undefined, BEFORE],
    { x: 132, y: 92, width: 1000, height: 700 }
  ],
  [
    'behind one that fills the second screen',
    [{ width: 1920, height: 1040 }, { ...AREA, x: 1920 }, undefined, { ...AREA, x: 1920 }],
    { x: 1952, y: 40, width: 1888, height: 1000 }
  ],
  [
    'behind one in the lower right corner',
    [{ width: 1000, height: 700 }, AREA, undefined, { ...BEFORE, x: 1500, y: 800 }],
    { x: 1160, y: 520, width: 760, height: 520 }
  ],
  [
    'for a dropped tab',
    [{ width: 1000, height: 700 }, AREA, { x: 500.4, y: 300 }, BEFORE],
    { x: 380, y: 280, width: 1000, height: 700 }
  ],
  [
    'for a tab that was dropped in a corner of the second screen',
    [{ width: 1000, height: 700 }, { ...AREA, x: 1920 }, { x: 3800, y: 5 }, BEFORE],
    { x: 2840, y: 40, width: 1000, height: 700 }
  ]
]

for (const [which, given, place] of PLACES)
  test(`the place of a window: ${which}`, () => assert.deepEqual(newPlace(...given), place))

test('a window that is larger than its screen is made to fit', () => {
  const screen = { x: 0, y: 28, width: 1366, height: 740 }
  const fitting = { x: 0, y: 68, width: 1320, height: 700 }
  assert.deepEqual(fittingPlace({ x: 10, y: 40, width: 1320, height: 880 }, screen), fitting)
  assert.equal(fittingPlace(fitting, screen), null)
})

test('each window gets its own answers, is asked before it closes, and the last one ends the program', async () => {
  const userData = join(testFolder(), 'windows')
  mkdirSync(userData)
  const stored = { x: 40, y: 30, width: 800, height: 560, maximized: false }
  writeFileSync(join(userData, 'settings.json'), JSON.stringify({ windowBounds: stored }))
  const program = await openProgram([], { userData })
  const first = program.page
  const ended = once(program.host, 'exit')

  await first.evaluate(() => window.velm.newWindow())
  const second = await program.nextPage()
  assert.equal(await second.evaluate(() => window.velm.windowCount()), 2)
  // The second window is in front, and yet each title goes to the window that asked for it.
  const name = (title: string) => window.velm.win('title', title)
  await Promise.all([first.evaluate(name, 'One'), second.evaluate(name, 'Two')])
  assert.deepEqual([await first.title(), await second.title()], ['One', 'Two'])

  // An option that one window changes shows in the other.
  await second.evaluate(() => window.velm.setSettings({ theme: 'dark' }))
  await first.waitForFunction(() => document.documentElement.dataset.scheme === 'dark')

  // Neither the pages nor the browser itself reach any other server.
  const asked: string[] = []
  const server = createServer(({ url }, answer) => answer.end(`${asked.push(url!)}`))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const elsewhere = await program.browser.newPage()
  const { port } = server.address() as AddressInfo
  await assert.rejects(elsewhere.goto(`http://127.0.0.1:${port}/`), /ERR_NAME_NOT_RESOLVED/)
  assert.deepEqual(asked, [])
  await elsewhere.close()
  server.close()

  // The page may say no: then the window stays.
  await second.evaluate(() => {
    Object.assign(window, { asked: 0 })
    window.velm.onCloseRequest(() => window.asked++)
    window.__velmTest = { closeNow: async () => true }
  })
  await second.close({ runBeforeUnload: true })
  await second.waitForFunction(() => window.asked === 1)
  assert.equal(await second.evaluate(() => window.velm.windowCount()), 2)

  await second.evaluate(() => {
    window.__velmTest = undefined
    void window.velm.closeNow()
  })
  await first.waitForFunction(async () => (await window.velm.windowCount()) === 1)
  const { windowBounds } = JSON.parse(readFileSync(join(userData, 'settings.json'), 'utf8'))
  assert.deepEqual(windowBounds, { ...stored, x: 72, y: 62 })

  await first.evaluate(() => void window.velm.closeNow())
  assert.deepEqual(await ended, [0, null])
})

declare global {
  interface Window {
    asked: number
  }
}
