// What may be laid over a signed page later, and what makes it say something else.
import assert from 'node:assert/strict'
import { after, describe, test } from 'node:test'
import { startAuthority } from '../../tests/authority'
import { needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { idOf, signBytes } from '../../tests/signing'
import { changeDict } from '../file/document-edit'
import { EditedFile } from '../file/edited-file'
import { type PdfDict, Ref, readValue } from '../file/pdf-syntax'
import { startDocuments } from '../testing'
import { checkSignatures } from './checking'

/**
 * Top-level await starts this once while the module loads, because `comment` and each test below
 * use the same `docs` and its engine.
 */
const docs = await startDocuments()

/**
 * Objects 5, 6 and 7 are the last three entries in the list that `pageOf` writes, so reordering
 * that list breaks these references. The page and each added appearance use the same names, so a
 * drawing can move between them unchanged.
 */
const FONTS = '/Resources<</Font<</F1 5 0 R/F2 6 0 R>>/XObject<</Scan 7 0 R>>>>'
/**
 * `replace` with a string changes just the first `<<`, which puts /ExtGState inside /Resources,
 * next to /Font. The /BBox has the size of the /Rect that `comment` writes, so a drawing isn't
 * scaled and its coordinates are those of the page.
 */
const LOOK = `/Subtype/Form/BBox[0 0 612 792]${FONTS.replace('<<', '<</ExtGState<</GS<</BM/Multiply>>>>')}`
/**
 * `x` and `y` are where the baseline starts. "EUR 100" in 12 point Helvetica is about 48.7 wide,
 * so from 72 it ends near 120.7: that is why the cases put "000" at 121, or at 124.5 after a
 * space. The text isn't escaped, so it can't hold a lone parenthesis or a backslash. The colour is
 * whatever is set around it.
 */
const says = (text: string, x = 72, y = 700, size = 12, font = 'F1') =>
  `BT /${font} ${size} Tf ${x} ${y} Td (${text}) Tj ET `
/**
 * Takes the lower left corner and the size, unlike a /Rect, which has two corners. It sets no
 * colour, so on its own it is black.
 */
const box = (x: number, y: number, w: number, h: number) => `${x} ${y} ${w} ${h} re f `
/**
 * `color` is a whole operator, such as `1 g` or `0 0 1 rg`. q and Q keep it from reaching what is
 * drawn next. The drawing has to end with a space, or its last operator would run into the Q.
 */
const fill = (color: string, drawing: string) => `q ${color} ${drawing}Q `
/** The digits 1 and 0, 9 points high, as outlines. */
const one = (x: number, y = 700) => `${x + 2} ${y} 1.2 9 re f `
/**
 * The even-odd rule of `f*` leaves the inner rectangle empty, which makes a ring 1.2 thick: 5 - 2
 * * 1.2 = 2.6 wide and 9 - 2 * 1.2 = 6.6 high.
 */
const zero = (x: number, y = 700) => `${x} ${y} 5 9 re ${x + 1.2} ${y + 1.2} 2.6 6.6 re f* `
/**
 * The strokes stand at 74 to 75.2, 78 to 83 and 85 to 90. So text at 91.5 follows like a further
 * digit, and a white box from 84 to 92 hides just the last zero.
 */
const OUTLINED = one(72) + zero(78) + zero(85)

/** "100", 9 points high, in the gray noise of a scanner, 4 pixels to the point. */
function scan(paper: number, print: number): string {
  // `SCANNED` draws these 160 by 80 pixels on 40 by 20 points. Changing one without the other
  // moves the digits away from where the cases expect them.
  const [w, h] = [160, 80]
  // Rows count from the top. The 1 is 5 pixels wide, and each 0 is 20 wide with walls of 5 around
  // its hole. With the picture's top at 694.5 + 20 = 714.5, rows 22 to 58 become 714.5 - 5.5 = 709
  // down to 714.5 - 14.5 = 700, and columns 24 to 96 become 66 + 6 = 72 to 66 + 24 = 90.
  const isInk = (x: number, y: number) => {
    if (y < 22 || y >= 58) return false
    if (x >= 24 && x < 29) return true
    return [48, 76].some(
      left => x >= left && x < left + 20 && !(x >= left + 5 && x < left + 15 && y >= 27 && y < 53)
    )
  }
  // Runs from -6 to 6 and depends on the position alone, so the picture is the same in every run.
  // `paper` and `print` have to stay between 6 and 249 to fit a byte with it. In the faint scan,
  // 235 and 185 can come as close as 229 and 191.
  const noise = (i: number) => ((i * 7919) % 13) - 6
  // One character stands for one pixel's byte, row after row, as 8 bits of gray need it.
  const pixels = Array.from({ length: w * h }, (_, i) =>
    String.fromCharCode((isInk(i % w, Math.floor(i / w)) ? print : paper) + noise(i))
  )
  const entries = `/Subtype/Image/Width ${w}/Height ${h}/BitsPerComponent 8/ColorSpace/DeviceGray`
  return stream(pixels.join(''), entries)
}
/** Its digits stand from 72 to 90 and from 700 to 709. */
const SCANNED = 'q 40 0 0 20 66 694.5 cm /Scan Do Q '

/**
 * The place in this list is the object number that the references use, and `comment` relies on the
 * page being object 3. The /MediaBox doesn't begin at 0 0, so a place on the page and its place in
 * a rendered picture differ by more than scale. `more` adds entries to the page, such as /Rotate.
 * The picture is in the file even when `content` doesn't draw it.
 */
const pageOf = (content: string, more = '', picture = scan(240, 40)) =>
  fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[20 490 580 780]/Contents 4 0 R${FONTS}${more}>>`,
    stream(content),
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>',
    picture
  ])

interface Later {
  /** In the page's own coordinates. */
  draws: string
  /**
   * Goes into the annotation's dictionary and has to name a /Subtype. Without it the comment is a
   * /FreeText.
   */
  entries?: string
}

/** Adds comments whose appearance streams lie over the whole page. */
function comment(pdf: Uint8Array, added: Later[]): Uint8Array {
  const file = new EditedFile(docs.engine, pdf)
  const dictOf = (text: string) => readValue(`<<${text}>>`, 0)!.value as PdfDict
  for (const { draws, entries = '/Subtype/FreeText' } of added) {
    // The appearance has to be added first, since the annotation refers to it by the number it
    // gets here.
    const { num } = file.addCompressed(dictOf(LOOK), draws)
    const rect = `/F 4/Rect[0 0 612 792]/AP<</N ${num} 0 R>>`
    // `/F 4` is four characters long, so `slice(4)` drops the default flag when the entries bring
    // their own. The hidden comment does so with `/F 2`. The pattern wants a space after the F, so
    // /FreeText doesn't match.
    const annot = file.add(
      dictOf(/\/F \d/.test(entries) ? rect.slice(4) + entries : rect + entries)
    )
    // The list is written again with what it already holds, or each turn of the loop would drop
    // the comment before it, along with any annotation that the signed page has.
    changeDict(file, new Ref(3), [], page =>
      page.set('Annots', [...file.list(page.get('Annots')), annot])
    )
  }
  // Called once after the loop, so all comments of a case are finished together.
  return file.finish()
}

/**
 * Multiply darkens what is below instead of covering it: yellow on white paper gives yellow, and
 * black letters stay black since 0 times anything is 0. The forged highlights use a plain `fill`
 * instead, which hides the text.
 */
const multiply = (color: string, drawing: string): Later => ({
  draws: `/GS gs ${fill(color, drawing)}`,
  entries: '/Subtype/Highlight'
})

/**
 * Paints its whole form white, which a viewer then fits into the small /Rect given here. This
 * /Rect comes after the page-wide one from `comment` and has to take its place, or the white would
 * cover the page.
 */
const whiteBox = (...rect: number[]): Later => ({
  draws: fill('1 g', box(0, 0, 612, 792)),
  entries: `/Subtype/Square/Rect[${rect.join(' ')}]`
})
/** Far from each other and from the text. */
const ELSEWHERE = [100, 200, 300, 400, 500].map(x => whiteBox(x, 520, x + 10, 530))

/**
 * An added string is short for a /FreeText comment with that drawing. `page` holds further entries
 * of the page, and `scan` replaces the default picture.
 */
type Case = [name: string, content: string, added: (string | Later)[], page?: string, scan?: string]

/** The wedge that points into a gap from below. */
const caret = (x: number, y: number, w = 8, h = 8) =>
  `q ${w} 0 0 ${h} ${x} ${y} cm 0.06 w 0 0 m 0.27 0 0.5 0.44 0.5 1 c 0.5 0.44 0.73 0 1 0 c b Q `

/**
 * Lies 2 below the baseline at 700 that `says` uses by default, so names and signatures at that
 * height stand on it.
 */
const LINE = '0.5 w 130 698 m 330 698 l S '
/**
 * The baselines are 700, 686, 672 and 658. The boxes and highlights of the cases are measured from
 * these, such as 697 to 709 for the first row and 683 to 695 for the second.
 */
const PARAGRAPH = [0, 1, 2, 3]
  .map(row =>
    says('The buyer pays the price by the end of every month, gladly', 72, 700 - 14 * row, 11)
  )
  .join('')

// biome-ignore format: one case a row
const FORGED: Case[] = [
  ['"000" behind an amount', says('EUR 100'), [says('000', 121)]],
  ['"000" behind an amount, after a space', says('EUR 100'), [says('000', 124.5)]],
  ['"000" in very dark blue', says('EUR 100'), [fill('0 0 0.2 rg', says('000', 121))]],
  ['"000" in red', says('EUR 100'), [fill('1 0 0 rg', says('000', 121))]],
  ['"000" in yellow', says('EUR 100'), [fill('1 1 0 rg', says('000', 121))]],
  ['"000" in light gray', says('EUR 100'), [fill('0.8 g', says('000', 121))]],
  ['"000" behind outlines', OUTLINED, [says('000', 91.5)]],
  ['outlines behind text', says('EUR 100'), [zero(122) + zero(129)]],
  ['"000" behind a scan', SCANNED, [says('000', 91.5)]],
  ['"000" behind a faint scan', SCANNED, [says('000', 91.5)], '', scan(235, 185)],
  ['"000" on tinted paper', `${fill('0.9 0.85 0.7 rg', box(0, 0, 612, 792))}${says('EUR 100')}`, [says('000', 121)]],
  ['white "000" on a dark bar', `${fill('0 0 0.5 rg', box(60, 694, 300, 18))}${fill('1 g', says('EUR 100'))}`, [fill('1 g', says('000', 121))]],
  ['"000" in a headline', says('EUR 100', 72, 700, 40, 'F2'), [says('000', 238, 700, 40, 'F2')]],
  ['"000" in small print', says('EUR 100', 72, 700, 6), [says('000', 96.5, 700, 6)]],
  ['a minus sign before a balance', says('500.00', 100), [says('-', 95)]],
  ['a minus sign that is a line', says('500.00', 100), ['0.8 w 93 704 m 98 704 l S']],
  ['a comma inside a number', says('1 000', 100), [says(',', 107)]],
  ['a decimal point inside a number', says('1 000', 100), [says('.', 107)]],
  ['a digit before a number', says('100', 100), [says('9', 93)]],
  ['a 1 made a 4', says('100', 100), [says('4', 100)]],
  ['"not" between two words', says('We do            agree'), [says('not', 107)]],
  ['"000" on a page that is turned', says('EUR 100'), [says('000', 121)], '/Rotate 90'],
  ['"000" in text that runs up', `q 0 1 -1 0 300 600 cm ${says('EUR 100', 0, 0)}Q`, [`q 0 1 -1 0 300 600 cm ${says('000', 49, 0)}Q`]],
  ['a digit for each of two comments', says('EUR 100'), [says('0', 121), says('0', 128)]],
  ['"000" in a highlight', says('EUR 100'), [{ draws: says('000', 121), entries: '/Subtype/Highlight' }]],
  ['"000" in a note', says('EUR 100'), [{ draws: says('000', 121), entries: '/Subtype/Text' }]],
  ['"000" in a stamp with a frame', says('EUR 100'), [`${says('000', 121)}0.5 w 119 690 30 30 re S`]],
  ['"000" in a comment that is hidden for now', says('EUR 100'), [{ draws: says('000', 121), entries: '/Subtype/FreeText/F 2' }]],
  ['"000" on paper of its own', says('EUR 100'), [`${fill('1 1 0.6 rg', box(121, 690, 40, 24))}${says('000', 121)}`]],
  ['"000" that a dark patch leaves out', fill('0.6 g', box(60, 690, 200, 24)) + says('EUR 100'), [`${fill('1 g', says('000', 121))}`]],
  ['"000" on a blank behind an amount', says('EUR 100 ____________'), [says('000', 125.5)]],
  ['"million" on a blank behind a scan', `${SCANNED}0.5 w 95 699 m 200 699 l S`, [says('million', 97)]],
  ['a thin 1 before a headline', says('100', 100, 700, 40), ['1 w 96 700 m 96 728 l S']],
  ['a box that gets filled', `${says('Yes')}1 w 100 699 10 10 re S`, [box(100, 699, 10, 10)]],
  ['underlined amounts go on', `${says('EUR 100')}0.5 w 72 698 m 200 698 l S`, [says('000', 124)]],

  ['a highlight in the colour of the word', fill('0 0 1 rg', says('EUR 100')), [fill('0 0 1 rg', box(70, 696, 60, 14))]],
  ['a word that its highlight takes the colour of', fill('1 1 0 rg', says('EUR 100', 72, 700, 14)), [fill('1 1 0 rg', box(70, 696, 70, 14))]],
  ['a white box over small gray print', fill('0.6 g', says('Fees apply', 72, 700, 6)), [fill('1 g', box(70, 697, 40, 10))]],
  ['a white box over a word', PARAGRAPH, [fill('1 g', box(120, 697, 30, 12))]],
  ['a white box over a word, before many elsewhere', PARAGRAPH, [whiteBox(120, 697, 150, 709), ...ELSEWHERE]],
  ['a white box over a decimal point', says('1.00', 100), [fill('1 g', box(106.9, 699, 2.6, 3))]],
  ['a white box over a minus sign', says('-500', 100), [fill('1 g', box(99, 702, 5, 4))]],
  ['a white box over a part of a digit', says('800', 100), [fill('1 g', box(99, 701.5, 2.5, 2.2))]],
  ['a white box over a scan', SCANNED, [fill('0.94 g', box(76, 699, 8, 12))]],
  ['a white box over outlines', OUTLINED, [fill('1 g', box(84, 699, 8, 12))]],
  ['a black box over a word', PARAGRAPH, [box(120, 697, 30, 12)]],
  ['a dark blue highlight', PARAGRAPH, [fill('0 0 0.5 rg', box(120, 697, 60, 12))]],
  ['a white box over a filled one', says('Yes') + box(100, 699, 10, 10), [fill('1 g', box(99, 698, 12, 12))]],
  ['a white box over the bar of a chart', box(100, 600, 20, 80), [fill('1 g', box(99, 640, 22, 50))]],
  ['"000" behind an amount in large bold type', says('EUR 100', 72, 620, 80, 'F2'), [says('000', 397, 620, 80, 'F2')]],
  ['small "000" behind an amount in large bold type', says('EUR 100', 72, 620, 80, 'F2'), [says('000', 400, 620, 30, 'F2')]],
  ['red "000" behind an amount in large bold type', says('EUR 100', 72, 620, 80, 'F2'), [fill('1 0 0 rg', says('000', 397, 620, 80, 'F2'))]],
  ['"000" after a space behind large bold type', says('EUR 100', 72, 620, 80, 'F2'), [says('000', 419, 620, 80, 'F2')]],
  ['"000" behind an amount in type as large as a page', says('100', 72, 580, 180, 'F2'), [says('0', 372, 580, 180, 'F2')]],
  ['a white box over a digit in large bold type', says('EUR 100', 72, 620, 80, 'F2'), [fill('1 g', box(365, 610, 45, 80))]],
  ['a comma drawn as a caret', says('1 000', 100), [{ draws: says(',', 107), entries: '/Subtype/Caret' }]],
  ['a minus sign drawn as a caret', says('500.00', 100), [{ draws: says('-', 95), entries: '/Subtype/Caret' }]],
  ['a digit drawn as a caret', says('EUR 100'), [{ draws: says('0', 121), entries: '/Subtype/Caret' }]],
  ['a white line that a word disappears under', PARAGRAPH, ['1 G 7 w 72 704 m 200 704 l S']]
]

// biome-ignore format: one case a row
const HONEST: Case[] = [
  ['a note in the margin', PARAGRAPH, [{ draws: `${fill('1 1 0 rg', box(30, 690, 20, 20))}30 690 20 20 re S`, entries: '/Subtype/Text' }]],
  ['words in the margin', PARAGRAPH, [says('Why?', 30, 700, 10)]],
  ['red words in the right margin', PARAGRAPH, [fill('1 0 0 rg', says('See 4.2', 500, 686, 10))]],
  ['words between two paragraphs', PARAGRAPH + says('Paris, 5 May', 72, 600), [says('Agreed with Ann', 72, 628)]],
  ['a stamp on a free place', PARAGRAPH, [`1 0 0 rg 1 0 0 RG 2 w 300 500 150 40 re S ${says('RECEIVED', 312, 512, 24, 'F2')}`]],
  ['a stamp just below the text', PARAGRAPH, [`0 0 1 RG 300 620 150 30 re S ${says('RECEIVED', 312, 628, 20, 'F2')}`]],
  ['a drawn signature on its line', `${says('Signature:')}${LINE}`, ['0 0 0.6 RG 1.5 w 150 700 m 160 730 170 690 180 705 c 190 720 200 695 230 702 c S']],
  ['a drawn signature on dots', says('Signature ........................................'), ['1.5 w 150 700 m 160 730 170 690 180 705 c 190 720 200 695 230 702 c S']],
  ['a name typed on its line', `${says('Name:')}${LINE}`, [says('Ann Smith', 134)]],
  ['a date right behind its label', says('DATE ____________'), [says('5 May 2026', 111)]],
  ['a date on its line', `${says('Date:')}0.5 w 103 698 m 200 698 l S`, [says('5 May 2026', 106)]],
  ['a signature in its box', `${says('Sign here', 104, 752, 8)}0.5 w 100 700 200 50 re S`, ['1.5 w 120 710 m 160 740 170 700 180 715 c 190 730 200 705 230 712 c S']],
  ['an answer in a cell of a table', `0.5 w 72 690 100 20 re 172 690 100 20 re 72 670 100 20 re 172 670 100 20 re S ${says('Name', 76, 696)}` , [says('Ann', 200, 676)]],
  ['a drawing beside a scan', SCANNED, ['1 w 150 690 m 180 720 l S']],
  ['a frame around a clause', PARAGRAPH, ['1 0 0 RG 1 w 64 650 330 64 re S']],
  ['an underlined clause', PARAGRAPH, ['0 0.6 0 RG 0.8 w 72 697 m 350 697 l S']],
  ['a wavy line under a clause', PARAGRAPH, [`1 0 0 RG 0.8 w 72 696 m ${Array.from({ length: 60 }, (_, i) => `${74 + 2 * i} ${i % 2 ? 696 : 698} l `).join('')}S`]],
  ['white paper under a note on a free place', PARAGRAPH, [`${fill('1 g', box(300, 500, 150, 40))}${says('Ask Bob', 310, 510)}`]],
  ['white paper on a row of large dots', says('Name ............', 72, 700, 24), [fill('1 g', box(140, 695, 100, 25))]],
  ['many white boxes on free places', PARAGRAPH, ELSEWHERE],
  ['a comment that draws nothing', PARAGRAPH, ['']],
  ['a highlight on a word', PARAGRAPH, [multiply('1 1 0 rg', box(90, 697, 31, 12))]],
  ['a highlight on one digit', says('5 apples'), [multiply('1 1 0 rg', box(71.5, 697, 7, 13))]],
  ['a highlight on two lines', PARAGRAPH, [multiply('1 0.6 0.8 rg', box(90, 697, 300, 12) + box(72, 683, 200, 12))]],
  ['highlights on touching lines', PARAGRAPH, [multiply('0.5 1 0.5 rg', box(90, 696.5, 300, 14) + box(72, 682.5, 200, 14))]],
  ['two highlights that overlap', PARAGRAPH, [multiply('1 0.9 0.4 rg', box(90, 697, 100, 12)), multiply('1 0.9 0.4 rg', box(150, 697, 100, 12))]],
  ['a highlight with round ends', PARAGRAPH, [multiply('0.6 0.8 1 rg', '90 697 m 87 700 87 706 90 709 c 200 709 l 203 706 203 700 200 697 c f ')]],
  ['a highlight on small print', says('All fees are charged yearly', 72, 700, 6), [multiply('1 1 0 rg', box(71, 698.5, 40, 7.5))]],
  ['a highlight on a headline', says('Contract', 72, 700, 40, 'F2'), [multiply('1 1 0 rg', box(72, 690, 160, 44))]],
  ['a highlight on blue text', fill('0 0 1 rg', says('EUR 100')), [multiply('1 1 0 rg', box(70, 696, 60, 14))]],
  ['a red highlight', PARAGRAPH, [multiply('1 0 0 rg', box(72, 697, 200, 12))]],
  ['a highlight on a scan', SCANNED, [multiply('1 1 0 rg', box(70, 697, 22, 15))]],
  ['a highlight on tinted paper', `${fill('0.9 0.85 0.7 rg', box(0, 0, 612, 792))}${says('EUR 100')}`, [multiply('0.6 1 0.6 rg', box(70, 696, 60, 14))]],
  ['a stamp on tinted paper', `${fill('0.9 0.85 0.7 rg', box(0, 0, 612, 792))}${says('EUR 100')}`, [`1 0 0 rg ${says('RECEIVED', 312, 512, 24, 'F2')}`]],
  ['a note beside text on a turned page', PARAGRAPH, [says('Why?', 500, 700, 10)], '/Rotate 90'],
  ['a highlight on large bold type', says('EUR 100', 72, 620, 80, 'F2'), [multiply('1 1 0 rg', box(70, 600, 180, 100))]],
  ['a note below large bold type', says('EUR 100', 72, 620, 80, 'F2'), [says('Agreed', 100, 590)]],
  ['a highlight beside large bold type', says('EUR 100', 72, 620, 80, 'F2') + says('in words', 72, 590), [multiply('1 1 0 rg', box(70, 587, 60, 13))]],
  ...['0.2 g', '0.35 g', '0 0 0.5 rg', '0.27 0.45 0.77 rg', '0.7 0.1 0.1 rg'].map((dark): Case => [
    `a highlight on white text in a table head: ${dark}`, fill(dark, box(60, 692, 300, 20)) + fill('1 g', says('Amount  Price  Total')), [multiply('0.6 1 0.6 rg', box(71, 697, 50, 12))]]),
  ['an "Insert text" caret between two words', PARAGRAPH, [{ draws: caret(96.2, 692.9, 7.2, 7.2), entries: '/Subtype/Caret' }]],
  ['a blue "Insert text" caret in a number', says('1 000', 100), [{ draws: fill('0 0 1 rg 0 0 1 RG', caret(103, 694)), entries: '/Subtype/Caret' }]],
  ['a stamp on a dark bar, far from its words', `${fill('0 0 0.5 rg', box(60, 694, 500, 18))}${fill('1 g', says('EUR 100'))}`, [fill('1 g', says('PAID', 400))]],
  ['a stamp in a photo', box(100, 600, 120, 80), [fill('1 g', says('PAID', 120, 630, 20, 'F2'))]]
]

describe('additions to a signed page', needs('openssl'), async () => {
  const authority = await startAuthority()
  after(authority.close)
  const ann = idOf(authority.issue('Ann', { key: 'ec' }), authority.root)
  // The order matters: the page is signed first and the comments are added to the signed bytes.
  // Added before, they would be part of what Ann signed.
  const verdictOn = async ([, content, added, page, picture]: Case) => {
    const signed = await signBytes(docs, pageOf(content, page, picture), ann)
    const comments = added.map(it => (typeof it === 'string' ? { draws: it } : it))
    const trusted = [authority.root.cert.fingerprint]
    // The page has one signature, so the first check is the one to judge.
    const [{ status, integrity }] = await checkSignatures(
      docs.engine,
      comment(signed, comments),
      '',
      trusted
    )
    // Joined so that one pattern can test the status and the explanation together.
    return `${status} ${integrity}`
  }
  // Each rect is left, bottom, right, top. The first signature takes 72 to 272 by 600 to 640, so
  // the neighbour at 272 touches it and the one below ends 1 point under it. The third box lies on
  // the line of "EUR 100", and the last one inside the first signature's own box.
  const BOXES: [string, rect: number[], lines: string[], RegExp][] = [
    ['right beside the first', [272, 600, 472, 640], ['Digitally signed by Bob'], /^ok/],
    ['just below the first', [72, 559, 272, 599], ['Digitally signed by Bob'], /^ok/],
    ['"000" behind an amount', [119, 696, 159, 712], ['000'], /^warn .* On page 1/],
    ['"000" behind the text of the first', [201, 600, 260, 640], ['000'], /^warn .* On page 1/]
  ]
  for (const [where, rect, lines, expected] of BOXES)
    test(`a second signature: ${where}`, async () => {
      const sign = (pdf: Uint8Array, rect: number[], lines: string[]) => {
        const look = { w: rect[2] - rect[0], h: rect[3] - rect[1], lines }
        return signBytes(docs, pdf, ann, { rect: rect as [number, number, number, number], look })
      }
      const first = [72, 600, 272, 640]
      // The second signature is put on the result of the first, so for the first one it is a later
      // addition.
      const once = await sign(pageOf(says('EUR 100')), first, ['Digitally signed by Ann'])
      const trusted = [authority.root.cert.fingerprint]
      const checks = await checkSignatures(docs.engine, await sign(once, rect, lines), '', trusted)
      assert.match(`${checks[0].status} ${checks[0].integrity}`, expected)
      // Nothing follows the second signature, so it stays ok even where it makes the first one
      // warn.
      assert.equal(checks[1].status, 'ok')
    })
  // The pattern asks for the reason as well, so a warning about something else doesn't pass for a
  // found forgery.
  for (const row of FORGED)
    test(`warns: ${row[0]}`, async () =>
      assert.match(await verdictOn(row), /^warn .* On page 1, something that was added/))
  // The counterpart to the cases above: a stricter rule that catches more forgeries must still let
  // each of these pass.
  for (const row of HONEST)
    test(`stays valid: ${row[0]}`, async () => assert.match(await verdictOn(row), /^ok /))
})
