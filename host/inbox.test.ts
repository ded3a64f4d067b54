import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { mock, test } from 'node:test'
import { Inbox } from './inbox'
import { testFolder } from './testing'
import type { HostWindow } from './windows'

const cwd = testFolder()
const [a, b, c] = ['a.pdf', 'b.pdf', 'c.pdf'].map(name => join(cwd, name))
for (const path of [a, b, c]) writeFileSync(path, '')
mock.timers.enable({ apis: ['setTimeout'] })

/** An inbox whose front window can be set, and what pages were sent. */
function office() {
  const sent: unknown[] = []
  const desk = { front: undefined as HostWindow | undefined }
  const inbox = new Inbox({
    frontWindow: () => desk.front,
    bringToFront: async () => {},
    isEnding: () => false,
    send: (_window, message, value) => sent.push([message, value])
  })
  const open = (files: string[] = []) => {
    const window = { pending: files, ready: false } as HostWindow
    desk.front = window
    return window
  }
  return { inbox, sent, open }
}

test('files wait for the window, then for its page, then go to it', () => {
  const { inbox, sent, open } = office()
  inbox.onFirstStart({ args: ['a.pdf'], cwd })
  const window = open(inbox.takeFiles())
  inbox.onSecondInstance({ args: ['b.pdf'], cwd })
  assert.deepEqual(inbox.ready(window), [a, b])
  assert.deepEqual(sent, [])
  inbox.onSecondInstance({ args: ['c.pdf'], cwd })
  assert.deepEqual(sent, [['onOpenFiles', [c]]])
})

test('an action of the first start goes out once the page has settled', () => {
  const { inbox, sent, open } = office()
  inbox.onFirstStart({ args: ['--combine', 'a.pdf'], cwd })
  assert.deepEqual(inbox.ready(open()), [])
  mock.timers.tick(399)
  assert.deepEqual(sent, [])
  mock.timers.tick(1)
  assert.deepEqual(sent, [['onUiAction', { action: 'combine', files: [a] }]])
})

test('starts that each combine one file open one dialog; a later one opens the next', () => {
  const { inbox, sent, open } = office()
  inbox.ready(open())
  const combine = (name: string) => inbox.onSecondInstance({ args: ['--combine', name], cwd })
  combine('b.pdf')
  mock.timers.tick(500)
  combine('a.pdf')
  mock.timers.tick(400)
  combine('c.pdf')
  mock.timers.tick(900)
  assert.deepEqual(sent, [
    ['onUiAction', { action: 'combine', files: [b, a] }],
    ['onUiAction', { action: 'combine', files: [c] }]
  ])
})
