import assert from 'node:assert/strict'
import { test } from 'node:test'
import { degrees } from '@cantoo/pdf-lib'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { Doc } from '../../core/document/doc'
import { type OcrResult, resultOf } from './ocr-result'
import { withUnread } from './passed-over'
import type { OcrReply, OcrRequest } from './worker'

const host = startPage()
host.bridge.exists = async () => true

/** How surely each picture is read, in turn. */
let confidences: number[] = []

/** Reads one word, as wide as its picture's ink. */
class FakeWorker {
  onmessage?: (event: { data: OcrReply }) => void
  postMessage(request: OcrRequest) {
    // The first message to a new worker brings its languages and wants no answer.
    if (!('png' in request)) return
    const header = new TextDecoder('latin1').decode(request.png.subarray(0, 30))
    const [, w, h] = /^P5\n(\d+) (\d+)/.exec(header)!.map(Number) as [number, number, number]
    // Answers from within postMessage, which works because recognize sets the reader's call before
    // it posts the picture.
    this.onmessage!({
      data: {
        result: read('anna.lee@post.example', [30, 30, w - 30, h - 30], confidences.shift()!)
      }
    })
  }
  terminate() {}
}
Object.assign(globalThis, { Worker: FakeWorker })

function read(text: string, [x0, y0, x1, y1]: number[], confidence: number): OcrResult {
  const bbox = { x0: x0!, y0: y0!, x1: x1!, y1: y1! }
  // The baseline runs level along the foot of the box: [72, 63, 177, 72] gives one from (72, 72)
  // to (177, 72).
  const line = { words: [{ text, confidence, bbox }], baseline: { ...bbox, y0: bbox.y1 } }
  return resultOf([{ paragraphs: [{ lines: [line] }] }], text)
}

const CASES: [angle: number, confidences: number[], up: number][] = [
  [20, [90], 20],
  // Text on its side is read both ways.
  [90, [90, 10], 90],
  [-90, [10, 90], -90]
]

for (const [angle, sure, up] of CASES)
  test(`an address at ${angle} degrees is read again, and stands where the page has it`, async () => {
    const file = await makePdf([{ text: ['A level line of text'] }], doc => {
      const [x, y] = [300, 400]
      doc.getPage(0).drawText('anna.lee@post.example', { x, y, size: 12, rotate: degrees(angle) })
    })
    const doc = new Doc()
    await doc.open(file)
    // A copy, as the worker shifts numbers off the list and would empty the case's own.
    confidences = [...sure]
    // The level line alone, so the address is ink that no word accounts for.
    const level = read('A level line of text', [72, 63, 177, 72], 95)
    const of = { doc, page: 0, langs: ['eng'], signal: new AbortController().signal }
    const { lines } = await withUnread(of, level, true)
    assert.deepEqual(
      lines.map(({ text }) => text),
      ['A level line of text', 'anna.lee@post.example']
    )
    const [cos, sin] = [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)]
    const [word] = lines[1]!.words
    // The middle of the address is 65 points along its line, and 3 above that.
    const [x, y] = [300 + 65 * cos - 3 * sin, 792 - 400 - 65 * sin - 3 * cos]
    // At 90 degrees the middle should be at x 297 and y 327: PDF's y goes up from the foot of the
    // page, a word's y goes down from the top.
    assert.ok(
      Math.hypot(word!.x + word!.w / 2 - x, word!.y + word!.h / 2 - y) < 4,
      `${word!.x} ${word!.y}`
    )
    const [from, to] = lines[1]!.baseline
    // As y goes down, from.y - to.y is positive for a line that climbs, which gives drawText's
    // sense of the angle.
    const slope = (Math.atan2(from.y - to.y, to.x - from.x) * 180) / Math.PI
    assert.ok(Math.abs(slope - up) < 2, `${slope}`)
  })

test('words that were hardly read make way for what their ink says by itself', async () => {
  const doc = new Doc()
  await doc.open(await makePdf([{ text: ['anna.lee@post.example'] }]))
  confidences = [90]
  // Both have a confidence of 30, so the 90 of the new reading beats them. Its 18 letters are also
  // well over half of their 11.
  const [left, right] = ['Anre', 'Iee·post'].map((text, i) =>
    read(text, [72 + 60 * i, 63, 128 + 60 * i, 72], 30)
  )
  const line = { ...left!.lines[0]!, words: [...left!.words, ...right!.words] }
  // Words and lines share the same word objects, because withUnread looks up replacements by
  // object.
  const hardly = { ...left!, words: line.words, lines: [line] }
  const of = { doc, page: 0, langs: ['eng'], signal: new AbortController().signal }
  const { words } = await withUnread(of, hardly, false)
  assert.deepEqual(
    words.map(({ text }) => text),
    ['anna.lee@post.example']
  )
})
