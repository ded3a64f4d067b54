// Marked areas on pictures, such as scans: how far each grows to hold the whole ink of its words.
import { apply, IDENTITY, invert, type Matrix, multiply } from '../../common/matrix'
import { withPage } from '../content/page-edit'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import {
  type Bounds,
  boundsOf,
  common,
  hull,
  isInside,
  mapped,
  meet,
  type Polygon,
  rectangle,
  type Spot
} from '../polygons'
import { charBox } from '../reading/char-boxes'
import type { PagePixels, Rect } from '../types'
import { type Drawing, drawPictures, placesOn, UNIT } from './drawn-pictures'
import { areLost, layerOf, type ShownWord, shownWords } from './layer-words'
import type { CutWord } from './letter-count'
import { isOnPaper } from './letter-map'
import { hasLines, markedInk } from './marked-ink'
import type { MarkedWords } from './words-under-mark'

/** How far above and below an area letters are looked for, as a share of its shorter side, and in points. */
const REACH = 1.5
const FARTHEST = 30
/** How far ink runs into the paper round it, in points and pixels. */
const BLUR = 0.3
const BLUR_PX = 1.3

/** How far into an area something may be spared, in points: no hand or layer is off by more. */
const DEEPEST = 5

/** A spot of ink in a picture, in PDF user space. */
interface InkSpot {
  at: Spot
  color: number[]
}

/** What a marked area covers, in PDF user space. */
export interface CoveredArea {
  parts: Polygon[]
  /** Some of the ink of each letter that it covers in pictures. */
  within: InkSpot[][]
  /** Where that ink goes on beside it: letters that run into others, or into a drawing. */
  beyond: InkSpot[]
  /** Where a text layer has the words that the pictures show there, if that is somewhere else. */
  elsewhere: Polygon[]
  /** Nobody can tell which ink is that of the marked words. */
  isLost?: boolean
}

export const coverAll = (area: Polygon): CoveredArea => ({
  parts: [area],
  within: [],
  beyond: [],
  elsewhere: []
})

/**
 * For each area, in PDF user space, what covers its words on the page's pictures. Those that
 * `isQuoted` tells of were laid over characters of the text layer, not drawn by hand.
 */
export function areasOnPictures(
  doc: OpenDocument,
  page: number,
  areas: Polygon[],
  isQuoted: boolean[] = []
): CoveredArea[] {
  const places = placesOn(doc, page)
  const isOnPicture = (area: Polygon) =>
    places.some(({ matrix }) => meet(boundsOf(area), boundsOf(mapped(rectangle(UNIT), matrix))))
  if (!areas.some(isOnPicture)) return areas.map(coverAll)
  const all = shownWords(doc, page, areas)
  const displaced = all.filter(({ toInk }) => toInk)
  const shown = areas.map((area, i) =>
    isQuoted[i] && displaced.length ? whereShown(area, all) : [area]
  )
  const touched = shown.flatMap((parts, i) =>
    parts.filter(isOnPicture).map(area => ({ area, isQuoted: !!isQuoted[i] }))
  )
  const drawing = drawPictures(
    doc,
    page,
    touched.map(({ area }) => area),
    places
  )
  const words = wordsUnder(doc, page, touched, displaced)
  const grown = new Map(
    touched.map(({ area }, i) => [area, grownArea(drawing, area, words[i])] as const)
  )
  const isLost = areLost(all)
  return shown.map((parts, i) => {
    const covered = parts.map(area => grown.get(area) ?? coverAll(area))
    const boxes = covered.flatMap(({ parts }) => parts)
    return {
      parts: boxes,
      within: covered.flatMap(({ within }) => within),
      beyond: covered.flatMap(({ beyond }) => beyond),
      isLost: isLost && isQuoted[i],
      elsewhere: displaced.flatMap(word =>
        word.boxes.flatMap(({ box }) => {
          const shown = middleOf(boundsOf(inkOf(word, box)))
          return boxes.some(part => isInside(part, shown)) ? [rectangle(box)] : []
        })
      )
    }
  })
}

const middleOf = ({ left, bottom, right, top }: Bounds): Spot => [
  (left + right) / 2,
  (bottom + top) / 2
]

/** Where the ink of one of the word's characters is. */
const inkOf = ({ toInk }: ShownWord, box: Bounds): Polygon =>
  toInk ? mapped(rectangle(box), toInk) : rectangle(box)

/** Words that are displaced alike, but for so much in points, stay together. */
const ALIKE = 2.5

/** Where the pictures show the words of an area that lies over a text layer. */
function whereShown(area: Polygon, words: ShownWord[]): Polygon[] {
  const bounds = boundsOf(area)
  const shiftOf = ({ from, toInk }: ShownWord) => {
    const [x, y] = apply(toInk ?? IDENTITY, ...from)
    return [x - from[0], y - from[1]]
  }
  const parts: { first: ShownWord; last: ShownWord }[] = []
  for (const word of words) {
    if (!word.boxes.some(({ box }) => meet(box, bounds) && isInside(area, middleOf(box)))) continue
    const part = parts.at(-1)
    const [x, y] = shiftOf(word)
    const [lastX, lastY] = part ? shiftOf(part.first) : [Number.POSITIVE_INFINITY, 0]
    if (part && Math.hypot(x - lastX, y - lastY) < ALIKE) part.last = word
    else parts.push({ first: word, last: word })
  }
  if (!parts.length) return [area]
  return parts.map(({ first, last }) => {
    const own = parts.length > 1 ? common(area, beside(first.from, last.to)) : area
    const isNearer = ([x, y]: Spot) =>
      Math.hypot(x - first.from[0], y - first.from[1]) < Math.hypot(x - last.to[0], y - last.to[1])
    return hull(own.map(spot => apply((isNearer(spot) ? first : last).toInk ?? IDENTITY, ...spot)))
  })
}

/** All that lies above and below a piece of a line. */
function beside([x1, y1]: Spot, [x2, y2]: Spot): Polygon {
  const [dx, dy] = [y1 - y2, x2 - x1].map(
    side => (FAR * side) / (Math.hypot(x2 - x1, y2 - y1) || 1)
  )
  return hull([
    [x1 - dx, y1 - dy],
    [x2 - dx, y2 - dy],
    [x2 + dx, y2 + dy],
    [x1 + dx, y1 + dy]
  ])
}

/** In points: more than any line is high. */
const FAR = 200

/** How much a colour may change where a picture is only stored anew. */
const SAME_COLOR = 40
/** The share of its spots from which a letter counts as left, and the fewest that anyone sees beside a box. */
const LEFT = 0.3
const FEWEST_BEYOND = 2

/** Whether the page's pictures still show ink that these areas were to take away, or may do so. */
export function showsMarkedInk(doc: OpenDocument, page: number, areas: CoveredArea[]): boolean {
  if (areas.some(({ isLost }) => isLost)) return true
  const inked = areas.filter(({ within }) => within.length)
  const places = placesOn(doc, page)
  if (!inked.length || !places.length) return false
  const parts = inked.flatMap(area => area.parts)
  const { w, h, data, toPixels } = drawPictures(doc, page, parts, places)
  const isLeft = ({ at, color }: InkSpot) => {
    const [x, y] = apply(toPixels, ...at).map(Math.floor)
    if (x < 0 || y < 0 || x >= w || y >= h) return false
    return color.every((value, i) => Math.abs(value - data[4 * (y * w + x) + i]) <= SAME_COLOR)
  }
  return inked.some(
    ({ within, beyond }) =>
      within.some(letter => letter.filter(isLeft).length > LEFT * letter.length) ||
      beyond.filter(isLeft).length >= FEWEST_BEYOND
  )
}

/** A word of the text layer at which a mark begins or ends. */
interface SplitWord extends Omit<CutWord, 'from' | 'to'> {
  /** Where the layer has it, and the characters before and behind it. */
  box: Bounds
  beside: (Bounds | undefined)[]
}

/** What the text layer says of the words in each area. */
interface LayerWords {
  /** Whether they are printed over the pictures, which say something else there, or nothing. */
  isPrinted: boolean
  /** The way in which they run, in PDF user space; null where there are none. */
  direction: Spot | null
  goesOn: MarkedWords['goesOn']
  cut: [beginning: SplitWord, end: SplitWord] | null
}

function wordsUnder(
  doc: OpenDocument,
  page: number,
  areas: { area: Polygon; isQuoted: boolean }[],
  displaced: ShownWord[]
): LayerWords[] {
  const { engine } = doc
  const { m } = engine
  return withPage(doc, page, ctx => {
    const textPage = ctx.getTextPage()
    const boxes: (Bounds | null)[] = Array.from(
      { length: m.FPDFText_CountChars(textPage) },
      (_, i) => charBox(engine, textPage, i)
    )
    for (const word of displaced)
      for (const { index, box } of word.boxes) boxes[index] = boundsOf(inkOf(word, box))
    const charAt = (i: number) => String.fromCodePoint(m.FPDFText_GetUnicode(textPage, i))
    const sizeOf = ({ left, bottom, right, top }: Bounds) => Math.max(right - left, top - bottom)
    /** The way in which the character's line runs. PDFium's angles are clockwise. */
    const directionOf = (i: number): Spot => {
      const angle = -m.FPDFText_GetCharAngle(textPage, i)
      return [Math.cos(angle), Math.sin(angle)]
    }
    const isOfLayer = layerOf(engine, ctx.pagePtr)
    /** Whether the next character stands in the same line. Where a line's end breaks a word, no blank is between them. */
    const isFollowed = (i: number) => {
      const [box, next] = [boxes[i], boxes[i + 1]]
      if (!box || !next) return false
      const [cos, sin] = directionOf(i)
      const [x, y] = middleOf(box)
      const [nextX, nextY] = middleOf(next)
      const rise = Math.abs((nextY - y) * cos - (nextX - x) * sin)
      return 2 * rise < Math.max(sizeOf(box), sizeOf(next))
    }
    /** The word of this character, cut before the character `at`. */
    const wordCut = (index: number, at: number): SplitWord => {
      let [first, end] = [index, index + 1]
      while (isFollowed(first - 1)) first--
      while (isFollowed(end - 1)) end++
      const word = boxes.slice(first, end) as Bounds[]
      const box = boundsOf(word.flatMap(rectangle))
      const beside = [boxes.slice(0, first).findLast(it => it), boxes.slice(end).find(it => it)]
      return {
        chars: word.map((_, i) => charAt(first + i)),
        at: at - first,
        box,
        beside: beside.map(it => it ?? undefined)
      }
    }
    return areas.map(({ area, isQuoted }) => {
      const bounds = boundsOf(area)
      const isIn = (i: number) => {
        const box = boxes[i]
        if (!box) return false
        const [x, y] = middleOf(box)
        return x > bounds.left && x < bounds.right && y > bounds.bottom && y < bounds.top
      }
      const inside = boxes.flatMap((_, i) => (isIn(i) ? [i] : []))
      const [first, last] = [inside[0], inside.at(-1)!]
      if (!inside.length)
        return { isPrinted: false, direction: null, goesOn: [false, false], cut: null }
      const [cos, sin] = directionOf(first)
      const [x, y] = middleOf(boxes[first]!)
      /** The way to the last character in the line of the first one. */
      const way = inside
        .map((i): Spot => [middleOf(boxes[i]!)[0] - x, middleOf(boxes[i]!)[1] - y])
        .findLast(([dx, dy]) => 2 * Math.abs(dy * cos - dx * sin) < sizeOf(boxes[first]!))
      const direction: Spot = way?.some(Math.abs) ? way : [cos, sin]
      // A single letter more or less is no more than a hand or a layer may be off.
      const isLetter = (i: number) => !!boxes[i] && /[\p{L}\p{N}]/u.test(charAt(i))
      const goesOn = (next: number, step: number) =>
        isLetter(next) && isLetter(next + step) && isFollowed(step > 0 ? next - 1 : next)
      const object = m.FPDFText_GetTextObject(textPage, first)
      const isLayer = isOfLayer(object)
      return {
        isPrinted: isQuoted && !isLayer && isOpaque(engine, object),
        direction,
        goesOn: [goesOn(first - 1, -1), goesOn(last + 1, 1)],
        cut: isQuoted && isLayer ? [wordCut(first, first), wordCut(last, last + 1)] : null
      }
    })
  })
}

/** Words that are so many heights apart stand in different columns. */
const WIDEST_SPACE = 1.5

/** An area that is this much longer than wide holds words that run along it. */
const LONG = 1.6

/** Some text layers are see-through and not invisible. */
const isOpaque = ({ m, mem }: PdfEngine, object: number) =>
  mem.with(
    16,
    ptr =>
      !!m.FPDFPageObj_GetFillColor(object, ptr, ptr + 4, ptr + 8, ptr + 12) && mem.u32(ptr, 3) > 0
  )

function grownArea(drawing: Drawing, area: Polygon, layer: LayerWords): CoveredArea {
  if (layer.isPrinted) return coverAll(area)
  const corners = area.map(([x, y]) => apply(drawing.toPixels, x, y))
  const direction = layer.direction && along(drawing.toPixels, layer.direction)
  const words = layer.cut?.flatMap(({ box }) => rectangle(box)) ?? []
  const around = words.map(([x, y]) => apply(drawing.toPixels, x, y))
  let view = viewOf(drawing, corners, direction ?? [1, 0], around)
  const isTall = view.area.h > LONG * view.area.w
  // Without a text layer, a tall area holds lines of words, or one that stands on end.
  const isOnEnd = !direction && isTall && !hasLines(view.window, view.area)
  if (isOnEnd) view = viewOf(drawing, corners, [0, 1])
  const { window, toWindow } = view
  if (!direction && !isOnPaper(window, view.area)) return coverAll(area)
  const isLevel = !!direction || isTall || view.area.w > LONG * view.area.h
  const scale = Math.hypot(drawing.toPixels[0], drawing.toPixels[1])
  const blur = Math.ceil(BLUR * scale + BLUR_PX)
  const inPixels = ({ chars, at, box, beside }: SplitWord): CutWord => {
    const toWord = multiply(drawing.toPixels, toWindow)
    const { left, bottom, right, top } = boundsOf(mapped(rectangle(box), toWord))
    const [before, behind] = beside.map(one => one && boundsOf(mapped(rectangle(one), toWord)))
    const isNear = (x: number, y: number) => x > 0 && x < WIDEST_SPACE * (top - bottom) && y > 0
    const common = (other: Bounds) => Math.min(top, other.top) - Math.max(bottom, other.bottom)
    const from = before && isNear(left - before.right, common(before)) ? before.right : left
    const to =
      behind && isNear(behind.left - right, common(behind))
        ? behind.left
        : right + (right - left) / chars.length
    return { chars, at, from: { left: from, right: left }, to: { left: right, right: to } }
  }
  const cut: MarkedWords['cut'] = layer.cut && [inPixels(layer.cut[0]), inPixels(layer.cut[1])]
  const reach = { blur, deepest: DEEPEST * scale }
  const ink = markedInk(window, view.area, reach, { isLevel, goesOn: layer.goesOn, cut })
  if (!ink || (!direction && reachesFar(ink.boxes, view.area, reach.deepest))) return coverAll(area)
  const back = invert(multiply(drawing.toPixels, toWindow))
  const spotAt = (pixel: number): InkSpot => ({
    at: apply(back, (pixel % window.w) + 0.5, Math.floor(pixel / window.w) + 0.5),
    color: [...window.data.subarray(4 * pixel, 4 * pixel + 3)]
  })
  return {
    parts: ink.boxes.map(({ x, y, w, h }) =>
      mapped(rectangle({ left: x, bottom: y, right: x + w, top: y + h }), back)
    ),
    within: ink.within.map(letter => letter.map(spotAt)),
    beyond: ink.beyond.map(spotAt),
    elsewhere: []
  }
}

/** In shorter sides of an area: what runs on farther beside it is a drawing or a photo, and no letter. */
const LETTER_REACH = 1.1

function reachesFar(boxes: Rect[], { x, y, w, h }: Rect, least: number): boolean {
  const farthest = Math.max(least, LETTER_REACH * Math.min(w, h))
  return boxes.some(
    box => Math.max(x - box.x, y - box.y, box.x + box.w - x - w, box.y + box.h - y - h) > farthest
  )
}

/** An area and what lies round it, with these spots, turned until words that run in this direction are level. */
function viewOf(drawing: Drawing, corners: Polygon, direction: Spot, around: Polygon = []) {
  const turn = turnOf(corners, direction)
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)]
  const level: Matrix = [cos, -sin, sin, cos, 0, 0]
  const { left, bottom, right, top } = boundsOf(corners.map(([x, y]) => apply(level, x, y)))
  const [w, h] = [right - left, top - bottom]
  const scale = Math.hypot(drawing.toPixels[0], drawing.toPixels[1])
  const reach = Math.ceil(Math.min(FARTHEST * scale, REACH * Math.min(w, h)))
  const words = boundsOf([...corners, ...around].map(([x, y]) => apply(level, x, y)))
  const [x, y] = [Math.floor(words.left) - 2 * reach, Math.floor(bottom) - reach]
  const toWindow = multiply(level, [1, 0, 0, 1, -x, -y])
  const window = cutOut(drawing, invert(toWindow), {
    x: 0,
    y: 0,
    w: Math.ceil(words.right) + 2 * reach - x,
    h: Math.ceil(top) + reach - y
  })
  return { window, toWindow, area: { x: left - x, y: bottom - y, w, h } }
}

const along = ([a, b, c, d]: Matrix, [x, y]: Spot): Spot => [a * x + c * y, b * x + d * y]

/** The angle by which the area and its words are turned in the picture. */
function turnOf(corners: Polygon, direction: Spot): number {
  const sides = corners.map(([x, y], i): Spot => {
    const [nextX, nextY] = corners[(i + 1) % corners.length]
    return [nextX - x, nextY - y]
  })
  const [longest] = sides.toSorted((a, b) => Math.hypot(...b) - Math.hypot(...a))
  const angle = Math.atan2(longest[1], longest[0])
  const quarter = Math.PI / 2
  const slant = angle - quarter * Math.round(angle / quarter)
  const main = Math.atan2(direction[1], direction[0])
  const level = Math.abs(slant) < 0.002 ? 0 : slant
  return level + quarter * Math.round((main - slant) / quarter)
}

/** A part of the drawing, upright: `toDrawing` leads from its pixels to those of the drawing. */
function cutOut(drawing: PagePixels, toDrawing: Matrix, { w, h }: Rect): PagePixels {
  const from = new Uint32Array(drawing.data.buffer, drawing.data.byteOffset, drawing.w * drawing.h)
  const pixels = new Uint32Array(w * h).fill(0xffffffff)
  const [a, b, c, d, e, f] = toDrawing
  for (let y = 0, to = 0; y < h; y++)
    for (let x = 0; x < w; x++, to++) {
      const column = Math.floor(a * (x + 0.5) + c * (y + 0.5) + e)
      const row = Math.floor(b * (x + 0.5) + d * (y + 0.5) + f)
      if (column >= 0 && column < drawing.w && row >= 0 && row < drawing.h)
        pixels[to] = from[row * drawing.w + column]
    }
  return { w, h, data: new Uint8Array(pixels.buffer) }
}
