// Upright rectangles on a page, from their top left corner.

export interface Rect {
  x: number
  y: number
  w: number
  h: number
}

export const rightOf = ({ x, w }: { x: number; w: number }): number => x + w
export const bottomOf = ({ y, h }: Rect): number => y + h

/** The smallest rectangle that holds all of these; there must be at least one. */
export function unionRects(rects: Rect[]): Rect {
  let { x, y } = rects[0]!
  let right = x
  let bottom = y
  for (const rect of rects) {
    x = Math.min(x, rect.x)
    y = Math.min(y, rect.y)
    right = Math.max(right, rect.x + rect.w)
    bottom = Math.max(bottom, rect.y + rect.h)
  }
  return { x, y, w: right - x, h: bottom - y }
}

/** The rectangle grown by the margin on every side. */
export function padRect({ x, y, w, h }: Rect, margin: number): Rect {
  return { x: x - margin, y: y - margin, w: w + 2 * margin, h: h + 2 * margin }
}

/** Whether the point lies in the rectangle grown by `margin`, edges included. */
export function inRect(rect: Rect, x: number, y: number, margin = 0): boolean {
  return (
    x >= rect.x - margin &&
    x <= rect.x + rect.w + margin &&
    y >= rect.y - margin &&
    y <= rect.y + rect.h + margin
  )
}

/** Whether the point lies in a rectangle that is turned clockwise by so many degrees about its middle, which is given. */
export function inTurnedRect(
  { x, y, w, h, angle }: Rect & { angle: number },
  px: number,
  py: number
): boolean {
  const [cos, sin] = [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)]
  const [dx, dy] = [px - x, py - y]
  return 2 * Math.abs(dx * cos + dy * sin) < w && 2 * Math.abs(dy * cos - dx * sin) < h
}

/** Whether two rectangles share an area; touching edges don't count. */
export function overlaps(a: Rect, b: Rect): boolean {
  return a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h
}

/** Whether the centre of `inner` lies in the rectangle. */
export function holdsCentre(rect: Rect, inner: Rect): boolean {
  return inRect(rect, inner.x + inner.w / 2, inner.y + inner.h / 2)
}

/** The area that two rectangles share; null when they don't overlap. */
export function intersection(a: Rect, b: Rect): Rect | null {
  const [x, y] = [Math.max(a.x, b.x), Math.max(a.y, b.y)]
  const w = Math.min(rightOf(a), rightOf(b)) - x
  const h = Math.min(bottomOf(a), bottomOf(b)) - y
  return w > 0 && h > 0 ? { x, y, w, h } : null
}

/** Where a rectangle lies after its sheet was turned clockwise by quarter turns. */
export function turnRect(rect: Rect, sheet: { w: number; h: number }, turns: number): Rect {
  if (turns % 4 === 0) return rect
  const { x, y, w, h } = rect
  const turned = { x: sheet.h - y - h, y: x, w: h, h: w }
  return turnRect(turned, { w: sheet.h, h: sheet.w }, (turns % 4) - 1)
}

interface Cluster<Member> {
  box: Rect
  members: Member[]
}

/** Gathers rectangles into groups whose boxes keep more than `gap` from each other. */
export function clusters<Member extends Rect>(rects: Member[], gap: number): Cluster<Member>[] {
  const found: Cluster<Member>[] = []
  for (const rect of rects) {
    let joined: Cluster<Member> = { box: unionRects([rect]), members: [rect] }
    for (;;) {
      const reach = padRect(joined.box, gap)
      const at = found.findLastIndex(({ box }) => overlaps(reach, box))
      if (at < 0) break
      const [other] = found.splice(at, 1)
      const [few, many] = [joined.members, other.members].sort((a, b) => a.length - b.length)
      for (const member of few) many.push(member)
      joined = { box: unionRects([joined.box, other.box]), members: many }
    }
    found.push(joined)
  }
  return found
}
