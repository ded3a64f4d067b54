/*
 * Fills the stored settings with twelve signatures, then adds one and deletes one, and checks
 * which ids are left and in what order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { app } from '../../core/app'
import { velm } from '../../core/velm'
import '../testing'
import { deleteSignature, keepSignature } from './saved-signatures'

const signature = (id: string) => ({ id, kind: 'sign', data: '', w: 1, h: 1 }) as const

test("another window's signatures are kept, and only a thirteenth drops the oldest", async () => {
  // Ids a to l reach the cap of twelve, so adding m pushes out a; deleting c leaves eleven.
  await velm.setSettings({ signatures: [...'abcdefghijkl'].map(signature) })
  await keepSignature(signature('m'))
  await deleteSignature(signature('c'))
  assert.equal(app.settings.signatures.map(({ id }) => id).join(''), 'bdefghijklm')
})
