// The spelling check in the real window, with the real dictionary.
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { PDFHexString } from '@cantoo/pdf-lib'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'
import type { app } from '../../core/app'

/**
 * Builds a one-page PDF with a note and three text fields, then runs one long test on it in a real
 * window. It goes through the dialog and reads the corrections back through the engine, then
 * checks the marks shown while typing in a field, and last the setting that turns them off. The
 * steps build on one another: each count in the footer depends on the answers before it.
 */
const NOTE = 'I recieve NATO’s post, don’t I? Привет teh end, teh Qwertz qwertz tommorow.'

const folder = mkdtempSync(join(tmpdir(), 'spelling-'))
after(() => rmSync(folder, { recursive: true }))
const file = await makePdf([{}], doc => {
  const page = doc.getPage(0)
  const note = { Type: 'Annot', Subtype: 'Text', Rect: [50, 700, 70, 720] }
  const Contents = PDFHexString.fromText(NOTE)
  page.node.addAnnot(doc.context.register(doc.context.obj({ ...note, Contents })))
  // All three hold the same mistake, but the password field and the one with spell checking
  // disabled must not be reported.
  for (const [i, name] of ['Remark', 'Secret', 'Code'].entries()) {
    const field = doc.getForm().createTextField(name)
    field.setText('teh ABCD')
    if (name === 'Secret') field.enablePassword()
    if (name === 'Code') field.disableSpellChecking()
    // Two widgets for each field: its value must still be checked only once.
    for (const x of [50, 300]) field.addToPage(page, { x, y: 600 - 60 * i })
  }
})
writeFileSync(join(folder, 'a.pdf'), file)

test('the first check finds the misspelt words, and corrections reach comments and fields', async () => {
  const { page } = await openProgram([join(folder, 'a.pdf')])
  await page.waitForSelector('canvas')
  await page.keyboard.press('F7')
  const shows = (selector: string, text: string) =>
    page.waitForFunction((s, t) => document.querySelector(s)?.textContent === t, {}, selector, text)
  const click = (label: string) =>
    page.locator(`::-p-xpath(//*[@role="dialog"]//button[.="${label}"])`).click()
  /** Waits for the word, then clicks these buttons. */
  const answer = async (word: string, ...labels: string[]) => {
    await shows('.spelling-context b', word)
    for (const label of labels) await click(label)
  }
  // Six in the note, which are recieve, teh twice, Qwertz, qwertz and tommorow, and one teh in the
  // field Remark. NATO’s, don’t, the Cyrillic word and ABCD don't count.
  await shows('.modal-footer [role=status]', '7 to look at')
  // A longer word moves all the findings behind it.
  await page.keyboard.down('Control')
  await page.keyboard.press('a')
  await page.keyboard.up('Control')
  // The newline is typed as Enter, which makes the change. The new text is 6 characters longer
  // than the old word.
  await page.keyboard.type('often receive\n')
  await answer('teh', 'Skip')
  // Of 7, one was corrected and one skipped.
  await shows('.modal-footer [role=status]', '5 to look at, 1 corrected')
  await click('the')
  // Corrects three: the teh shown, the one skipped before and the one in the field. With the first
  // correction that makes 4.
  await click('Change all')
  // Takes qwertz along, since Skip all ignores case; the next word is therefore tommorow.
  await answer('Qwertz', 'Skip all')
  await answer('tommorow', 'Add to dictionary')
  await shows('.spelling > p', 'All done.')
  await shows('.modal-footer [role=status]', '0 to look at, 4 corrected')

  const texts = await page.evaluate(async () => {
    const { engine, id } = (window as unknown as { __vellumora: typeof app }).__vellumora.doc!
    const [comments, fields] = [
      await engine.call('allComments', id),
      await engine.call('fields', id)
    ]
    const isWrong = window.velm.spellWrong('tommorow')
    return [comments[0].contents, fields[0].field.value, fields[2].field.value, isWrong]
  })
  const corrected = NOTE.replace('recieve', 'often receive').replaceAll('teh', 'the')
  // The field Code keeps its teh, and the word just added no longer counts as wrong.
  assert.deepEqual(texts, [corrected, 'the ABCD', 'teh ABCD', false])
  const forLeftOutLetter = await page.evaluate(() => window.velm.spellSuggest('Ths'))
  assert.ok(forLeftOutLetter.includes('This'))

  // Lines while typing, unless the option is off.
  await click('Done')
  await page.locator('.page-field-text').click()
  await page.keyboard.type('Two mistaks and onne')
  // Joining the ranges gives their text. The word onne is still being typed at the caret, so it
  // must not be marked yet.
  await page.waitForFunction(() => {
    const marks = [...(CSS.highlights.get('misspelt') ?? [])]
    return marks.join() === 'mistaks'
  })
  // On a busy computer, the last letters are looked at when the field has already been left.
  const isMarkedLater = await page.evaluate(async () => {
    // Lets idle work that is already waiting run before the functions are replaced.
    await new Promise(done => requestIdleCallback(done))
    const late: (() => void)[] = []
    Object.assign(window, {
      // push returns the new length, so ids start at 1 and cancelling empties the slot at id - 1.
      // The loop below steps over such gaps with look?.().
      requestIdleCallback: (look: () => void) => late.push(look),
      cancelIdleCallback: (id: number) => delete late[id - 1]
    })
    const field = document.activeElement as HTMLInputElement
    const type = () => field.dispatchEvent(new Event('input'))
    type()
    // The new width makes observers of the field's size fire, another way to ask for a look.
    field.style.width = '50%'
    // The first one comes before the observers of sizes.
    for (let i = 0; i < 2; i++) await new Promise(requestAnimationFrame)
    type()
    field.blur()
    // Runs what was not cancelled, now that the field has lost the focus; no mark may appear.
    for (const look of late) look?.()
    return CSS.highlights.has('misspelt')
  })
  assert.equal(isMarkedLater, false)
  await page.keyboard.press('Escape')
  await page.evaluate(async () => {
    await (window as unknown as { __vellumora: typeof app }).__vellumora.saveSettings({
      spelling: false
    })
  })
  await page.waitForFunction(() => !document.body.spellcheck)
  await page.locator('.page-field-text').click()
  await page.locator('.field-editor input').wait()
  // The field is open again with the same mistakes in it, but the option is off.
  await page.waitForFunction(() => !CSS.highlights.has('misspelt'))
})
