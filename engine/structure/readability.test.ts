/*
 * Runs the readability operation on small PDFs drawn from content streams, one page per case, and
 * compares the page numbers it reports. The first test covers pale text, the second pages that are
 * only a picture.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { drawnPdf } from '../../tests/drawn-page'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()

const gray = (value: number) => `${value / 255} g`
const text = (size: number, color: string) => `${color} BT /F1 ${size} Tf 20 100 Td (Words) Tj ET`

/**
 * A case's position is its page number. Size 18 needs only 3 to 1, and size 6 under the threefold
 * matrix also counts as 18. A gray of 149 stays just below 3 to 1 on white.
 */
const PALE: [name: string, content: string, isPale: boolean][] = [
  ['a gray of 4.48 to 1', text(12, gray(119)), true],
  ['a gray of 4.54 to 1', text(12, gray(118)), false],
  ['the paler gray in large letters', text(18, gray(119)), false],
  ['a gray that is pale at any size', text(40, gray(149)), true],
  ['letters made large by the matrix', `q 3 0 0 3 0 0 cm ${text(6, gray(119))} Q`, false],
  ['invisible words', `3 Tr ${text(12, gray(200))}`, false],
  ['white letters on a dark box', `0 0 0.4 rg 0 80 400 60 re f ${text(12, gray(255))}`, false],
  ['white letters on a yellow box', `1 1 0 rg 0 80 400 60 re f ${text(12, gray(255))}`, true]
]

test('pale text is found by its contrast', async () => {
  docs.open('a', await drawnPdf(...PALE.map(([, content]) => ({ content }))))
  const { pale } = await OPS.readability(docs, 'a')
  assert.deepEqual(
    PALE.filter((_, page) => pale.includes(page)).map(([name]) => name),
    PALE.filter(([, , isPale]) => isPale).map(([name]) => name)
  )
})

// Invisible words, drawn in mode 3, keep the second page out; the third picture has half the first
// one's area.
test('a scan is only a picture of text until its words were recognised', async () => {
  const scan = 'q 400 0 0 300 0 0 cm /Photo Do Q'
  const pages = [scan, `${scan} 3 Tr ${text(12, gray(0))}`, 'q 200 0 0 300 0 0 cm /Photo Do Q', '']
  docs.open('a', await drawnPdf(...pages.map(content => ({ content }))))
  assert.deepEqual((await OPS.readability(docs, 'a')).scanned, [0])
})
