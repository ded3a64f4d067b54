// Signing twice with mouse and keys in the real window.
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import type { Page } from 'puppeteer-core'
import { PASSWORD, startAuthority } from '../../../tests/authority'
import { judge, needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { ACCEPTED, pdfsigVerdicts } from '../../../tests/signing'
import { openProgram } from '../../../tests/window'

/**
 * Clicks the element with the mouse once it is enabled, at rest and under nothing else. Puppeteer's
 * locators ask the page a dozen times for that, and wait for several frames.
 */
async function clickOn(page: Page, xpath: string): Promise<void> {
  const spot = (xpath: string) => {
    const element = document.evaluate(xpath, document).iterateNext() as HTMLElement | null
    if (!element || element.matches(':disabled')) return
    element.scrollIntoView({ block: 'nearest' })
    for (const move of element.closest('[role=dialog]')?.getAnimations() ?? []) move.finish()
    const { left, top, width, height } = element.getBoundingClientRect()
    const [x, y] = [left + width / 2, top + height / 2]
    return element.contains(document.elementFromPoint(x, y)) && `${x} ${y}`
  }
  const found = await page.waitForFunction(spot, POLLING, xpath)
  const [x, y] = String(await found.jsonValue())
    .split(' ')
    .map(Number)
  await page.mouse.click(x, y)
}

/** By the clock: polling by frames has the browser draw sixty a second. */
const POLLING = { polling: 30 }

test(
  'a signature with a time stamp and validation data, an answer and a second signature all hold',
  needs('openssl', 'certutil', 'pdfsig', 'pdftotext', 'qpdf'),
  async t => {
    const authority = await startAuthority()
    t.after(authority.close)
    const { put, openssl } = authority
    const path = put('deal.pdf', await makePdf([{ text: ['The deal'] }]))
    // It starts while the keys are made.
    const starting = openProgram([path])
    // Two signers, as pdfsig can't judge the same certificate a second time.
    const idFiles = ['Жанна Ёлкина', 'Ann'].map((name, at) =>
      put(`id${at}.p12`, authority.issue(name).p12())
    )
    const { page } = await starting
    const run = (id: string) => page.evaluate(`void __vellumoraCmds.run('${id}')`)
    const until = (condition: string) => page.waitForFunction(condition, POLLING)
    const inDialog = '//*[@role="dialog"]'
    const press = (label: string) => clickOn(page, `${inDialog}//button[.="${label}"]`)
    const tick = (label: string) => clickOn(page, `${inDialog}//label[starts-with(., "${label}")]`)
    const fill = async (label: string, text: string) => {
      await clickOn(page, `${inDialog}//*[@aria-label="${label}"]`)
      await page.keyboard.sendCharacter(text)
    }
    const shows = (words: string) => until(`document.body.textContent.includes('${words}')`)
    const clickField = (name: string) =>
      clickOn(page, `//*[contains(@class, "page-field")][starts-with(@title, "${name}")]`)

    await page.waitForSelector('canvas')
    await page.evaluate(files => {
      Object.assign(window, { __velmTest: { openDialog: async () => [files.shift()] } })
    }, idFiles)
    await run('prepare-sign')
    await fill('Who signs', 'Ann')
    await tick('Then email')
    await press('Add boxes')
    await shows('Added 1 signature box')
    const { x, y, height } = (await (await page.waitForSelector('.page-field'))!.boundingBox())!

    await run('sign-digital')
    await press('Import a .pfx or .p12 file…')
    await fill('Password', 'wrong')
    await page.keyboard.press('Enter')
    await shows('That password is not right')
    await page.keyboard.sendCharacter(PASSWORD)
    await page.waitForSelector('.sign-preview[aria-label^="Digitally signed by Жанна Ёлкина"]')
    for (const label of ['Add a trusted time', 'Add long-term', 'Save over']) await tick(label)
    await press('Next: place it')
    await shows('Type the address of the time-stamp server')
    await fill('Server', `${authority.address}/tsa`)
    await page.select('select[aria-label="Picture"]', 'name')
    await press('Next: place it')
    await shows('Press Esc to cancel')
    await page.mouse.click(x, y + 2 * height)
    await shows('Signed and saved deal.pdf')

    await clickField('Date')
    await until(`document.activeElement?.matches('input, textarea')`)
    await page.keyboard.type('03/05/2026')
    await clickField('Signature Ann')
    await press('Import…')
    await until(`!!document.querySelector('option:checked[value$="id1.p12"]')`)
    await fill('Password', PASSWORD)
    assert.equal(await page.$('[aria-label="Certify"]'), null)
    for (const label of ['Lock the form', 'Save over']) await tick(label)
    await press('Sign')
    await until('__vellumora.doc.info.signatureCount === 2 && !__vellumora.busy')
    await clickField('Signature Ann')
    await shows('changes were saved after this signature')

    const signed = readFileSync(path)
    assert.deepEqual(pdfsigVerdicts(authority, signed), [...ACCEPTED, ...ACCEPTED])
    const text = judge('pdftotext', signed, '-')
    assert.match(text, /Digitally signed by Жанна Ёлкина/)
    assert.match(text, /03\/05\/2026/)
    assert.match(judge('qpdf', '--qdf', signed, '-'), /\/OCSPs \[\s*\d/)
    const ranges = [...signed.toString('latin1').matchAll(/ByteRange ?\[0 (\d+) (\d+) (\d+)/g)]
    const stamped = ranges.map(range => {
      const [start, end, rest] = range.slice(1).map(Number)
      const value = Buffer.from(signed.toString('latin1', start + 1, end - 1), 'hex')
      const covered = Buffer.concat([signed.subarray(0, start), signed.subarray(end, end + rest)])
      const files = ['-in', put('cms', value), '-content', put('covered', covered)]
      openssl('cms -verify -binary -inform DER -CAfile', authority.root.certFile, ...files)
      return value.includes(Buffer.from(authority.stamper.cert.spki))
    })
    assert.deepEqual(stamped, [true, false])

    const comparable = (count: number) =>
      until(`document.body.textContent.split('What changed since').length === ${count + 1}`)
    await comparable(1)
    await page.evaluate(async () => {
      const rect = { origin: { x: 20, y: 20 }, size: { width: 20, height: 20 } }
      await window.__vellumora.doc!.addAnnot(0, { id: 'note', type: 1, rect, contents: 'Hello' })
    })
    await run('save')
    await until('!__vellumora.doc.dirty && !__vellumora.busy')
    await comparable(2)
  }
)
