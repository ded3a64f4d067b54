// What the dialogs need to open, for tests that go through all of them. The registry names them:
//
//   import '../window/features'
//   for (const name of Object.keys(dialogRegistry)) await openDialog(page, name)
import { type PDFDocument, PDFName, type PDFObject, PDFString } from '@cantoo/pdf-lib'
import type { Page } from 'puppeteer-core'
import { makePng } from './picture-files'

/** Stands in every name, and in what the document says itself. */
export const OWN = 'Qx'

/** A picture, a comment, fields, an attached file, a bookmark, a layer and a named place. */
export async function addNames(doc: PDFDocument): Promise<void> {
  doc.setTitle(`${OWN}title`)
  const { context, catalog } = doc
  const [first] = doc.getPages()
  const picture = await doc.embedPng(makePng(2, 2, () => [0, 0, 255]))
  first!.drawImage(picture, { x: 200, y: 300, width: 200, height: 200 })
  const text = (name: string) => PDFString.of(OWN + name)
  const form = doc.getForm()
  form.createTextField(`${OWN}field`).addToPage(first!, { x: 72, y: 500 })
  form.createCheckBox(`${OWN}box`).addToPage(first!, { x: 72, y: 400 })
  doc.attach(new Uint8Array(9), `${OWN}attached.txt`, { description: `${OWN}description` })
  const note = { Type: 'Annot', Subtype: 'Text', Rect: [300, 700, 320, 720] }
  first!.node.addAnnot(
    context.register(context.obj({ ...note, T: text('writer'), Contents: text('comment') }))
  )
  const there = [first!.ref, 'Fit']
  const outlines = context.nextRef()
  const mark = context.register(
    context.obj({ Title: text('bookmark'), Parent: outlines, Dest: there })
  )
  context.assign(outlines, context.obj({ First: mark, Last: mark, Count: 1 }))
  const layer = context.register(context.obj({ Type: 'OCG', Name: text('layer') }))
  const set = (key: string, value: PDFObject) => catalog.set(PDFName.of(key), value)
  set('Outlines', outlines)
  set('OCProperties', context.obj({ OCGs: [layer], D: { Order: [layer] } }))
  set('Dests', context.obj({ [`${OWN}place`]: there }))
}

/** What dialogs need beside the document. Their own words are in the table, as everything else. */
const PROPS: Record<string, object> = {
  confirm: { title: 'Save', text: 'Save', ok: 'Save', cancel: 'Cancel', remember: 'x' },
  ask: { title: 'Save', text: 'Save', buttons: ['Save'] },
  prompt: { title: 'Save', label: 'Save' },
  password: { name: `${OWN}.pdf`, wrong: true },
  signature: { kind: 'sign' },
  export: { kind: 'word' },
  'ocr-text': { text: OWN },
  'color-convert': { to: 'cmyk' },
  'measure-known': { len: 100 },
  'ai-consent': { what: 'Save', service: OWN },
  'stamp-text': { kind: 'header' },
  watermark: { kind: 'watermark' },
  'fields-copy-pages': { page: 0 },
  'form-merge': { fields: [OWN] },
  'sig-details': {
    check: {
      chain: [{ name: OWN, issuer: OWN, from: '1', to: '2', fingerprint: '3', serial: '4' }]
    }
  },
  'compare-result': { changes: [], olderName: OWN, newerName: OWN },
  'archive-report': { ok: true, report: { problems: [], changes: [], notes: [] }, file: OWN }
}

/** They describe the chosen picture. */
export const OF_PICTURE = [
  ...['size-position', 'opacity', 'step-repeat', 'picture-crop', 'picture-adjust']
]

export async function choosePicture(page: Page): Promise<void> {
  await page.evaluate(() => {
    const { __vellumora: app } = window
    for (const entry of app.dialogs) app.closeDialog(entry)
    if (!document.querySelector('.edit-outlines')) void window.__vellumoraCmds.run('edit-content')
  })
  await page.locator('.block-image').click()
  await page.waitForSelector('.edit-outlines .chosen')
}

/** Opens one in the place of those that are open. */
export const openDialog = (page: Page, name: string) =>
  page.evaluate(
    async (name, props) => {
      const { __vellumora: app } = window
      const frame = () => new Promise(requestAnimationFrame)
      for (const entry of app.dialogs) app.closeDialog(entry)
      while (document.querySelector('.modal')) await frame()
      const doc = app.doc!
      const annots = await doc.annots(0)
      const comment = annots.find(({ contents }) => contents)!
      const widget = annots.find(annot => 'field' in annot)
      const chosen = { page: 0, id: comment.id, mark: comment, widget }
      let isOpen = true
      void app.dialog(name, { doc, ...chosen, ...props }).then(() => {
        isOpen = false
      })
      // One that has nothing to show says so in a notice.
      while (isOpen && !document.querySelector('.modal')) await frame()
      await frame()
    },
    name,
    PROPS[name] ?? {}
  )
