// Files that are odd or slightly damaged: saving a change keeps what other readers find in them.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { judge, judgeBytes, needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { fullSave } from './full-save'
import { type PdfDict, type PdfValue, Ref, toBytes, toText, writeValue } from './pdf-syntax'
import { SavedFile } from './saved-file'

/**
 * The tests share these documents and reuse the id 'a', so a test has to open its own file before
 * it asks anything of 'a'.
 */
const docs = await startDocuments()
after(() => docs.closeAll())

/** One page with the word "Kept"; further objects are numbered from 5. */
const pageFile = (catalog: string, pageEnd = '>>', ...others: string[]) =>
  fileOf([
    `<</Type/Catalog/Pages 2 0 R${catalog}>>`,
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R
      /Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>${pageEnd}`,
    stream('BT /F 9 Tf 9 9 Td (Kept) Tj ET'),
    ...others
  ])

/**
 * Rendering with annotations comes first, because displaying alone makes PDFium alter objects, and
 * the save has to cope with that as well as with the two real changes. The document stays open
 * under 'a' afterwards, so callers can go on with it.
 */
function changedAndSaved(bytes: Uint8Array, password = ''): Uint8Array {
  docs.open('a', bytes, password)
  OPS.render(docs, 'a', 0, { scale: 0.2, annots: true })
  OPS.setMetadata(docs, 'a', { title: 'New' })
  OPS.rotatePages(docs, 'a', [0], 1)
  return docs.get('a').save()
}

/**
 * Each text takes the place of the ">>" that normally closes the page dictionary. In the second
 * one, 2 stands where a key is due; in the third, neither the array nor the dictionary is closed.
 */
const PAGE_ENDS: [string, string][] = [
  ['is never closed', ''],
  ['has a stray token', '/A 1 2/UserUnit 1/B[1]>>'],
  ['has an array that is never closed', '/A[1 2']
]

for (const [name, end] of PAGE_ENDS)
  test(`a page whose dictionary ${name} can be changed`, needs('qpdf', 'pdftotext'), () => {
    const saved = changedAndSaved(pageFile('', end))
    judge('qpdf', '--check', saved)
    assert.match(judge('pdftotext', saved, '-'), /Kept/)
    // Values are kept as PDF tokens, so one quarter turn reads as the string '90'.
    assert.equal(new SavedFile(saved).dict(new Ref(3)).get('Rotate'), '90')
  })

test('a file that has to be repaired for a change stays as it came when that is undone', () => {
  const damaged = pageFile('', '/A 1 2/UserUnit 1/B[1]>>')
  docs.open('a', damaged)
  const before = OPS.snapshot(docs, 'a')
  OPS.rotatePages(docs, 'a', [0], 1)
  OPS.restore(docs, 'a', before)
  assert.deepEqual(docs.get('a').save(), damaged)

  // A copy of a file that nobody has changed must be the same bytes too, damage included.
  docs.open('a', damaged)
  docs.copy('a', 'copy')
  assert.deepEqual(docs.get('copy').save(), damaged)
})

test('an object that is only a reference keeps its target', () => {
  // Object 5 is nothing but "6 0 R", and object 6 is the string. Resolving twice below reaches
  // (en) whether or not one call stops at the inner reference.
  const saved = changedAndSaved(pageFile('/Lang 5 0 R', '>>', '6 0 R', '(en)'))
  for (const bytes of [saved, fullSave(new SavedFile(saved), { packed: true })]) {
    const file = new SavedFile(bytes)
    assert.equal(file.resolve(file.resolve(new Ref(5))), '(en)')
  }
})

test('an object whose offset is wrong is not dropped', () => {
  const text = toText(pageFile('/Lang 5 0 R', '>>', '(en)'))
  // Table entries give offsets as ten digits. The wrong one has the same width, so no other byte
  // of the file moves and only this entry is damaged.
  const offset = String(text.indexOf('5 0 obj')).padStart(10, '0')
  const saved = changedAndSaved(toBytes(text.replace(offset, '0000000020')))
  assert.equal(new SavedFile(saved).resolve(new Ref(5)), '(en)')
})

test('a stream whose length is wrong is saved with the right one', needs('qpdf'), () => {
  const text = toText(pageFile(''))
  // The content has 30 characters: 7 ends inside it and 99 lies far behind it. Neither leads to
  // "endstream", so the end has to be searched for. Padding to ten characters, the width of
  // "/Length 30", keeps the later offsets right.
  for (const wrong of ['7', '99'])
    judge(
      'qpdf',
      '--check',
      changedAndSaved(toBytes(text.replace(/\/Length \d\d/, `/Length ${wrong}`.padEnd(10))))
    )
})

test('a page whose content is not at its offset shows it, and the file stays as it came', () => {
  const text = toText(pageFile(''))
  const offset = String(text.indexOf('4 0 obj')).padStart(10, '0')
  // Nine bytes too early is still inside the object before, so no "4 0 obj" begins there.
  const damaged = toBytes(text.replace(offset, String(Number(offset) - 9).padStart(10, '0')))
  assert.match(OPS.fileTexts(docs, 'a', damaged, [0]).texts[0], /Kept/)
  docs.open('a', damaged)
  assert.match(OPS.extractText(docs, 'a', [0])[0], /Kept/)
  // Reading the text must not count as a change; only the rotation below makes the save differ.
  assert.deepEqual(docs.get('a').save(), damaged)
  OPS.rotatePages(docs, 'a', [0], 1)
  docs.open('a', docs.get('a').save())
  assert.match(OPS.extractText(docs, 'a', [0])[0], /Kept/)
})

test('page labels and tags that lead in circles are read to their end', () => {
  const entries = '/PageLabels 5 0 R/StructTreeRoot<</ParentTree 6 0 R>>'
  // Object 5 names itself before and after the one real node, so a reader that stops at the first
  // circle would miss the label. Objects 6 and 7 name each other, without any entry. Style /r
  // numbers the first page "i".
  const labels = '<</Kids[5 0 R<</Nums[0<</S/r>>]/Limits[0 0]>>5 0 R]>>'
  const damaged = pageFile(
    entries,
    '/StructParents 0>>',
    labels,
    '<</Kids[7 0 R]>>',
    '<</Kids[6 0 R]>>'
  )
  assert.equal(docs.open('a', damaged).pages[0].label, 'i')
  assert.deepEqual(OPS.structTree(docs, 'a', 0), [])
  // Whatever is mended for reading must stay out of the saved file.
  assert.deepEqual(docs.get('a').save(), damaged)
})

test('a new object never gets the number of one that a broken-off file has lost', () => {
  const text = toText(pageFile('/Lang 5 0 R', '>>', '(en)'))
  // The cut takes object 5, the table and the trailer, but the catalog still says /Lang 5 0 R. The
  // highest number left is 4; if the new document information simply took the next one, /Lang
  // would suddenly lead to it.
  docs.open('a', toBytes(text.slice(0, text.indexOf('5 0 obj'))))
  OPS.setMetadata(docs, 'a', { title: 'New' })
  const saved = new SavedFile(docs.get('a').save())
  assert.deepEqual(
    [saved.has(5), saved.dict(saved.trailer.get('Info')).has('Title')],
    [false, true]
  )
})

test('a new object never gets the number of the lost document information', () => {
  const text = toText(pageFile('')).replace('/Root', '/Info 5 0 R/Root')
  // The false startxref forces a repair. The trailer names object 5, which doesn't exist: if the
  // blank page brought an object with that number, its entries would turn up as custom document
  // information.
  docs.open('a', toBytes(text.replace(/startxref\n\d+/, 'startxref\n1')))
  OPS.insertBlank(docs, 'a', 0, 9, 9)
  docs.open('a', docs.get('a').save())
  assert.equal(OPS.extras(docs, 'a').custom.size, 0)
})

test('a file that had to be repaired keeps its author, and takes a new title', () => {
  const text = toText(pageFile('', '>>', '<</Author(Ann)/Title(Old)/Own#20key(Value)>>'))
  const damaged = text
    .replace('/Root', '/Info 5 0 R/Root')
    .replace(/startxref\n\d+/, 'startxref\n1')
  const { metadata } = docs.open('a', changedAndSaved(toBytes(damaged)))
  assert.deepEqual([metadata.author, metadata.title], ['Ann', 'New'])
  // In a name, #20 is the hexadecimal code of a space, so Own#20key reads as "Own key".
  assert.deepEqual([...OPS.extras(docs, 'a').custom], [['Own key', 'Value']])
})

test('the cross-reference table reaches up to /Size', needs('qpdf'), () => {
  // Nothing refers to object 5, which has the highest number in the file.
  judge('qpdf', '--check', fullSave(new SavedFile(pageFile('', '>>', '(Unused)'))))
})

test('an object stream with a filter other than Flate does not prevent saving', () => {
  const file = new SavedFile(fullSave(new SavedFile(pageFile('')), { packed: true }))
  // The header needs pairs of number and offset. "3 0 " in front serves as the first pair, and is
  // cut off again for the body. If the page takes 100 characters, its space makes 101, so the
  // second pair is "2 101 " and /First is 4 + 6 = 10.
  const page = `3 0 ${writeValue(file.dict(new Ref(3)))} `
  const tree = `2 ${page.length - 4} `
  const body = `3 0 ${tree}${page.slice(4)}${writeValue(file.dict(new Ref(2)))}`
  const value: PdfDict = new Map(file.dict(new Ref(5)))
    .set('First', String(4 + tree.length))
    .set('Filter', '/ASCIIHexDecode')
  const data = toBytes(Buffer.from(body).toString('hex'))
  const saved = changedAndSaved(file.updatedWith(new Map([[5, { value, data }]])).whole())
  assert.equal(new SavedFile(saved).dict(new Ref(3)).get('Rotate'), '90')
})

const encrypted = (bytes: Uint8Array, ...options: string[]) =>
  new SavedFile(judgeBytes('qpdf', ...options, '--encrypt', 'u', 'o', '256', '--', bytes, '-'), 'o')

test('the parts of the encryption dictionary stay out of object streams', needs('qpdf'), () => {
  const file = encrypted(pageFile(''), '--object-streams=generate')
  const encrypt = file.trailer.get('Encrypt') as Ref
  const dict = file.dict(encrypt)
  // Moves /CF to an object of its own under the first free number. Readers need it before they can
  // decrypt anything, so it would be out of reach inside an encrypted object stream.
  const objects = new Map<number, { value: PdfValue }>([
    [encrypt.num, { value: new Map(dict).set('CF', new Ref(file.size)) }],
    [file.size, { value: dict.get('CF')! }]
  ])
  judge('qpdf', '--check', '--password=u', changedAndSaved(file.updatedWith(objects).whole(), 'o'))
})

test('a stream with a crypt filter of its own survives decrypting', needs('qpdf'), () => {
  const names = '/Names<</EmbeddedFiles<</Names[(a)<</Type/Filespec/F(a)/EF<</F 5 0 R>>>>]>>>>'
  const attached = stream('Attached', '/Type/EmbeddedFile')
  // Without compression the attachment has no other filter, so /Crypt alone describes its data
  // below.
  const file = encrypted(pageFile(names, '>>', attached), '--compress-streams=n')
  const num = file.numbersFrom(0).find(n => file.dict(new Ref(n)).get('Type') === '/EmbeddedFile')!
  const { value, data } = file.object(num)!
  // The data are taken as stored, still encrypted. With /Identity as the default for streams and
  // strings, this filter is what marks the attachment as encrypted.
  const own = new Map(value as PdfDict)
    .set('Filter', ['/Crypt'])
    .set('DecodeParms', [new Map([['Name', '/StdCF']])])
  const encrypt = file.trailer.get('Encrypt') as Ref
  const onlyAttachments = new Map(file.dict(encrypt))
    .set('StmF', '/Identity')
    .set('StrF', '/Identity')
  const objects = new Map([
    [num, { value: own, data }],
    [encrypt.num, { value: onlyAttachments }]
  ])
  docs.open('a', changedAndSaved(file.updatedWith(objects).whole()))
  const attachment = () => toText(OPS.attachmentData(docs, 'a', { index: 0 }))
  assert.throws(attachment, /protected by a password/)
  assert.ok(OPS.unlockOwner(docs, 'a', 'o'))
  assert.equal(attachment(), 'Attached')
  OPS.decrypt(docs, 'a')
  assert.equal(attachment(), 'Attached')
  // The case matters: this finds a leftover /Crypt filter, but would not notice /Encrypt.
  assert.doesNotMatch(toText(docs.get('a').save()), /Crypt/)
})

test('a password is one that other readers take, or is refused', needs('qpdf'), () => {
  docs.open('a', pageFile(''))
  // The limit is 127 bytes of UTF-8, so 128 letters are one too many. The password below has 6
  // characters but 11 bytes: 3 + 3 + 1 + 4.
  assert.throws(() => OPS.encrypt(docs, 'a', 'x'.repeat(128), 'owner', -4), /too long/)
  OPS.encrypt(docs, 'a', '密码 🔑', 'owner', -4)
  judge('qpdf', '--check', '--password=密码 🔑', changedAndSaved(docs.get('a').save(), '密码 🔑'))
})
