// File Explorer's extension, with shell scripts in the place of Windows' registration tools.
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { readSettings } from '../files/stores'
import { ON_POSIX, standIn, testFolder } from '../testing'
import { previewHandlers, syncShellPreviews } from './previews'

const folder = testFolder()
const registered = join(folder, 'registered')
process.execPath = join(folder, 'Vellumora.exe')
process.env.SystemRoot = folder
const libraries = join(folder, 'resources', 'shell')
for (const made of [libraries, join(folder, 'System32')]) mkdirSync(made, { recursive: true })

/** The library's own entries, as the registry's tool prints them. */
const QUERY = `[ -f '${registered}' ] || exit 1
case "$3" in
  /ve) printf '\\r\\nHKEY_CURRENT_USER\\\\x\\r\\n    (Default)    REG_SZ    %s\\r\\n' "$(cat '${registered}')";;
  *) printf '\\r\\nHKEY_CURRENT_USER\\\\x\\r\\n    VellumoraEntries    REG_SZ    2\\r\\n';;
esac`
const REGISTER = `#!/bin/sh
if [ "$2" = /u ]; then rm '${registered}'; else printf %s "$2" > '${registered}'; fi`
writeFileSync(join(folder, 'System32', 'regsvr32.exe'), REGISTER, { mode: 0o755 })

test('the newest library is registered as the settings say', ON_POSIX, async t => {
  standIn(t, 'powershell.exe', '')
  standIn(t, 'reg.exe', QUERY)
  const { shellPreviews } = previewHandlers
  assert.deepEqual(await shellPreviews(), { available: false, on: false })

  writeFileSync(join(libraries, 'VellumoraShell-1.0.dll'), '')
  const off = { available: true, on: false, installed: false }
  assert.deepEqual(await shellPreviews(), off)
  await syncShellPreviews()
  assert.deepEqual(await shellPreviews(), off)
  assert.deepEqual(await shellPreviews(true), { ...off, on: true })

  // An update's library isn't the registered one.
  writeFileSync(join(libraries, 'vellumorashell-1.1.DLL'), '')
  assert.deepEqual(await shellPreviews(), off)
  await syncShellPreviews()
  assert.deepEqual(await shellPreviews(), { ...off, on: true })

  assert.deepEqual(await shellPreviews(false), off)
  assert.equal(readSettings().shellPreviews, false)
  assert.equal(existsSync(registered), false)
  // Nobody has turned it off in a copy that was just installed.
  writeFileSync(join(folder, 'Uninstall Vellumora.exe'), '')
  await syncShellPreviews()
  assert.deepEqual(await shellPreviews(), { ...off, installed: true })
})
