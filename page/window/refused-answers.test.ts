// A field that refuses what stands in it keeps nobody from closing or from other documents, in the real window.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../host/testing'
import { fileOf } from '../../tests/raw-pdf'
import { typedFieldsOn } from '../../tests/typed-fields'
import { openProgram } from '../../tests/window'
import { xfaField, xfaPdf } from '../../tests/xfa'

const NUMBER = '/AA<</F<</S/JavaScript/JS(AFNumber_Format(2, 0, 0, 0, "", true);)>>>>'
const field = (name: string, y: number, more = '') =>
  `<</Type/Annot/Subtype/Widget/FT/Tx/F 4/T(${name})/V(1)/Rect[72 ${y} 300 ${y + 20}]/DA(/Helv 12 Tf 0 g)${more}>>`
const form = fileOf([
  '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 5 0 R]/DA(/Helv 12 Tf 0 g)>>>>',
  '<</Type/Pages/Kids[3 0 R]/Count 1>>',
  '<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Annots[4 0 R 5 0 R]>>',
  field('Name', 700),
  field('Amount', 660, NUMBER)
])
const amount = xfaField('Amount', '<value><decimal/></value>', '<ui><numericEdit/></ui>')
const builtForm = xfaPdf(xfaField('Name') + amount, { data: '<Name>1</Name><Amount>1</Amount>' })

const folder = testFolder()
const program = await openProgram()
const { page } = program
const { keyboard } = page
const { until, press } = typedFieldsOn(page)

const KINDS: [name: string, file: Uint8Array, fields: string][] = [
  ['an ordinary form', form, '.page-field'],
  ['a form that builds its own pages', builtForm, '.xfa-view [fieldid]']
]

for (const [i, [name, file, fields]] of KINDS.entries())
  test(`${name} closes and is saved without an answer that it refuses, and keeps the others`, async () => {
    const path = join(folder, `${i}.pdf`)
    writeFileSync(path, file)
    const open = async () => {
      await page.evaluate(path => void window.__vellumora.openPath(path), path)
      await page.waitForFunction(
        fields => document.querySelectorAll(fields).length === 2,
        {},
        fields
      )
    }
    const type = async (at: number, text: string) => {
      await page.evaluate(
        (fields, at) => {
          const field = document.querySelectorAll<HTMLElement>(fields)[at]!
          field.focus()
          field.click()
        },
        fields,
        at
      )
      await page.waitForSelector(':is(input, textarea):focus')
      await press('Control+a')
      await keyboard.type(text)
    }
    const question = (title: string) =>
      page.waitForSelector(`.modal:has(:focus) ::-p-text(${title})`)
    const answers = async () => {
      await page.waitForFunction(() => window.__vellumora.doc)
      return page.evaluate(async () => {
        const { doc } = window.__vellumora
        const shown = [...document.querySelectorAll<HTMLInputElement>('.xfa-view [fieldid]')]
        if (shown.length) return shown.map(({ value }) => value)
        const widgets = (await doc!.annots(0)) as { field?: { value: string } }[]
        return widgets.map(({ field }) => field!.value)
      })
    }

    await open()
    await type(1, 'many')
    await press('Control+w')
    await question(`Close ${i}.pdf`)
    assert.match(await page.$eval('.modal', el => el.textContent!), /will be lost\. Type a number/)
    await press('Escape')
    await page.waitForSelector('.modal', { hidden: true })
    assert.equal(await page.$eval('input:focus', el => (el as HTMLInputElement).value), 'many')
    await press('Control+w')
    await question(`Close ${i}.pdf`)
    await press('Enter')
    await until('!doc')

    await open()
    await type(0, 'Ann')
    await type(1, 'many')
    await press('Control+w')
    await question('Save changes')
    assert.match(await page.$eval('.modal', el => el.textContent!), /will be lost\. Type a number/)
    await press('Enter')
    await until('!doc')
    await open()
    assert.deepEqual(await answers(), ['Ann', '1'])

    await type(0, 'Eve')
    await type(1, 'few')
    await press('Control+s')
    await page.waitForSelector(
      `::-p-text(Saved ${i}.pdf without what you typed last. Type a number)`
    )
    assert.equal(await page.$eval('input:focus', el => (el as HTMLInputElement).value), 'few')
    await press('Control+w')
    await question(`Close ${i}.pdf`)
    await press('Enter')
    await until('!doc')
    await open()
    assert.deepEqual(await answers(), ['Eve', '1'])
    await press('Control+w')
    await until('!doc')
  })

test('an answer that is refused waits in its tab while another form is filled in', async () => {
  const inTab = '.doc-column:not([hidden])'
  const typeAmount = async (name: string, text: string) => {
    const path = join(folder, name)
    writeFileSync(path, form)
    await page.evaluate(path => void window.__vellumora.openPath(path), path)
    await until(`doc?.name === "${name}"`)
    await page.locator(`${inTab} .page-field[title="Amount"]`).click()
    await page.waitForSelector(`${inTab} input:focus`)
    await press('Control+a')
    await keyboard.type(text)
  }
  await typeAmount('first.pdf', 'many')
  await typeAmount('second.pdf', '22')
  await press('Control+s')
  await until('!doc.dirty')
  await press('Control+Tab')
  await until('doc.name === "first.pdf"')
  await page.waitForFunction(
    field => document.querySelector<HTMLInputElement>(field)?.value === 'many',
    {},
    `${inTab} .field-control`
  )
})
