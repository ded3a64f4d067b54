// Works out what an edit did to a page's objects by comparing PDFium's view before and after it.

import { OBJECT } from '../../../common/page-objects'
import { decimal } from '../../file/pdf-syntax'
import type { PdfEngine } from '../../pdf-engine'
import type { ObjectChange } from '../content-rewriting'
import { type LoadedPage, objectsOf } from '../loaded-page'
import { FILL, type GraphicsObject, STROKE } from '../page-content'
import { isClipped, leavesClip } from './object-clips'
import {
  type DrawMode,
  drawModeOf,
  fillOf,
  matrixOf,
  type Rgba,
  strokeOf,
  strokeWidthOf
} from './object-reading'
import { EVEN_ODD } from './path-points'

interface ObjectSnapshot {
  object: number
  origin: [x: number, y: number]
  fill: Rgba | null
  stroke: Rgba | null
  width: number
  mode: DrawMode | null
}

function snapshotOf(engine: PdfEngine, object: number): ObjectSnapshot {
  const type = engine.m.FPDFPageObj_GetType(object)
  const [, , , , x, y] = matrixOf(engine, object)
  return {
    object,
    origin: [x, y],
    fill: fillOf(engine, object),
    stroke: strokeOf(engine, object),
    width: strokeWidthOf(engine, object),
    mode: type === OBJECT.path ? drawModeOf(engine, object) : null
  }
}

/** Whether our parse of the content stream found the same objects as PDFium's. */
export function matches(engine: PdfEngine, page: LoadedPage, parsed: GraphicsObject[]): boolean {
  const objects = objectsOf(engine, page)
  return (
    objects.length === parsed.length &&
    parsed.every(({ type, state }, i) => {
      if (engine.m.FPDFPageObj_GetType(objects[i]) !== type) return false
      if (type !== OBJECT.path && type !== OBJECT.image) return true
      const matrix = matrixOf(engine, objects[i])
      return state.matrix.every(
        (value, n) => Math.abs(value - matrix[n]) < 0.01 + Math.abs(value) * 0.001
      )
    })
  )
}

/** What an edit has left of a page's objects. */
export interface ObjectChanges {
  /** Paint order: existing objects by their former index, new ones by their PDFium handle. */
  order: (number | { object: number })[]
  /** By the indices of former objects. */
  changes: Map<number, ObjectChange>
  /**
   * Objects whose operators PDFium must generate, by handle; `takesPlace` if one replaces object
   * `k`.
   */
  redrawn: Map<number, { k: number; takesPlace: boolean }>
  /** Where a former text object began in page space. */
  originOf(k: number): [x: number, y: number]
}

/** Snapshots a page's objects. The returned function gives the changes since, or null if it can't. */
export function watchObjects(
  engine: PdfEngine,
  page: LoadedPage,
  parsed: GraphicsObject[]
): () => ObjectChanges | null {
  const before = objectsOf(engine, page).map(object => snapshotOf(engine, object))
  const indices = new Map(before.map(({ object }, k) => [object, k]))
  return () => {
    const result: ObjectChanges = {
      order: [],
      changes: new Map(),
      redrawn: new Map(),
      originOf: k => before[k].origin
    }
    for (const object of objectsOf(engine, page)) {
      const original = page.edits?.redrawn.get(object) ?? object
      const k = indices.get(original)
      if (k === undefined) {
        result.order.push({ object })
        continue
      }
      result.order.push(k)
      const now = snapshotOf(engine, object)
      // PDFium gives new pixels to every use of an image XObject; only the edited use is written anew.
      const isOther = page.edits?.redrawn.has(object)
      const takesPlace = original !== object
      if (isOther) result.redrawn.set(object, { k, takesPlace })
      if (takesPlace) continue
      const move = page.edits?.moved.get(object)
      if (!move && looksTheSame(before[k], now)) continue
      const change = changeOf(before[k], now, parsed[k])
      if (move) {
        change.matrix = move.matrix
        // A shading fills its whole clip, so its bounds never show that it is clipped.
        const fillsClip = parsed[k].type === OBJECT.shading
        change.movesClips =
          !move.clipsStay &&
          (fillsClip ||
            move.wasClipped ||
            isClipped(engine, object) ||
            leavesClip(engine, object, parsed[k].state))
      }
      if (Object.keys(change).length) result.changes.set(k, change)
    }
    return result
  }
}

const isSame = (a: ArrayLike<number> | null, b: ArrayLike<number> | null) =>
  a === b || (!!a && !!b && a[0] === b[0] && a[1] === b[1] && a[2] === b[2] && a[3] === b[3])

/** Most objects of a page are as they were. */
function looksTheSame(before: ObjectSnapshot, now: ObjectSnapshot): boolean {
  return (
    now.width === before.width &&
    now.mode?.fill === before.mode?.fill &&
    now.mode?.stroke === before.mode?.stroke &&
    isSame(now.fill, before.fill) &&
    isSame(now.stroke, before.stroke)
  )
}

function changeOf(
  before: ObjectSnapshot,
  now: ObjectSnapshot,
  parsed: GraphicsObject
): ObjectChange {
  const change: ObjectChange = {}
  const settings: ObjectChange['settings'] = []
  // A form XObject has colours only where it inherits them from the graphics state.
  const hasColors =
    parsed.type === OBJECT.form ? before.fill !== null : parsed.type !== OBJECT.shading
  if (hasColors) {
    if (isOtherColor(before.fill, now.fill))
      settings.push({ operators: colorOperation(now.fill!, 'g', 'rg'), names: FILL })
    if (isOtherColor(before.stroke, now.stroke))
      settings.push({ operators: colorOperation(now.stroke!, 'G', 'RG'), names: STROKE })
  }
  if (now.width !== before.width)
    settings.push({ operators: `${decimal(now.width)} w`, names: ['width'] })
  if (settings.length) change.settings = settings
  const [fill, stroke] = parsed.state.alphas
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
  return change
}

const isOtherColor = (before: Rgba | null, now: Rgba | null) =>
  now !== null && [0, 1, 2].some(i => now[i] !== before?.[i])

function colorOperation([r, g, b]: Rgba, gray: string, rgb: string): string {
  const [x, y, z] = [r, g, b].map(value => decimal(Math.round(value / 0.255) / 1000))
  return r === g && g === b ? `${x} ${gray}` : `${x} ${y} ${z} ${rgb}`
}

function paintOperator({ fill, stroke }: DrawMode): string {
  if (!fill) return stroke ? 'S' : 'n'
  return `${stroke ? 'B' : 'f'}${fill === EVEN_ODD ? '*' : ''}`
}
