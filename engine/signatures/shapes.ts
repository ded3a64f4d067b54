// Shapes of ink that hang together, in a mask with one byte for each pixel.
import type { Bounds } from '../polygons'

/** From `left` and `top` up to but without `right` and `bottom`, in pixels. */
export type PixelBox = Bounds

export interface Shape {
  box: PixelBox
  /** How many pixels have ink. */
  ink: number
}

export interface Shapes {
  list: Shape[]
  /** The place in the list, counted from 1, of the shape that each pixel belongs to; 0 for none. */
  at: Int32Array
}

/** The shapes of the pixels that the mask has. Diagonal neighbours hang together. */
export function shapesIn(mask: Uint8Array, w: number, h: number): Shapes {
  const at = new Int32Array(w * h)
  const list: Shape[] = []
  const pending: number[] = []
  for (let start = 0; start < mask.length; start++) {
    if (!mask[start] || at[start]) continue
    const [x, y] = [start % w, Math.floor(start / w)]
    const box = { left: x, top: y, right: x + 1, bottom: y + 1 }
    const shape: Shape = { box, ink: 0 }
    const number = list.push(shape)
    at[start] = number
    pending.push(start)
    for (let spot = pending.pop(); spot !== undefined; spot = pending.pop()) {
      shape.ink++
      const [column, row] = [spot % w, Math.floor(spot / w)]
      if (column < box.left) box.left = column
      if (column >= box.right) box.right = column + 1
      if (row < box.top) box.top = row
      if (row >= box.bottom) box.bottom = row + 1
      for (let nextY = Math.max(0, row - 1); nextY <= Math.min(h - 1, row + 1); nextY++)
        for (let nextX = Math.max(0, column - 1); nextX <= Math.min(w - 1, column + 1); nextX++) {
          const next = nextY * w + nextX
          if (!mask[next] || at[next]) continue
          at[next] = number
          pending.push(next)
        }
    }
  }
  return { list, at }
}

type Direction = 'level' | 'upright'

/** Takes thin straight lines of at least this length off the mask, even where they run on in other ink. */
export function withoutRules(
  mask: Uint8Array,
  w: number,
  h: number,
  { length, thickness }: Record<'length' | 'thickness', number>,
  directions: Direction[] = ['level', 'upright'],
  other?: Uint8Array
): Uint8Array {
  const all = other ? mask.map((value, at) => value | other[at]) : mask
  const [level, upright] = [runLengths(mask, w, h, 'level'), runLengths(mask, w, h, 'upright')]
  const [levelInAll, uprightInAll] = other
    ? [runLengths(all, w, h, 'level'), runLengths(all, w, h, 'upright')]
    : [level, upright]
  const rest = mask.slice()
  for (const direction of directions) {
    const [along, across] = direction === 'level' ? [levelInAll, upright] : [uprightInAll, level]
    const [lines, size, line, step] = direction === 'level' ? [h, w, w, 1] : [w, h, 1, w]
    for (let i = 0; i < lines; i++)
      for (let from = 0; from < size; from++) {
        const start = i * line + from * step
        if (along[start] < length) continue
        const end = start + (along[start] - 1) * step
        let isThin = false
        for (let at = start; at <= end && !isThin; at += step)
          isThin = mask[at] > 0 && across[at] <= thickness
        // Where rules cross, the ink is long both ways, as it is everywhere in the strokes of large type.
        if (isThin)
          for (let at = start; at <= end; at += step)
            if (across[at] <= thickness || across[at] >= length) rest[at] = 0
        from += along[start] - 1
      }
  }
  return rest
}

/** For each pixel of the mask, how many hang together in a straight line through it. */
function runLengths(mask: Uint8Array, w: number, h: number, direction: Direction): Uint16Array {
  const lengths = new Uint16Array(mask.length)
  const [lines, size, line, step] = direction === 'level' ? [h, w, w, 1] : [w, h, 1, w]
  for (let i = 0; i < lines; i++)
    for (let from = 0; from < size; from++) {
      let to = from
      while (to < size && mask[i * line + to * step]) to++
      for (let k = from; k < to; k++) lengths[i * line + k * step] = to - from
      from = to
    }
  return lengths
}

/** The same box with its sides exchanged, for text that runs up or down the page. */
export const turned = ({ left, top, right, bottom }: PixelBox): PixelBox => ({
  left: top,
  top: left,
  right: bottom,
  bottom: right
})

export function transposed(mask: Uint8Array, w: number, h: number): Uint8Array {
  const result = new Uint8Array(mask.length)
  for (let y = 0; y < h; y++) for (let x = 0; x < w; x++) result[x * h + y] = mask[y * w + x]
  return result
}

/** The box around all of these. */
export const around = (boxes: PixelBox[]): PixelBox => ({
  left: Math.min(...boxes.map(({ left }) => left)),
  top: Math.min(...boxes.map(({ top }) => top)),
  right: Math.max(...boxes.map(({ right }) => right)),
  bottom: Math.max(...boxes.map(({ bottom }) => bottom))
})

const surfaceOf = ({ left, top, right, bottom }: PixelBox) => (right - left) * (bottom - top)

/** Boxes that overlap count as one where that is less to look at. */
export function merged(boxes: PixelBox[]): PixelBox[] {
  const result: PixelBox[] = []
  for (let box of boxes) {
    for (let i = result.length - 1; i >= 0; i--) {
      const both = around([box, result[i]])
      if (surfaceOf(both) <= surfaceOf(box) + surfaceOf(result[i])) {
        box = both
        result.splice(i, 1)
      }
    }
    result.push(box)
  }
  return result
}

/** Where a box lies in a picture of this part of the page. */
export const within = ({ left, top, right, bottom }: PixelBox, part: PixelBox): PixelBox => ({
  left: left - part.left,
  top: top - part.top,
  right: right - part.left,
  bottom: bottom - part.top
})

/** How far apart two spans are; negative when they overlap. */
const gap = (from: number, to: number, otherFrom: number, otherTo: number) =>
  Math.max(from, otherFrom) - Math.min(to, otherTo)

export const gapAlong = (a: PixelBox, b: PixelBox) => gap(a.left, a.right, b.left, b.right)
export const gapAcross = (a: PixelBox, b: PixelBox) => gap(a.top, a.bottom, b.top, b.bottom)
