// Ink that makes other numbers of those that were signed: a stroke that turns a 3 into an 8, or one more 0.
import type { PagePixels } from '../types'
import type { Digit, Layer, PixelBox } from './revision-pictures'

type IsInk = (x: number, y: number) => boolean

/** Of 255: what is fainter is no ink, and how much two colours differ that pass for one. */
const [FAINT, OTHER_COLOR] = [64, 100]
/** In heights of a digit: how far off the next one is at most, and how high a line that strikes text out. */
const [GAP, LINE] = [0.3, 0.2]
/** In heights of a digit, too: as far as this, ink may hang together and still be digits. */
const MOST_DIGITS = 4
/** How far above and below the foot of a digit the rule or the dots are on which answers are written. */
const [DOTS, RULE] = [0.15, 0.4]

/**
 * Whether what the layer draws in the area passes for a part of a signed number. `isOver` looks only at what
 * lies on the digits, not beside them.
 */
export function altersNumber(
  digits: Digit[],
  under: PagePixels,
  layer: Layer,
  area: PixelBox,
  { isIcon, isOver }: { isIcon: boolean; isOver: boolean }
): boolean {
  return digits.some(({ box, color }) => {
    const height = Math.max(box.right - box.left, box.bottom - box.top)
    const isNear =
      Math.max(box.left, area.left) < Math.min(box.right, area.right) + height &&
      Math.max(box.top, area.top) < Math.min(box.bottom, area.bottom) + height
    if (!isNear) return false
    // Upright digits are higher than wide.
    const isSideways = box.right - box.left > box.bottom - box.top
    const turned = (isInk: IsInk): IsInk => (isSideways ? (x, y) => isInk(y, x) : isInk)
    const digit = isSideways
      ? { left: box.top, top: box.left, right: box.bottom, bottom: box.right }
      : box
    const isNew = turned(inkOf(layer, color))
    const reach = isOver ? 0 : GAP * height
    const met = new Set<string>()
    let isAltered = false
    for (let y = Math.floor(digit.top); y < digit.bottom; y++)
      for (let x = Math.floor(digit.left - reach); x < digit.right + reach; x++) {
        if (met.has(`${x} ${y}`) || !isNew(x, y)) continue
        const shape = shapeAt(isNew, x, y, digit, met)
        const touches = shape.right >= digit.left && shape.left <= digit.right
        const fit = fitOf(shape, digit)
        // Whoever sees a scribble on a digit doesn't take it for another.
        if (fit === 'none' && touches) return false
        const isPart = fit === 'stroke' && touches && !isIcon
        isAltered ||= (fit === 'glyph' || isPart) && !isOnBlank(turned(darkOf(under)), shape, digit)
      }
    return isAltered
  })
}

/** In pixels: how far a glyph may stand off the line of the digit. */
const slackOf = ({ top, bottom }: PixelBox) => 1 + 0.05 * (bottom - top)

/** Ink that hangs together, as far as it lies in the line of text and no more than some digits away. */
function shapeAt(isInk: IsInk, x: number, y: number, digit: PixelBox, met: Set<string>): PixelBox {
  const shape = { left: x, top: y, right: x + 1, bottom: y + 1 }
  const far = MOST_DIGITS * (digit.bottom - digit.top)
  const spots = [[x, y]]
  met.add(`${x} ${y}`)
  for (const [column, row] of spots) {
    shape.left = Math.min(shape.left, column)
    shape.right = Math.max(shape.right, column + 1)
    shape.top = Math.min(shape.top, row)
    shape.bottom = Math.max(shape.bottom, row + 1)
    const isOutside =
      row < digit.top - slackOf(digit) - 1 ||
      row > digit.bottom + slackOf(digit) ||
      column < digit.left - far ||
      column > digit.right + far
    if (isOutside) continue
    for (const [nextX, nextY] of [
      [column - 1, row],
      [column + 1, row],
      [column, row - 1],
      [column, row + 1]
    ]) {
      if (met.has(`${nextX} ${nextY}`) || !isInk(nextX, nextY)) continue
      met.add(`${nextX} ${nextY}`)
      spots.push([nextX, nextY])
    }
  }
  return shape
}

/** Whether the shape may pass for a glyph of the same line, or for a part of the digit. */
function fitOf(shape: PixelBox, digit: PixelBox): 'glyph' | 'stroke' | 'none' {
  const [height, slack] = [digit.bottom - digit.top, slackOf(digit)]
  const [above, below] = [digit.top - shape.top, shape.bottom - digit.bottom]
  const isFrame =
    above > 1 && below > 1 && shape.left < digit.left - 1 && shape.right > digit.right + 1
  if (above > slack || below > slack || isFrame) return 'none'
  if (above >= -slack && below >= -slack) return 'glyph'
  const isStrikeout =
    shape.left <= digit.left &&
    shape.right >= digit.right &&
    shape.bottom - shape.top <= Math.max(2, LINE * height)
  return isStrikeout || shape.right - shape.left > height ? 'none' : 'stroke'
}

/** Whether the shape stands on a rule or on dots that the digit doesn't stand on, as the 26 in "20__" does. */
function isOnBlank(isInk: IsInk, shape: PixelBox, digit: PixelBox): boolean {
  const height = digit.bottom - digit.top
  const hasRule = (left: number, right: number, top: number) => {
    for (let y = Math.round(top); y <= digit.bottom + RULE * height; y++) {
      let count = 0
      for (let x = Math.ceil(left); x < right; x++) if (isInk(x, y)) count++
      if (count > (right - left) / 4) return true
    }
    return false
  }
  const isBefore = shape.left + shape.right < digit.left + digit.right
  const [left, right] = isBefore
    ? [shape.left, Math.min(shape.right, digit.left - 1)]
    : [Math.max(shape.left, digit.right + 1), shape.right]
  return (
    right - left > 2 &&
    hasRule(left, right, digit.bottom - DOTS * height) &&
    !hasRule(digit.left, digit.right, digit.bottom + 2)
  )
}

/** What a layer draws in a colour like this one. */
function inkOf({ onWhite, onBlack }: Layer, color: number[]): IsInk {
  const { w, h, data } = onBlack
  return (x, y) => {
    if (x < 0 || x >= w || y < 0 || y >= h) return false
    const at = 4 * (y * w + x)
    const through = [0, 1, 2].map(i => onWhite.data[at + i] - data[at + i])
    const opacity = 255 - Math.max(...through)
    return (
      opacity >= FAINT &&
      color.every((value, i) => Math.abs((255 * data[at + i]) / opacity - value) < OTHER_COLOR)
    )
  }
}

function darkOf({ w, h, data }: PagePixels): IsInk {
  return (x, y) => {
    const at = 4 * (y * w + x)
    return (
      x >= 0 && x < w && y >= 0 && y < h && Math.min(data[at], data[at + 1], data[at + 2]) < 192
    )
  }
}
