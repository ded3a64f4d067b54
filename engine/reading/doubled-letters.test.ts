import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { StandardFonts } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

const TEXT = 'All bookkeepers still call 555 0147'

test('a line with a shadow, whose letters are drawn one by one, reads once', async () => {
  const bytes = await makePdf([{}], async pdf => {
    const font = await pdf.embedFont(StandardFonts.Helvetica)
    for (const shift of [0.8, 0])
      for (const [i, letter] of [...TEXT].entries()) {
        const x = 80 + shift + font.widthOfTextAtSize(TEXT.slice(0, i), 10)
        pdf.getPage(0).drawText(letter, { x, y: 400 - shift, size: 10, font })
      }
  })
  docs.open('doc', bytes)
  assert.equal(OPS.pageText(docs, 'doc', 0).chars.join(''), TEXT)
})

test('a line with a shadow that is drawn in other pieces is told of as unreadable', async () => {
  const bytes = await makePdf([{}], async pdf => {
    const font = await pdf.embedFont(StandardFonts.Helvetica)
    const draw = (pieces: string[], shift: number) => {
      let x = 80 + shift
      for (const piece of pieces) {
        pdf.getPage(0).drawText(piece, { x, y: 400 - shift, size: 10, font })
        x += font.widthOfTextAtSize(piece, 10)
      }
    }
    draw(['All bookkeepers st', 'ill call'], 0.8)
    draw(['All bookkeepers still', ' call'], 0)
  })
  docs.open('doc', bytes)
  const { chars, unreadable } = OPS.pageText(docs, 'doc', 0)
  assert.ok(unreadable, chars.join(''))
})
