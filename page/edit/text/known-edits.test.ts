// Everyday edits on small papers: the words change, and the rest of the page stays as it is.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { rightOf } from '../../../common/rects'
import { drawnPdf } from '../../../tests/drawn-page'
import { startPage } from '../../../tests/page'
import { Doc } from '../../core/document/doc'
import { pageBlocks } from '../blocks/blocks'
import { runText } from './rich-runs'
import { blockRuns, changeBlock } from './set-text'

// An empty list here keeps whatever the bridge would give for fonts out of the results.
startPage().bridge.fonts = async () => []
const doc = new Doc()

/** A paragraph at a place from the upper left, with "|" where its lines end; one with a right edge ends there. */
type Shown = [text: string, x: number, y: number, right?: number]

/**
 * Counts texts, not lines: one with "|" still moves the next down by only 12, onto its own second
 * line. Texts of several lines therefore come last or get a stack of their own, as in the entries
 * below.
 */
const stack = (x: number, y: number, ...texts: string[]): Shown[] =>
  texts.map((text, i) => [text, x, y + 12 * i])

/** What a figure is wide in Helvetica. */
const widthOf = (text: string) =>
  10 * Array.from(text).reduce((sum, char) => sum + (/\d/.test(char) ? 0.556 : 0.278), 0)

/**
 * The x of a figure is a mere 0, since its right edge places it: 260 for the first and 320 for the
 * second.
 */
const row = (y: number, name: string, ...figures: string[]): Shown[] => [
  [name, 20, y],
  ...figures.map((text, i): Shown => [text, 0, y, 260 + 60 * i])
]

/**
 * All four lines have 26 characters, so their ends don't tell them from a full paragraph. Each is
 * a text of its own, so an edit exempts just its own line from the checks.
 */
const MINUTES = stack(
  20,
  40,
  'Date: Tuesday, 10 February',
  'Present: Ms Clarke, Mr Osm',
  'Chair: Ms Patel, as always',
  'Place: Room 3 at Town Hall'
)
/**
 * The second and third lines have 37 and 35 characters, the others at most 25.
 */
const UNEVEN_MINUTES = stack(
  20,
  40,
  'Date: 14 May 2027',
  'Place: Community centre, 12 Mill Lane',
  'Present: Ed Fox, Georgina Whitcombe',
  'Chair: Ian Ray',
  'Next meeting: 25 December'
)
const PROSE = stack(
  20,
  110,
  'The association ended the year with a surplus, and the board thanked all|of its members for that. The next meeting is in April.'
)
/**
 * Lines within an entry are 12 apart, but entries 16: the first ends at 52 and the next begins at
 * 68.
 */
const ENTRIES: Shown[] = [
  ...stack(20, 40, '2001 to 2004'),
  ...stack(120, 40, 'Clerk in the accounts department of a|large company'),
  ...stack(20, 68, '2004 to 2009'),
  ...stack(120, 68, 'Head of the town library'),
  ...stack(20, 84, '2009 to 2012'),
  ...stack(120, 84, 'Trainee')
]
const PRICES = [
  ...row(40, 'Paint', '4', '12.50'),
  ...row(58, 'Brushes', '12', '107.00'),
  ...row(76, 'Ladder', '1', '1085.40')
]
const ADDRESS = stack(20, 40, 'Ann Smith', '12 High Street', 'Springfield')

// biome-ignore format: one case a row
const EDITS: [name: string, page: Shown[], from: string, to: string, edge?: 'left' | 'right'][] = [
  ['a name in minutes whose lines are equally long', [...MINUTES, ...PROSE], 'Mr Osm', 'Ms Oldershaw-Hargreaves'],
  ['a chair in minutes gets shorter', [...MINUTES, ...PROSE], 'Patel, as always', 'Lee'],
  ['a place in minutes of which two lines end together', [...UNEVEN_MINUTES, ...PROSE], 'Lane', 'responsibilities'],
  ['a word in the paragraph below them', [...MINUTES, ...PROSE], 'surplus', 'small loss'],
  ['an entry of two lines gets one', ENTRIES, ' in the accounts department of a large company', ''],
  ['an entry of one line gets two', ENTRIES, 'Head of the town library', 'Head of the town library, which has four branches and two buses'],
  ['a span of years', ENTRIES, '2004 to 2009', '2004 to 2010'],
  ['a longer price', PRICES, '107.00', '10107.00', 'right'],
  ['a shorter price', PRICES, '1085.40', '85.40', 'right'],
  ['a count', PRICES, '12', '1', 'right'],
  ['the name of an article', PRICES, 'Brushes', 'Brushes and rollers'],
  ['the street of an address', [...ADDRESS, ...PROSE], 'High Street', 'Station Road, second floor', 'left'],
  ['a date at the right', [...ADDRESS, ['1 May', 0, 90, 340], ...PROSE], '1 May', '21 September', 'right']
]

const textOf = (text?: string) => text?.replaceAll('\0', '').trim()

for (const [name, page, from, to, edge] of EDITS)
  test(`only the words of the edit change: ${name}`, async () => {
    // PDF counts y from the bottom, so a place 40 below the top of this page of 300 is drawn at
    // 260.
    const content = page.flatMap(([text, x, y, right]) =>
      text.split('|').map((line, i) => {
        // "12.50" is 25.02 wide, so with its right edge at 320 it begins at 294.98.
        const left = right === undefined ? x : right - widthOf(text)
        return `BT /F1 10 Tf ${left} ${300 - y - 12 * i} Td (${line}) Tj ET`
      })
    )
    // The words to change may run over a line end, as "of a|large company" does, so "|" counts as
    // a space in the search. The lines are then kept as drawn, to be compared with the objects of
    // the page.
    const own = page.find(([text]) => text.replaceAll('|', ' ').includes(from))![0].split('|')
    await doc.open(await drawnPdf({ content: content.join(' ') }))
    // All cases share one Doc, so this has to come before the page is read, and again after the
    // change.
    doc.invalidate('all')
    const { blocks, objs: before } = await pageBlocks(doc, 0)
    for (const block of blocks) {
      const text = runText(await blockRuns(doc, 0, block))
      if (!text.includes(from)) continue
      await changeBlock(doc, 0, block, {
        runs: [{ text: text.replace(from, to) }]
      })
      doc.invalidate('all')
      const { objs, blocks: now } = await pageBlocks(doc, 0)
      // How far each row has moved, by its baseline before the edit.
      const steps = new Map<number, number>()
      for (const { text, base } of before) {
        if (own.includes(text!)) continue
        // The x must be exactly the same, while y may differ: text below an edit may move down or
        // up, but not sideways.
        const same = objs.find(
          one => textOf(one.text) === textOf(text) && one.base![0] === base![0]
        )
        assert.ok(same, `“${text}” is gone or has moved aside`)
        const step = same.base![1] - base![1]
        // The first object of a row sets its step, and the others must follow within 0.1. So a
        // year and the entry beside it stay level, though rows may move by different amounts.
        assert.ok(Math.abs((steps.get(base![1]) ?? step) - step) < 0.1, `“${text}” left its row`)
        steps.set(base![1], step)
      }
      // Every text includes an empty string, so after a deletion the word that is left of the
      // entry is looked for.
      const changed = now.find(one => one.text.includes(to || 'Clerk'))
      assert.ok(changed, `“${to}” is there`)
      // From "107.00" to "10107.00" the text grows by two digits, or 11.12 points, all of which
      // must go to the left.
      if (edge === 'right') assert.ok(Math.abs(rightOf(changed.box) - rightOf(block.box)) < 0.5)
      if (edge === 'left') assert.ok(Math.abs(changed.box.x - block.box.x) < 0.5)
      return
    }
    assert.fail(`“${from}” is in no block`)
  })
