// The text of cells that are too low for it. A spreadsheet row of a set height shows one line of a wrapped text, and a
// clipping path hides the others, which everybody can still search and copy.
import { IDENTITY } from '../../common/matrix'
import { bottomOf, overlaps, type Rect, rightOf, unionRects } from '../../common/rects'
import type { PartLine, TextPart } from '../../common/text-parts'
import { clippedTexts } from '../content/clipped-text'
import { objectsOf } from '../content/loaded-page'
import { clipOnPage } from '../content/objects/drawn-objects'
import { textOf } from '../content/objects/object-reading'
import { readGlyphs } from '../layout/glyphs'
import { phrasesOf, turnedBox } from '../layout/phrases'
import type { OpenDocument } from '../open-document'
import { withText } from '../reading/text-reading'

/** What a text object draws on one line. Its boxes are turned until that runs level. */
interface Piece extends Rect {
  /** The text object's place among those of the page. */
  k: number
  angle: number
  range: PartLine['ranges'][number]
  /** The width of its first character. */
  first: number
  /** What the clipping path leaves free that cuts something off. */
  clip?: Rect
}

/** In heights of a line: the next line of a cell is no farther away, and the next word no farther along its line. */
const [NEXT_LINE, NEXT_WORD] = [2, 1.5]
/** The share of a line's height that must show to read it. */
const READABLE = 0.5
/** In points: what a cell leaves blank beside a full line. */
const PADDING = 3

/** The cells of which a clipping path hides whole lines, each with all its text. */
export function lowCells(doc: OpenDocument, page: number): TextPart[] {
  const { engine } = doc
  return withText(doc, page, (_, _count, geo, loaded) => {
    const clips = clippedTexts(engine, loaded)
    if (!clips.size) return []
    const objects = objectsOf(engine, loaded)
    // Nothing that one text object draws is read with the next.
    const tags = new Map(objects.map((object, k) => [object, { block: k, cell: k, type: '' }]))
    const pieces = phrasesOf(readGlyphs(engine, loaded, geo, undefined, tags), [], [])
      .flatMap(({ words, angle, ...box }): Piece[] => {
        const [{ tag, text, w, chars }] = words
        if (!tag) return []
        const k = tag.block
        const clip = clips.has(objects[k]!) && clipOnPage(engine, geo, objects[k]!, IDENTITY)
        return [
          {
            ...turnedBox(box, -angle),
            k,
            angle,
            range: [chars![0], words.at(-1)!.chars![1]],
            first: w / text.length,
            clip: clip ? turnedBox(clip, -angle) : undefined
          }
        ]
      })
      .sort((a, b) => a.k - b.k)
    const endsWithBlank = ({ k }: Piece) => /\s$/.test(textOf(engine, loaded, objects[k]!))
    const taken = new Set<Piece>()
    return pieces.flatMap((piece, i): TextPart[] => {
      const { clip, angle } = piece
      if (taken.has(piece) || !clip || sharedHeight(piece, clip) >= READABLE * piece.h) return []
      const cell = [piece]
      for (let at = i - 1; isNext(cell[0], pieces[at], clip); at--) cell.unshift(pieces[at])
      for (let at = i + 1; isNext(cell.at(-1)!, pieces[at], clip); at++) cell.push(pieces[at])
      for (const part of cell) taken.add(part)
      const box = turnedBox(clip, angle)
      const lines = linesOf(cell).map((line, n, all): PartLine => {
        const above = all[n - 1]
        const isFull = !!above && unionRects(above).w + line[0].first > clip.w - PADDING
        const isBroken = isFull && !endsWithBlank(above.at(-1)!)
        return { ...box, ranges: line.map(({ range }) => range), isBroken }
      })
      return [{ ...box, lines }]
    })
  })
}

const sharedHeight = (a: Rect, b: Rect) => Math.min(bottomOf(a), bottomOf(b)) - Math.max(a.y, b.y)
const middleOf = ({ y, h }: Rect) => y + h / 2
const areInLine = (a: Piece, b: Piece) => Math.abs(middleOf(a) - middleOf(b)) < a.h / 2

/** Whether another text of the same cell is drawn right before or behind this one. */
function isNext(piece: Piece, other: Piece | undefined, clip: Rect): boolean {
  if (other?.angle !== piece.angle) return false
  // PDFium forgets a clipping rectangle that leaves an object whole.
  const isIn = other.clip
    ? (['x', 'y', 'w', 'h'] as const).every(side => other.clip![side] === clip[side])
    : overlaps(clip, { ...other, y: middleOf(other), h: 0 })
  const gap = Math.max(piece.x - rightOf(other), other.x - rightOf(piece))
  if (areInLine(piece, other)) return isIn && gap < NEXT_WORD * piece.h
  return isIn && gap < 0 && Math.abs(middleOf(piece) - middleOf(other)) < NEXT_LINE * piece.h
}

function linesOf(cell: Piece[]): Piece[][] {
  const lines: Piece[][] = []
  for (const piece of cell)
    if (lines.length && areInLine(lines.at(-1)![0], piece)) lines.at(-1)!.push(piece)
    else lines.push([piece])
  return lines
}
