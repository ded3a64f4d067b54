// Distances from the four sides of a rectangle.

interface Sides {
  left: number
  top: number
  right: number
  bottom: number
}

/** The same after so many clockwise quarter turns: what was on the left is then at the top. */
export function turnedSides({ left, top, right, bottom }: Sides, quarters: number): Sides {
  const sides = [left, top, right, bottom]
  const [l, t, r, b] = [0, 1, 2, 3].map(side => sides[(side + 8 - quarters) % 4])
  return { left: l!, top: t!, right: r!, bottom: b! }
}
