import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../testing'
import { writeMenuEntry } from './desktop-entry'

test("the menu's entry starts this copy of the program, and keeps what its user has changed", async () => {
  process.env.XDG_DATA_HOME = testFolder()
  const entry = join(process.env.XDG_DATA_HOME, 'applications', 'vellumora.desktop')
  const read = () => readFileSync(entry, 'utf8')
  await writeMenuEntry()
  const written = read()
  assert.match(written, /^Exec=\S*node\S* \S+ %F$/m)

  writeFileSync(entry, `${written}NoDisplay=true\n`)
  await writeMenuEntry()
  assert.match(read(), /NoDisplay/)

  writeFileSync(entry, written.replace(/^Exec=.*/m, 'Exec=node /elsewhere/main.js %F'))
  await writeMenuEntry()
  assert.equal(read(), written)
})
