// A block's text as it stands on the page: lines of clusters, in logical order and with their looks.

import {
  bidiLevels,
  hasRightToLeft,
  isRightToLeft,
  mirrored,
  readsRightToLeft
} from '../../common/bidi'
import { markerOf } from '../../common/list-markers'
import { apply, type Matrix } from '../../common/matrix'
import { median } from '../../common/median'
import { hexColor } from '../colour/hex-color'
import { drawModeOf, fillOf } from '../content/objects/object-reading'
import { readFont } from '../content/objects/objects'
import { gatherClusters, inLogicalOrder } from '../reading/line-clusters'
import type { BlockSource, TextLook } from './editing-types'
import { type Glyph, isSilent, type PageGlyphs, SOFT_HYPHEN, sizeOf, widthOf } from './page-glyphs'
import { type PictureBeside, picturesBeside } from './pictures-beside'

/** Stands for a gap that lines text up, as between the columns of a table: words may be typed on either side. */
export const TAB = '\u2003'

/** Glyphs that only move together: a letter with its accents, a ligature, a right-to-left word. */
export interface Cluster {
  text: string
  /** None for a space that is only a gap, and for a line break. */
  glyphs: Glyph[]
  /** The glyph that gives it its font. */
  like: Glyph
  x: number
  /** Up to the next cluster. */
  w: number
  /** The part of `w` beyond its advance: kerning and letter spacing. */
  kern: number
  look: TextLook
  line: OldLine
  /** Whether it is a gap that lines text up. */
  isTab?: boolean
}

/** How a cluster is typed. Gaps in lines that flow on are mostly stretched spaces. */
export const typedText = ({ text, isTab, line }: Cluster): string =>
  isTab && !line.wraps ? TAB : text

/** The text object that shows what is typed after a cluster. */
export const objectOf = ({ glyphs, like }: Cluster): number => (glyphs.at(-1) ?? like).k

/** An underline or a strike-out. */
export interface Bar {
  left: number
  right: number
  /** Of its middle, above the baseline. */
  height: number
  thickness: number
}

export interface OldLine {
  clusters: Cluster[]
  soft: boolean
  /** Whether the next line flows on from it. */
  wraps: boolean
  baseline: number
  size: number
  /** The ends of its text, without spaces. */
  left: number
  right: number
  /** The usual gap between two letters. */
  tracking: number
  bars: (Bar & { k: number })[]
  /** The objects that draw its bullet. */
  bullet?: number[]
  /** The spaces that word processors leave at a paragraph's end. They are no part of its text. */
  trailing: Glyph[]
  /** Nor are those before a line that flows on, with which some programs indent it. */
  leading: Glyph[]
}

export interface OldText {
  lines: OldLine[]
  /** All clusters, with the line breaks between the lines. */
  clusters: Cluster[]
  rtl: boolean
  /** Whether its lines are entries that stand in the rows of a table, beside others. */
  inRows: boolean
  /** How wide its lines may become, when an earlier edit has noted it. */
  measure?: number
  pictures: PictureBeside[]
  /** The fonts whose brackets read as they were typed in right-to-left text, not as they look. */
  turnedFonts: Set<string>
}

/** The line with which the paragraph of this one begins. */
export const openingOf = ({ lines }: OldText, own: OldLine): OldLine =>
  lines.slice(0, lines.indexOf(own) + 1).findLast(line => !line.soft)!

/** The base direction of a block's new text: that of the old, while there are letters for it. */
export const readsFromRight = (old: OldText, text: string): boolean =>
  old.rtl ? hasRightToLeft(text) : isRightToLeft(text)

/**
 * A line breaks without a space after dashes that touch a word, and in Thai, Lao, Burmese, Khmer, Chinese and
 * Japanese.
 */
const ENDS_WITHOUT_SPACE =
  /(?:[^ ][-–—]|[ \u0e00-\u0eff\u1000-\u109f\u1780-\u17ff\u2e80-\u9fff\uff00-\uffef])$/

/** Thai and its relatives have spaces beside figures and Latin words, and behind some signs. */
const PHRASE_ENDS = /[\u0e00-\u0eff\u1000-\u109f\u1780-\u17ff]$/
const OTHER_STARTS = /^[\p{Script=Latin}\p{Nd}(]/u

const hasSpaceBetween = (line: string, next: string) =>
  !ENDS_WITHOUT_SPACE.test(line) ||
  (PHRASE_ENDS.test(line) && (OTHER_STARTS.test(next) || /[ฯๆ]$/.test(line)))

/** A gap of more ems than this is a space. */
const WORD_GAP = 0.15

/** A blank that is followed by its next letter within so many ems parts no words. */
const NO_SPACE = 0.05

/** Whether an object has only blanks, and others write over them. They part no words. */
function isUnder(blanks: Glyph[], _: number, drawn: Glyph[][]): boolean {
  if (blanks.length < 3 || blanks.some(({ text }) => text !== ' ')) return false
  const [left, right] = [blanks[0].x, blanks[blanks.length - 1].x]
  const isOver = ({ x, text }: Glyph) => text !== ' ' && x > left && x < right
  return drawn.some(other => other.some(isOver))
}

export function readOldText(page: PageGlyphs, source: BlockSource, frame: Matrix): OldText {
  const lines = source.lines.map(({ ks, bars, soft = false }, i) => {
    const drawn = ks.toSorted((a, b) => a - b).map(k => page.glyphsOf(k, frame))
    const blanks = drawn.filter(isUnder)
    const glyphs = drawn.filter(one => !blanks.includes(one)).flat()
    const line = readLine(page, glyphs, soft && i > 0, !!source.lines[i + 1]?.soft)
    line.trailing = blanks.flat()
    line.bullet = source.lines[i].bullet
    line.bars = bars.map(k => readBar(page, k, frame, line.baseline))
    for (const cluster of line.clusters) noteBars(cluster)
    return line
  })
  const textOf = (clusters: Cluster[]) => clusters.map(({ text }) => text).join('')
  const rtl = source.rtl ?? readsRightToLeft(textOf(lines.flatMap(line => line.clusters)))
  for (const [i, line] of lines.entries()) {
    const before = line.soft ? textOf(lines[i - 1].clusters) : ''
    line.clusters = inLogicalOrder(line.clusters, rtl, before)
    while (!line.wraps && line.clusters.length > 1 && line.clusters.at(-1)!.text === ' ')
      line.trailing.push(...line.clusters.pop()!.glyphs)
    const endsInDash = /[-–—]$/.test(lines[i - 1]?.clusters.at(-1)?.text ?? '')
    while (line.soft && !endsInDash && line.clusters.length > 1 && line.clusters[0].text === ' ')
      line.leading.push(...line.clusters.shift()!.glyphs)
  }
  const all = lines.map(line => textOf(line.clusters)).join('\n')
  const clusters = lines.flatMap((line, i) => {
    const next = lines[i + 1]
    if (!next) return line.clusters
    const last = line.clusters[line.clusters.length - 1]
    const joint = (text: string): Cluster => ({ ...last, text, glyphs: [], w: 0, kern: 0 })
    if (!line.wraps) return [...line.clusters, joint('\n')]
    const [before, after] = [textOf(line.clusters), textOf(next.clusters)]
    if (last.text === SOFT_HYPHEN) return line.clusters
    if (!source.lines[i].compound && isHyphenation(before, after, all)) last.text = SOFT_HYPHEN
    else if (!source.lines[i + 1].joined && hasSpaceBetween(before, after))
      line.clusters.push(joint(' '))
    return line.clusters
  })
  for (const [i, line] of lines.entries()) noteTabs(line, source.lines[i]!.isRow)
  const width =
    Math.max(...lines.map(line => line.right)) - Math.min(...lines.map(line => line.left))
  const measure = source.measure && source.measure * width
  return {
    lines,
    clusters,
    rtl,
    inRows: !!source.inRows,
    measure,
    pictures: picturesBeside(page, frame, lines),
    turnedFonts: turnedFontsOf(clusters, rtl)
  }
}

/** A line of the page that stands alone, such as the row of a table. */
export function readRow(page: PageGlyphs, ks: number[], frame: Matrix): OldLine {
  const glyphs = ks.toSorted((a, b) => a - b).flatMap(k => page.glyphsOf(k, frame))
  const line = readLine(page, glyphs, false, false)
  noteTabs(line)
  return line
}

const isSpace = ({ text }: { text: string }) => /^[^\S\n]$/.test(text)

// In ems.
/** For a line that has no space to go by. */
const DEFAULT_SPACE = 0.28
/** No font has a wider space. */
const WIDEST_SPACE = 0.7
/** By which part the spaces of a stretched line may differ. */
const STRETCHED = 1.1

/** The usual width of a line's spaces, in ems. */
export function usualSpace({ clusters, size }: OldLine): number | undefined {
  const isDot = (one?: Cluster) => one?.text === '.'
  // Those between the dots of a leader are no spaces between words, nor is the one behind a list's marker.
  const from = Math.max(1, markerLength(clusters))
  const inner = clusters
    .slice(from, -1)
    .filter(
      (one, i) =>
        isSpace(one) &&
        !one.isTab &&
        !(isDot(clusters[from + i - 1]) && isDot(clusters[from + i + 1]))
    )
  return median(inner.map(({ w }) => w / size))
}

/** In ems: how wide the font's own blank is, where the lines have such. */
export const typedSpace = (lines: OldLine[]) =>
  median(
    lines.flatMap(({ clusters, size }) =>
      clusters.filter(isSpace).flatMap(({ glyphs }) => glyphs.map(glyph => widthOf(glyph) / size))
    )
  )

/** How many clusters at the start of a line are a list marker, with the space after it. */
export function markerLength(clusters: { text: string }[]): number {
  const head = clusters.slice(0, 8).map(({ text }) => text[0])
  const marker = markerOf(head.join(''))
  return marker?.gap ? marker.text.length + 1 : 0
}

/** In ems: in the row of a table, objects that are further apart stand in two cells, and so do figures. */
const ROW_GAP = 0.5

function noteTabs(line: OldLine, isRow = false): void {
  const { clusters, size } = line
  const inner = clusters.slice(1, -1).filter(isSpace)
  const widths = inner.map(({ w }) => w / size).sort((a, b) => a - b)
  const [narrowest = DEFAULT_SPACE] = widths
  // The spaces of a line that was stretched are alike. Where all are gaps, none of them is a usual space.
  const areAlike = widths.length > 0 && widths.at(-1)! < STRETCHED * narrowest
  if (line.wraps && areAlike) return
  const isStretched = line.wraps || (widths.length > 2 && areAlike)
  const usual = isStretched
    ? (usualSpace(line) ?? DEFAULT_SPACE)
    : narrowest < WIDEST_SPACE
      ? narrowest
      : DEFAULT_SPACE
  const least = Math.max(0.9, Math.min(2 * usual, 1.5)) * size
  const isBetweenCells = (cluster: Cluster, next?: Cluster) =>
    isRow &&
    !!next &&
    (next.like.k !== cluster.like.k || /\d/.test(next.text)) &&
    cluster.w > ROW_GAP * size
  const from = markerLength(clusters)
  for (const [i, cluster] of clusters.entries())
    if (i >= from && isSpace(cluster))
      if (cluster.w > least || isBetweenCells(cluster, clusters[i + 1])) cluster.isTab = true
}

function turnedFontsOf(clusters: Cluster[], rtl: boolean): Set<string> {
  const text = clusters.map(cluster => cluster.text).join('')
  const fonts = new Set<string>()
  if (!hasRightToLeft(text)) return fonts
  const levels = bidiLevels(text, rtl)
  let at = 0
  for (const { text, glyphs } of clusters) {
    if (levels[at] % 2 && glyphs[0]?.text === text && mirrored(text) !== text)
      fonts.add(glyphs[0].style.font)
    at += text.length
  }
  return fonts
}

/** Whether the hyphen at the end of a line only divides a word, and must go when the word is whole again. */
function isHyphenation(line: string, next: string, all: string): boolean {
  const head = /(?:^|[^-\p{L}])(\p{L}+\p{Ll})-$/u.exec(line)?.[1]
  const tail = /^\p{Ll}{2,}(?![-\p{L}])/u.exec(next)?.[0]
  return !!head && !!tail && !all.includes(`${head}-${tail}`)
}

function readLine(page: PageGlyphs, glyphs: Glyph[], soft: boolean, wraps: boolean): OldLine {
  const size = median(glyphs.map(({ style }) => sizeOf(style)))!
  const baseline = median(glyphs.filter(g => sizeOf(g.style) >= size).map(({ y }) => y))!
  const line: OldLine = {
    clusters: [],
    soft,
    wraps,
    baseline,
    size,
    left: 0,
    right: 0,
    tracking: 0,
    bars: [],
    trailing: [],
    leading: []
  }
  const looks = new Map<number, TextLook>()
  const clusters = clustersOf(glyphs).map(({ text, glyphs, x, w }): Cluster => {
    // Of a letter with a shadow, the upper one is what shows.
    const like =
      glyphs.findLast(glyph => glyph.text === text && glyph.advance > 0) ??
      glyphs.find(({ advance }) => advance > 0) ??
      glyphs[0]
    if (!looks.has(like.k)) looks.set(like.k, lookOf(page, like, line))
    return { text, glyphs, like, x, w, kern: 0, look: looks.get(like.k)!, line }
  })
  const inked = clusters.filter(({ text }) => text !== ' ')
  line.left = Math.min(...(inked.length ? inked : clusters).map(({ x }) => x))
  line.right = Math.max(line.left, ...inked.map(({ x, w }) => x + w))
  const gaps = clusters.slice(1).map((next, i) => next.x - clusters[i].x - clusters[i].w)
  // Not between the dots of a leader, for example.
  const inWords = gaps.filter((_, i) => isLetter(clusters[i].text + clusters[i + 1].text))
  const usual = inWords.length > 2 ? median(inWords)! : 0
  if (Math.abs(usual) > 0.015 * size && usual < 0.22 * size) line.tracking = usual
  // Some programs justify a line by what they add before its blanks. All of a gap belongs to the space.
  for (const [i, space] of clusters.slice(1).entries()) {
    if (space.text !== ' ' || clusters[i].text === ' ') continue
    const added = gaps[i] - line.tracking
    space.x -= added
    space.w += added
    gaps[i] = line.tracking
  }
  clusters.forEach((cluster, i) => {
    const gap = gaps[i] ?? 0
    const hasSpace = cluster.text === ' ' || clusters[i + 1]?.text === ' '
    const isSpace = !hasSpace && gap - line.tracking > WORD_GAP * sizeOf(cluster.like.style)
    cluster.kern = isSpace ? line.tracking : gap
    cluster.w += cluster.kern
    const before = line.clusters.at(-1)
    // Some layout programs put a blank behind each ligature and take its width back: "Offi ce".
    const next = clusters[i + 1]
    const room = before && next ? next.x - (before.x + before.w - before.kern) : size
    if (before && cluster.text === ' ' && room < NO_SPACE * size) {
      before.glyphs.push(...cluster.glyphs)
      before.w += room - before.kern
      before.kern = room
      return
    }
    line.clusters.push(cluster)
    const x = cluster.x + cluster.w
    if (isSpace)
      line.clusters.push({ ...cluster, text: ' ', glyphs: [], x, w: gap - cluster.kern, kern: 0 })
  })
  joinHyphen(line)
  line.clusters.forEach(adoptNeighbour)
  return line
}

/** A line that ends at a soft hyphen may show it by a hyphen of its own. Elsewhere, what shows is a hyphen. */
function joinHyphen({ clusters, wraps }: OldLine): void {
  const [soft, hyphen] = clusters.slice(-2)
  if (wraps && soft?.text === SOFT_HYPHEN && hyphen?.text === '-') {
    const glyphs = [...soft.glyphs, ...hyphen.glyphs]
    clusters.splice(-2, 2, { ...hyphen, text: SOFT_HYPHEN, glyphs, x: soft.x })
  }
  for (const [i, cluster] of clusters.entries()) {
    const isEnd = wraps && i === clusters.length - 1
    if (cluster.text === SOFT_HYPHEN && !isEnd && !cluster.glyphs.every(isSilent))
      cluster.text = '-'
  }
}

/**
 * What is typed at a space should look like the words beside it, not like a bullet or a footnote mark; nor like a
 * quotation mark that is drawn with a smaller font.
 */
function adoptNeighbour(space: Cluster, i: number, clusters: Cluster[]): void {
  const before = clusters[i - 1]
  if (/^[\p{P}\p{S}]$/u.test(space.text) && before && /^\p{L}$/u.test(before.text)) {
    const isSmall = space.look.size < 0.9 * before.look.size
    if (isSmall && !space.look.script && !before.look.script && !hasRightToLeft(before.text))
      Object.assign(space, { like: before.like, look: before.look })
  }
  if (space.text !== ' ') return
  const beside = [clusters[i - 1], clusters[i + 1]].filter(
    other => other && !other.look.script && /[\p{L}\p{N}]|^[,.;:!?)]$/u.test(other.text)
  )
  // A bold or slanted word ends with its last letter, unless its blank is drawn so, too.
  const { bold, italic } = space.glyphs.length ? space.look : { bold: false, italic: false }
  const isAlike = ({ look }: Cluster) => look.bold === bold && look.italic === italic
  const word = beside.find(other => isAlike(other!)) ?? beside[0]
  const { color, size } = space.look
  if (word && (!space.glyphs.length || (word.look.color === color && word.look.size === size)))
    Object.assign(space, { like: word.like, look: word.look })
}

type Gathered = Pick<Cluster, 'text' | 'glyphs' | 'x' | 'w'>

/** The clusters of a line from left to right. A right-to-left word is one, as its letters may join. */
function clustersOf(glyphs: Glyph[]): Gathered[] {
  const drawn = glyphs.map(glyph => {
    const { text, span, style } = glyph
    const advance = isSilent(glyph) ? 0 : widthOf(glyph)
    // A mirrored letter runs backwards.
    const x = glyph.x + Math.min(0, advance)
    return { text, x, w: Math.abs(advance), pen: x, size: sizeOf(style), span, glyph }
  })
  const clusters: Gathered[] = []
  for (const { text, glyphs, x, w } of gatherClusters(drawn)) {
    const last = clusters.at(-1)
    const own = glyphs.map(({ glyph }) => glyph)
    if (
      last &&
      hasRightToLeft(text) &&
      hasRightToLeft(last.text) &&
      isLetter(text + last.text) &&
      x < last.x + last.w + WORD_GAP * glyphs[0].size
    )
      Object.assign(last, {
        text: text + last.text,
        w: Math.max(last.w, x + w - last.x),
        glyphs: [...last.glyphs, ...own]
      })
    else clusters.push({ text, glyphs: own, x, w })
  }
  return clusters
}

const isLetter = (text: string) => /^[\p{L}\p{M}\u200c\u200d]+$/u.test(text)

function lookOf({ engine, handles }: PageGlyphs, glyph: Glyph, line: OldLine): TextLook {
  const object = handles[glyph.k]
  const { bold = false, italic = false } = readFont(engine, engine.m.FPDFTextObj_GetFont(object))
  const size = sizeOf(glyph.style)
  const rise = glyph.y - line.baseline
  const script = size < 0.9 * line.size && Math.abs(rise) > 0.1 * line.size ? Math.sign(rise) : 0
  return {
    bold,
    italic,
    underline: false,
    strike: false,
    color: hexColor(fillOf(engine, object) ?? [0, 0, 0]),
    size: Math.round((script ? line.size : size) * 100) / 100,
    script
  }
}

function readBar({ engine, handles }: PageGlyphs, k: number, frame: Matrix, baseline: number) {
  const { m, mem } = engine
  return mem.with(16, ptr => {
    m.FPDFPageObj_GetBounds(handles[k], ptr, ptr + 4, ptr + 8, ptr + 12)
    const [x1, y1] = apply(frame, mem.f32(ptr), mem.f32(ptr, 1))
    const [x2, y2] = apply(frame, mem.f32(ptr, 2), mem.f32(ptr, 3))
    // PDFium's bounds of a stroked line reach a whole line width to each side.
    const isStroked = drawModeOf(engine, handles[k])?.stroke
    return {
      k,
      left: Math.min(x1, x2),
      right: Math.max(x1, x2),
      height: (y1 + y2) / 2 - baseline,
      thickness: Math.abs(y2 - y1) / (isStroked ? 2 : 1)
    }
  })
}

function noteBars(cluster: Cluster): void {
  const middle = cluster.x + cluster.w / 2
  for (const { left, right, height } of cluster.line.bars)
    if (middle > left && middle < right)
      cluster.look = { ...cluster.look, [height < 0 ? 'underline' : 'strike']: true }
}
