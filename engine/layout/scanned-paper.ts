// A scanned page for the layout analysis: its text made level, and the rules that only its picture has.

import type { Look } from '../../common/layout/source-types'
import { median } from '../../common/median'
import { turnRect } from '../../common/rects'
import type { OpenDocument } from '../open-document'
import { render } from '../reading/rendering'
import { findRules } from '../scans/full-rules'
import { heightOf } from '../scans/line-fit'
import { histogramOf, lumaOf, quantile } from '../scans/marks'
import type { PageGeometry, Point, Rect } from '../types'
import type { Glyph } from './glyphs'
import type { Graphics } from './graphics'

/** The share of the page that the picture of a scan covers at least. */
const SCAN_COVER = 0.5
/** Somebody may have drawn a few lines on a scan. */
const MOST_DRAWN = 20
/** The slope is measured over so many words, and is no larger. */
const [AHEAD, STEEPEST] = [5, 0.1]
/** Sizes of a line that differ by this factor were taken from its words' ink: the size is this share of its height. */
const [UNEVEN, INK_SHARE] = [1.15, 0.9]
/** Words that differ more in size aren't alike. How much farther another line is than the same way along one. */
const [OTHER_SIZE, FAR] = [0.3, 10]
/** Pixels per point in which rules are looked for. */
const SCALE = 2
const LONGEST_PX = 4000
/** How light paper is, and how much of such a page it is. */
const [LIGHTEST_INK, PAPER_SHARE] = [150, 0.7]

/** Whether the page is little else than a picture. Over the background of a brochure, lines are drawn. */
export const isScan = ({ images, rules }: Graphics, { w, h }: PageGeometry): boolean =>
  rules.length < MOST_DRAWN && images.some(image => image.w * image.h >= SCAN_COVER * w * h)

/** The glyphs between two spaces, and the middle of their place on the baseline. */
function wordsOf(glyphs: Glyph[]): { word: Glyph[]; x: number; base: number }[] {
  const words: Glyph[][] = []
  for (const glyph of glyphs) {
    const last = words.at(-1)
    // The letters of a word that slopes itself have different baselines: each is levelled alone.
    if (last && !glyph.space && glyph.base === last[0].base) last.push(glyph)
    else words.push([glyph])
  }
  return words
    .filter(([{ angle }]) => !angle)
    .map(word => {
      const last = word.at(-1)!
      return { word, x: (word[0].x + last.x + last.w) / 2, base: last.base }
    })
}

/** How much the lines fall to the right, as a slope. Level text gives 0. */
export function slopeOf(glyphs: Glyph[]): number {
  const words = wordsOf(glyphs)
  const slopes = words.flatMap(({ x, base, word }, i) => {
    const { size } = word[0].look
    const later = words.slice(i + 1, i + 1 + AHEAD).findLast(other => {
      const run = other.x - x
      return run > size && Math.abs(other.base - base) < Math.min(STEEPEST * run, size)
    })
    return later ? [(later.base - base) / (later.x - x)] : []
  })
  return median(slopes) ?? 0
}

/** Turns the text so that its lines are level. */
export function levelText(glyphs: Glyph[], slope: number, { w, h }: PageGeometry): void {
  for (const { word, x, base } of wordsOf(glyphs))
    for (const glyph of word) {
      glyph.x += slope * (base - h / 2)
      glyph.base -= slope * (x - w / 2)
    }
}

/**
 * Some text layers set each word as high as its own ink, so that "not" is smaller than the words beside it.
 * Gives each line of such a layer one size.
 */
export function evenSizes(glyphs: Glyph[]): void {
  const lines: Glyph[][][] = []
  let last: ReturnType<typeof wordsOf>[number] | undefined
  for (const next of wordsOf(glyphs).filter(({ word }) => word[0].look.invisible)) {
    const isOnLine =
      last && next.x > last.x && Math.abs(next.base - last.base) < next.word[0].look.size / 2
    if (isOnLine) lines.at(-1)!.push(next.word)
    else lines.push([next.word])
    last = next
  }
  const telling = lines.filter(({ length }) => length > 2)
  const isUneven = (words: Glyph[][]) => {
    const sizes = words.map(([{ look }]) => look.size)
    return Math.max(...sizes) > UNEVEN * Math.min(...sizes)
  }
  if (2 * telling.filter(isUneven).length <= telling.length) return
  const looks = new Map<string, Look>()
  const keys = new Map<Look, number>()
  for (const words of lines) {
    const ems = words.flatMap(word => {
      const text = word.map(({ text }) => text).join('')
      return word.map(({ look }) => look.size / INK_SHARE / heightOf(text))
    })
    const size = Math.max(1, Math.round(median(ems)!))
    for (const glyph of words.flat()) {
      const { look } = glyph
      if (!keys.has(look)) keys.set(look, keys.size)
      const key = `${keys.get(look)} ${size}`
      if (!looks.has(key)) looks.set(key, { ...look, size })
      glyph.look = looks.get(key)!
    }
  }
}

/** The words that stayed as scanned among typed ones look like those beside them. */
export function blendIn(glyphs: Glyph[]): void {
  const words = wordsOf(glyphs)
  const shown = words.filter(({ word }) => !word[0].look.invisible)
  if (!shown.length) return
  const looks = new Map<Look, Look>()
  for (const { word, x, base } of words) {
    const own = word[0].look
    if (!own.invisible) continue
    const distance = (other: (typeof words)[number]) =>
      Math.abs(other.x - x) + FAR * Math.abs(other.base - base)
    const { look } = shown.reduce((a, b) => (distance(b) < distance(a) ? b : a)).word[0]
    const isAlike = Math.abs(look.size / own.size - 1) < OTHER_SIZE
    const size = isAlike ? look.size : own.size
    if (looks.get(look)?.size !== size) looks.set(look, { ...look, size, invisible: true })
    for (const glyph of word) glyph.look = looks.get(look)!
  }
}

/** The rules in the picture of a scan whose lines have this slope, as they lie once it is level. */
export function scannedRules(
  doc: OpenDocument,
  page: number,
  { geo, turns, slope }: { geo: PageGeometry; turns: number; slope: number }
): Rect[] {
  const scale = Math.min(SCALE, LONGEST_PX / Math.max(geo.w, geo.h))
  const shown = render(doc, page, { scale, forms: false, hideText: true })
  const luma = lumaOf(shown)
  // A photograph has edges that look like rules.
  if (quantile(histogramOf(luma, 7), 1 - PAPER_SHARE) < LIGHTEST_INK) return []
  const placeOf = (x: number, y: number): Point => {
    const [dx, dy] = [x - geo.w / 2, y - geo.h / 2]
    const crooked = { x: x - slope * dy, y: y + slope * dx, w: 0, h: 0 }
    return turnRect(crooked, geo, 4 - turns)
  }
  const [w, h] = [Math.floor(geo.w * scale), Math.floor(geo.h * scale)]
  const level = new Uint8Array(w * h).fill(255)
  const [origin, right, down] = [placeOf(0, 0), placeOf(1, 0), placeOf(0, 1)]
  for (let row = 0, at = 0; row < h; row++) {
    let x = scale * origin.x + (row + 0.5) * (down.x - origin.x) + 0.5 * (right.x - origin.x)
    let y = scale * origin.y + (row + 0.5) * (down.y - origin.y) + 0.5 * (right.y - origin.y)
    for (let column = 0; column < w; column++, at++) {
      if (x >= 0 && y >= 0 && x < shown.w && y < shown.h)
        level[at] = luma[(y | 0) * shown.w + (x | 0)]
      x += right.x - origin.x
      y += right.y - origin.y
    }
  }
  return findRules(level, w, scale).map(({ x, y, w, h, isUpright }) => {
    const [left, top, width, height] = [x, y, w, h].map(px => px / scale)
    return isUpright
      ? { x: left + width / 2, y: top, w: 0, h: height }
      : { x: left, y: top + height / 2, w: width, h: 0 }
  })
}
