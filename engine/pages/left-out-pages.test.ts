// Nothing of a page that is deleted or left out may be found in the result.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFName, PDFString } from '@cantoo/pdf-lib'
import { judge, needs } from '../../tests/judges'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()

/**
 * Two pages, their forms and their patterns all have one resource dictionary, and both paint the logo.
 * A link on the first page resets the field on the second.
 */
function sharing(formsHaveResources: boolean): Promise<Uint8Array> {
  return makePdf([{}, {}], pdf => {
    const { context } = pdf
    const Resources = context.nextRef()
    // `entries` is spread last, so a caller can add to or override the default BBox.
    const add = (content: string, entries: object) =>
      context.register(context.stream(content, { BBox: [0, 0, 600, 700], ...entries }))
    // Without its own Resources, a form's names are looked up in the page's dictionary, so pruning
    // has to carry the names that nested forms use up to the page.
    const form = (content: string) =>
      add(content, { Subtype: 'Form', ...(formsHaveResources && { Resources }) })
    const text = (word: string, y = 600) => `BT /F 12 Tf 50 ${y} Td (${word}) Tj ET`
    // The tiles list Resources in both variants: a tiling pattern without them counts as borrowing
    // the page's, and `isLent` would then keep that dictionary whole.
    const tile = { PatternType: 1, PaintType: 1, TilingType: 1, XStep: 600, YStep: 700, Resources }
    // Outer0 reaches Inner0 only through its own content, so a page's content alone doesn't show
    // that Inner0 is needed.
    const XObject = {
      Logo: form(text('logo', 500)),
      Outer0: form('/Inner0 Do'),
      Outer1: form('/Inner1 Do'),
      Inner0: form(text('kept-form')),
      Inner1: form(text('secret-form'))
    }
    const Pattern = { P0: add(text('kept-tile'), tile), P1: add(text('secret-tile'), tile) }
    const Font = { F: { Type: 'Font', Subtype: 'Type1', BaseFont: 'Helvetica' } }
    // The reference was reserved first because forms and tiles inside this dictionary point back
    // to it.
    context.assign(Resources, context.obj({ XObject, Pattern, Font, ExtGState: {} }))
    const pages = pdf.getPages()
    const [T, V] = [PDFString.of('f'), PDFString.of('secret-value')]
    const Rect = [0, 0, 9, 9]
    const field = context.register(context.obj({ Subtype: 'Widget', FT: 'Tx', T, V, Rect }))
    pages[1].node.addAnnot(field)
    pdf.getForm().acroForm.addField(field)
    // The action refers to the field object itself, so copying page 0's link could bring along the
    // other page's secret-value.
    const A = { S: 'ResetForm', Fields: [field] }
    pages[0].node.addAnnot(context.register(context.obj({ Subtype: 'Link', Rect, A })))
    pages.forEach(({ node }, i) => {
      const content = `/Logo Do /Outer${i} Do /Pattern cs /P${i} scn 0 0 9 9 re f`
      node.set(PDFName.of('Resources'), Resources)
      node.set(PDFName.of('Contents'), context.register(context.stream(content)))
    })
  })
}

const ONE_COPY = { page: 0, scale: 1, margin: 0, gapX: 0, gapY: 0, marks: false }
const other = await makePdf([{}])

const ROUTES: Record<string, (bytes: Uint8Array) => Uint8Array> = {
  extracting: () => OPS.extractPages(docs, 'a', [0]),
  'step and repeat': () => OPS.stepRepeat(docs, 'a', { ...ONE_COPY, sheet: [612, 792] }),
  // The operation changes the open document, so the bytes to search come from saving it.
  deleting: () => OPS.deletePages(docs, 'a', [1]) && docs.get('a').save(),
  replacing: () => OPS.replacePages(docs, 'a', [1], other, [0]) && docs.get('a').save(),
  combining: bytes => OPS.combineAdd(docs, bytes, 'a', [0]) && OPS.combineFinish(docs, false)
}

for (const [route, make] of Object.entries(ROUTES))
  test(`${route} leaves nothing of the other page`, needs('qpdf', 'pdftotext'), async () => {
    for (const formsHaveResources of [true, false]) {
      const source = await sharing(formsHaveResources)
      // Opened anew for each variant, since some routes change the document.
      docs.open('a', source)
      const bytes = make(source)
      // QDF form leaves streams uncompressed, so the words can be matched in the bytes.
      const found = judge('qpdf', '--qdf', bytes, '-').match(/(kept|secret)-\w+/g)
      // The exact list also fails on a second copy of a kept stream, or when nothing matches.
      assert.deepEqual(found?.sort(), ['kept-form', 'kept-tile'])
      // Pruning too much would fail here: the form at y 600 and the shared logo at 500 must still
      // be drawn.
      assert.match(judge('pdftotext', bytes, '-'), /kept-form\s+logo/)
    }
  })
