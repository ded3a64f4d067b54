// Signing twice with mouse and keys in the real window.
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { PASSWORD, startAuthority } from '../../../tests/authority'
import { judge, needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { ACCEPTED, pdfsigVerdicts } from '../../../tests/signing'
import { openProgram } from '../../../tests/window'

test(
  'a signature with a time stamp and validation data, an answer and a second signature all hold',
  needs('openssl', 'certutil', 'pdfsig', 'pdftotext', 'qpdf'),
  async t => {
    const authority = await startAuthority()
    t.after(authority.close)
    const { put, openssl } = authority
    const path = put('deal.pdf', await makePdf([{ text: ['The deal'] }]))
    // Two signers, as pdfsig can't judge the same certificate a second time.
    const idFiles = ['Жанна Ёлкина', 'Ann'].map((name, at) =>
      put(`id${at}.p12`, authority.issue(name).p12())
    )
    const { page } = await openProgram([path])
    const run = (id: string) => page.evaluate(`void __vellumoraCmds.run('${id}')`)
    const inDialog = (xpath: string) => page.locator(`::-p-xpath(//*[@role="dialog"]//${xpath})`)
    const press = (label: string) => inDialog(`button[.="${label}"]`).click()
    const tick = (label: string) => inDialog(`label[starts-with(., "${label}")]`).click()
    const fill = (label: string, text: string) => inDialog(`*[@aria-label="${label}"]`).fill(text)
    const shows = (words: string) => page.waitForSelector(`::-p-text(${words})`)
    const clickField = (name: string) => page.locator(`.page-field[title^="${name}"]`).click()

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
    await page.keyboard.type(PASSWORD)
    for (const label of ['Add a trusted time', 'Add long-term', 'Save over']) await tick(label)
    await press('Next: place it')
    await shows('Type the address of the time-stamp server')
    await fill('Server', `${authority.address}/tsa`)
    await inDialog('select[@aria-label="Picture"]').fill('name')
    await press('Next: place it')
    await shows('Press Esc to cancel')
    await page.mouse.click(x, y + 2 * height)
    await shows('Signed and saved deal.pdf')

    await clickField('Date')
    await page.waitForFunction(() => document.activeElement?.matches('input, textarea'))
    await page.keyboard.type('03/05/2026')
    await clickField('Signature Ann')
    await press('Import…')
    await page.waitForFunction(() => document.querySelector('option:checked[value$="id1.p12"]'))
    await fill('Password', PASSWORD)
    assert.equal(await page.$('[aria-label="Certify"]'), null)
    for (const label of ['Lock the form', 'Save over']) await tick(label)
    await press('Sign')
    await page.waitForFunction('__vellumora.doc.info.signatureCount === 2 && !__vellumora.busy')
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
  }
)
