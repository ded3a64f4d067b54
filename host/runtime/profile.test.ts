import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../testing'
import { takeProfile } from './profile'

const folder = testFolder()

test('a run takes the folder of one that was killed, but not of one that runs', async () => {
  const profile = join(folder, 'browser')
  mkdirSync(profile)
  const other = spawn(process.execPath, ['-e', 'setTimeout(() => {}, 60_000)'])
  writeFileSync(join(profile, 'host.pid'), String(other.pid))
  assert.notEqual(takeProfile(profile, folder), profile)
  other.kill('SIGKILL')
  await once(other, 'exit')
  assert.equal(takeProfile(profile, folder), profile)
})

test('a run whose folder takes no files gets another one', () => {
  writeFileSync(join(folder, 'file'), '')
  const profile = takeProfile(join(folder, 'file', 'browser'), folder)
  assert.ok(existsSync(join(profile, 'Default', 'Preferences')))
})

test('only a browser that was left in the folder is ended', {
  skip: process.platform === 'win32'
}, async () => {
  const profile = join(folder, 'left')
  mkdirSync(profile)
  const start = (...args: string[]) =>
    spawn(process.execPath, ['-e', 'setTimeout(() => {}, 60_000)', ...args])
  const stranger = start()
  const browser = start('--', `--user-data-dir=${profile}`)
  for (const { pid } of [stranger, browser]) {
    symlinkSync(`computer-${pid}`, join(profile, 'SingletonLock'))
    takeProfile(profile, folder)
  }
  await once(browser, 'exit')
  assert.equal(stranger.signalCode, null)
  stranger.kill()
})
