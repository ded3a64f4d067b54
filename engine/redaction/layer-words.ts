// The words of a page's text layer, and where its pictures show them.
import { apply, invert } from '../../common/matrix'
import { median } from '../../common/median'
import { OBJECT } from '../../common/page-objects'
import { withPage } from '../content/page-edit'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { type Bounds, boundsOf, meet, type Polygon, rectangle, type Spot } from '../polygons'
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
}

export interface ShownWord extends Word {
  /** How far its ink is from where the layer has it. */
  by: Spot
  /** Whether that is more than text layers mostly are off. */
  isOff: boolean
}

/** Pixels for each point, which is enough to tell lines and words. */
const SCALE = 2
/** Spaces are wider than this, as a share of a word's height. */
const SPACE = 0.5
/** Beyond a character for the space there is no more than this, unless the layer has its words too short. */
const BEYOND_SPACE = 0.1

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
      word = { chars: [char], boxes: [{ index: i, box }], box, from, to: from, way, height }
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
  return (
    along(word.way, way) > 0.99 && Math.max(Math.abs(gap), Math.abs(rise)) < SPACE * word.height
  )
}

/** Some programs stretch a word and the space behind it to the length that the word alone has in the picture. */
function atFullLength(words: ReadWord[]): Word[] {
  const gaps = words.slice(1).flatMap((word, i) => {
    const { way, height, spaceTo } = words[i]
    if (!spaceTo || Math.abs(across(word.from, way) - across(spaceTo, way)) > SPACE * height)
      return []
    return (along(word.from, way) - along(spaceTo, way)) / height
  })
  if ((median(gaps) ?? 0) < BEYOND_SPACE) return words
  return words.map(word => ({ ...word, to: word.spaceTo ?? word.to }))
}

/** How far round the areas words matter, in points: those beside a word tell where it is, too. */
const AROUND = 60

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
  const inPicture = words.map(({ chars, from, to }) => {
    const [start, end] = [from, to].map(spot => apply(toPixels, ...spot))
    const length = Math.hypot(to[0] - from[0], to[1] - from[1]) || 1
    const [cos, sin] = [(to[0] - from[0]) / length, (to[1] - from[1]) / length]
    const above = apply(toPixels, from[0] - sin, from[1] + cos)
    const step = Math.hypot(above[0] - start[0], above[1] - start[1])
    const up: Spot = [(above[0] - start[0]) / step, (above[1] - start[1]) / step]
    return { chars, from: start, to: end, up }
  })
  const [a, b, c, d] = invert(toPixels)
  return placesInPicture(drawing, inPicture).map(({ by: [x, y], isOff }, i) => ({
    ...words[i],
    by: [a * x + c * y, b * x + d * y],
    isOff
  }))
}
