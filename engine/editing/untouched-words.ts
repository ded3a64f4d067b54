// Whether an edit leaves the words as they are that nobody has touched. Letters that join, stack or change places
// are drawn in ways that a file needn't tell, and then a planned line may tear them apart.
import type { Matrix } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { needsShaping } from '../../common/scripts'
import { INVISIBLE } from '../text/text-layer'
import { UNKNOWN_CHAR } from './editing-types'
import type { Cluster, OldLine, OldText } from './old-text'
import type { PageGlyphs } from './page-glyphs'
import type { NewLine } from './reflow'

/** How far, in ems, letters of one word may shift against each other. */
const SAME_PLACE = 0.08
/** Letters that are nearer than this belong to one word. */
const SPACE = 0.15
/** How far from the baseline of a line the letters may stand that are stacked in it. */
const STACKED = 0.95

const UNEXPLAINED =
  'its letters overlap in a way that the PDF does not explain, and words that you have not touched would change'

/** Why these lines must not be written; undefined if the untouched words will look and read as they do. */
export function whatBreaks(
  page: PageGlyphs,
  frame: Matrix,
  old: OldText,
  lines: NewLine[],
  first: number
): string | undefined {
  if (!old.clusters.some(({ text }) => needsShaping(text))) return undefined
  const places = new Map<Cluster, { x: number; line: NewLine }>()
  for (const line of lines)
    for (const { piece, x } of line.placed) if (piece.kept) places.set(piece.owner, { x, line })
  const changed = old.lines.filter(old => !lines.some(({ repeats }) => repeats === old))
  if (changed.some(line => tears(line, places))) return UNEXPLAINED
  if (changed.some(line => old.lines.some(other => other !== line && standsIn(other, line))))
    return UNEXPLAINED
  const own = new Set(old.clusters.flatMap(({ glyphs }) => glyphs.map(({ k }) => k)))
  for (const { leading, trailing } of old.lines)
    for (const { k } of [...leading, ...trailing]) own.add(k)
  if (changed.length && hasStrangers(page, frame, changed, own, first))
    return 'parts of its lines are separate texts in the PDF, which would stay where they are'
  return undefined
}

type Places = Map<Cluster, { x: number; line: NewLine }>

/** Whether letters of a line are stacked in another one, or that in them. */
const standsIn = (a: OldLine, b: OldLine) =>
  Math.abs(a.baseline - b.baseline) < STACKED * Math.max(a.size, b.size) &&
  a.left < b.right &&
  b.left < a.right

const isShaped = ({ text }: Cluster) => needsShaping(text) || text.includes(UNKNOWN_CHAR)

/** Whether neighbours within a word get another distance. */
function tears({ clusters, size }: OldLine, places: Places): boolean {
  const drawn = clusters
    .filter(({ text, glyphs }) => text.trim() && glyphs.length)
    .sort((a, b) => a.x - b.x)
  return drawn.slice(1).some((next, i) => {
    const last = drawn[i]
    if (next.x - last.x - last.w + last.kern > SPACE * size) return false
    if (!isShaped(last) || !isShaped(next)) return false
    const [from, to] = [places.get(last), places.get(next)]
    if (!from || !to || from.line !== to.line) return false
    return Math.abs(to.x - from.x - next.x + last.x) > SAME_PLACE * size
  })
}

/** Whether letters of other blocks stand in these lines or touch them. */
function hasStrangers(
  page: PageGlyphs,
  frame: Matrix,
  lines: OldLine[],
  own: Set<number>,
  first: number
): boolean {
  const isInLine = (x: number, y: number, w: number) =>
    lines.some(
      ({ baseline, size, left, right }) =>
        Math.abs(y - baseline) < STACKED * size &&
        x + w > left - SPACE * size &&
        x < right + SPACE * size
    )
  return page.stream.content.objects.slice(0, first).some(({ type, state }, k) => {
    if (type !== OBJECT.text || own.has(k) || state.textMode === INVISIBLE) return false
    if (!page.font(page.fontNameOf(k))) return false
    return page
      .glyphsOf(k, frame)
      .some(
        ({ text, x, y, advance, style }) =>
          text.trim() && isInLine(x, y, advance * style.fontSize * style.matrix[0])
      )
  })
}
