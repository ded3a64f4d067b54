import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { judge, needs } from '../../tests/judges'
import { testFolder } from '../testing'
import { becomeDefault } from './default-app'

test('the system then opens PDF files with Vellumora', needs('xdg-mime'), async () => {
  const folder = testFolder()
  Object.assign(process.env, { XDG_DATA_HOME: folder, XDG_CONFIG_HOME: folder, HOME: folder })
  const others = join(folder, 'applications')
  mkdirSync(others)
  writeFileSync(
    join(others, 'another.desktop'),
    '[Desktop Entry]\nType=Application\nName=Another\nExec=cat %f\nMimeType=application/pdf;\n'
  )
  assert.equal(await becomeDefault(), true)
  assert.equal(judge('xdg-mime', 'query', 'default', 'application/pdf'), 'vellumora-pdf.desktop\n')
})

const onLinux = { skip: process.platform !== 'linux' }
test('without the tool, its package is named', onLinux, async () => {
  const { PATH } = process.env
  Object.assign(process.env, { XDG_DATA_HOME: testFolder(), PATH: '' })
  try {
    await assert.rejects(becomeDefault(), /package xdg-utils/)
  } finally {
    process.env.PATH = PATH
  }
})
