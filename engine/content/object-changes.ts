// What an edit did to a page's objects, told by how PDFium describes them before and after it.

import { decimal } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import type { PartChange } from './content-rewriting'
import { OBJECT } from './content-types'
import { type LoadedPage, objectsOf } from './loaded-page'
import { marksOf, markWords } from './marks'
import { isClipped } from './object-clips'
import {
  type DrawMode,
  drawModeOf,
  fillOf,
  matrixOf,
  pixelSizeOf,
  type Rgba,
  strokeOf,
  strokeWidthOf
} from './object-reading'
import { type ContentPart, FILL, type OpenMark, openMarks, STROKE } from './page-content'

interface Look {
  object: number
  origin: [x: number, y: number]
  fill: Rgba | null
  stroke: Rgba | null
  width: number
  mode: DrawMode | null
  marks: number[]
  /** What tells one picture from another. */
  picture: string
}

function lookOf(host: EngineHost, object: number): Look {
  const type = host.m.FPDFPageObj_GetType(object)
  const [, , , , x, y] = matrixOf(host, object)
  return {
    object,
    origin: [x, y],
    fill: fillOf(host, object),
    stroke: strokeOf(host, object),
    width: strokeWidthOf(host, object),
    mode: type === OBJECT.path ? drawModeOf(host, object) : null,
    marks: marksOf(host, object),
    picture:
      type === OBJECT.image
        ? `${pixelSizeOf(host, object)} ${host.m.FPDFImageObj_GetImageDataRaw(object, 0, 0)}`
        : ''
  }
}

/** Whether these are the parts that PDFium has made its objects of. */
export function matches(host: EngineHost, page: LoadedPage, parts: ContentPart[]): boolean {
  const objects = objectsOf(host, page)
  return (
    objects.length === parts.length &&
    parts.every(({ type, state }, i) => {
      if (host.m.FPDFPageObj_GetType(objects[i]) !== type) return false
      if (type !== OBJECT.path && type !== OBJECT.image) return true
      const matrix = matrixOf(host, objects[i])
      return state.matrix.every(
        (value, n) => Math.abs(value - matrix[n]) < 0.01 + Math.abs(value) * 0.001
      )
    })
  )
}

/** What an edit has left of a page's objects. */
export interface ObjectChanges {
  /** From the bottom up: former objects by their indices, and the handles of new ones. */
  order: (number | { object: number })[]
  /** By the indices of former objects. */
  changes: Map<number, PartChange>
  /** By their handles: what is to be drawn anew. It may be something else that takes an object's place. */
  redrawn: Map<number, { k: number; takesPlace: boolean }>
  /** Marks that go; what they mark stays. */
  lostMarks: Set<OpenMark>
  /** Where a former text object began in page space. */
  originOf(k: number): [x: number, y: number]
}

/** Remembers the objects of a page; answers what an edit has changed when it is asked, if it can tell. */
export function watchObjects(
  host: EngineHost,
  page: LoadedPage,
  parts: ContentPart[]
): () => ObjectChanges | null {
  const before = objectsOf(host, page).map(object => lookOf(host, object))
  const indices = new Map(before.map(({ object }, k) => [object, k]))
  return () => {
    const result: ObjectChanges = {
      order: [],
      changes: new Map(),
      redrawn: new Map(),
      lostMarks: new Set(),
      originOf: k => before[k].origin
    }
    /** The marks that each former object still has. */
    const left = new Map<number, Set<OpenMark>>()
    for (const object of objectsOf(host, page)) {
      const original = page.edits?.redrawn.get(object) ?? object
      const k = indices.get(original)
      if (k === undefined) {
        result.order.push({ object })
        continue
      }
      result.order.push(k)
      const now = lookOf(host, object)
      const isOther = page.edits?.redrawn.has(object) || now.picture !== before[k].picture
      const takesPlace = original !== object
      if (isOther) result.redrawn.set(object, { k, takesPlace })
      if (takesPlace) continue
      const marks = openMarks(parts[k].mark)
      if (now.marks.length !== before[k].marks.length) {
        if (marks.length !== before[k].marks.length) return null
        const isLeft = (_: OpenMark, i: number) => now.marks.includes(before[k].marks[i])
        left.set(k, new Set(marks.filter(isLeft)))
        for (const mark of marks) if (!left.get(k)!.has(mark)) result.lostMarks.add(mark)
      }
      const change = changeOf(host, before[k], now, parts[k])
      const move = page.edits?.moved.get(object)
      if (move) {
        change.matrix = move.matrix
        // A shading fills its clip, so it seems to lie within it wherever it is.
        const fillsClip = parts[k].type === OBJECT.shading
        change.movesClips = fillsClip || move.wasClipped || isClipped(host, object)
      }
      if (Object.keys(change).length) result.changes.set(k, change)
    }
    const isGone = (mark: OpenMark, k: number) => left.get(k)?.has(mark) === false
    for (const k of result.order)
      if (typeof k === 'number' && result.lostMarks.size)
        // A mark can only go for all that it marks.
        for (const mark of openMarks(parts[k].mark))
          if (result.lostMarks.has(mark) && !isGone(mark, k)) return null
    return result
  }
}

function changeOf(host: EngineHost, before: Look, now: Look, part: ContentPart): PartChange {
  const change: PartChange = {}
  const settings: PartChange['settings'] = []
  // Drawings may use the colours around them, if there are any.
  const hasColors = part.type === OBJECT.form ? before.fill !== null : part.type !== OBJECT.shading
  if (hasColors) {
    if (isOtherColor(before.fill, now.fill))
      settings.push({ words: colorWords(now.fill!, 'g', 'rg'), names: FILL })
    if (isOtherColor(before.stroke, now.stroke))
      settings.push({ words: colorWords(now.stroke!, 'G', 'RG'), names: STROKE })
  }
  if (now.width !== before.width)
    settings.push({ words: `${decimal(now.width)} w`, names: ['width'] })
  if (settings.length) change.settings = settings
  const [fill, stroke] = part.state.alphas
  const alphas = [
    now.fill && now.fill[3] !== (before.fill?.[3] ?? Math.round(fill * 255)) ? now.fill[3] : null,
    now.stroke && before.stroke && now.stroke[3] !== before.stroke[3] ? now.stroke[3] : null
  ]
  if (alphas.some(alpha => alpha !== null))
    change.alphas = [
      alphas[0] === null ? fill : alphas[0] / 255,
      alphas[1] === null ? stroke : alphas[1] / 255
    ]
  if (now.mode && (now.mode.fill !== before.mode?.fill || now.mode.stroke !== before.mode.stroke))
    change.paint = paintOperator(now.mode)
  const marks = now.marks.filter(mark => !before.marks.includes(mark))
  if (marks.length) change.marks = marks.map(mark => markWords(host, mark))
  return change
}

const isOtherColor = (before: Rgba | null, now: Rgba | null) =>
  now !== null && [0, 1, 2].some(i => now[i] !== before?.[i])

function colorWords([r, g, b]: Rgba, gray: string, rgb: string): string {
  const [x, y, z] = [r, g, b].map(value => decimal(Math.round(value / 0.255) / 1000))
  return r === g && g === b ? `${x} ${gray}` : `${x} ${y} ${z} ${rgb}`
}

const EVEN_ODD = 1

function paintOperator({ fill, stroke }: DrawMode): string {
  if (!fill) return stroke ? 'S' : 'n'
  return `${stroke ? 'B' : 'f'}${fill === EVEN_ODD ? '*' : ''}`
}
