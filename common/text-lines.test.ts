import assert from 'node:assert/strict'
import { test } from 'node:test'
import { addressIn, endsSentence, isMidSentence } from './text-lines'

const ENDS: [text: string, ends: boolean][] = [
  ['Identify as “Jury Pay.”', true],
  ['as others have shown.12', true],
  ['Prices rose by 2.5', false],
  ['For more, see Pub. 541', false],
  ['これで終わり。', true],
  ['and so it', false]
]

for (const [text, ends] of ENDS)
  test(`"${text}" ${ends ? 'ends' : 'does not end'} a sentence`, () => {
    assert.equal(endsSentence(text), ends)
  })

test('an address may stand right below a text', () => {
  for (const town of ['72525 Münsingen', '30-002 Kraków', '105 57 Αθήνα', 'Leeds LS1 4AP'])
    assert.equal(addressIn(['All that we have is for you.', 'Ada Roy', 'Mill Lane 5', town]), 1)
  for (const [text, last] of [
    ['All that we have is for', '72525 Münsingen'],
    ['All that we have is for you.', 'End of June']
  ] as const)
    assert.equal(addressIn([text, 'Ada Roy', 'Mill Lane 5', last]), 4)
})

test('a sentence goes on where a text of some words has no end and the next begins small', () => {
  assert.ok(isMidSentence('The town council has approved', 'the new timetable'))
  assert.ok(!isMidSentence('The town council has approved', 'Timetables'))
  assert.ok(!isMidSentence('Name', 'of the applicant'))
})
