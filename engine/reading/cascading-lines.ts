// In Nastaliq, the letters of a word step down to the left, each on a baseline of its own. PDFium takes them for many
// short lines, and puts the left ones first.
import type { PdfEngine } from '../pdf-engine'
import type { RowOrder } from './row-order'

const ARABIC = /\p{sc=Arabic}/u
const LETTER = /(?=\p{sc=Arabic})\p{L}/u
const SPACE = 32
/** The part of the letters that leave their line. In other styles, hardly any does. */
const LEAST_STEPS = 0.15
/** In ems: words step down less, and the next line is farther away. */
const LINE_HEIGHT = 1
/** In ems: what stands farther apart doesn't follow each other. */
const WIDEST_GAP = 1.5
const WORD_GAP = 0.45

/** Letters that PDFium has in their order. */
interface Piece {
  indices: number[]
  /** The spaces that PDFium has put between them, and the line ends behind. */
  made: number[]
  ends: number[]
  left: number
  right: number
  /** Where its lowest letter stands. */
  base: number
  size: number
}

/** Null where letters share their baselines. `all` is the page's text. */
export function cascadingOrder(
  { m, mem }: PdfEngine,
  textPage: number,
  all: string
): RowOrder | null {
  if (!ARABIC.test(all)) return null
  const pieces: Piece[] = []
  let [letters, steps, hasSpaces] = [0, 0, false]
  let last = { left: 0, right: 0, y: 0 }
  const add = () =>
    pieces.push({
      indices: [],
      made: [],
      ends: [],
      left: 1e9,
      right: -1e9,
      base: 1e9,
      size: 0
    })
  mem.with(32, ptr => {
    for (let i = 0, count = m.FPDFText_CountChars(textPage); i < count; i++) {
      const code = m.FPDFText_GetUnicode(textPage, i)
      if (!pieces.length) add()
      if (code < SPACE) {
        pieces.at(-1)!.ends.push(i)
        continue
      }
      if (pieces.at(-1)!.ends.length) add()
      if (code === SPACE) {
        m.FPDFText_GetLooseCharBox(textPage, i, ptr)
        const [left, right] = [mem.f32(ptr), mem.f32(ptr, 2)]
        const piece = pieces.at(-1)!
        if (left === right) piece.made.push(i)
        else {
          hasSpaces = true
          if (!piece.size) Object.assign(piece, { left, right })
        }
      } else {
        m.FPDFText_GetMatrix(textPage, i, ptr)
        const size = Math.abs(mem.f32(ptr, 3) * m.FPDFText_GetFontSize(textPage, i))
        m.FPDFText_GetCharBox(textPage, i, ptr, ptr + 8, ptr + 16, ptr + 24)
        const [left, right] = [mem.f64(ptr), mem.f64(ptr, 1)]
        m.FPDFText_GetCharOrigin(textPage, i, ptr, ptr + 8)
        const y = mem.f64(ptr, 1)
        const gap = Math.max(left - last.right, last.left - right)
        if (pieces.at(-1)!.size && gap > WIDEST_GAP * size) add()
        const piece = pieces.at(-1)!
        piece.left = Math.min(piece.left, left)
        piece.right = Math.max(piece.right, right)
        piece.base = Math.min(piece.base, y)
        piece.size = Math.max(piece.size, size)
        // Marks have baselines of their own in any style.
        const isLetter = LETTER.test(String.fromCodePoint(code % 0x110000))
        if (isLetter) {
          letters++
          const step = Math.abs(y - last.y)
          if (step > 0.01 && step < LINE_HEIGHT * size) steps++
        }
        last = { left, right, y: isLetter ? y : last.y }
      }
      pieces.at(-1)!.indices.push(i)
    }
  })
  if (steps <= LEAST_STEPS * letters) return null
  const rows: Piece[][] = []
  for (const piece of pieces) {
    const row = rows.at(-1)
    const letters = row?.find(({ size }) => size)
    const isOnRow =
      !letters || !piece.size || Math.abs(letters.base - piece.base) < LINE_HEIGHT * piece.size
    if (row && isOnRow) row.push(piece)
    else rows.push([piece])
  }
  const spaces: RowOrder['spaces'] = new Map()
  const isSpace = (i?: number) => i !== undefined && m.FPDFText_GetUnicode(textPage, i) === SPACE
  const order = rows.flatMap(row => {
    const sorted = row.toSorted((a, b) => b.left + b.right - a.left - a.right)
    const ends = row.flatMap(piece => piece.ends)
    const made = hasSpaces ? row.flatMap(piece => piece.made) : []
    const kept = row.at(-1)!.ends.length
    const free = [...made, ...ends.splice(0, ends.length - kept)]
    for (const i of free) spaces.set(i, '')
    const isFree = new Set(free)
    const parts = sorted.map(piece => piece.indices.filter(i => !isFree.has(i)))
    const ordered = parts.flatMap((part, n) => {
      const [piece, next] = [sorted[n], sorted[n + 1]]
      const isApart = next && piece.left - next.right > WORD_GAP * piece.size
      if (!isApart || isSpace(part.at(-1)) || isSpace(parts[n + 1][0])) return part
      const space = free.pop()
      if (space === undefined) return part
      spaces.set(space, ' ')
      return [...part, space]
    })
    return [...ordered, ...free, ...ends]
  })
  return { order, spaces, isFinal: true }
}
