// Writes laid-out lines into the page's content stream. Every glyph is shown by the text object that it came
// from, or by its neighbour's, so it keeps its tag, its place in the paint order, its opacity and its colour
// space. Objects whose glyphs haven't changed keep their operators byte for byte.
import { groupBy } from '../../common/group-by'
import { apply, invert, type Matrix } from '../../common/matrix'
import { operands } from '../../common/operands'
import { parseHexColor } from '../colour/hex-color'
import { ContentRewriter, type ObjectChange, UNCHANGED } from '../content/content-rewriting'
import { stateOperatorsOf, TEXT, transform } from '../content/graphics-state'
import { clipBoxOf } from '../content/objects/object-clips'
import { matrixOf } from '../content/objects/object-reading'
import { FILL, type MarkedSequence } from '../content/page-content'
import { setTextMatrix } from '../content/text-matrix'
import { decimal, hexString, textString } from '../file/pdf-syntax'
import { LINE_LIST, listedMarks, withLineLists } from './line-marks'
import { type Bar, type OldLine, type OldText, openingOf } from './old-text'
import { type Glyph, type PageGlyphs, sizeOf, widthOf } from './page-glyphs'
import { landingsOf, withLandings } from './paint-order'
import type { NewLine, PlacedPiece } from './reflow'

/** What becomes of a page's objects, by their index, when a block is laid out anew. */
interface BlockChanges {
  /** The text that the block had. */
  ks: number[]
  changes: Map<number, ObjectChange>
  removed: Set<number>
  /** New underlines and strike-outs. */
  bars: string[]
  /** Marked content whose ActualText no longer holds. */
  stale: Set<MarkedSequence>
  /** The line marks of its unchanged objects. */
  wrapped: Map<number, string>
  /** Texts that must be painted later than before: after which object. */
  landings: Map<number, number>
}

/** Objects from `dropFrom` on are removed. */
export function changeLines(
  page: PageGlyphs,
  frame: Matrix,
  old: OldText,
  lines: NewLine[],
  marks: (string | undefined)[],
  dropFrom: number,
  /** How far other objects move up. */
  shifts: Map<number, number>
): BlockChanges {
  const { stream } = page
  const { objects } = stream.content
  const before = old.lines.flatMap(({ clusters, trailing, leading }) => [
    ...leading,
    ...clusters.flatMap(cluster => cluster.glyphs),
    ...trailing
  ])
  const after = lines.flatMap(({ placed, baseline, repeats, indentedBy }, i) => {
    const moved = (glyphs: Glyph[] = [], line?: OldLine) =>
      glyphs.map(glyph => ({ ...glyph, y: glyph.y + baseline - line!.baseline }))
    const like = repeats ?? indentedBy
    return [
      ...moved(like?.leading, like),
      ...placed.flatMap(({ piece, x }) =>
        piece.glyphs.map(glyph => ({ ...glyph, x: x + glyph.x, y: baseline + glyph.y }))
      ),
      ...moved(repeats?.trailing, repeats)
    ].map(glyph => ({ ...glyph, mark: marks[i] }))
  })
  const [had, has] = [before, after].map(glyphs => groupBy(glyphs, glyph => glyph.k))
  const changed = new Set([...had.keys()].filter(k => !sameGlyphs(had.get(k)!, has.get(k) ?? [])))
  const dropped = objects.map((_, k) => k).slice(dropFrom)
  // An ActualText would go on telling the old words. Where it still holds, it is written again.
  const stale = new Set([...changed, ...dropped].flatMap(k => page.actualTextMarks(k)))
  for (const k of had.keys())
    if (page.actualTextMarks(k).some(one => stale.has(one))) changed.add(k)
  addPartners(changed, after)
  const shown = groupBy(
    after.filter(glyph => changed.has(glyph.k)),
    ({ span, k }) => (span && changed.has(span.k) ? span.k : k)
  )
  const moved = Array.from(shown, ([k, has]) => ({ k, had: had.get(k) ?? [], has }))
  const changes = new Map<number, ObjectChange>()
  const removed = new Set(dropped)
  for (const k of changed) {
    const glyphs = shown.get(k)
    if (!glyphs) removed.add(k)
    else {
      const [before, now] = [had.get(k)!, glyphs].map(all => cutOff(page, k, all, frame))
      // A tight clip may always have touched a full stop; text that it has hidden stays hidden.
      const unclipped = now > before && 2 * before < had.get(k)!.length
      changes.set(k, { operators: showGlyphs(page, k, glyphs, frame), unclipped })
    }
  }
  const bars = redrawBars(old, lines, removed).map(({ bar, baseline, color, k }) => {
    const { left, right, height, thickness } = bar
    const box = operands(left, baseline + height - thickness / 2, right - left, thickness)
    const { alphas } = objects[k].state
    const opacity = alphas[0] < 1 ? `${stream.alphaState(alphas)} gs ` : ''
    const path = `${transform(invert(frame))} ${fillColor(color)} ${box} re f`
    return `/Artifact BMC q ${opacity}${path} Q EMC`
  })
  bars.push(...moveBullets(page, frame, old, lines, { changes, removed }))
  const landings = landingsOf(page, frame, moved, shifts, removed)
  const wrapped = new Map<number, string>()
  for (const [k, [{ mark }]] of has) if (mark && !changed.has(k)) wrapped.set(k, mark)
  return { ks: [...had.keys()], changes, removed, bars, stale, wrapped, landings }
}

/** Adds the objects that share a letter with a changed one: its glyphs are written together. */
function addPartners(changed: Set<number>, glyphs: Glyph[]): void {
  const spans = groupBy(
    glyphs.filter(({ span }) => span),
    ({ span }) => span
  )
  const shared = Array.from(spans.values(), of => new Set(of.map(({ k }) => k)))
  for (let before = -1; before < changed.size; ) {
    before = changed.size
    for (const ks of shared)
      if ([...ks].some(k => changed.has(k))) for (const k of ks) changed.add(k)
  }
}

/** The page's content stream with the changes of several blocks and of `others`; null when it can't be written. */
export function writeChanges(
  page: PageGlyphs,
  blocks: BlockChanges[],
  others: Map<number, ObjectChange>
): string | null {
  const { stream, engine, handles } = page
  const removed = new Set(blocks.flatMap(block => [...block.removed]))
  const stale = new Set(blocks.flatMap(block => [...block.stale]))
  const ks = blocks.flatMap(block => block.ks)
  const listed = listedMarks(page, ks)
  const lists = new Set(listed.tags)
  const left = stream.content.objects.map((_, k) => k).filter(k => !removed.has(k))
  const rewriting = {
    changes: new Map([...others, ...blocks.flatMap(({ changes }) => [...changes])]),
    reopened: new Map(
      Array.from(new Set([...stale, ...lists]), mark => {
        const { tag, properties } = page.propertiesOf(mark)
        const left = new Map(properties)
        if (stale.has(mark)) left.delete('ActualText')
        if (lists.has(mark)) left.delete(LINE_LIST)
        return [mark, stream.opening(tag, left)]
      })
    ),
    unwrapped: new Set(ks.flatMap(k => page.lineMarks(k))),
    wrapped: new Map([...listed.others, ...blocks.flatMap(block => [...block.wrapped])]),
    originOf: (k: number) => matrixOf(engine, handles[k]).slice(4) as [number, number],
    alphaState: (alphas: readonly [number, number]) => stream.alphaState(alphas),
    asForm: (operators: string) => stream.asForm(operators)
  }
  const bars = blocks.flatMap(block => block.bars)
  const landings = new Map(blocks.flatMap(block => [...block.landings]))
  const write = (order: number[]) =>
    new ContentRewriter(stream.content, { ...rewriting, order: [...order, ...bars] }).run()
  // Text can't leave a clip that is made of text; it then stays where it was in the paint order.
  const text = (landings.size ? write(withLandings(left, landings)) : null) ?? write(left)
  return text && ks.some(k => page.tagOf(k)) ? withLineLists(stream, text) : text
}

const isNear = (a: number, b: number) => Math.abs(a - b) < 0.002

const sameStyle = (a: Glyph, b: Glyph) =>
  a.style.font === b.style.font &&
  a.style.fontSize === b.style.fontSize &&
  a.style.matrix.every((value, i) => value === b.style.matrix[i]) &&
  a.color === b.color

function sameGlyphs(a: Glyph[], b: Glyph[]): boolean {
  const [left, right] = [a, b].map(glyphs => glyphs.toSorted((one, other) => one.x - other.x))
  return (
    a.length === b.length &&
    left.every((one, i) => {
      const other = right[i]
      const isThere = isNear(one.x, other.x) && isNear(one.y, other.y)
      return one.code === other.code && isThere && sameStyle(one, other)
    })
  )
}

function fillColor(color: string): string {
  return `${operands(...parseHexColor(color).map(part => part / 255))} rg`
}

/** Beyond this many ems, the next glyph starts a text object of its own, as a table cell would. */
const MAX_ADJUSTMENT = 1.5

/** Operators that show the glyphs in the place of object `k`, and leave its text state as it was. */
function showGlyphs(page: PageGlyphs, k: number, glyphs: Glyph[], frame: Matrix): string {
  const { state } = page.stream.content.objects[k]
  const operators = ['0 Tc 0 Tw 100 Tz 0 Ts']
  let array: string[] = []
  const flush = () => {
    if (array.length) operators.push(`[${array.join('').replaceAll('><', '')}] TJ`)
    array = []
  }
  glyphs.forEach((glyph, i) => {
    const last: Glyph | undefined = glyphs[i - 1]
    const { style, span, color, mark } = glyph
    const isSameLine = last?.mark === mark
    const isSameSpan = isSameLine && last?.span === span
    const gap = last && isSameSpan && sameStyle(last, glyph) ? gapBetween(last, glyph) : null
    if (gap === null) {
      flush()
      if (last?.span && !isSameSpan) operators.push('EMC')
      if (last?.mark && !isSameLine) operators.push('EMC')
      if (mark && !isSameLine) operators.push(mark)
      if (span && !isSameSpan) operators.push(`/Span <</ActualText ${textString(span.text)}>> BDC`)
      if (color !== last?.color)
        operators.push(color ? fillColor(color) : stateOperatorsOf(state, FILL))
      operators.push(
        `${style.font} ${decimal(style.fontSize)} Tf ${setTextMatrix(page.textMatrixFor(glyph, k, frame))}`
      )
    } else if (Math.abs(gap) > 0.00002) array.push(operands(-1000 * gap))
    array.push(hexString(glyph.code))
  })
  flush()
  const { span, mark } = glyphs[glyphs.length - 1]
  for (const open of [span, mark]) if (open) operators.push('EMC')
  const restored = glyphs.some(({ color }) => color) ? [...TEXT, ...FILL] : TEXT
  return [...operators, stateOperatorsOf(state, restored), setTextMatrix(state.line)].join('\n')
}

/** How many ems lie between two glyphs of one style; null when one TJ can't show them both. */
function gapBetween(last: Glyph, next: Glyph): number | null {
  const { matrix, fontSize } = last.style
  const [along, across] = apply(invert(matrix), next.x - last.x, next.y - last.y)
  const gap = along / fontSize - last.advance
  return Math.abs(across / fontSize) < 0.001 && Math.abs(gap) < MAX_ADJUSTMENT ? gap : null
}

/**
 * How many glyphs the clip of object `k` cuts off. Word processors clip each cell or line, and text that has
 * grown or moved would vanish at the edge.
 */
function cutOff({ stream }: PageGlyphs, k: number, glyphs: Glyph[], frame: Matrix): number {
  const clip = clipBoxOf(stream.content.objects[k].state)
  const back = invert(frame)
  return glyphs.filter(glyph => {
    if (glyph.text === ' ') return false
    const w = widthOf(glyph)
    const size = sizeOf(glyph.style)
    return [
      apply(back, glyph.x + 0.2 * w, glyph.y + 0.05 * size),
      apply(back, glyph.x + 0.8 * w, glyph.y + 0.6 * size)
    ].some(([x, y]) => x < clip.left || x > clip.right || y < clip.bottom || y > clip.top)
  }).length
}

/**
 * The drawn bullets go with the lines that they belong to. Where one line has become several, each of them gets
 * a copy; these are returned as operators.
 */
function moveBullets(
  { stream, engine, handles }: PageGlyphs,
  frame: Matrix,
  old: OldText,
  lines: NewLine[],
  { changes, removed }: Pick<BlockChanges, 'changes' | 'removed'>
): string[] {
  const unused = new Set(old.lines.filter(({ bullet }) => bullet))
  const copies: string[] = []
  for (const { placed, baseline, soft } of lines) {
    const piece = placed.find(({ piece }) => piece.text.trim())?.piece
    if (!piece || soft) continue
    const item = openingOf(old, piece.owner.line)
    if (!item.bullet) continue
    const [x, y] = apply(invert(frame), 0, baseline - item.baseline)
    const matrix: Matrix = [1, 0, 0, 1, x, y]
    if (unused.delete(item)) {
      if (!isNear(baseline, item.baseline))
        for (const k of item.bullet) changes.set(k, { matrix, movesClips: true })
    } else {
      const rewriter = new ContentRewriter(stream.content, {
        ...UNCHANGED,
        asForm: operators => stream.asForm(operators),
        originOf: k => matrixOf(engine, handles[k]).slice(4) as [number, number]
      })
      const drawn = item.bullet.map(k => rewriter.alone(k, []))
      copies.push(`q ${transform(matrix)} ${drawn.join(' ')} Q`)
    }
  }
  for (const { bullet } of unused) for (const k of bullet!) removed.add(k)
  return copies
}

interface NewBar {
  bar: Bar
  baseline: number
  color: string
  /** The text object whose opacity it has. */
  k: number
}

/** Where a bar lies, in ems above the baseline, when the block has none to go by. */
const BAR_HEIGHTS = { underline: -0.11, strike: 0.28 }

/** The underlines and strike-outs of the lines that have changed; their old ones are added to `removed`. */
function redrawBars(old: OldText, lines: NewLine[], removed: Set<number>): NewBar[] {
  const looksSame = ({ piece: { look, owner } }: PlacedPiece) =>
    (['underline', 'strike', 'color'] as const).every(key => look[key] === owner.look[key])
  const staying = lines.filter(
    ({ repeats, baseline, placed }) =>
      repeats && isNear(repeats.baseline, baseline) && placed.every(looksSame)
  )
  for (const line of old.lines)
    if (!staying.some(({ repeats }) => repeats === line))
      for (const { k } of line.bars) removed.add(k)
  const bars: NewBar[] = []
  for (const { placed, baseline } of lines.filter(line => !staying.includes(line)))
    for (const kind of ['underline', 'strike'] as const) {
      let open: NewBar | undefined
      for (const { piece, x, w } of placed) {
        const { look, owner } = piece
        if (!look[kind] || look.color !== open?.color) open = undefined
        // A bar goes on across spaces, but neither starts nor ends with one.
        if (!look[kind] || !piece.text.trim()) continue
        if (!open) {
          const model = owner.line.bars.find(bar => bar.height < 0 === (kind === 'underline'))
          const height = model?.height ?? BAR_HEIGHTS[kind] * look.size
          const thickness = model?.thickness || Math.max(0.5, 0.055 * look.size)
          const bar = { left: x, right: x, height, thickness }
          open = { bar, baseline, color: look.color, k: owner.like.k }
          bars.push(open)
        }
        open.bar.right = x + w
      }
    }
  return bars
}
