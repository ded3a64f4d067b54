import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFString } from '@cantoo/pdf-lib'
import { FREE_TEXT, NOTE } from '../../common/annot-subtypes'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { Annot } from '../types'

const docs = await startDocuments()
let opened = 0
const open = (bytes: Uint8Array) => docs.open(`doc${opened++}`, bytes).id
const save = (id: string) => docs.get(id).save()
const texts = (id: string) => OPS.allComments(docs, id).map(({ contents }) => contents)
const day = (date: number) => new Date(Date.UTC(2026, 4, date))

function reword(id: string, contents: string, date: number, of = (_: Annot) => true): void {
  const comment = OPS.allComments(docs, id).find(of)!
  const changed = { ...comment, contents, modified: day(date) }
  OPS.updateAnnot(docs, id, comment.pageIndex, changed)
}

async function withComment(type = NOTE): Promise<Uint8Array> {
  const id = open(await makePdf([{}]))
  const rect = { origin: { x: 50, y: 50 }, size: { width: 90, height: 20 } }
  OPS.createAnnot(docs, id, 0, { type, rect, author: 'Ann', created: day(1), modified: day(1) })
  reword(id, 'First', 1)
  return save(id)
}

type Rewording = [text: string, date: number]
const REWORDINGS: [here: Rewording[], there: Rewording[], result: string[], changed: number][] = [
  [[], [['Newer', 5]], ['Newer'], 1],
  [
    [],
    [
      ['Second', 3],
      ['Third', 5]
    ],
    ['Third'],
    1
  ],
  [[['Newer', 5]], [], ['Newer'], 0],
  // Both have changed it, whoever was later.
  [[['Here', 7]], [['There', 5]], ['Here', 'There'], 0],
  [[['Here', 3]], [['There', 5]], ['Here', 'There'], 0],
  // Somebody who deletes his words takes nobody else's away.
  [[], [['', 5]], ['First'], 0]
]

for (const [here, there, result, changed] of REWORDINGS)
  test(`a comment that is ${JSON.stringify(here)} here and ${JSON.stringify(there)} in a copy`, async () => {
    const sent = await withComment()
    const [id, copy] = [open(sent), open(sent)]
    for (const [text, date] of here) reword(id, text, date)
    for (const [text, date] of there) reword(copy, text, date)
    const arrived = await OPS.mergeComments(docs, id, save(copy))
    assert.deepEqual([texts(id), arrived.changed], [result, changed])
    const again = await OPS.mergeComments(docs, id, save(copy))
    assert.deepEqual([again.added, again.changed], [0, 0])
  })

test('the other version of a comment goes on by itself', async () => {
  const sent = await withComment()
  const [id, copy] = [open(sent), open(sent)]
  reword(id, 'Here', 3)
  for (const [date, text] of ['There', 'There again'].entries()) {
    reword(copy, text, 4 + date)
    await OPS.mergeComments(docs, id, save(copy))
  }
  assert.deepEqual(texts(id), ['Here', 'There again'])
})

test('a comment that was only moved here takes a text that was written before', async () => {
  const sent = await withComment()
  const [id, copy] = [open(sent), open(sent)]
  const [note] = OPS.allComments(docs, id)
  const rect = { ...note.rect, origin: { x: 200, y: 200 } }
  OPS.updateAnnot(docs, id, 0, { ...note, rect, modified: day(9) })
  reword(copy, 'Newer', 5)
  await OPS.mergeComments(docs, id, save(copy))
  assert.deepEqual(texts(id), ['Newer'])
})

test('a comment that was drawn anew in the copy looks so here, and one that was moved here stays', async () => {
  const sent = await withComment()
  const [id, copy] = [open(sent), open(sent)]
  const change = (of: string, more: Partial<Annot>, date: number) => {
    const [note] = OPS.allComments(docs, of)
    OPS.updateAnnot(docs, of, 0, { ...note, ...more, modified: day(date) })
  }
  const rectAt = (x: number) => ({ origin: { x, y: 300 }, size: { width: 20, height: 20 } })
  const state = () => OPS.allComments(docs, id).map(it => [it.strokeColor, it.rect.origin.x])
  change(copy, { strokeColor: '#ff0000', color: '#ff0000' }, 5)
  await OPS.mergeComments(docs, id, save(copy))
  assert.deepEqual(state(), [['#ff0000', 50]])
  change(id, { rect: rectAt(200) }, 9)
  change(copy, { rect: rectAt(400) }, 7)
  await OPS.mergeComments(docs, id, save(copy))
  assert.deepEqual(state(), [['#ff0000', 200]])
})

test('a reworded comment shows its new text, and keeps its replies', async () => {
  const sent = await withComment(FREE_TEXT)
  const [id, copy] = [open(sent), open(sent)]
  const [{ id: box, rect }] = OPS.allComments(docs, id)
  OPS.createAnnot(docs, id, 0, { type: NOTE, rect, inReplyToId: box, contents: 'Why?' })
  reword(copy, 'A wholly different text', 5)
  const { xfdf } = OPS.exportXfdf(docs, copy, 'a.pdf')
  const pixels = (of: string) => OPS.render(docs, of, 0, { scale: 1, annots: true }).data
  const imported = await OPS.importComments(docs, id, new TextEncoder().encode(xfdf))
  assert.deepEqual(imported, { added: 0, changed: 1, skipped: 0 })
  const [, reply] = OPS.allComments(docs, id)
  assert.equal(reply.inReplyToId, box)
  OPS.removeAnnot(docs, id, 0, reply)
  const shown = pixels(copy)
  // XFDF rounds where a comment is.
  assert.ok(pixels(id).every((value, i) => Math.abs(value - shown[i]) < 24))
})

/** Other programs' notes, which know nothing of earlier texts. */
const foreign = (...notes: Record<string, string>[]) =>
  makePdf([{}], doc => {
    for (const note of notes) {
      const entries = Object.entries(note).map(([key, text]) => [key, PDFString.of(text)])
      const about = { Type: 'Annot', Subtype: 'Text', Rect: [5, 5, 25, 25] }
      const dict = doc.context.obj({ ...about, ...Object.fromEntries(entries) })
      doc.getPage(0).node.addAnnot(doc.context.register(dict))
    }
  })

const MADE = { T: 'User', CreationDate: 'D:20260501100000Z', M: 'D:20260501100000Z' }
const FOREIGN: [
  name: string,
  here: Record<string, string>,
  there: Record<string, string>,
  result: string[]
][] = [
  ['reworded', { NM: '1' }, { NM: '1', M: 'D:20260502' }, ['there']],
  ['reworded, without names', {}, { M: 'D:20260502' }, ['there']],
  ['older', { NM: 'a-b-c', M: 'D:20260503' }, { NM: 'a-b-c' }, ['here']],
  [
    'changed by both',
    { NM: 'a', M: 'D:20260503' },
    { NM: 'a', M: 'D:20260504' },
    ['here', 'there']
  ],
  ['reworded, without a date', { NM: 'a' }, { NM: 'a', M: '' }, ['here', 'there']],
  ["another user's first", { NM: '1' }, { NM: '1', CreationDate: 'D:20260502' }, ['here', 'there']],
  [
    'the same in local time',
    { NM: '1' },
    { NM: '1', CreationDate: "D:20260501120000+02'00'", M: 'D:20260502' },
    ['there']
  ]
]

for (const [name, here, there, result] of FOREIGN)
  test(`notes of programs that number them: ${name}`, async () => {
    const id = open(await foreign({ ...MADE, ...here, Contents: 'here' }))
    const copy = await foreign({ ...MADE, ...there, Contents: 'there' })
    await OPS.mergeComments(docs, id, copy)
    assert.deepEqual(texts(id), result)
    const { added, changed } = await OPS.mergeComments(docs, id, copy)
    assert.deepEqual([added, changed], [0, 0])
  })

test('a second user with the same name and numbers can reword what he has sent', async () => {
  const id = open(await foreign({ ...MADE, NM: '1', Contents: 'here' }))
  const other = { ...MADE, NM: '1', CreationDate: 'D:20260502' }
  await OPS.mergeComments(docs, id, await foreign({ ...other, M: 'D:20260502', Contents: 'there' }))
  await OPS.mergeComments(docs, id, await foreign({ ...other, M: 'D:20260503', Contents: 'newer' }))
  assert.deepEqual(texts(id), ['here', 'newer'])
})
