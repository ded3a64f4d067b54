/*
 * Checks that differently written field names shrink to one key, and that answers are kept only
 * while the setting is on, against settings held in memory.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { app } from '../../core/app'
import { answersFor, fieldKey, rememberAnswer } from './remembered'

const KEYS: [name: string, key: string][] = [
  ['form1[0].Page1[0].FirstName[0]', 'firstname'],
  ['First Name', 'firstname'],
  ['...', '']
]
for (const [name, key] of KEYS)
  test(`the key of "${name}"`, () => assert.equal(fieldKey(name), key))

test('the latest answers are remembered once the user wants that', async () => {
  app.saveSettings = async patch => {
    Object.assign(app.settings, patch)
  }
  await rememberAnswer('City', 'Oslo')
  assert.deepEqual(answersFor('City'), [])
  app.settings.rememberAnswers = true
  // After "9" the list runs 9 to 2; the second "4" moves to the front, and the last two are
  // refused.
  for (const text of ['1', '2', '3', '4', '5', '6', '7', '8', '9', '4', '  ', 'x'.repeat(201)])
    await rememberAnswer('City', text)
  assert.deepEqual(answersFor('form.city[2]'), ['4', '9', '8', '7', '6', '5', '3', '2'])
  assert.deepEqual(answersFor('Constructor'), [])
})
