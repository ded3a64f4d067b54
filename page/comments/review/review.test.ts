import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import '../../window/features'
import {
  CARET,
  FREE_TEXT,
  HIGHLIGHT,
  NOTE,
  REDACTION,
  STRIKEOUT
} from '../../../common/annot-subtypes'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import type { Doc } from '../../core/document/doc'
import { box } from '../../core/document/text-geometry'
import { fromE, toE } from '../../core/util'
import { addBookmarkFromSelection } from '../../viewer/panes/new-bookmark'
import { copyComments, paste } from '../clipboard'
import { exportCommentTable, measurementRows } from '../exchange/comment-tables'
import { filtersOf, listed, type SortKey } from '../pane/listing'
import { annotBase, selectComment } from '../records'
import { storeText } from '../tools/comment-typing'
import { readThreads, reply, setMarked, setStatus, threadsOf } from './threads'

const { files, bridge, expectError } = startPage()
await app.init()

let answers: unknown[] = []
app.dialog = async () => answers.shift() as never
const said = () => app.toasts.at(-1)?.text

let doc: Doc
beforeEach(async () => {
  for (const open of [...app.docs]) await app.closeDoc(open, false)
  files.set('/home/a.pdf', await makePdf([{ text: ['The first line', 'and the second'] }, {}]))
  doc = (await app.openPath('/home/a.pdf'))!
  answers = []
  bridge.saveDialog = async ({ defaultPath }) => defaultPath!
  bridge.readClipboard = async () => ({})
})

function addNote(contents: string, more: Partial<Annot> = {}, page = 0): Promise<Annot> {
  return doc.addAnnot(page, annotBase(NOTE, { x: 30, y: 40, w: 20, h: 20 }, { contents, ...more }))
}

async function discussed(): Promise<Annot> {
  const note = await addNote('=1+1\nsecond line', { subject: 'Approved' })
  answers = ['Fine', ' ']
  await reply(doc, 0, note)
  await reply(doc, 0, note)
  await setStatus(doc, 0, note, 'Rejected')
  await setStatus(doc, 0, note, 'Accepted')
  await setMarked(doc, 0, note, true)
  return note
}

test('deleting a comment takes its whole thread, and undo brings it back', async () => {
  const note = await discussed()
  const [{ replies }] = await readThreads(doc)
  await setMarked(doc, 0, replies[0], true)
  await doc.deleteAnnots(0, [note])
  assert.deepEqual(await doc.annots(0), [])
  await doc.undo()
  const [back] = await readThreads(doc)
  assert.deepEqual([back.replies.length, back.status, back.ticked], [1, 'Accepted', true])
})

test('a reply that is still being typed is saved with the document that closes', async () => {
  const note = await addNote('Why?')
  const { dialog } = app
  app.dialog = async (name, props) => {
    if (name === 'ask') return 0 as never
    const { onText } = props as { onText(text: string): void }
    onText('Because')
    await app.closeDoc(doc)
    return null
  }
  await reply(doc, 0, note)
  app.dialog = dialog
  const [{ replies }] = await readThreads((await app.openPath('/home/a.pdf'))!)
  assert.deepEqual(
    replies.map(({ contents }) => contents),
    ['Because']
  )
})

test('the table as CSV and as text', async () => {
  await discussed()
  const written = async (kind: 'csv' | 'txt') =>
    new TextDecoder().decode(files.get((await exportCommentTable(doc, kind))!))
  assert.match(
    await written('csv'),
    /\r\n1,Note \(Approved\),Jane Doe,.*,"'=1\+1\nsecond line",,Accepted,yes,Jane Doe: Fine,#ffff00\r\n$/
  )
  assert.match(
    await written('txt'),
    /^Comments on a.pdf\r\n\r\nPage 1 · .* · Accepted\r\n {2}=1\+1\r\n {2}second line\r\n {2}Replies: Jane Doe: Fine\r\n$/
  )
  assert.equal(said(), 'Saved 1 comment in a comments.txt.')
})

test('measurements are known by their record or their subject', async () => {
  await addNote('plain')
  await addNote('Count 1', { subject: 'Count' }, 1)
  await addNote('3 ft\nnorth\nwall', { custom: { measure: 'distance' } })
  const rows = (await measurementRows(doc)).slice(1).map(row => [...row.slice(0, 3), row[5]])
  assert.deepEqual(rows, [
    ['1', 'Distance', '3 ft', 'north wall'],
    ['2', 'Count', 'Count 1', '']
  ])
})

test("summary and highlights carry the page's words, and a stranger's markup only as text", async () => {
  const lines = [toE({ x: 94, y: 58, w: 200, h: 18 }), toE({ x: 70, y: 77, w: 24, h: 17 })]
  const about = { segmentRects: lines, contents: '<img src=x>', strokeColor: '#00ff00' }
  await addNote('later page', {}, 1)
  await doc.addAnnot(0, annotBase(HIGHLIGHT, fromE(lines[0]), about))
  const printed: string[] = []
  bridge.htmlToPdf = async ({ html }) => {
    printed.push(html!)
    return makePdf([{}])
  }
  await run('highlights-collect')
  assert.equal(app.doc!.name, 'Highlights - a.pdf')
  assert.match(printed[0], /<p>first line and<\/p>.*&lt;img/)
  app.setActive(0)
  await run('comments-summary')
  assert.match(printed[1], /2 comments.*Page 1.*&lt;img.*Page 2.*later page/)
})

test('a replacement is one comment, which can become a redaction mark over the same words', async () => {
  doc.sel = { kind: 'text', page: 0, start: 4, end: 9 }
  answers = ['last']
  await run('replace-text')
  const types = async () => (await doc.annots(0)).map(({ type }) => type)
  assert.deepEqual(await types(), [STRIKEOUT, CARET])
  const [{ comment, replies }] = await readThreads(doc)
  assert.deepEqual([comment.contents, replies], ['last', []])
  await run('mark-to-redact')
  assert.deepEqual(await types(), [REDACTION])
  const [mark] = await doc.annots(0)
  assert.deepEqual([mark.contents, mark.segmentRects], ['first', comment.segmentRects])
})

test('an import that brings nothing, or fails, leaves no undo step', async () => {
  await discussed()
  await run('comments-export')
  files.set('/home/broken.xfdf', new Uint8Array(9))
  const steps = doc.undoStack.length
  expectError(/That file has no comments in it/)
  const notices = {
    'a comments': 'No new comments in that file.',
    broken: 'That file has no comments in it.'
  }
  for (const [name, notice] of Object.entries(notices)) {
    bridge.openDialog = async () => [`/home/${name}.xfdf`]
    await run('comments-import')
    assert.deepEqual([said(), doc.undoStack.length], [notice, steps])
  }
})

test('a comment that its reviewer has reworded gets the newer text, as one step', async () => {
  await addNote('First', { modified: new Date(2024, 0, 1) })
  files.set('/home/copy.pdf', await doc.engine.call('save', doc.id))
  const copy = (await app.openPath('/home/copy.pdf'))!
  const [comment] = await copy.annots(0)
  await storeText(copy, comment, 'Second')
  files.set('/home/copy.pdf', await copy.engine.call('save', copy.id))
  app.setActive(0)
  bridge.openDialog = async () => ['/home/copy.pdf']
  await run('comments-merge')
  const texts = async () => (await doc.annots(0)).map(({ contents }) => contents)
  assert.deepEqual([said(), await texts()], ['Updated 1 comment that had changed.', ['Second']])
  await doc.undo()
  assert.deepEqual(await texts(), ['First'])
})

test('paste takes what was copied last: a comment, or text from another program', async () => {
  await paste(doc)
  assert.equal(said(), 'There is nothing to paste.')
  selectComment(doc, 0, (await addNote('mine')).id)
  await copyComments(doc)
  await paste(doc, { page: 1, x: 200, y: 300 })
  bridge.readClipboard = async () => ({ text: 'a\r\nb\r\nc' })
  await paste(doc, { page: 1, x: 400, y: 100 })
  assert.deepEqual(
    (await doc.annots(1)).map(({ contents, rect }) => [contents, fromE(rect)]),
    [
      ['mine', { x: 200, y: 300, w: 20, h: 20 }],
      ['a\nb\nc', { x: 400, y: 100, w: 202, h: 51 }]
    ]
  )
})

const record = (id: string, day: number, more: Partial<Annot>): Annot => ({
  ...annotBase(NOTE, { x: 0, y: 0, w: 1, h: 1 }),
  id,
  pageIndex: 0,
  modified: new Date(2024, 0, day),
  ...more
})
const THREADS = threadsOf([
  record('c', 1, { pageIndex: 1, author: 'ann', type: HIGHLIGHT, custom: { quote: 'Clause' } }),
  record('a', 2, { author: 'Ben', color: '#FF0000' }),
  record('b', 3, { author: '' }),
  record('newer', 9, { inReplyToId: 'a', state: 'Completed' }),
  record('older', 8, { inReplyToId: 'a', state: 'Accepted', stateModel: 'Review' }),
  record('tick', 8, { inReplyToId: 'b', state: 'Marked', stateModel: 'Marked' }),
  record('reply', 8, { inReplyToId: 'b', contents: 'Which clause?' })
])

const LISTS: [filter: string, search: string, SortKey, string][] = [
  ['all', '', 'page', 'abc'],
  ['all', '', 'date', 'bac'],
  ['all', '', 'author', 'bca'],
  ['open', '', 'page', 'bc'],
  ['ticked', '', 'page', 'b'],
  ['status:Completed', '', 'page', 'a'],
  ['status:None', '', 'type', 'bc'],
  ['color:#ff0000', '', 'page', 'a'],
  ['author:ann', '', 'page', 'c'],
  ['all', 'CLAUSE', 'page', 'bc']
]

for (const [filter, search, sort, ids] of LISTS)
  test(`the pane lists ${ids} for ${filter} "${search}" by ${sort}`, () => {
    assert.ok(filtersOf(THREADS).some(([key]) => key === filter))
    assert.equal(
      listed(THREADS, filter, search, sort)
        .map(({ comment }) => comment.id)
        .join(''),
      ids
    )
  })

test('a state that answers an earlier state is the present one', async () => {
  const note = await addNote('Why?')
  await setStatus(doc, 0, note, 'Rejected')
  const [{ records }] = await readThreads(doc)
  await setStatus(doc, 0, records[0], 'Completed')
  assert.equal((await readThreads(doc))[0].status, 'Completed')
})

test('a text box grows for text that is typed in the pane or in its note', async () => {
  const look = { fontFamily: 4, fontSize: 12, fontColor: '#000000', textAlign: 0, verticalAlign: 0 }
  const textBox = await doc.addAnnot(0, annotBase(FREE_TEXT, { x: 9, y: 9, w: 90, h: 20 }, look))
  await storeText(doc, textBox, 'One\nTwo\nThree\nFour')
  assert.ok((await doc.annots(0))[0].rect.size.height > 4 * 12)
})

test('selected words become a bookmark at their height', async () => {
  doc.sel = { kind: 'text', page: 0, start: 19, end: 4 }
  await addBookmarkFromSelection(doc)
  const [{ title, target }] = await doc.engine.call('bookmarks', doc.id)
  const top = doc.pages[0].h - box(await doc.text(0), 4).y
  assert.equal(title, 'first line and')
  assert.ok(target?.type === 'destination' && Math.abs(target.destination.view[1] - top) < 0.1)
})
