// Puts edited and new text on the page. These functions call the engine: run them inside a `change`.

import { hasRightToLeft } from '../../../common/bidi'
import { groupBy } from '../../../common/group-by'
import { SCRIPT_RISE, SCRIPT_SIZE } from '../../../common/text-metrics'
import type { PageObject, TypesetRun, TypesetSpec } from '../../../engine/content/content-types'
import type { PageRewriting } from '../../../engine/editing/block-editing'
import type { BlockChange, BlockSource, MissingText } from '../../../engine/editing/editing-types'
import type { SystemFontFace } from '../../../host/contract'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { pageBlocks } from '../blocks/blocks'
import type { ContentBlock } from '../blocks/grouping'
import { MAX_STACK_WORDS, wordsOf } from '../blocks/line-breaks'
import type { BlockLine } from '../blocks/lines'
import { STD_FAMS, stdFont, stdName } from '../blocks/standard-fonts'
import { systemFonts, useFace } from '../fonts/fonts'
import { matchPdfFont, pickFace } from '../fonts/matching'
import { faceAsWide } from '../fonts/same-widths'
import { noteCompounds } from './compounds'
import { mergeRuns, type RichRun } from './rich-runs'
import {
  ASCENT,
  editorWidth,
  layoutKey,
  OWN_FONTS,
  roomsFor,
  runsOf,
  type TextEdit
} from './text-edit'

const isEntryInRow = (line: BlockLine) =>
  line.isRow ||
  (line.inRow && !line.soft && (wordsOf(line) <= MAX_STACK_WORDS || !/\p{L}/u.test(line.text)))

export async function sourceOf(
  doc: Doc,
  page: number,
  { lines, ks, align, rtl, pushed, measure }: ContentBlock
): Promise<BlockSource> {
  await noteCompounds(doc, page, lines)
  const own = lines.map(({ ks, bars, bullet, soft, joined, compound, isRow }) => ({
    ks,
    bars,
    bullet,
    soft,
    joined,
    compound,
    isRow
  }))
  const single = !own.length || app.settings.editByLine
  const inRows = lines.length > 1 && lines.every(isEntryInRow)
  return {
    lines: own.length ? own : [{ ks, bars: [] }],
    align,
    rtl,
    inRows,
    single,
    pushed,
    measure
  }
}

/** A text block's words and looks as they are typed. Fails when the block can't be changed faithfully. */
export async function blockRuns(doc: Doc, page: number, block: ContentBlock): Promise<RichRun[]> {
  return mergeRuns(
    await doc.engine.call('readBlock', doc.id, page, await sourceOf(doc, page, block))
  )
}

const SERIF_FAMILY =
  /times|serif|georgia|cambria|garamond|book|palatino|roman|minion|century|constantia|charter|baskerville|caslon|didot|bodoni/i

function stdFamilyOf(face: SystemFontFace | null): string {
  if (face?.mono) return 'Courier'
  return face && SERIF_FAMILY.test(face.family) && !/sans/i.test(face.family)
    ? 'Times'
    : 'Helvetica'
}

interface FontChoice extends Pick<TypesetRun, 'face' | 'font'> {
  /** Whether it only is similar to the font that is wanted. */
  isSimilar?: boolean
}

/** The font for text in a family. */
async function chooseFont(
  doc: Doc,
  family: string,
  { bold, italic }: { bold: boolean; italic: boolean }
): Promise<FontChoice> {
  if (STD_FAMS.includes(family)) return { font: stdName(family, bold, italic) }
  const face = pickFace(await systemFonts(), family, bold, italic)
  return {
    face: (face && (await useFace(doc, face))) ?? undefined,
    font: stdName(stdFamilyOf(face), bold, italic)
  }
}

/** The font for text that is to look like an object's. */
async function fontLike(doc: Doc, like: PageObject, one: MissingText): Promise<FontChoice> {
  const { bold, italic } = one
  const faces = await systemFonts()
  const named = matchPdfFont(faces, like.font ?? '', like.family ?? '', bold, italic)
  const face = named ?? (await faceAsWide(faces, like, one))
  const name = face && (await useFace(doc, face))
  return {
    face: name ?? undefined,
    font: stdFont({ ...like, bold, italic }),
    isSimilar: !named || !name
  }
}

/** In ems. */
const SPACES: Record<string, number> = { Courier: 0.6, Times: 0.25, Helvetica: 0.278 }

async function replacementFor(family: string): Promise<BlockChange['replacesFont']> {
  if (family === OWN_FONTS) return undefined
  const face = pickFace(await systemFonts(), family, false, false)
  return { space: SPACES[STD_FAMS.includes(family) ? family : stdFamilyOf(face)] }
}

/** With what the block's surroundings and the new font say. */
async function completed(
  doc: Doc,
  page: number,
  block: ContentBlock,
  wanted: BlockChange,
  family: string
): Promise<BlockChange> {
  const rooms = block.fixed ? {} : await roomsFor(doc, page, block)
  const { texts, columns, tables } = await pageBlocks(doc, page)
  const cellEnd = block.lines[0]?.part?.end
  return {
    texts,
    columns,
    tables,
    cellEnd,
    ...wanted,
    ...rooms,
    replacesFont: await replacementFor(family)
  }
}

/**
 * Changes a text block; returns the words for which a similar font had to stand in. The keys of later
 * objects may shift, so change the blocks of one page with `changeBlocks`.
 */
export async function changeBlock(
  doc: Doc,
  page: number,
  block: ContentBlock,
  wanted: BlockChange,
  family = OWN_FONTS
): Promise<string[]> {
  const { engine, id } = doc
  const source = await sourceOf(doc, page, block)
  const change = await completed(doc, page, block, wanted, family)
  const { missing, grid } = await engine.call('missingText', id, page, source, change)
  if (!missing.length) {
    await engine.call('rewriteBlock', id, page, source, change)
    return []
  }
  const objects = await engine.call('objects', id, page)
  const fonts = await Promise.all(
    missing.map(one =>
      family === OWN_FONTS ? fontLike(doc, objects[one.k]!, one) : chooseFont(doc, family, one)
    )
  )
  const runs = missing.map(({ text }, i) => {
    const { face, font } = fonts[i]!
    return { face, font, text: i ? `\n${text}` : text }
  })
  const { lineWidths, words } = await engine.call('typeset', id, page, { ...grid, runs })
  await engine.call('rewriteBlock', id, page, source, change, {
    first: objects.length,
    widths: lineWidths
  })
  // Nobody expects a Latin font to have Arabic or Chinese letters, or to stay the same in bold.
  const isSurprise = ({ text, k, bold, italic }: MissingText, i: number) =>
    family === OWN_FONTS &&
    // An installed font of that name may lack the letters, too.
    (fonts[i]!.isSimilar || words.some(word => text.includes(word))) &&
    bold === !!objects[k].bold &&
    italic === !!objects[k].italic &&
    /^[^\u0590-\u1dff\u2e80-\uffff]+$/.test(text)
  return [...new Set(missing.filter(isSurprise).map(({ word }) => word))]
}

export interface PageChanges {
  page: number
  /** The page's objects from before the first change, by which the blocks name theirs. */
  before: PageObject[]
  changes: [ContentBlock, BlockChange][]
}

/** Changes several text blocks of one page, whose keys are those from before the first change. */
export async function changeBlocks(
  doc: Doc,
  page: number,
  changes: PageChanges['changes'],
  family = OWN_FONTS
): Promise<string[]> {
  if (changes.length === 1) return changeBlock(doc, page, ...changes[0], family)
  const { objs: before } = await pageBlocks(doc, page)
  return changePages(doc, [{ page, before, changes }], family)
}

/** The same on many pages, which costs the engine little more. */
export async function changePages(
  doc: Doc,
  pages: PageChanges[],
  family = OWN_FONTS
): Promise<string[]> {
  const { engine, id } = doc
  const rewritings: PageRewriting[] = []
  for (const { page, changes } of pages) {
    const edits: PageRewriting['edits'] = []
    for (const [block, wanted] of changes)
      edits.push({
        source: await sourceOf(doc, page, block),
        change: await completed(doc, page, block, wanted, family)
      })
    rewritings.push({ page, edits })
  }
  const words: string[] = []
  // Some need another font, which is set on the page first.
  for (const [i, left] of (await engine.call('rewriteBlocks', id, rewritings)).entries())
    for (const at of left) {
      const { page, before, changes } = pages[i]
      const [block, change] = changes[at]
      const now = await engine.call('objects', id, page)
      const current = findAgain(block, before, now, shiftOf(block, before, now))
      // The page's known texts name their objects by the keys from before.
      words.push(...(await changeBlock(doc, page, current, { texts: [], ...change }, family)))
    }
  return [...new Set(words)]
}

/**
 * Gives a block new words; every word keeps the look of the one it replaces. Make `text` from `blockRuns`:
 * the block's own `text` is only good for searching, with guessed spaces and in visual order.
 */
export function setBlockText(
  doc: Doc,
  page: number,
  block: ContentBlock,
  text: string
): Promise<string[]> {
  return changeBlock(doc, page, block, { runs: [{ text }] })
}

/** How far down a block has moved to make room for others: most of its texts tell. One may stand in others as well. */
function shiftOf({ ks }: ContentBlock, before: PageObject[], now: PageObject[]): number {
  const lookOf = ({ text, font, box }: PageObject) => [text, font, Math.round(box.x)].join()
  const alike = groupBy(now, lookOf)
  const shifts = ks.flatMap(k => {
    const { y } = before[k]!.box
    return (alike.get(lookOf(before[k]!)) ?? []).map(one => one.box.y - y)
  })
  const found = [...groupBy(shifts, shift => Math.round(10 * shift)).values()]
  found.sort((a, b) => b.length - a.length || Math.abs(a[0]!) - Math.abs(b[0]!))
  return found[0]?.[0] ?? 0
}

/** The block with the keys that its objects have `now`, so far `down`. Fails when one of them has changed. */
export function findAgain(
  block: ContentBlock,
  before: PageObject[],
  now: PageObject[],
  down = 0
): ContentBlock {
  const taken = new Set<number>()
  const keys = new Map<number, number>()
  for (const k of block.ks) {
    const { type, font, box: old } = before[k]
    const box = { ...old, y: old.y + down }
    const isSame = (other?: PageObject) =>
      other?.type === type &&
      other.font === font &&
      !taken.has(other.k) &&
      (['x', 'y', 'w', 'h'] as const).every(side => Math.abs(other.box[side] - box[side]) < 0.02)
    const found = isSame(now[k]) ? now[k] : now.find(isSame)
    if (!found) throw new Error('That text is no longer on the page.')
    taken.add(found.k)
    keys.set(k, found.k)
  }
  const renumber = (ks: number[]) => ks.map(k => keys.get(k)!)
  const lines = block.lines.map(line => ({
    ...line,
    ks: renumber(line.ks),
    bars: renumber(line.bars),
    bullet: line.bullet && renumber(line.bullet)
  }))
  return { ...block, ks: renumber(block.ks), lines }
}

/** What an edit of a block asks of the engine: its runs, and what was changed for the whole text. */
export function changeFromEdit(edit: TextEdit): BlockChange {
  const change: BlockChange = { runs: runsOf(edit) }
  for (const key of ['align', 'lead', 'paraSpace', 'tracking', 'indent'] as const)
    if (edit.touched[key]) change[key] = edit[key]
  const { lines } = edit
  // What is written breaks where the editor has shown it.
  if (lines?.key === layoutKey(edit)) change.breaks = lines.breaks
  return change
}

function richToRuns(doc: Doc, edit: TextEdit): Promise<TypesetRun[]> {
  const family = edit.family === OWN_FONTS ? STD_FAMS[0] : edit.family
  return Promise.all(
    runsOf(edit).map(async run => {
      const { text, color, size, script, underline, strike } = run
      return {
        text,
        color,
        size: script ? size * SCRIPT_SIZE : size,
        rise: script ? size * SCRIPT_RISE[script] : 0,
        underline,
        strike,
        tracking: edit.tracking,
        ...(await chooseFont(doc, family, run))
      }
    })
  )
}

/** How new text is typeset. */
export async function specFromEdit(doc: Doc, edit: TextEdit): Promise<TypesetSpec> {
  const { box, size, lead, align, color, paraSpace, indent } = edit
  // Text that isn't flush left is aligned in the editor as it is shown, not in all the room it could take.
  const isFlushLeft = !align && !hasRightToLeft(edit.text)
  const width = edit.grow && !isFlushLeft ? editorWidth(edit) : edit.wrapW
  const runs = await richToRuns(doc, edit)
  return {
    x: box.x,
    y: box.y + ASCENT * size,
    width,
    size,
    lead,
    align,
    color,
    paraSpace,
    indent,
    runs
  }
}

export function noteSubstitution(words: string[]): void {
  if (!words.length) return
  const named =
    words
      .slice(0, 3)
      .map(word => `“${word}”`)
      .join(', ') + (words.length > 3 ? '…' : '')
  const those = words.length === 1 ? 'that word' : 'those words'
  app.toast(
    `This PDF's copy of the font does not have every letter of ${named}, and the font is not installed on this computer, so a similar font was used for ${those}. To make the text match, pick one font for the whole block.`,
    'info',
    undefined,
    9000
  )
}
