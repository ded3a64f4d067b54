// A scanned page for the layout analysis: its text made level, and the rules that only its picture has.

import { groupBy } from '../../common/group-by'
import type { Look } from '../../common/layout/source-types'
import { median } from '../../common/median'
import { clusters, holdsCentre, overlaps, padRect, rightOf, turnRect } from '../../common/rects'
import type { OpenDocument } from '../open-document'
import { render } from '../reading/rendering'
import { findRules } from '../scans/full-rules'
import { heightOf, widthOf } from '../scans/line-fit'
import { histogramOf, lumaOf, quantile } from '../scans/marks'
import { lightenStamps } from '../scans/stamps'
import type { PageGeometry, Point, Rect } from '../types'
import type { Glyph } from './glyphs'
import type { Graphics } from './graphics'

/** The share of the page that the picture of a scan covers at least. */
const SCAN_COVER = 0.5
/** Somebody may have drawn a few lines on a scan. */
const MOST_DRAWN = 20
/** The slope is measured over so many words, and is no larger. */
const [AHEAD, STEEPEST] = [5, 0.1]
/** Sizes of a line that differ by this factor may be taken from its words' ink: the size is this share of its height. */
const [UNEVEN, INK_SHARE] = [1.15, 0.9]
/** A text of so many words at least has a size of its own beside another one, such as a caption's. */
const LEAST_TEXT = 3
/** A word of so many letters tells how wide they are. */
const LONG_WORD = 3
/** In ems: baselines of a line differ less. Text whose size differs by the second factor is another one beside it. */
const [SAME_LINE, ALIKE] = [0.25, 1.6]
/** As a share of the size that a layer states: lines that seem closer to each other have misplaced baselines. */
const CLOSEST = 0.6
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

/** Words that a layer has set on one level baseline, though their line may fall: it runs through the line's middle. */
function runsOf(glyphs: Glyph[]): ReturnType<typeof wordsOf> {
  const runs: ReturnType<typeof wordsOf> = []
  for (const next of wordsOf(glyphs)) {
    const run = runs.at(-1)
    if (run && next.base === run.base && next.x > run.x) {
      run.word.push(...next.word)
      run.x = (run.word[0].x + rightOf(next.word.at(-1)!)) / 2
    } else runs.push(next)
  }
  return runs
}

/** In points: baselines that are so near are those of one row. */
const ON_ROW = 0.5
/** The slopes on which lines are tried that are set level. */
const [STEEPEST_LEVEL, SLOPE_STEP] = [0.03, 0.001]
/** So many more lines, and such a share of them, must meet on a slope than on level rows. */
const [MORE, MORE_OF_ALL] = [3, 0.15]

/** The slope on which the lines of different columns meet in rows, where each line by itself is set level. */
function slopeOfRows(glyphs: Glyph[]): number {
  const lines = runsOf(glyphs).filter(({ word }) => word.length > 1 && word[0].look.invisible)
  const meetingOn = (slope: number) => {
    const places = lines.map(({ x, base }) => base - slope * x).sort((a, b) => a - b)
    const closeness = places.map((place, i) => (i ? 1 - (place - places[i - 1]) / ON_ROW : 0))
    return closeness.reduce((sum, close) => sum + Math.max(0, close), 0)
  }
  let [best, most] = [0, meetingOn(0) + Math.max(MORE, MORE_OF_ALL * lines.length)]
  for (let slope = -STEEPEST_LEVEL; slope <= STEEPEST_LEVEL; slope += SLOPE_STEP) {
    const meeting = meetingOn(slope)
    if (meeting > most) [best, most] = [slope, meeting]
  }
  return best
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
  return median(slopes) || slopeOfRows(glyphs)
}

/** Turns the text so that its lines are level. */
export function levelText(glyphs: Glyph[], slope: number, { w, h }: PageGeometry): void {
  for (const { word, x, base } of runsOf(glyphs))
    for (const glyph of word) {
      glyph.x += slope * (base - h / 2)
      glyph.base -= slope * (x - w / 2)
    }
}

/** In ems: recognized baselines of one row differ by less from the next one, and in all. */
const [NEXT_BASE, ALL_BASES] = [0.1, 0.2]

/** Gives the words of a row one baseline: else some would go with the line above them, and others with the one below. */
export function evenBaselines(glyphs: Glyph[]): void {
  const rows: ReturnType<typeof wordsOf>[] = []
  for (const next of wordsOf(glyphs).sort((a, b) => a.base - b.base)) {
    const row = rows.at(-1)
    const { size } = next.word[0].look
    const isInRow =
      row &&
      next.base - row.at(-1)!.base < NEXT_BASE * size &&
      next.base - row[0].base < ALL_BASES * size
    if (isInRow) row.push(next)
    else rows.push([next])
  }
  for (const row of rows) {
    const base = median(row.map(placed => placed.base))!
    for (const { word } of row) for (const glyph of word) glyph.base = base
  }
}

/**
 * In ems: words that are so far from the space behind the last one have room of their own. In type of a fixed pitch
 * and on justified lines, some words have that in any layer.
 */
const ROOM = 0.15

/**
 * Some text layers stretch each word and the space behind it over the word's ink, so that its letters end too
 * early. Lets them reach as far as the ink does: else no gap tells a column from a word.
 */
export function spreadWords(glyphs: Glyph[]): void {
  const words = wordsOf(glyphs)
  const rooms = words.flatMap(({ word, base }, i) => {
    const [last, next] = [word.at(-1)!, words[i + 1]]
    if (!last.trailing || !next || Math.abs(next.base - base) > last.look.size / 4) return []
    return (next.word[0].x - last.x - last.w - last.trailing) / last.look.size
  })
  const narrow = rooms.sort((a, b) => a - b)[rooms.length >> 2] ?? 0
  if (narrow < ROOM) return
  for (const { word } of words) {
    const [{ x: from }, last] = [word[0], word.at(-1)!]
    const wider = 1 + (last.trailing ?? 0) / (last.x + last.w - from)
    for (const glyph of word) {
      glyph.x = from + wider * (glyph.x - from)
      glyph.w *= wider
    }
  }
}

/** In ems: wider gaps part columns. */
const WIDEST_BLANK = 2
/** A figure's sign, with the digits on both sides of a blank. */
const PARTED_FIGURE = /\d[.,:] \d|\d [.,:]\d/
/** The share of a usual blank that the paper beside a sign fills at most. */
const NARROW = 0.62

/** In type of a fixed pitch, recognition takes the paper beside a sign for a blank: "63, 497. 73". */
export function joinFigures(glyphs: Glyph[]): void {
  const gaps = glyphs.map((glyph, i) => {
    const last = glyphs[i - 1]
    const isOnLine = last && Math.abs(glyph.base - last.base) < glyph.look.size / 4
    const gap = isOnLine && glyph.space ? (glyph.x - rightOf(last)) / glyph.look.size : -1
    return gap > 0 && gap < WIDEST_BLANK ? gap : null
  })
  const usual = median(gaps.filter(gap => gap !== null)) ?? 0
  for (const [i, gap] of gaps.entries()) {
    if (gap === null || gap > NARROW * usual || !glyphs[i].look.invisible) continue
    const [before, behind] = [glyphs.slice(Math.max(0, i - 2), i), glyphs.slice(i, i + 2)]
    const textOf = (some: Glyph[]) => some.map(({ text }) => text).join('')
    if (PARTED_FIGURE.test(`${textOf(before)} ${textOf(behind)}`)) glyphs[i].space = null
  }
}

/** A line's words as the texts that stand beside each other: a layer may state one size for each of them. */
function textsOf<Word extends { word: Glyph[]; x: number }>(line: Word[]): Word[][] {
  const bySize = [...groupBy(line, ({ word }) => word[0].look.size).values()]
  if (bySize.length < 2 || bySize.some(({ length }) => length < LEAST_TEXT)) return [line]
  const inOrder = bySize
    .map(text => text.toSorted((a, b) => a.x - b.x))
    .sort(([a], [b]) => a.x - b.x)
  const areApart = inOrder.every(([{ x }], i) => !i || inOrder[i - 1].at(-1)!.x < x)
  return areApart ? inOrder : [line]
}

/**
 * Gives each line of recognized words one size. Some text layers set each word as high as its own ink, so that
 * "not" is smaller than the words beside it, and others guess a size for each column, which may be twice too large.
 */
export function evenSizes(glyphs: Glyph[]): void {
  const rows: ReturnType<typeof wordsOf>[] = []
  const words = wordsOf(glyphs).filter(({ word }) => word[0].look.invisible)
  for (const next of words.sort((a, b) => a.base - b.base)) {
    const first = rows.at(-1)?.[0]
    const isOnLine = first && next.base - first.base < SAME_LINE * next.word[0].look.size
    if (isOnLine) rows.at(-1)!.push(next)
    else rows.push([next])
  }
  const lines = rows.flatMap(textsOf)
  type Word = (typeof words)[number]
  const inkOf = ({ word }: Word) =>
    word[0].look.size / INK_SHARE / heightOf(word.map(({ text }) => text).join(''))
  const spread = (sizes: number[]) => Math.max(...sizes) / Math.min(...sizes)
  const telling = lines.filter(({ length }) => length > 2)
  const areInks = telling.filter(line => {
    const uneven = spread(line.map(({ word }) => word[0].look.size))
    return uneven > UNEVEN && spread(line.map(inkOf)) < uneven
  })
  const statedOf =
    2 * areInks.length > telling.length ? inkOf : ({ word }: Word) => word[0].look.size
  const wider = median(
    words.flatMap(one => (one.word.length < LONG_WORD ? [] : emOf(one.word) / statedOf(one)))
  )
  const larger = wider && wider > UNEVEN ? wider : 1
  const sizeOf = (word: Word) => larger * statedOf(word)
  const isBelow = (a: Word, b: Word) =>
    a.word[0].x < rightOf(b.word.at(-1)!) && b.word[0].x < rightOf(a.word.at(-1)!)
  /** How far it is to the next line below a text. */
  const pitchOf = (i: number, size: number) => {
    for (const other of lines.slice(i + 1)) {
      const pitch = other[0].base - lines[i][0].base
      if (pitch > size) break
      if (pitch > CLOSEST * size && other.some(a => lines[i].some(b => isBelow(a, b)))) return pitch
    }
    return Number.POSITIVE_INFINITY
  }
  const usual = lines.map(
    line => median(line.flatMap(placed => placed.word.map(() => sizeOf(placed))))!
  )
  // Lines of text don't overlap: what is larger than their distance isn't as large as it says.
  const real = new Map<number, number>()
  for (const [size, same] of groupBy(lines.keys(), i => usual[i]))
    real.set(size, median(same.map(i => Math.min(size, pitchOf(i, size))))!)
  const looks = new Map<string, Look>()
  const keys = new Map<Look, number>()
  for (const [i, line] of lines.entries())
    for (const placed of line) {
      const stated = sizeOf(placed)
      const isAlike = Math.max(stated, usual[i]) < ALIKE * Math.min(stated, usual[i])
      const size = Math.max(1, Math.round(isAlike ? real.get(usual[i])! : stated))
      for (const glyph of placed.word) {
        const { look } = glyph
        if (!keys.has(look)) keys.set(look, keys.size)
        const key = `${keys.get(look)} ${size}`
        if (!looks.has(key)) looks.set(key, { ...look, size })
        glyph.look = looks.get(key)!
      }
    }
}

/** The size of type in which these letters are as wide. */
const emOf = (word: Glyph[]) => {
  const last = word.at(-1)!
  return (last.x + last.w - word[0].x) / widthOf(word.map(({ text }) => text))
}

/** In ems: how far from a rule the stroke stands that was read out of it. Letters are placed by their word's width. */
const NEAR_RULE = 0.5

/** Recognition takes the rules between a table's columns for strokes: "12|147.55", or a lone "=". */
export function withoutRules(glyphs: Glyph[], rules: Rect[]): Glyph[] {
  const upright = rules.filter(({ w }) => !w)
  if (!upright.length) return glyphs
  const isOnRule = ({ x, w, base, look, angle }: Glyph, reach: number) =>
    !!look.invisible &&
    !angle &&
    upright.some(
      rule =>
        rule.x > x - reach * look.size &&
        rule.x < x + w + reach * look.size &&
        rule.y < base - 0.3 * look.size &&
        rule.y + rule.h > base - 0.3 * look.size
    )
  const isAlone = (i: number) => !!glyphs[i].space && (!glyphs[i + 1] || !!glyphs[i + 1].space)
  return glyphs.filter((glyph, i) => {
    const { text } = glyph
    const isStroke = text === '|'
    if (/[\p{L}\p{N}]/u.test(text) || !(isStroke || isAlone(i))) return true
    if (!isOnRule(glyph, isStroke ? NEAR_RULE : 0)) return true
    const next = glyphs[i + 1]
    if (next) next.space ??= 'guessed'
    return false
  })
}

/** The words that stayed as scanned among typed ones look like those beside them. */
export function blendIn(glyphs: Glyph[]): void {
  const words = wordsOf(glyphs)
  const shown = words.filter(({ word }) => !word[0].look.invisible)
  if (!shown.length) return
  const looks = new Map<Look, Look>()
  for (const { word, x, base } of words) {
    const scanned = word[0].look
    if (!scanned.invisible) continue
    const distance = (other: (typeof words)[number]) =>
      Math.abs(other.x - x) + FAR * Math.abs(other.base - base)
    const { look } = shown.reduce((a, b) => (distance(b) < distance(a) ? b : a)).word[0]
    const isAlike = Math.abs(look.size / scanned.size - 1) < OTHER_SIZE
    const size = isAlike ? look.size : scanned.size
    if (looks.get(look)?.size !== size) looks.set(look, { ...look, size, invisible: true })
    for (const glyph of word) glyph.look = looks.get(look)!
  }
}

/** In points: a table's rows and columns have more room than the strokes of an engraving. */
const HATCHING = 7

/** The rules that are no strokes of a picture. */
function withoutHatching(rules: Rect[]): Rect[] {
  const isBeside = (a: Rect, b: Rect) => !a.w === !b.w && overlaps(padRect(a, HATCHING), b)
  // Double rules have one other rule beside them.
  const strokes = rules.filter(rule => rules.filter(other => isBeside(rule, other)).length > 2)
  const pictures = clusters(strokes, HATCHING).map(({ box }) => padRect(box, HATCHING))
  return rules.filter(rule => !pictures.some(picture => holdsCentre(picture, rule)))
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
  lightenStamps({ w: shown.w, h: shown.h, data: luma }, 72 * scale)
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
  const rules = findRules(level, w, scale).map(({ x, y, w, h, isUpright }) => {
    const [left, top, width, height] = [x, y, w, h].map(px => px / scale)
    return isUpright
      ? { x: left + width / 2, y: top, w: 0, h: height }
      : { x: left, y: top + height / 2, w: width, h: 0 }
  })
  return withoutHatching(rules)
}
