// Combining files, and what must not go along with pages that leave a document.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type PDFDocument, PDFName, PDFRef, PDFString } from '@cantoo/pdf-lib'
import { judge, needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { fileOf } from '../../../tests/raw-pdf'
import { EditedFile } from '../../file/edited-file'
import { OPS } from '../../ops'
import { startDocuments } from '../../testing'
import type { BookmarkNode } from '../../types'

const docs = await startDocuments()

/**
 * Three pages that share one resource dictionary. Each paints a form XObject of its own and has a field
 * and a bookmark; the first links to the third.
 */
async function book(letter: string, signed = false): Promise<Uint8Array> {
  const bytes = await makePdf([{}, {}, {}], pdf => {
    const { context } = pdf
    pdf.setTitle(`Book ${letter}`)
    const Font = { F: { Type: 'Font', Subtype: 'Type1', BaseFont: 'Helvetica' } }
    const form = { Subtype: 'Form', BBox: [0, 0, 600, 700], Resources: { Font } }
    const painting = (n: number) =>
      context.register(context.stream(`BT /F 12 Tf 50 600 Td (text-${letter}${n}) Tj ET`, form))
    const XObject = { X1: painting(1), X2: painting(2), X3: painting(3) }
    const shared = context.register(context.obj({ XObject, Font: {}, ExtGState: {} }))
    const pages = pdf.getPages()
    pages.forEach((page, i) => {
      pdf
        .getForm()
        .createTextField(`field${i + 1}`)
        .addToPage(page)
      page.node.set(PDFName.of('Resources'), shared)
      page.node.set(PDFName.of('Contents'), context.register(context.stream(`/X${i + 1} Do`)))
    })
    const link = { Subtype: 'Link', Rect: [0, 0, 9, 9], Dest: [pages[2].ref, 'Fit'] }
    pages[0].node.addAnnot(context.register(context.obj(link)))
    if (!signed) return
    pdf.catalog.set(PDFName.of('PageLabels'), context.obj({ Nums: [0, { S: 'r' }] }))
    const V = { Type: 'Sig', Contents: PDFString.of('x') }
    const signature = context.register(
      context.obj({ Subtype: 'Widget', FT: 'Sig', T: PDFString.of('s'), Rect: [0, 0, 0, 0], V })
    )
    pages[0].node.addAnnot(signature)
    pdf.getForm().acroForm.addField(signature)
  })
  docs.open('book', bytes)
  const bookmarks = [0, 1, 2].map((pageIndex): BookmarkNode => {
    const destination = { pageIndex, zoom: { mode: 2 }, view: [] }
    return { title: `mark-${letter}${pageIndex + 1}`, target: { type: 'destination', destination } }
  })
  OPS.setBookmarks(docs, 'book', bookmarks)
  return docs.get('book').save()
}

const [A, B] = [await book('A'), await book('B')]

function combine(bookmarkFiles: boolean, ...files: [Uint8Array, number[] | null][]): Uint8Array {
  for (const [i, [bytes, pages]] of files.entries())
    OPS.combineAdd(docs, bytes, `file ${i + 1}`, pages)
  const bytes = OPS.combineFinish(docs, bookmarkFiles)
  docs.open('out', bytes)
  return bytes
}

function outline(nodes = OPS.bookmarks(docs, 'out')): string {
  const line = ({ title, target, children }: BookmarkNode) => {
    const page = target?.type === 'destination' ? target.destination.pageIndex + 1 : '?'
    return `${title}>${page}${children?.length ? ` (${outline(children)})` : ''}`
  }
  return nodes.map(line).join(', ')
}

const texts = (bytes: Uint8Array) =>
  judge('pdftotext', bytes, '-')
    .match(/[AB]\d/g)
    ?.join(' ')
const everything = (bytes: Uint8Array) => judge('qpdf', '--qdf', bytes, '-')

test('combined files keep their bookmarks, links and fields', needs('qpdf', 'pdftotext'), () => {
  const bytes = combine(true, [A, null], [B, null])
  judge('qpdf', '--check', bytes)
  assert.equal(texts(bytes), 'A1 A2 A3 B1 B2 B3')
  assert.equal(docs.get('out').info().metadata.title, 'Book A')
  assert.equal(
    outline(),
    'file 1>1 (mark-A1>1, mark-A2>2, mark-A3>3), file 2>4 (mark-B1>4, mark-B2>5, mark-B3>6)'
  )
  const { target } = OPS.annots(docs, 'out', 3).find(annot => annot.target)!
  assert.equal(target?.type === 'destination' && target.destination.pageIndex, 5)
  assert.equal(new Set(OPS.fields(docs, 'out').map(({ field }) => field.name)).size, 6)
})

test('pages come in the listed order, also twice', needs('qpdf', 'pdftotext'), () => {
  const bytes = combine(false, [A, [2, 0, 0]], [B, [1, 1]])
  judge('qpdf', '--check', bytes)
  assert.equal(texts(bytes), 'A3 A1 A1 B2 B2')
  assert.match(outline(), /^mark-A1>2, mark-A3>1, mark-B2>[45]$/)
})

test('nothing of a page that was left out is in the file', needs('qpdf'), () => {
  const combined = everything(combine(true, [A, [0]], [B, [0]]))
  assert.deepEqual(combined.match(/text-\w+/g)?.sort(), ['text-A1', 'text-B1'])
  assert.doesNotMatch(combined, /mark-[AB][23]/)
  docs.open('a', A)
  assert.deepEqual(everything(OPS.extractPages(docs, 'a', [1])).match(/text-\w+/g), ['text-A2'])
})

test('a reference to a missing object does not lead into the next file', async () => {
  const dangling = await makePdf([{}], pdf => {
    const beyond = Array.from({ length: 30 }, (_, i) => PDFRef.of(20 + i))
    pdf.getPage(0).node.set(PDFName.of('Extra'), pdf.context.obj(beyond))
  })
  const bytes = combine(true, [dangling, null], [B, null])
  const file = new EditedFile(docs.engine, bytes)
  const [first] = file.list(file.dict(file.catalog.get('Pages')).get('Kids'))
  const targets = file.list(file.dict(first).get('Extra')).map(ref => file.resolve(ref))
  assert.deepEqual(targets, Array(30).fill('null'))
})

test('a signed first file leaves no broken signature behind', async () => {
  const signed = await book('A', true)
  assert.equal(docs.open('signed', signed).signatureCount, 1)
  combine(true, [signed, null], [B, [0]])
  const { signatureCount, pageCount, metadata } = docs.get('out').info()
  assert.deepEqual([signatureCount, pageCount, metadata.title], [0, 4, 'Book A'])
  assert.equal(docs.get('out').info().pages[1].label, 'ii')
})

test('replacing every page keeps bookmarks and field names', needs('qpdf', 'pdftotext'), () => {
  docs.open('out', A)
  OPS.replacePages(docs, 'out', [0, 1, 2], B, [0, 1, 2])
  const bytes = docs.get('out').save()
  judge('qpdf', '--check', bytes)
  assert.equal(texts(bytes), 'B1 B2 B3')
  assert.equal(outline(), 'mark-A1>1, mark-A2>2, mark-A3>3')
  const names = OPS.fields(docs, 'out').map(({ field }) => field.name)
  assert.deepEqual(names, ['field1', 'field2', 'field3'])
})

const withCatalog = (entries: (pdf: PDFDocument) => object) =>
  makePdf([{}], pdf => {
    for (const [key, value] of Object.entries(entries(pdf)))
      pdf.catalog.set(PDFName.of(key), pdf.context.obj(value))
  })

test('the attachments of every file come along, also those of one name', async () => {
  const attaching = (text: string) =>
    makePdf([{}], pdf => pdf.attach(new TextEncoder().encode(text), 'data.txt'))
  combine(true, [await attaching('one'), null], [A, null], [await attaching('two'), null])
  const files = OPS.attachments(docs, 'out').map(file => OPS.attachmentData(docs, 'out', file))
  assert.deepEqual(files.map(data => new TextDecoder().decode(data)).sort(), ['one', 'two'])
})

test('what would hide the other files, or is no longer true, goes', needs('qpdf'), async () => {
  const first = await withCatalog(({ context }) => ({
    AcroForm: { Fields: [], XFA: context.register(context.stream('<xdp/>')) },
    Collection: { View: 'T' },
    Perms: { UR3: {} },
    Metadata: context.register(context.stream('<pdfaid:part>1</pdfaid:part>'))
  }))
  const combined = everything(combine(true, [first, null], [B, null]))
  assert.deepEqual(combined.match(/\/(XFA|Collection|Perms)\b|pdfaid/g), null)
})

test('a dynamic XFA form is refused, rather than combined as its placeholder page', async () => {
  const form = await withCatalog(() => ({ NeedsRendering: true, AcroForm: { XFA: [] } }))
  assert.throws(() => OPS.combineAdd(docs, form, 'form', null), /dynamic form/)
})

test('the calculations of a second copy of a form use its own fields', needs('qpdf'), async () => {
  const script = `AFSimple_Calculate('SUM', ['a', 'b.0']); AFSimple_Calculate("SUM", "a, ab"); this.getField("a").value == "a"`
  const form = await makePdf([{}], pdf => {
    const [page] = pdf.getPages()
    for (const name of ['a', 'b.0']) pdf.getForm().createTextField(name).addToPage(page)
    const total = pdf.getForm().createTextField('sums.total')
    total.addToPage(page)
    const C = { S: 'JavaScript', JS: pdf.context.register(pdf.context.flateStream(script)) }
    total.acroField.dict.set(PDFName.of('AA'), pdf.context.obj({ C }))
  })
  const combined = everything(combine(true, [form, null], [form, null])).replaceAll('\\', '')
  const renamed = `AFSimple_Calculate('SUM', ['a_2', 'b_2.0']); AFSimple_Calculate("SUM", "a_2, ab"); this.getField("a_2").value == "a"`
  assert.ok(combined.includes(script) && combined.includes(renamed))
})

test(
  'the parts of a split are whole files, though what they share is sent once',
  needs('qpdf', 'pdftotext'),
  () => {
    docs.open('a', A)
    const { files, bytes } = OPS.extractParts(docs, 'a', [[0, 1], [1], [2, 0]])
    const parts = files.map(ranges => Buffer.concat(ranges.map(range => bytes.subarray(...range))))
    for (const part of parts) judge('qpdf', '--check', part)
    assert.deepEqual(parts.map(texts), ['A1 A2', 'A2', 'A3 A1'])
    assert.equal(
      Buffer.from(bytes)
        .toString('latin1')
        .match(/text-A2/g)?.length,
      1
    )
  }
)

test('a page that is a node of a damaged page tree is combined with the others', () => {
  const damaged = fileOf([
    '<</Type /Catalog /Pages 2 0 R>>',
    '<</Type /Pages /Kids [3 0 R 4 0 R] /Count 2 /MediaBox [0 0 300 400]>>',
    '<</Type /Page /Parent 2 0 R>>',
    '<</Type /Pages /Parent 2 0 R /Kids 0 /Count 1>>'
  ])
  docs.open('damaged', damaged)
  const count = docs.get('damaged').pages.length
  for (const files of [
    [A, damaged],
    [damaged, A]
  ] as const) {
    combine(false, [files[0], null], [files[1], null])
    assert.equal(docs.get('out').pages.length, 3 + count)
  }
})
