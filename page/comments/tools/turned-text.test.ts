// Marking words on lines that run in any direction, by dragging over them.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { degrees } from '@cantoo/pdf-lib'
import { drag } from '../../../tests/gestures'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { app } from '../../core/app'
import { box } from '../../core/document/text-geometry'
import { markToRedaction } from '../review/markup-review'
import { chooseTool } from './choose'
import { markSelection } from './markup'

const host = startPage()
await app.init()
// Closing a document changes `app.docs`, so the loop goes over a copy.
after(async () => {
  for (const doc of [...app.docs]) {
    doc.dirty = false
    await app.closeDoc(doc)
  }
})

const LINES = ['before the secret word', 'another line below it']
/**
 * Besides quarter turns there are real slants, and 2 degrees, which is almost level but not quite.
 */
const ANGLES = [0, 90, 180, 270, 30, 45, 2]

/** Two lines that run at an angle, on a page that is turned, too. */
async function openLines(angle: number, rotate: number) {
  // Each pair of angles has its own path, as the documents stay open until all tests are over.
  const path = `/${angle} ${rotate}.pdf`
  const [cos, sin] = [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)]
  const pdf = await makePdf([{ size: [400, 400], rotate }], made => {
    // Each line starts 60 points before the page's middle, measured along its own direction, and
    // the second lies 14 points below the first as the reader sees it. At 0 degrees they start at
    // 140, 200 and 140, 186; at 90 degrees at 200, 140 and 214, 140.
    for (const [row, line] of LINES.entries())
      made.getPage(0).drawText(line, {
        x: 200 - 60 * cos + 14 * row * sin,
        y: 200 - 60 * sin - 14 * row * cos,
        size: 12,
        rotate: degrees(angle)
      })
  })
  host.files.set(path, pdf)
  return (await app.openPath(path))!
}

for (const angle of ANGLES)
  for (const rotate of [0, 90])
    test(`a word at ${angle} degrees is redacted whole and alone, on a page turned by ${rotate}`, async () => {
      const doc = await openLines(angle, rotate)
      const text = await doc.text(0)
      const middleOf = (i: number): [number, number] => {
        const { x, y, w, h } = box(text, i)
        return [x + w / 2, y + h / 2]
      }
      const start = text.chars.join('').indexOf('secret')
      const [from, to] = [middleOf(start), middleOf(start + 5)]
      // From within the first letter to within the last, just beyond their middles.
      const beyond = (a: number, b: number) => b + (b - a) / 20
      // For middles at 100 and 130 the drag runs from 98.5 to 131.5. Each entry holds the start
      // and the end on one axis, so the points below take one number from both.
      const ends = [0, 1].map(axis => [beyond(to[axis], from[axis]), beyond(from[axis], to[axis])])
      await chooseTool('redact')
      await drag(doc, [
        [ends[0][0], ends[1][0]],
        [ends[0][1], ends[1][1]]
      ])
      const [mark, ...more] = await doc.annots(0)
      // One mark with one rectangle: the word must not be split into pieces, nor the neighbouring
      // line be touched.
      assert.deepEqual([more.length, mark.contents, mark.segmentRects?.length], [0, 'secret', 1])
      await doc.engine.call('redact', doc.id, [0])
      const [left] = await doc.engine.call('extractText', doc.id, [0])
      // An upright rectangle around a slanted word would also cover parts of the words next to it,
      // so all the others must survive the redaction.
      assert.deepEqual(left.split(/\s+/), ['before', 'the', 'word', ...LINES[1].split(' ')])
    })

test('a slanted highlight becomes a redaction mark of the same words', async () => {
  const doc = await openLines(30, 0)
  const text = await doc.text(0)
  const start = text.chars.join('').indexOf('secret')
  // The end is exclusive: six letters from `start`.
  doc.sel = { kind: 'text', page: 0, start, end: start + 6 }
  const highlight = await markSelection(doc, 'highlight')
  // `markToRedaction` works on the selection, which must change from the words to the new
  // highlight first.
  doc.sel = { kind: 'annots', page: 0, ids: [highlight!.id] }
  await markToRedaction(doc)
  await doc.engine.call('redact', doc.id, [0])
  const [left] = await doc.engine.call('extractText', doc.id, [0])
  assert.deepEqual(left.split(/\s+/), ['before', 'the', 'word', ...LINES[1].split(' ')])
})
