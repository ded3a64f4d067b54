/*
 * Checks the password functions on real files: a small PDF is protected, saved or reopened, and
 * then judged by qpdf and pdftotext rather than by the program's own account. Answers to dialogs
 * and prompts are queued with `answering` before the call that asks, and the list it returns shows
 * which questions came up. The strength scores are checked directly, without a document.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { judge, needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { saveRecoveryCopy } from '../../core/files/recovery'
import { answering, lastNotice, openFile, recoveryCopy, savedFile } from '../testing'
import { passwordStrength, permissionsOf, type SecurityPreset } from './choices'
import { addPassword, removeSecurity, setPassword } from './security'

const plain = await makePdf([{ text: ['Hello'] }])

/**
 * 'Abcdefg1!' has 9 characters, so it misses only the point for 12; 'Abcdefghijk1!' has 13 and
 * gets all five. The underscore in a_b counts as a word character and earns nothing.
 */
const STRENGTHS = { '': 0, abcdefgh: 1, 'Abcdefg1!': 4, 'Abcdefghijk1!': 5, a_b: 0 }
test('password strength', () => {
  for (const [password, score] of Object.entries(STRENGTHS))
    assert.equal(passwordStrength(password), score, password)
})

/**
 * Each row overrides part of the preset below; the words stand in the order in which qpdf reports
 * them.
 */
const LIMITS: [Partial<SecurityPreset>, allowed: string][] = [
  [{}, 'accessibility, low'],
  [{ print: 'none', changes: 'fill', copy: true }, 'accessibility, any, forms'],
  [{ print: 'high', changes: 'comment' }, 'accessibility, low, high, forms, annotations'],
  [
    { print: 'none', changes: 'most' },
    'accessibility, assembly, forms, annotations, other, anything'
  ]
]
for (const [limits, allowed] of LIMITS)
  test(`limits that allow ${allowed}`, needs('qpdf'), async () => {
    const doc = (await openFile(plain))!
    const preset = {
      openOn: false,
      limit: true,
      print: 'low',
      changes: 'none',
      copy: false
    } as const
    // With no opening password, qpdf can read the file without being given one.
    await setPassword(doc, { user: '', owner: 'o', perms: permissionsOf({ ...preset, ...limits }) })
    const report = judge('qpdf', '--show-encryption', await savedFile(doc))
    // Takes the word before 'purpose', 'resolution' or the colon: 'print low resolution: allowed'
    // gives 'low'. A line that ends in 'not allowed' does not match.
    const uses = report.matchAll(/(\w+)(?: purpose| resolution)?: allowed/g)
    assert.equal(Array.from(uses, use => use[1]).join(', '), allowed)
  })

test(
  'a password locks the file and its recovery copy, and is not the owner’s',
  needs('qpdf', 'pdftotext'),
  async () => {
    const doc = (await openFile(plain))!
    // Written before the password is set, so the later check shows that a copy that was open does
    // not stay so.
    await saveRecoveryCopy(doc)
    // 126 characters but 127 bytes in UTF-8, as ä takes two; that is the longest password AES-256
    // encryption in PDF allows.
    const user = 'pä'.padEnd(126, 's')
    answering({ user, owner: '', perms: 3900 })
    await addPassword(doc)
    assert.throws(() => judge('pdftotext', recoveryCopy(doc), '-'), /password/)
    const file = await savedFile(doc)
    const report = judge('qpdf', `--password=${user}`, '--check', file)
    // -4 is 3900 with the bits 64, 128 and all from 4096 upwards set as well.
    assert.match(report, /R = 6\nP = -4\n/)
    // With owner "", setPassword makes up a random one, so the opening password must not pass for
    // it.
    assert.doesNotMatch(report, /is owner password/)
  }
)

test(
  'security comes off with the permissions password only, unless it was just set',
  needs('qpdf'),
  async () => {
    const doc = (await openFile(plain))!
    await setPassword(doc, { user: 'u', owner: 'o', perms: 516 })
    const locked = await doc.saveBytes()
    // No answers are queued: whoever has just set the password counts as the owner and is not
    // asked.
    const unasked = answering()
    await removeSecurity(doc)
    assert.deepEqual([unasked, doc.info!.encrypted], [[], false])

    const reopened = (await openFile(locked, 'u'))!
    // The opening password is refused as the permissions password, and null then gives up, so the
    // file stays encrypted.
    answering('u', null)
    await removeSecurity(reopened)
    assert.equal(reopened.info!.encrypted, true)
    // A wrong password leads to another prompt; the second answer is taken.
    answering('wrong', 'o')
    await removeSecurity(reopened)
    assert.equal(lastNotice(), 'Security will be removed when you save.')
    assert.match(judge('qpdf', '--check', await savedFile(reopened)), /not encrypted/)
  }
)

// An opening password with all permissions is enough to remove security. Without one, anybody can
// open the file, so the permissions password is asked for even though nothing is restricted.
for (const [user, asked] of [
  ['u', []],
  ['', ['Permissions password']]
] as const)
  test(
    `a file without restrictions ${user ? 'and with' : 'but without'} an opening password`,
    needs('qpdf'),
    async () => {
      const doc = (await openFile(plain))!
      await setPassword(doc, { user, owner: user ? '' : 'o', perms: 3900 })
      const reopened = (await openFile(await doc.saveBytes(), user))!
      const questions = answering(...(user ? [] : ['o']))
      await removeSecurity(reopened)
      assert.deepEqual(questions, asked)
      assert.match(judge('qpdf', '--check', await savedFile(reopened)), /not encrypted/)
    }
  )

test('undoing a new password brings back the old one', async () => {
  const doc = (await openFile(plain))!
  await setPassword(doc, { user: 'u', owner: 'first', perms: 0 })
  await setPassword(doc, { user: 'v', owner: 'second', perms: 0 })
  await doc.undo()
  await doc.compact()
  // Undo must restore the right to change security along with the old password, or its owner would
  // be asked for it again.
  assert.deepEqual([doc.info!.encrypted, doc.info!.ownerUnlocked], [true, true])
})
