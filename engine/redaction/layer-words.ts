// The words of a page's text layer, and where its pictures show them.
import { apply, invert, type Matrix, multiply } from '../../common/matrix'
import { median } from '../../common/median'
import { OBJECT } from '../../common/page-objects'
import { withPage } from '../content/page-edit'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import {
  type Bounds,
  between,
  boundsOf,
  meet,
  type Polygon,
  rectangle,
  type Spot
} from '../polygons'
import { charBox } from '../reading/char-boxes'
import { INVISIBLE } from '../text/text-layer'
import { drawPictures, placesOn } from './drawn-pictures'
import { placesInPicture } from './layer-places'

/** In PDF user space. */
interface Word {
  chars: string[]
  /** Where they are, by PDFium's indices. */
  boxes: { index: number; box: Bounds }[]
  box: Bounds
  /** Where its baseline begins and ends. */
  from: Spot
  to: Spot
  /** How many times as long the word is in the picture. */
  stretch: number
}

export interface ShownWord extends Word {
  /** From where the layer has it to its ink; null where that is about the same. */
  toInk: Matrix | null
  /** Whether there is ink like that of a word. */
  hasInk: boolean
}

/** Words with fewer letters may be specks, and so many others in ten. */
const SHORT = 3
const MOST_WITHOUT = 0.1

/** Whether the words aren't those that the picture shows: the layer lies too far off, or belongs to another page. */
export function areLost(words: ShownWord[]): boolean {
  const telling = words.filter(({ chars }) => chars.length >= SHORT)
  const without = telling.filter(({ hasInk }) => !hasInk)
  return without.length >= SHORT && without.length > MOST_WITHOUT * telling.length
}

/** Pixels for each point, which is enough to tell lines and words. */
const SCALE = 2
/** Letters of one line are no higher above each other, as a share of a word's height. */
const STEP = 0.5
/** Beyond a character for the space there is no more than this, unless the layer has its words too short. */
const BEYOND_SPACE = 0.1
const WIDEST_GAP = 0.8

interface ReadWord extends Word {
  way: Spot
  height: number
  /** Where the space behind it ends. */
  spaceTo?: Spot
}

const along = ([x, y]: Spot, [cos, sin]: Spot) => x * cos + y * sin
const across = ([x, y]: Spot, [cos, sin]: Spot) => y * cos - x * sin

function wordsOfLayer(doc: OpenDocument, page: number): Word[] {
  const { engine } = doc
  const { m, mem } = engine
  return withPage(doc, page, ctx => {
    const textPage = ctx.getTextPage()
    const isOfLayer = layerOf(engine, ctx.pagePtr)
    const read = (i: number) =>
      mem.with(32, ptr => {
        m.FPDFText_GetCharOrigin(textPage, i, ptr, ptr + 8)
        const origin: Spot = [mem.f64(ptr, 0), mem.f64(ptr, 1)]
        m.FPDFText_GetLooseCharBox(textPage, i, ptr)
        const [left, top, right, bottom] = [0, 1, 2, 3].map(at => mem.f32(ptr, at))
        const angle = -m.FPDFText_GetCharAngle(textPage, i)
        const way: Spot = [Math.cos(angle), Math.sin(angle)]
        return { origin, way, cell: { left, bottom, right, top } }
      })
    const words: ReadWord[] = []
    let word: ReadWord | null = null
    for (let i = 0, count = m.FPDFText_CountChars(textPage); i < count; i++) {
      const box = charBox(engine, textPage, i)
      if (!box || !isOfLayer(m.FPDFText_GetTextObject(textPage, i))) {
        if (word && !box && m.FPDFText_IsGenerated(textPage, i) !== 1)
          word.spaceTo = endOn(word, rectangle(read(i).cell))
        word = null
        continue
      }
      const { origin, way } = read(i)
      const corners = rectangle(box)
      const char = String.fromCodePoint(m.FPDFText_GetUnicode(textPage, i))
      if (word && follows(word, corners, origin, way)) {
        word.chars.push(char)
        word.boxes.push({ index: i, box })
        word.to = endOn(word, corners)
        word.box = boundsOf([...rectangle(word.box), ...corners])
        continue
      }
      const height = Math.max(box.right - box.left, box.top - box.bottom)
      const start = Math.min(...corners.map(corner => along(corner, way))) - along(origin, way)
      const from: Spot = [origin[0] + start * way[0], origin[1] + start * way[1]]
      word = {
        ...{ chars: [char], boxes: [{ index: i, box }], box, from, to: from },
        ...{ stretch: 1, way, height }
      }
      word.to = endOn(word, corners)
      words.push(word)
    }
    return atFullLength(words)
  })
}

/** Tells the text objects of a text layer: they are invisible, or lie under the picture that shows them. */
export function layerOf({ m }: PdfEngine, pagePtr: number): (object: number) => boolean {
  const objects = Array.from({ length: m.FPDFPage_CountObjects(pagePtr) }, (_, i) =>
    m.FPDFPage_GetObject(pagePtr, i)
  )
  const lastPicture = objects.findLastIndex(it => m.FPDFPageObj_GetType(it) === OBJECT.image)
  const known = new Map<number, boolean>()
  return object => {
    const answer =
      known.get(object) ??
      (m.FPDFTextObj_GetTextRenderMode(object) === INVISIBLE ||
        objects.indexOf(object) < lastPicture)
    known.set(object, answer)
    return answer
  }
}

/** The end of something on the baseline of a word. */
function endOn({ from, way }: ReadWord, corners: Spot[]): Spot {
  const length = Math.max(...corners.map(corner => along(corner, way))) - along(from, way)
  return [from[0] + length * way[0], from[1] + length * way[1]]
}

function follows(word: ReadWord, corners: Spot[], origin: Spot, way: Spot): boolean {
  const gap = Math.min(...corners.map(corner => along(corner, way))) - along(word.to, way)
  const rise = across(origin, way) - across(word.to, way)
  // PDFium puts a blank between words, but not always between columns.
  const isNear = Math.abs(gap) < word.height && Math.abs(rise) < STEP * word.height
  return isNear && along(word.way, way) > 0.99
}

/** Some programs stretch a word and the space behind it to the length that the word alone has in the picture. */
function atFullLength(words: ReadWord[]): Word[] {
  const gaps = words.slice(1).flatMap((word, i) => {
    const { way, height, spaceTo } = words[i]
    if (!spaceTo || Math.abs(across(word.from, way) - across(spaceTo, way)) > STEP * height)
      return []
    return (along(word.from, way) - along(spaceTo, way)) / height
  })
  // The way to another column says nothing.
  const beyond = median(gaps.filter(gap => gap < WIDEST_GAP))
  if (!beyond || beyond < BEYOND_SPACE) return words
  return words.map(word => {
    const { from, to, spaceTo, chars } = word
    // At the end of a line PDFium drops the space.
    const stretch = spaceTo ? lengthOf(from, spaceTo) / lengthOf(from, to) : 1 + 1 / chars.length
    return { ...word, stretch }
  })
}

/** How far round the areas words matter, in points: those beside a word tell where it is, too. */
const AROUND = 200

/** The words of the text layer round these areas, with the places of their ink. */
export function shownWords(doc: OpenDocument, page: number, areas: Polygon[]): ShownWord[] {
  const bounds = areas.map(boundsOf).map(({ left, bottom, right, top }) => ({
    left: left - AROUND,
    bottom: bottom - AROUND,
    right: right + AROUND,
    top: top + AROUND
  }))
  const places = placesOn(doc, page)
  const words = (places.length ? wordsOfLayer(doc, page) : []).filter(({ box }) =>
    bounds.some(area => meet(area, box))
  )
  if (!words.length) return []
  const boxes = words.map(({ box }) => rectangle(box))
  const drawing = drawPictures(doc, page, boxes, places, SCALE)
  const { toPixels } = drawing
  const inPicture = words.map(({ chars, from, to, stretch }) => {
    const [start, end] = [from, between(from, to, stretch)].map(spot => apply(toPixels, ...spot))
    const length = lengthOf(from, to)
    const [cos, sin] = [(to[0] - from[0]) / length, (to[1] - from[1]) / length]
    const above = apply(toPixels, from[0] - sin, from[1] + cos)
    const step = Math.hypot(above[0] - start[0], above[1] - start[1])
    const up: Spot = [(above[0] - start[0]) / step, (above[1] - start[1]) / step]
    return { chars, from: start, to: end, up }
  })
  const [a, b, c, d] = invert(toPixels)
  return placesInPicture(drawing, inPicture).map(({ by: [x, y], isOff, hasInk }, i) => {
    const by: Spot = isOff ? [a * x + c * y, b * x + d * y] : [0, 0]
    const isShown = !isOff && words[i].stretch === 1
    return {
      hasInk,
      ...words[i],
      toInk: isShown ? null : multiply(stretched(words[i]), [1, 0, 0, 1, ...by])
    }
  })
}

const lengthOf = ([x1, y1]: Spot, [x2, y2]: Spot) => Math.hypot(x2 - x1, y2 - y1) || 1

/** Lengthens all along the word, from where it begins. */
function stretched({ from: [x, y], to, stretch }: Word): Matrix {
  const length = lengthOf([x, y], to)
  const [cos, sin] = [(to[0] - x) / length, (to[1] - y) / length]
  const more = stretch - 1
  const [a, b, d] = [1 + more * cos * cos, more * cos * sin, 1 + more * sin * sin]
  return [a, b, b, d, x - a * x - b * y, y - b * x - d * y]
}
