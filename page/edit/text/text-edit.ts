// The record of a text that is being edited in place or added, and the font that shows it on screen.

import { hasRightToLeft, isRightToLeft } from '../../../common/bidi'
import { friendlyFont } from '../../../common/font-names'
import { markerOf } from '../../../common/list-markers'
import { median } from '../../../common/median'
import { rightOf, unionRects } from '../../../common/rects'
import { DEFAULT_LEAD } from '../../../common/text-metrics'
import type { PageObject } from '../../../engine/content/content-types'
import type { BlockChange, BlockSpacing } from '../../../engine/editing/editing-types'
import type { Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import type { Typing } from '../../core/document/typing'
import { clamp } from '../../core/util'
import { cachedBlocks, pageBlocks } from '../blocks/blocks'
import type { ContentBlock } from '../blocks/grouping'
import type { BlockLine } from '../blocks/lines'
import { ALIGN } from '../blocks/paragraphs'
import {
  cssFamily,
  type ScreenFont,
  STD_FAMS,
  screenMetrics,
  stdName
} from '../blocks/standard-fonts'
import { cssName, facesNow } from '../fonts/fonts'
import { matchPdfFont } from '../fonts/matching'
import { allBaseLook, type RichRun, runText, type TextLook } from './rich-runs'
import { growsLeft, roomBeside } from './room-beside'

/** As a family: keep the fonts of the PDF. */
export const OWN_FONTS = '='

export interface TextStyle {
  /** `OWN_FONTS`, a standard family, or the family of an installed face. */
  family: string
  bold: boolean
  italic: boolean
  size: number
  color: string
  /** 0 left, 1 centred, 2 right, 3 justified. */
  align: number
}

/** The PDF's own fonts, as the browser has them. */
export interface OwnFonts {
  /** Their CSS family. */
  family: string
  /** The letter spacing on the page, in ems. */
  tracking: number
}

export interface TextEdit extends TextStyle, BlockSpacing {
  doc: Doc
  page: number
  /** Null for new text. */
  block: ContentBlock | null
  /** Where the editor stands; the first baseline lies `ASCENT` sizes below its top. */
  box: Rect
  text: string
  lead: number
  isNew: boolean
  wrapW: number
  /** Whether the editor widens while typing, up to `wrapW`. */
  grow: boolean
  /** What the user has changed for the whole text. */
  touched: Partial<Record<keyof TextStyle | keyof BlockSpacing, boolean>>
  /** The runs, when some differ from the base look. */
  rich?: RichRun[]
  /** The runs that the block had. */
  original: RichRun[]
  /** The objects that the block's page had. */
  objects?: PageObject[]
  /** The PDF's own fonts, when the browser can show them. */
  ownFonts?: OwnFonts
  /** Where the lines of a block break, and the `layoutKey` of the text for which that holds. */
  lines?: { key: string; breaks: number[] }
  typing?: Typing<string>
  /** The last known selection. */
  sel?: [start: number, end: number]
  /** Where in the text the caret is to start. */
  caret?: number
  /** It is being committed. */
  isEnding?: boolean
  /** The page has its text, or will have when the change ends well. */
  isWritten?: boolean
}

/** In ems. */
export const ASCENT = 0.8
/** As a part of the size, which is rounded. */
const SAME_SIZE = 0.03
/** How close to the page's edge a growing line may come. */
const PAGE_MARGIN = 36
/** Text that begins further in, as a part of the page's width, shows no margin. */
const WIDEST_MARGIN = 0.2

export function baseLook({ bold, italic, color, size }: TextStyle): TextLook {
  return { bold, italic, underline: false, strike: false, color, size, script: 0 }
}

export const runsOf = (edit: TextEdit): RichRun[] =>
  edit.rich ?? [{ ...baseLook(edit), text: edit.text }]

/** What decides where the lines of a block break. */
export function layoutKey(edit: TextEdit): string {
  const { align, lead, paraSpace, tracking, indent, touched, size, bold, italic, family } = edit
  return JSON.stringify([
    runsOf(edit),
    touched,
    [align, lead, paraSpace, tracking, indent, size, bold, italic, family]
  ])
}

export function keepRuns(edit: TextEdit, runs: RichRun[]): void {
  edit.text = runText(runs)
  edit.rich = allBaseLook(runs, baseLook(edit)) ? undefined : runs
}

/** Whether the text runs from the right: a block keeps its direction while it has letters for it. */
export const runsFromRight = ({ original, text }: TextEdit): boolean =>
  isRightToLeft(runText(original)) ? hasRightToLeft(text) : isRightToLeft(text)

/** As wide as the left one, unless some text reaches further. */
function rightMargin(doc: Doc, page: number): number {
  const { w } = doc.pages[page]
  const lines = cachedBlocks(doc, page)?.blocks.flatMap(block => block.lines) ?? []
  const left = Math.min(...lines.map(({ x }) => x))
  if (!lines.length || left > WIDEST_MARGIN * w) return PAGE_MARGIN
  const shown = lines.filter(line => rightOf(line) < w)
  return Math.max(PAGE_MARGIN, Math.min(left, w - Math.max(...shown.map(rightOf))))
}

/** How wide the lines of a block that has never wrapped may grow. No block is wider than that, or than its lines on the page. */
function roomFor(doc: Doc, page: number, block: ContentBlock): number {
  const { box, size, align, lines } = block
  const { w } = doc.pages[page]
  const shown = lines.filter(line => line.x >= 0 && rightOf(line) <= w)
  const width = shown.length === lines.length ? box.w : shown.length ? unionRects(shown).w : 0
  const toRight = w - box.x - rightMargin(doc, page)
  const toLeft = box.x + box.w - PAGE_MARGIN
  const free =
    align === ALIGN.center
      ? 2 * Math.min(toLeft, toRight) - box.w
      : growsLeft(block)
        ? toLeft
        : toRight
  return Math.max(width + 0.35 * size, free)
}

/** How far the lines of the page's running text in this size are apart. The cells of a table have a spacing of their own. */
function usualLead(doc: Doc, page: number, { size, lines: own }: ContentBlock): number | undefined {
  if (own[0]?.part?.column) return undefined
  const isAlike = (line: { size: number }) => Math.abs(line.size - size) < SAME_SIZE * size
  const leads = (cachedBlocks(doc, page)?.blocks ?? []).flatMap(({ lines }) =>
    lines.flatMap((line, i) =>
      i && line.soft && isAlike(line) ? (line.base - lines[i - 1]!.base) / line.size : []
    )
  )
  return median(leads)
}

/** In points: the first lines of one text begin so near to each other. */
const SAME_START = 1
/** In ems: the entries of one list are not further apart. */
const WIDEST_STEP = 4

const isItem = (line: BlockLine) => !!line.bullet || !!markerOf(line.text)

const areAlike = (line: BlockLine, other: BlockLine): boolean =>
  Math.abs(line.start - other.start) < SAME_START &&
  Math.abs(line.size - other.size) < SAME_SIZE * other.size &&
  isItem(line) === isItem(other)

/** By how much the first lines of the page's texts that begin where this one does are indented. */
function usualIndent(doc: Doc, page: number, { lines: [own] }: ContentBlock): number | undefined {
  const indents = (cachedBlocks(doc, page)?.blocks ?? []).flatMap(({ lines, align }) =>
    lines.flatMap((line, i) => {
      const next = lines[i + 1]
      const isFirst = align % 3 === 0 && !line.soft && next?.soft && areAlike(line, own!)
      return isFirst ? line.start - next.start : []
    })
  )
  return median(indents)
}

/** How far apart the entries of a block's list are, when each is a text of its own. */
function entryStep(doc: Doc, page: number, block: ContentBlock): number | undefined {
  const [own] = block.lines
  if (!isItem(own!)) return undefined
  // While it is edited, the page has it no more.
  const others = (cachedBlocks(doc, page)?.blocks ?? []).filter(({ id }) => id !== block.id)
  const texts = [...others, block].filter(({ lines }) => lines.length)
  const stepsTo = (entries: ContentBlock[]) =>
    entries.flatMap(({ lines, box }) => {
      const last = lines.at(-1)!
      const below = texts.filter(
        other =>
          other.lines[0]!.base > last.base &&
          other.box.x < rightOf(box) &&
          rightOf(other.box) > box.x
      )
      const next = below.reduce((a, b) => (b.lines[0]!.base < a.lines[0]!.base ? b : a), below[0]!)
      const step = entries.includes(next)
        ? (next.lines[0]!.base - last.base) / last.size
        : WIDEST_STEP
      return step < WIDEST_STEP ? step : []
    })
  const alike = texts.filter(({ lines }) => areAlike(lines[0]!, own!))
  // Between the entries of a list may stand those of others.
  return median(stepsTo(alike)) ?? median(stepsTo(texts.filter(({ lines }) => isItem(lines[0]!))))
}

/** What a changed block takes from the page around it. */
export async function roomsFor(
  doc: Doc,
  page: number,
  block: ContentBlock
): Promise<Pick<BlockChange, 'room' | 'roomBeside' | 'usualLead' | 'usualIndent' | 'entryStep'>> {
  // Without them there would seem to be nothing beside the block.
  await pageBlocks(doc, page)
  return {
    room: roomFor(doc, page, block),
    roomBeside: roomBeside(doc, page, block),
    usualLead: usualLead(doc, page, block),
    usualIndent: usualIndent(doc, page, block),
    entryStep: entryStep(doc, page, block)
  }
}

/** `original` is the block's text as the engine reads it. */
export function editFromBlock(
  doc: Doc,
  page: number,
  block: ContentBlock,
  original: RichRun[]
): TextEdit {
  const { lines, box } = block
  const { bold, italic, color, size } = original.reduce((a, b) =>
    b.text.length > a.text.length ? b : a
  )
  const top = lines[0].base
  const step = (lines[lines.length - 1].base - top) / (lines.length - 1)
  const grow = !lines.some(line => line.soft) && !block.measure
  const width = box.w * (block.measure ?? 1)
  const isSingle = lines.length === 1 && block.align % 3 === 0
  const outdent = isSingle ? Math.max(0, usualIndent(doc, page, block) ?? 0) : 0
  const edit: TextEdit = {
    doc,
    page,
    block,
    box: {
      x: box.x - outdent,
      y: top - ASCENT * size,
      w: Math.max(30, width) + outdent,
      h: box.h
    },
    text: '',
    family: OWN_FONTS,
    bold,
    italic,
    size,
    color,
    align: block.align,
    lead:
      lines.length > 1 ? clamp(step / size, 1, 2) : (usualLead(doc, page, block) ?? DEFAULT_LEAD),
    indent: lines[1]?.soft && block.align % 3 === 0 ? lines[0].x - lines[1].x : outdent,
    isNew: false,
    wrapW: grow
      ? Math.max(
          box.w + 0.35 * size,
          Math.min(roomFor(doc, page, block), roomBeside(doc, page, block))
        ) + outdent
      : width + 0.35 * size,
    grow,
    touched: {},
    original
  }
  if (Math.abs(edit.indent!) < 0.3 * size) edit.indent = 0
  keepRuns(edit, original)
  return edit
}

export function editorFont({ family, block, ownFonts, bold, italic }: TextEdit): ScreenFont {
  const isStandard = STD_FAMS.includes(family)
  const names = isStandard || family === OWN_FONTS ? [] : [family]
  if (family === OWN_FONTS && block) {
    const face = matchPdfFont(facesNow(), block.pdfFont, '', bold, italic)
    names.push(ownFonts?.family ?? '', face?.family ?? '', friendlyFont(block.pdfFont))
  }
  const standard = stdName(isStandard ? family : (block?.font ?? 'Helvetica'), bold, italic)
  return {
    faces: [...names.filter(Boolean).map(cssName), cssFamily(standard)].join(', '),
    bold,
    italic
  }
}

/** The width of the editor in points. */
export function editorWidth(edit: TextEdit): number {
  const { box, size, text, tracking = 0, indent = 0 } = edit
  if (!edit.grow) return Math.max(box.w, 40)
  const font = editorFont(edit)
  const widths = text
    .split('\n')
    .map(line => screenMetrics(line, font, size).width + tracking * line.length)
  const wanted = Math.max(...widths) + 1.6 * size + Math.max(0, indent)
  return Math.min(edit.wrapW, Math.max(wanted, box.w, 60))
}

/** Where the editor's text starts: centred text grows to both sides, as it will on the page. */
export function editorLeft({ box, block, align }: TextEdit, width: number): number {
  if (!block) return box.x
  const { lines } = block
  // The first glyph's ink starts a little off its origin.
  if (align % 3 === 0) return box.x + lines[0].start - lines[0].x
  return box.x + (block.box.w - width) / (align === 1 ? 2 : 1)
}
