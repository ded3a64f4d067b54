// Where in the paint order moved text belongs: after whatever would cover it at its new place. Many programs
// paint a box behind each line, right before that line's text.
import { apply, invert, type Matrix } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { clipBoxOf } from '../content/objects/object-clips'
import { drawModeOf, objectBounds } from '../content/objects/object-reading'
import { type Bounds, boundsOf, meet, type Spot } from '../polygons'
import { type Glyph, type PageGlyphs, sizeOf, widthOf } from './page-glyphs'

/** In ems: a box may cover only the feet of the letters, or their heads. */
const HEIGHTS = [0.05, 0.45]

/** Text of one object, where it stood and where it is to stand. */
interface MovedText {
  k: number
  had: Glyph[]
  has: Glyph[]
}

/** The object after which each text must be painted; texts that nothing covers are left out. */
export function landingsOf(
  page: PageGlyphs,
  frame: Matrix,
  texts: MovedText[],
  /** How far other objects move up. */
  shifts: Map<number, number>,
  removed: Set<number>
): Map<number, number> {
  const back = invert(frame)
  const spotsOf = (glyphs: Glyph[]) =>
    glyphs
      .filter(({ text }) => text !== ' ')
      .flatMap(glyph =>
        HEIGHTS.map((height): Spot => {
          const up = glyph.y + height * sizeOf(glyph.style)
          return apply(back, glyph.x + widthOf(glyph) / 2, up)
        })
      )
  const moved = texts.map(({ k, had, has }) => ({ k, old: spotsOf(had), spots: spotsOf(has) }))
  const all = moved.flatMap(({ spots }) => spots)
  const landings = new Map<number, number>()
  if (!all.length) return landings
  const first = Math.min(...moved.map(({ k }) => k))
  const covers = coversAfter(page, first, boundsOf(all), by => apply(back, 0, by), shifts).filter(
    ({ k }) => !removed.has(k)
  )
  for (const { k, old, spots } of moved) {
    // What lay over the text before, and left it legible, is a tint or a watermark.
    const isOverlay = ({ bounds }: Cover) =>
      2 * old.filter(spot => holds(bounds, spot)).length > old.length
    const last = covers.findLast(
      cover => cover.k > k && spots.some(spot => holds(cover.bounds, spot)) && !isOverlay(cover)
    )
    if (last) landings.set(k, last.k)
  }
  return landings
}

interface Cover {
  k: number
  bounds: Bounds
}

const holds = ({ left, right, bottom, top }: Bounds, [x, y]: Spot) =>
  x > left && x < right && y > bottom && y < top

/** The objects after `first` that paint an area within these bounds. */
function coversAfter(
  { engine, handles, stream }: PageGlyphs,
  first: number,
  area: Bounds,
  toPage: (by: number) => Spot,
  shifts: Map<number, number>
): Cover[] {
  const covers: Cover[] = []
  for (const [k, { type, state }] of stream.content.objects.entries()) {
    if (k <= first || type === OBJECT.text || !state.alphas[0]) continue
    if (type === OBJECT.path && !drawModeOf(engine, handles[k])?.fill) continue
    const [x, y] = toPage(shifts.get(k) ?? 0)
    const { left, bottom, right, top } = objectBounds(engine, handles[k])
    const bounds = { left: left + x, bottom: bottom + y, right: right + x, top: top + y }
    if (!meet(bounds, area)) continue
    const clip = clipBoxOf(state)
    covers.push({
      k,
      bounds: {
        left: Math.max(bounds.left, clip.left),
        bottom: Math.max(bounds.bottom, clip.bottom),
        right: Math.min(bounds.right, clip.right),
        top: Math.min(bounds.top, clip.top)
      }
    })
  }
  return covers
}

/** The indices in paint order, with each landed text behind the object that would cover it. */
export function withLandings(order: number[], landings: Map<number, number>): number[] {
  const landed = new Map<number, number[]>()
  const left = new Set(order)
  const staying = order.filter(k => {
    const after = landings.get(k)
    // Another change may have removed what would cover it.
    if (after === undefined || !left.has(after)) return true
    landed.set(after, [...(landed.get(after) ?? []), k])
    return false
  })
  return staying.flatMap(k => [k, ...(landed.get(k) ?? [])])
}
