/*
 * Exercises what is done to a document as a whole: bookmarks, attachments, metadata, passwords,
 * signed bytes, comments, scripts and structure. The tests share one set of documents, and each
 * opens its own PDF before it calls anything. Most then change it through OPS, save it and open
 * the result again, so that they judge what reached the file and not just what is in memory. Where
 * the readers would hide a leftover or a lost entry, a test searches the text of the saved bytes
 * instead.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { AFRelationship, type PDFDict, PDFHexString, PDFName, PDFString } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { fileOf } from '../../tests/raw-pdf'
import { toBytes, toText } from '../file/pdf-syntax'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { BookmarkNode } from '../types'
import { javascript } from './scripts'

const docs = await startDocuments()
after(() => docs.closeAll())

/** Saves the document and opens what was saved. */
const reopen = (password = '') => docs.open('a', docs.get('a').save(), password)

/**
 * Leads to the second page. The mode is one of the numbers in the writer's table of fit types, and
 * view holds as many values as that type takes: none for 2, four for 5.
 */
const place = (mode: number, view: number[] = []): BookmarkNode['target'] => ({
  type: 'destination',
  destination: { pageIndex: 1, zoom: { mode }, view }
})

/**
 * Takes the writer through its branches: a position with x, y and zoom, fit types with and without
 * parameters, no target, a web address and a file. The path isn't ASCII, so it needs a file
 * specification dictionary. The values are given in the very form in which they are read, since
 * the tests compare whole trees.
 */
const TREE: BookmarkNode[] = [
  {
    title: 'Größe 漢字',
    target: {
      type: 'destination',
      destination: {
        pageIndex: 0,
        zoom: { mode: 1, params: { x: 10, y: 700, zoom: 0 } },
        view: [10, 700, 0]
      }
    },
    children: [
      { title: 'Whole page', target: place(2), children: [] },
      { title: 'Part', target: place(5, [1, 2, 3, 4]), children: [] },
      { title: 'Nowhere', target: undefined, children: [] }
    ]
  },
  {
    title: 'Web',
    target: { type: 'action', action: { type: 3, uri: 'https://example.org/ü' } },
    children: []
  },
  {
    title: 'File',
    target: { type: 'action', action: { type: 4, path: 'Größe.pdf' } },
    children: []
  }
]

test('bookmarks are written as they are read', async () => {
  docs.open('a', await makePdf([{}, {}]))
  OPS.setBookmarks(docs, 'a', TREE)
  reopen()
  assert.deepEqual(OPS.bookmarks(docs, 'a'), TREE)
  // The writer knows web and launch actions only, so type 0 makes it throw. It stands last in the
  // tree, when the bookmarks before it have been dealt with already; the old tree must survive
  // that.
  const elsewhere: BookmarkNode = { title: 'X', target: { type: 'action', action: { type: 0 } } }
  assert.throws(
    () => OPS.setBookmarks(docs, 'a', [...TREE, elsewhere]),
    /could not write the bookmarks/
  )
  assert.deepEqual(OPS.bookmarks(docs, 'a'), TREE, 'after a refusal')
  OPS.setBookmarks(docs, 'a', [])
  reopen()
  assert.deepEqual(OPS.bookmarks(docs, 'a'), [])
})

test('other bookmarks stay as they are when one changes', async () => {
  const file = await makePdf([{}, {}], ({ context, catalog }) => {
    const [outline, first, second, inner] = Array.from({ length: 4 }, () => context.nextRef())
    // An action into another file is one that the writer can't build. It lasts only if the
    // bookmark is recognised and its old /A is kept.
    const remote = { S: 'GoToR', F: PDFString.of('other.pdf'), D: [0, 'Fit'] }
    const common = { Title: PDFString.of('Remote'), A: remote, C: [1, 0, 0], F: 2, Parent: outline }
    context.assign(first, context.obj({ ...common, Next: second }))
    // A negative count marks a closed bookmark; its one child is hidden.
    const parts = { First: inner, Last: inner, Count: -1 }
    // Leads to the page that is deleted below, so this target can't be written anew either.
    const gone = { Dest: [catalog.Pages().Kids().get(0), 'Fit'] }
    context.assign(
      second,
      context.obj({ Title: PDFString.of('Gone'), Parent: outline, Prev: first, ...parts, ...gone })
    )
    context.assign(inner, context.obj({ Title: PDFString.of('Inner'), Parent: second }))
    context.assign(outline, context.obj({ First: first, Last: second, Count: 2 }))
    catalog.set(PDFName.of('Outlines'), outline)
  })
  docs.open('a', file)
  OPS.deletePages(docs, 'a', [0])
  const [remote, gone] = OPS.bookmarks(docs, 'a')
  const added: BookmarkNode = {
    title: 'New',
    target: { type: 'destination', destination: { pageIndex: 0, zoom: { mode: 2 }, view: [] } }
  } as const
  // The tree now has four bookmarks, counting the inner one, against three in the file, so pairing
  // by place is out. The title has changed as well, which leaves the target to tell that 'Renamed'
  // is the old 'Gone'.
  OPS.setBookmarks(docs, 'a', [{ ...gone, title: 'Renamed' }, added, remote])
  reopen()
  assert.deepEqual(
    OPS.bookmarks(docs, 'a').map(({ title, children }) => [title, children?.length]),
    [
      ['Renamed', 1],
      ['New', 0],
      ['Remote', 0]
    ]
  )
  const text = toText(docs.get('a').save())
  // Action, colour and closed state are not part of a BookmarkNode as it is passed in, or not in
  // full; finding them in the file shows that the old entries were carried over.
  assert.match(text, /GoToR/)
  assert.match(text, /\/C ?\[ ?1 0 0 ?\]/)
  assert.match(text, /\/Count -1/)
})

test('a heading that leads nowhere stays the same bookmark under another title', () => {
  // Neither bookmark gets a target, so a new title leaves nothing to know it by but its place.
  const item = (entries: string) => `<</Parent 4 0 R${entries}>>`
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R/Outlines 4 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>',
    '<</Type/Outlines/First 5 0 R/Last 6 0 R/Count 2>>',
    item('/Title(Part)/Next 6 0 R/C[1 0 0]/Own(kept)'),
    item('/Title(Other)/Prev 5 0 R')
  ])
  docs.open('a', file)
  const [part, other] = OPS.bookmarks(docs, 'a')
  // Two bookmarks before and two after: the first has no match by title or target, and is paired
  // with the one that stood first.
  OPS.setBookmarks(docs, 'a', [{ ...part, title: 'Renamed' }, other])
  // An incremental save appends to the original, so what follows its length is the update alone.
  // In the whole file, the old objects would satisfy the search for /C and 'kept' by themselves.
  const update = toText(docs.get('a').save({ incremental: true }).subarray(file.length))
  assert.deepEqual(
    OPS.bookmarks(docs, 'a').map(({ title }) => title),
    ['Renamed', 'Other']
  )
  assert.match(update, /\/C ?\[1 0 0\]/)
  assert.match(update, /kept/)
  // The other bookmark ends up with the entries it had, so the update must not repeat it.
  assert.doesNotMatch(update, /Other/)
})

test('bookmarks follow their pages', async () => {
  docs.open('a', await makePdf([{}, {}, {}]))
  OPS.setBookmarks(docs, 'a', [{ title: 'Second', target: place(2) }])
  // The bookmark's page goes from index 1 to 2 here, and back to 1 when the first page is deleted.
  // That works because a destination is stored as a reference to the page object, not as a number.
  OPS.reorderPages(docs, 'a', [0, 2, 1])
  OPS.deletePages(docs, 'a', [0])
  reopen()
  const [{ target }] = OPS.bookmarks(docs, 'a')
  assert.equal(target?.type === 'destination' && target.destination.pageIndex, 1)
})

test('files are attached, read and removed', async () => {
  docs.open('a', await makePdf([{}]))
  const data = new TextEncoder().encode('one,two')
  OPS.addAttachment(docs, 'a', 'Übersicht.csv', data, 'A table', 'text/csv')
  OPS.addAttachment(docs, 'a', 'b.bin', new Uint8Array([0, 1, 2]))
  assert.throws(() => OPS.addAttachment(docs, 'a', 'b.bin', data), /named "b.bin" already/)
  assert.throws(() => OPS.addAttachment(docs, 'a', 'c.bin', new Uint8Array()), /empty/)
  reopen()
  // The list follows the name tree, not the order of adding: 'b.bin' was added last and comes
  // first.
  const files = OPS.attachments(docs, 'a')
  assert.deepEqual(
    files.map(({ name, size }) => [name, size]),
    [
      ['b.bin', 3],
      ['Übersicht.csv', 7]
    ]
  )
  const { description, mimeType, checksum, creationDate } = files[1]
  assert.deepEqual([description, mimeType], ['A table', 'text/csv'])
  // An MD5 checksum has 16 bytes, hence 32 hexadecimal digits.
  assert.match(checksum, /^[0-9a-f]{32}$/i)
  // Allows 25 hours, which is more than any time zone is away from UTC.
  assert.ok(Math.abs(Number(creationDate) - Date.now()) < 25 * 3_600_000)
  assert.deepEqual(OPS.attachmentData(docs, 'a', files[1]), data)
  // Two files have the indexes 0 and 1, so 2 is the first that is refused.
  assert.throws(() => OPS.removeAttachment(docs, 'a', { index: 2 }), /no longer/)
  OPS.removeAttachment(docs, 'a', files[0])
  // Again 0, for the second file has moved up. The index in files[1] is out of date after the
  // first removal.
  OPS.removeAttachment(docs, 'a', { index: 0 })
  assert.equal(docs.get('a').info().attachmentCount, 0)
})

test('a removed file is gone, whatever else names it', async () => {
  const file = await makePdf([{}], async doc => {
    // Besides the name tree, pdf-lib enters the file in the catalog's /AF array. If only the tree
    // forgot it, that reference would still keep the file in the saved document.
    await doc.attach(toBytes('Top secret '.repeat(9)), 'a.txt', {
      afRelationship: AFRelationship.Source
    })
  })
  docs.open('a', file)
  const data = OPS.attachmentData(docs, 'a', { index: 0 })
  assert.ok(toText(data).startsWith('Top secret'))
  OPS.removeAttachment(docs, 'a', { index: 0 })
  // Searches the bytes, as the list of attachments would be empty even with the specification left
  // behind.
  assert.ok(!/Filespec/.test(toText(docs.get('a').save())))
})

test('Info entries change alone', async () => {
  const file = await makePdf([{}], doc => {
    doc.setAuthor('Ann')
    const info = doc.context.lookup(doc.context.trailerInfo.Info) as PDFDict
    // Six minutes past four with an offset of two hours is 02:05:06 in UTC, as expected below.
    // Months count from 0 in Date.UTC, so 1 is February.
    info.set(PDFName.of('ModDate'), PDFString.of("D:20200203040506+02'00'"))
  })
  const { modificationDate } = docs.open('a', file).metadata
  assert.deepEqual(modificationDate, new Date(Date.UTC(2020, 1, 3, 2, 5, 6)))
  const creationDate = new Date(Date.UTC(2020, 1, 3, 4, 5, 6))
  // Entries that aren't passed must stay: the author is still 'Ann' after saving.
  OPS.setMetadata(docs, 'a', { title: 'Titel ü', creationDate })
  reopen()
  const { metadata } = docs.get('a').info()
  assert.equal(metadata.title, 'Titel ü')
  assert.equal(metadata.author, 'Ann')
  assert.deepEqual(metadata.creationDate, creationDate)
  // Null removes an entry, unlike leaving it out.
  OPS.setMetadata(docs, 'a', { author: null })
  reopen()
  assert.equal(docs.get('a').info().metadata.author, null)
})

test('a password protects the saved file, and only its owner takes it off', async () => {
  docs.open('a', await makePdf([{ text: ['Secret'] }]))
  OPS.encrypt(docs, 'a', 'open', 'own', 0)
  assert.throws(() => docs.open('b', docs.get('a').save()), { code: 'password' })
  // The open password lets the document be read, but neither taking the protection off nor
  // replacing it is allowed until the owner's password has been given.
  reopen('open')
  assert.throws(() => OPS.decrypt(docs, 'a'), /owner/)
  assert.throws(() => OPS.encrypt(docs, 'a', '', 'mine', -1), /owner/)
  // A wrong password is answered with false, not with an error; 'open' is valid for opening, yet
  // isn't the owner's.
  assert.equal(OPS.unlockOwner(docs, 'a', 'open'), false)
  assert.equal(OPS.unlockOwner(docs, 'a', 'own'), true)
  OPS.decrypt(docs, 'a')
  reopen()
  assert.equal(docs.get('a').info().encrypted, false)
})

test('the owner stays the owner while the document changes', async () => {
  docs.open('a', await makePdf([{ text: ['Secret'] }, {}]))
  // Up to its null character, this owner password equals the open one. Cut off there, as a C
  // string would be, the two would be the same, and whoever opens the document would count as its
  // owner.
  OPS.encrypt(docs, 'a', 'open', 'open\0 4711', 0)
  OPS.setBookmarks(docs, 'a', TREE)
  OPS.rotatePages(docs, 'a', [0], 1)
  // Saved while still protected; the second half of the test starts from these bytes after 'a' has
  // been decrypted.
  const bytes = docs.get('a').save()
  assert.equal(docs.open('b', bytes, 'open').ownerUnlocked, false)
  assert.deepEqual(OPS.bookmarks(docs, 'b'), TREE)
  assert.match(OPS.extractText(docs, 'b', [0])[0], /Secret/)
  // No unlocking is needed: this document was encrypted while open, and neither the bookmarks nor
  // the rotation may have cost it the owner's rights.
  OPS.decrypt(docs, 'a')
  reopen()
  docs.open('a', bytes, 'open')
  OPS.unlockOwner(docs, 'a', 'open 4711')
  // A change between unlocking and decrypting: if it dropped the owner's rights, the next call
  // would throw.
  OPS.rotatePages(docs, 'a', [0], 1)
  OPS.decrypt(docs, 'a')
  reopen()
  assert.deepEqual(OPS.bookmarks(docs, 'a'), TREE)
})

test('a change of password can be undone', async () => {
  docs.open('a', await makePdf([{}]))
  OPS.encrypt(docs, 'a', '', 'first', -1)
  reopen('first')
  const doc = docs.get('a')
  // Taken while 'first' holds and the owner is unlocked. Restoring must bring that state back
  // without asking for a password.
  const snap = doc.snapshot()
  OPS.encrypt(docs, 'a', 'second', '2nd', -1)
  doc.restore(snap)
  assert.equal(doc.info().ownerUnlocked, true)
})

test('the signed byte range survives all changes, also undone ones', async () => {
  const signed = await makePdf([{}, {}], doc => {
    const { context } = doc
    // Not a real signature: contents and byte range are made up. The test needs only a field that
    // counts as signed, and compares the bytes itself.
    const V = context.obj({
      Type: 'Sig',
      Contents: PDFHexString.of('3000'),
      ByteRange: [0, 1, 2, 3]
    })
    const field = { Type: 'Annot', Subtype: 'Widget', FT: 'Sig', T: PDFString.of('s'), V }
    const widget = context.register(context.obj({ ...field, Rect: [0, 0, 9, 9] }))
    doc.getPage(0).node.addAnnot(widget)
    doc.catalog.set(PDFName.of('AcroForm'), context.obj({ Fields: [widget], SigFlags: 3 }))
  })
  docs.open('a', signed)
  const snap = docs.get('a').snapshot()
  // A change, a save and an undo come before the change that stays, since each of them could
  // replace the bytes that the incremental save must begin with.
  OPS.reorderPages(docs, 'a', [1, 0])
  docs.get('a').save()
  docs.get('a').restore(snap)
  OPS.insertBlank(docs, 'a', 1, 100, 100)
  const saved = docs.get('a').save({ incremental: true })
  // The file as it was opened has to be an exact prefix of the saved one, as a signature covers
  // byte positions.
  assert.deepEqual(saved.subarray(0, signed.length), signed)
  // Two pages and the blank one; the undone reordering doesn't count.
  assert.equal(docs.open('b', saved).pageCount, 3)
})

test('comments and links are removed apart, fields stay', async () => {
  const file = await makePdf([{}, {}], doc => {
    const { context, catalog } = doc
    const [page] = doc.getPages()
    // The position in the list serves as /StructParent, so the four get 0 to 3, the keys under
    // which the parent tree below lists their elements.
    const annots = ['Text', 'Popup', 'Link', 'Highlight'].map((Subtype, StructParent) => {
      const common = { Type: 'Annot', Rect: [9, 9, 50, 50], Contents: PDFString.of('Hush') }
      const annot = context.register(context.obj({ ...common, Subtype, StructParent }))
      page.node.addAnnot(annot)
      return annot
    })
    // The structure tree refers to them, too.
    const root = context.nextRef()
    // Each element holds a reference to its annotation. Taking the annotation off the page alone
    // would leave it reachable from here, and so in the saved file.
    const elements = annots.map(Obj =>
      context.register(context.obj({ S: 'Annot', P: root, K: { Type: 'OBJR', Obj } }))
    )
    const ParentTree = { Nums: elements.flatMap((element, i) => [i, element]) as never }
    context.assign(root, context.obj({ Type: 'StructTreeRoot', K: elements, ParentTree }))
    catalog.set(PDFName.of('StructTreeRoot'), root)
    doc.getForm().createTextField('field').addToPage(page)
  })
  docs.open('a', file)
  // Text, popup and highlight make three; the link is left for the next call.
  assert.equal(OPS.removeAllComments(docs, 'a'), 3)
  assert.equal(OPS.removeLinks(docs, 'a'), 1)
  const bytes = docs.get('a').save()
  // All four annotations have this text, so a single one left anywhere in the file would show.
  assert.ok(!toText(bytes).includes('Hush'))
  docs.open('a', bytes)
  assert.equal(OPS.pageFields(docs, 'a', 0).length, 1)
  // Type 20 is PDFium's number for a widget, the one annotation that the field needs on the page.
  assert.equal(OPS.annots(docs, 'a', 0).filter(({ type }) => type !== 20).length, 0)
})

test('scripts, named destinations and the structure tree are read', async () => {
  const file = await makePdf([{}, {}], doc => {
    const { context, catalog } = doc
    const [first, second] = doc.getPages()
    // Listed with 'b' first, but expected in the order of names. A /Fit destination has no
    // position, so its x and y are null.
    const places = ['b', [second.ref, 'XYZ', 0, 700, null], 'a', [first.ref, 'Fit']]
    const script = { S: 'JavaScript', JS: PDFString.of('app.alert(1)') }
    const named = (list: unknown[]) => ({
      Names: list.map(item => (typeof item === 'string' ? PDFString.of(item) : item)) as never
    })
    const names = { Dests: named(places), JavaScript: named(['start', script]) }
    catalog.set(PDFName.of('Names'), context.obj(names))
    const root = context.nextRef()
    const element = context.register(
      context.obj({
        Type: 'StructElem',
        S: 'Figure',
        P: root,
        Pg: first.ref,
        Alt: PDFString.of('A cat'),
        K: 0
      })
    )
    // Key 0 is the page's /StructParents, set below. The place within the array is the marked
    // content id, so content 0 belongs to the figure.
    const parents = context.obj({ Nums: [0, [element]] })
    context.assign(root, context.obj({ Type: 'StructTreeRoot', K: [element], ParentTree: parents }))
    catalog.set(PDFName.of('StructTreeRoot'), root)
    catalog.set(PDFName.of('MarkInfo'), context.obj({ Marked: true }))
    first.node.set(PDFName.of('StructParents'), context.obj(0))
  })
  docs.open('a', file)
  assert.deepEqual(javascript(docs.get('a')), [{ name: 'start', script: 'app.alert(1)' }])
  assert.deepEqual(OPS.namedDests(docs, 'a'), [
    { name: 'a', page: 0, x: null, y: null },
    { name: 'b', page: 1, x: 0, y: 700 }
  ])
  const [figure, ...others] = OPS.structTree(docs, 'a', 0)
  assert.equal(others.length, 0)
  assert.deepEqual([figure.type, figure.alt, figure.mcid], ['Figure', 'A cat', 0])
  // The second page has no /StructParents and nothing in the tree, and gives an empty list.
  assert.deepEqual(OPS.structTree(docs, 'a', 1), [])
  assert.deepEqual(OPS.signatures(docs, 'a'), [])
})

test('a first comment costs no copy of the file for what is looked up at its opening', async () => {
  const { id } = docs.open('commented', await makePdf([{ text: ['One'] }]))
  const rect = { origin: { x: 50, y: 50 }, size: { width: 20, height: 20 } }
  OPS.createAnnot(docs, id, 0, { type: 1, rect, contents: 'First' })
  assert.deepEqual(OPS.openingFacts(docs, id), {
    loss: null,
    models: false,
    cjk: [],
    pdfa: null
  })
  // The facts must come without a readable copy of the file, even though the new comment has
  // changed the document since it was opened.
  assert.equal(docs.get(id).current, undefined)
})

test('links and bookmarks into other files name the file, and no page of this one', () => {
  // The 0 in /D is a page of the other file. Read as a page of this one, it would give a
  // destination on the first page instead of an action with a path.
  const remote = '/A<</S/GoToR/F(b.pdf)/D[0/Fit]>>'
  // Leads into a file embedded in this one: /R/C says that the target is a child, and /N gives its
  // name.
  const embedded = '/A<</S/GoToE/D[0/Fit]/T<</R/C/N(c.pdf)>>>>'
  const link = '/Type/Annot/Subtype/Link/Rect[0 0 9 9]'
  // Objects are numbered by their place in the list: 5 and 8 are the bookmarks, 6 and 7 the links
  // on the page.
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R/Outlines 4 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Annots[6 0 R 7 0 R]>>',
    '<</Type/Outlines/First 5 0 R/Last 8 0 R/Count 2>>',
    `<</Title(x)/Parent 4 0 R/Next 8 0 R${remote}>>`,
    `<<${link}${remote}>>`,
    `<<${link}${embedded}>>`,
    `<</Title(y)/Parent 4 0 R${embedded}>>`
  ])
  docs.open('a', file)
  // Bookmarks come first, then links, each with the remote file before the embedded one; hence the
  // types 2, 5, 2, 5.
  const targets = [...OPS.bookmarks(docs, 'a'), ...OPS.annots(docs, 'a', 0)]
  assert.deepEqual(
    targets.map(({ target }) => target?.type === 'action' && target.action),
    [
      { type: 2, path: 'b.pdf' },
      { type: 5, path: 'c.pdf' },
      { type: 2, path: 'b.pdf' },
      { type: 5, path: 'c.pdf' }
    ]
  )
})
