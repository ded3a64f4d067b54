// A table as a block: its rows and columns are known, and where its lines and its cells meet is worked out here.
import { bottomOf, padRect, type Rect, rightOf, unionRects } from '../rects'
import { cellOf } from './lines'
import type { Align, TableBlock, TextLine } from './model'
import { FIGURE } from './row-signs'
import type { PageSource, Phrase } from './source-types'
import { gridOf } from './table-cells'
import { columnAt, isAmount, overlap, type Stretch } from './table-columns'

export function textTable(source: PageSource, rows: TextLine[][], columns: Stretch[]): TableBlock {
  const slots = rows.map(lines => {
    const row = columns.map((): Phrase[] => [])
    for (const { phrases } of lines)
      for (const phrase of phrases) row[columnAt(columns, phrase)].push(phrase)
    return row
  })
  const boxes = rows.map(unionRects)
  const text = unionRects(boxes)
  const { size } = rows[0][0]
  // Each column reaches as far as the text in it does, short of its neighbours.
  const extents = columns.map((column, c) => {
    const isOwn = (phrase: Phrase) =>
      columns.every(other => other === column || overlap(other, phrase) <= 0)
    return unionRects([{ ...column, y: 0, h: 0 }, ...slots.flatMap(row => row[c].filter(isOwn))])
  })
  const aligns = columns.map((_, c) =>
    columnAlign(slots.flatMap(row => (row[c].length ? unionRects(row[c]) : [])))
  )
  // Rules and shading show how far the table reaches beyond its text.
  const around = padRect(text, size)
  const isOfTable = (mark: Rect) =>
    mark.y >= around.y && bottomOf(mark) <= bottomOf(around) && overlap(mark, text) > 0
  const reach = unionRects([
    padRect(text, size / 2),
    ...[...source.rules, ...source.fills].filter(isOfTable)
  ])
  const edges = source.fills
    .filter(fill => fill.h > size && isOfTable(fill))
    .flatMap(fill => [fill.x, rightOf(fill)])
  const xs = [
    text.x - size / 2,
    ...extents.slice(1).map(({ x }, c) => {
      const end = rightOf(extents[c])
      // Shaded cells show where their columns meet.
      const edge = edges.find(at => at > end && at < x)
      if (edge !== undefined) return edge
      return aligns[c + 1] === 'left' && aligns[c] === 'left'
        ? Math.max((x + end) / 2, x - size / 2)
        : (x + end) / 2
    }),
    aligns.at(-1) === 'left'
      ? Math.max(rightOf(reach), rightOf(text) + 1.5 * size)
      : rightOf(text) + size / 2
  ]
  const ys = [
    text.y - size / 5,
    ...boxes.slice(1).map(({ y }, r) => (y + bottomOf(boxes[r])) / 2),
    bottomOf(text) + size / 5
  ]
  // Shorter rules underline some words.
  const rules = source.rules.filter(({ w }) => w > text.w / 2)
  const grid = gridOf({ ...source, rules }, xs, ys, size / 2)
  for (const [r, row] of slots.entries()) {
    let taken = 0
    const add = (phrases: Phrase[], from: number, to: number) => {
      const cell = grid.add(phrases, [r, r + 1], [from, to])
      if (to - from === 1) cell.align = aligns[from]
      taken = to
    }
    const texts = row.map(cell =>
      cell.length ? { ...unionRects(cell), text: cellOf(cell).text } : null
    )
    const heads = texts.filter(one => one !== null)
    const groups = groupsIn(heads, slots.slice(r + 1, r + 1 + MOST_HEADS), xs, extents)
    for (let c = 0; c < row.length; c++) {
      if (!row[c].length) continue
      const extent = texts[c]!
      let [from, to] = groups.get(extent) ?? [c, c + 1]
      from = Math.max(from, taken)
      const span = row[c][0].words[0].tag?.colSpan ?? 1
      // A heading that is a little wider than its column stays in that.
      const least = Math.max(0, overlap(columns[c], extent)) / 2
      const reaches = (k: number) =>
        row[k]?.length === 0 &&
        ((k > 0 && to - from < span) ||
          overlap(columns[k], extent) > Math.min(least, columns[k].w / 2))
      while (from > taken && reaches(from - 1)) from--
      while (reaches(to)) to++
      while (taken < from) add([], taken, taken + 1)
      add(row[c], from, to)
    }
    while (taken < row.length) add([], taken, taken + 1)
  }
  return grid.table()
}

export type Text = Rect & { text: string }
/** The figures begin no more rows below a heading over several columns. */
export const MOST_HEADS = 4
type Span = [from: number, to: number]

/** In ems: as much speaks against a column without a heading as against one that is so far off the middle of its columns. */
const BARE = 0.4

/** Over the middle of which columns of figures the headings of a row stand, if those have names of their own below it. */
export function groupsIn(row: Text[], below: Phrase[][][], xs: number[], places: Stretch[]) {
  const isFigure = (cell: Phrase[], c: number) => c > 0 && cell.length > 0 && isAmount(cellOf(cell))
  const at = below.findIndex(cells => cells.some(isFigure))
  const [names = [], figures = []] = at > 0 ? below.slice(at - 1) : []
  const first = figures.findIndex(
    (cell, c) => c > 0 && names[c]!.length > 0 && cell.length > 0 && FIGURE.test(cellOf(cell).text)
  )
  const isName = (cell: Phrase[], c: number) =>
    cell.length ? !isAmount(cellOf(cell)) : row.some(one => columnAt(places, one) === c)
  const heads = row.filter(one => columnAt(places, one) >= first)
  const slots = heads.map(one => columnAt(places, one))
  // Groups have different names.
  const areOther = new Set(heads.map(({ text }) => text)).size === heads.length
  if (first < 0 || !areOther || !names.every((cell, c) => c < first || isName(cell, c)))
    return new Map<Text, Span | undefined>()
  const none = { cost: Infinity, spans: [] as Span[] }
  let best = xs.map((_, c) => (c < first ? none : { ...none, cost: BARE * (c - first) }))
  for (const { x, w, h } of heads) {
    const next: typeof best = []
    for (const to of xs.keys()) {
      const before = next[to - 1] ?? none
      next[to] = { ...before, cost: before.cost + BARE }
      for (const [from, { cost, spans }] of best.slice(0, to).entries()) {
        // What has no name below it stands over one column.
        if (to - from > 1 && names.slice(from, to).some(cell => !cell.length)) continue
        // Where columns are spread over a page, their headings are centred between the texts.
        const ends = [xs[from] + xs[to], places[from].x + rightOf(places[to - 1])]
        const off = ends.map(end => Math.abs(x + w / 2 - end / 2) / h)
        const all = cost + Math.min(...off)
        if (all < next[to].cost) next[to] = { cost: all, spans: [...spans, [from, to]] }
      }
    }
    best = next
  }
  const { spans } = best.at(-1)!
  // Headings at the left of their groups are as far from the first names below them. Equally long ones don't tell.
  const [leftmost, ...others] = heads.map(({ x, w }, i) => [x - (names[slots[i]][0]?.x ?? 0), w])
  const areLeft =
    others.every(([x]) => Math.abs(x - leftmost[0]) < 1) &&
    others.some(([, w]) => Math.abs(w - leftmost[1]) > 1)
  const counts = new Set(spans.map(([from, to]) => to - from))
  const isLeft = counts.has(1) && counts.size > 1 && areLeft
  return new Map(heads.map((one, i) => [one, isLeft ? undefined : spans[i]]))
}

/** The edge on which most cells of a column agree. */
function columnAlign(cells: Stretch[]): Align {
  const agreement = (share: number) => {
    const places = cells.map(({ x, w }) => x + share * w)
    return Math.max(
      0,
      ...places.map(place => places.filter(other => Math.abs(other - place) < 1).length)
    )
  }
  const scores = [agreement(0), agreement(1), agreement(0.5)]
  return (['left', 'right', 'center'] as const)[scores.indexOf(Math.max(...scores))]
}
