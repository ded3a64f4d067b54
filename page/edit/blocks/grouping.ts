// Turns a page's flat object list into the blocks that people edit: paragraphs, pictures and shapes.
import type { Push } from '../../../common/line-marks'
import { OBJECT } from '../../../common/page-objects'
import { barOf } from '../../../common/text-lines'
import type { PageObject } from '../../../engine/content/content-types'
import type { ObjectParts } from '../../../engine/grouping/object-parts'
import type { Rect } from '../../../engine/types'
import { overlaps, padRect, unionRects } from '../../core/util'
import { linesWithBullets, numbersOnShapes } from './drawn-bullets'
import { editedBlocks, type KnownLayout, lineMarksOf } from './edited-blocks'
import {
  type BlockLine,
  byPlace,
  hasInk,
  INVISIBLE,
  lineOf,
  noteRows,
  type TextObject,
  type TextPart
} from './lines'
import { finishParagraph, groupParagraphs } from './paragraphs'
import { linesInParts } from './parts'
import { withSharedEdges } from './shared-edges'
import { stdFont } from './standard-fonts'
import { turnedLines } from './turned-text'

export interface ContentBlock {
  /** Unique within one grouping of a page. */
  id: string
  kind: 'text' | 'image' | 'path'
  /** All its objects; for a paragraph the text in line order, then its underlines and drawn bullets. */
  ks: number[]
  box: Rect
  /** Empty for everything but paragraphs. */
  lines: BlockLine[]
  size: number
  /** The standard font that is most like its own. */
  font: string
  bold: boolean
  italic: boolean
  color: string
  text: string
  parts: TextPart[]
  /** 0 left, 1 centred, 2 right, 3 justified. */
  align: number
  pdfFont: string
  /** Whether it reads from the right, when that is known. */
  rtl?: boolean
  /** What it has pushed down the page, when it was edited before. */
  pushed?: Push[]
  /** How wide its lines may become, as a multiple of the widest, when it was edited before. */
  measure?: number
  /** Turned text: its words change only as a whole. */
  fixed?: boolean
  what?: 'picture' | 'line' | 'shape' | 'graphic' | 'shading'
}

/** Paths up to this thick may be the rules of a table. */
const MAX_RULE = 3

/** Paragraphs from the top down, then turned text, then pictures and shapes in paint order. */
export function groupBlocks(
  objects: PageObject[],
  width = 0,
  height = 0,
  byLine = false,
  parts?: ObjectParts
): ContentBlock[] {
  const texts = objects.filter(isEditableText)
  const isStraight = ({ angle = 0 }: PageObject) => Math.abs(angle) < 2
  const paths = objects.filter(({ type }) => type === OBJECT.path).map(({ box }) => box)
  const straight = texts.filter(isStraight)
  const edited = editedBlocks(straight, lineMarksOf(objects))
  const known = new Set(edited.flatMap(({ lines }) => lines.flatMap(({ ks }) => ks)))
  const upright = paths.filter(({ w, h }) => w < MAX_RULE && h > w)
  const stuck = objects.filter(isStuckWord).filter(isStraight)
  // Of a page that was scanned and typed anew, a few words are still part of its picture.
  const isRetyped = stuck.length < straight.length
  const words = isRetyped ? [...straight, ...stuck].sort((a, b) => a.k - b.k) : straight
  const numbers = numbersOnShapes(objects, straight)
  const counts = new Set(numbers.values())
  const running = words.filter(word => !counts.has(word))
  const free = linesInParts(running, upright, known, parts)
  const lines = [...free, ...edited.flatMap(block => block.lines)].sort(byPlace)
  noteRows(lines)
  const bullets = linesWithBullets(objects, lines)
  const graphics: ContentBlock[] = []
  for (const object of objects) {
    const block = graphicBlock(object, width, height)
    if (!block) continue
    const isThin = object.type === OBJECT.path && object.box.h < 8
    const over = isThin && lines.find(above => barOf(above, object.box))
    const line = over && !upright.some(meets(object.box)) && over
    const item = bullets.get(object.k)
    if (line) line.bars.push(object.k)
    else if (item && !item.bullet)
      item.bullet = [object.k, numbers.get(object.k)?.k].filter(k => k !== undefined)
    else graphics.push(block)
  }
  const rules = graphics.map(({ box }) => box).filter(({ w, h }) => h < MAX_RULE && w > h)
  const paragraphs = byLine
    ? lines.map(line => [line])
    : groupParagraphs(free, rules, parts?.columns.flat())
  const blocks = withSharedEdges(
    [...paragraphs, ...Array.from(counts, count => [lineOf([count])])].map(lines =>
      paragraphBlock(lines)
    ),
    lines,
    {
      frames: graphics.filter(({ what }) => what === 'shape').map(({ box }) => box),
      columns: parts?.columns ?? [],
      pageWidth: width
    }
  )
  if (!byLine) blocks.push(...edited.map(({ lines, ...known }) => paragraphBlock(lines, known)))
  const turned = turnedLines(
    texts.filter(object => !isStraight(object)),
    parts
  )
  return [
    ...blocks.sort((a, b) => byPlace(a.lines[0], b.lines[0])),
    ...turned.map(({ text, objects }) => ({
      ...textBlock('r', objects.find(hasInk)!),
      text,
      ks: objects.map(({ k }) => k),
      box: unionRects(objects.map(({ box }) => box)),
      fixed: true
    })),
    ...graphics
  ]
}

/** Whether an upright rule starts or ends at a level one: they are lines of a table, and underline nothing. */
const meets =
  (level: Rect) =>
  (rule: Rect): boolean =>
    rule.h > 2 * MAX_RULE && overlaps(padRect(level, 0.5), rule)

const isText = ({ type, active, base, size = 0 }: PageObject) =>
  type === OBJECT.text && active && !!base && size > 0.5

export const isEditableText = (object: PageObject): object is TextObject =>
  isText(object) && object.mode !== INVISIBLE

/** Whether a word of a scan can only be searched, while others of its line may have been typed anew. */
const isStuckWord = (object: PageObject): object is TextObject =>
  isText(object) && object.mode === INVISIBLE

function textBlock(prefix: string, object: TextObject): ContentBlock {
  return {
    id: prefix + object.k,
    kind: 'text',
    ks: [object.k],
    box: object.box,
    lines: [],
    size: object.size,
    font: stdFont(object),
    bold: !!object.bold,
    italic: !!object.italic,
    color: object.color ?? '#000000',
    text: object.text,
    parts: [],
    align: 0,
    pdfFont: object.font ?? ''
  }
}

/** The block of these lines; of a single line, what find and replace rewrites. */
function paragraphBlock(lines: BlockLine[], known?: KnownLayout): ContentBlock {
  return {
    ...textBlock('b', lines[0].obj),
    ks: [
      ...lines.flatMap(line => line.ks),
      ...lines.flatMap(line => line.bars),
      ...lines.flatMap(line => line.bullet ?? [])
    ],
    box: unionRects(lines),
    lines,
    ...finishParagraph(lines, known)
  }
}

function graphicBlock(object: PageObject, width: number, height: number): ContentBlock | null {
  const what = graphicKind(object, width, height)
  if (!what) return null
  const isPicture = what === 'picture'
  return {
    id: (isPicture ? 'i' : 'p') + object.k,
    kind: isPicture ? 'image' : 'path',
    ks: [object.k],
    box: object.box,
    lines: [],
    size: 0,
    font: '',
    bold: false,
    italic: false,
    color: object.color ?? '',
    text: '',
    parts: [],
    align: 0,
    pdfFont: '',
    what
  }
}

function graphicKind(object: PageObject, width: number, height: number): ContentBlock['what'] {
  const { type, active, filled, stroked } = object
  const { x, y, w, h } = object.box
  if (!active || type === OBJECT.text || (w < 0.3 && h < 0.3)) return
  if (type === OBJECT.image) return w > 2 && h > 2 ? 'picture' : undefined
  const isBackground = w > 0.92 * width && h > 0.92 * height
  const isOffPage = x > width + 1 || y > height + 1 || x + w < -1 || y + h < -1
  if (width && height && (isBackground || isOffPage)) return
  if (type !== OBJECT.path) return type === OBJECT.shading ? 'shading' : 'graphic'
  if (filled || stroked) return w < 1.5 || h < 1.5 ? 'line' : 'shape'
}
