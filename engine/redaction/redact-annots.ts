// Annotations and form fields under redacted areas. They are shown above the page's content, so what stays
// would stand on the boxes.
import { byName } from '../../common/by-name'
import { type PlacedAppearance, visibleAppearanceOf } from '../annots/appearance-painting'
import { removeFields } from '../fields/field-removal'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, toText } from '../file/pdf-syntax'
import { removeTags } from '../pages/page-tags'
import { boundsOf, common, hull, isInside, type Polygon, rectangle, type Spot } from '../polygons'
import { cutStrokes, type Subpath } from './path-cutting'

/** Subtypes whose QuadPoints say what they cover. */
const WITH_QUADS = new Set(['/Highlight', '/Underline', '/Squiggly', '/StrikeOut', '/Link'])
const VERTEX_KEYS = byName<string>({
  '/Ink': 'InkList',
  '/Line': 'L',
  '/PolyLine': 'Vertices',
  '/Polygon': 'Vertices'
})
const FRAMES = new Set(['/Square', '/Circle', '/Polygon'])

/** The share of a side, or the length in points, that must be covered; less is only a touch. */
const PART = 0.15
const ALONG = 2
const ACROSS = 6

/** Annotations whose appearance is only an icon or a border. */
const ICONS = new Set(['/Text', '/FileAttachment', '/Sound', '/Link'])

interface Removal {
  /** The annotations that stay. */
  left: PdfValue[]
  /** The StructParent keys of the removed ones. */
  tags: number[]
  /** Their appearance streams. */
  drawings: PlacedAppearance[]
}

/**
 * Removes a page's Redact annotations and the annotations in the areas, with their pop-ups and
 * replies. An appearance may reach beyond the areas, so it is returned to be flattened into the
 * page.
 */
export function removeCovered(
  file: EditedFile,
  page: PdfDict,
  areas: Polygon[],
  turns: number
): Removal {
  const annots = file.list(page.get('Annots'))
  const covered = annots.filter(annot => isUnder(file, file.dict(annot), areas, turns))
  const isVisible = (annot: PdfDict) => !ICONS.has(String(annot.get('Subtype')))
  const drawings = covered
    .map(annot => file.dict(annot))
    .flatMap(annot => (isVisible(annot) && visibleAppearanceOf(file, annot, turns)) || [])
  const marks = annots.filter(annot => file.dict(annot).get('Subtype') === '/Redact')
  const gone = new Set([...covered, ...marks])
  const numbers = () => new Set(Array.from(gone, annot => (annot instanceof Ref ? annot.num : -1)))
  for (let size = 0; size < gone.size; ) {
    size = gone.size
    const known = numbers()
    for (const annot of annots) {
      const dict = file.dict(annot)
      const owners = ['IRT', ...(dict.get('Subtype') === '/Popup' ? ['Parent'] : [])]
      if (owners.some(key => refersTo(dict.get(key), known))) gone.add(annot)
    }
  }
  const tags = Array.from(gone).flatMap(annot => {
    const parent = file.dict(annot).get('StructParent')
    return parent === undefined ? [] : [Number(file.resolve(parent))]
  })
  removeTags(file, [...gone])
  removeFields(file, [...gone])
  // Something else may still refer to them, such as the structure tree.
  for (const annot of gone) if (annot instanceof Ref) file.set(annot.num, 'null')
  return { left: annots.filter(annot => !gone.has(annot)), tags, drawings }
}

const refersTo = (value: PdfValue | undefined, numbers: Set<number>) =>
  value instanceof Ref && numbers.has(value.num)

/** Whether an annotation shows more than lines, such as the caption of a measured length. */
function showsWords(file: EditedFile, annot: PdfDict, turns: number): boolean {
  const form = file.stream(visibleAppearanceOf(file, annot, turns)?.form)
  return !!form && /(?:^|\s)(?:BT|Do|BI)(?=\s)/.test(toText(file.decoded(form)))
}

function isUnder(file: EditedFile, annot: PdfDict, areas: Polygon[], turns: number): boolean {
  const subtype = String(annot.get('Subtype'))
  if (subtype === '/Popup' || subtype === '/Redact') return false
  const rect = hull(rectangle(file.box(annot.get('Rect'))))
  const isEmpty = !file.list(annot.get('IC')).length
  const vertexKey = VERTEX_KEYS.get(subtype)
  const isDrawn = vertexKey || FRAMES.has(subtype)
  if (isDrawn && areas.some(area => covers(area, rect)) && showsWords(file, annot, turns))
    return true
  if (vertexKey && (subtype !== '/Polygon' || isEmpty)) {
    const subpaths = subpathsOf(file, annot.get(vertexKey), subtype === '/Polygon')
    return cutStrokes(subpaths, areas) !== subpaths
  }
  if (FRAMES.has(subtype) && isEmpty)
    return areas.some(area => covers(area, rect) && !area.every(point => isInside(rect, point)))
  const numbers = WITH_QUADS.has(subtype) ? file.numbers(annot.get('QuadPoints')) : []
  const quads = pointsIn(numbers)
    .flatMap((_, i, points) => (i % 4 ? [] : [hull(points.slice(i, i + 4))]))
    .filter(({ length }) => length)
  return (quads.length ? quads : [rect]).some(quad => areas.some(area => covers(area, quad)))
}

function pointsIn(numbers: number[]): Spot[] {
  return Array.from({ length: numbers.length >> 1 }, (_, i) => [numbers[i * 2], numbers[i * 2 + 1]])
}

function subpathsOf(file: EditedFile, value: PdfValue | undefined, closed: boolean): Subpath[] {
  const items = file.list(value)
  const lists = Array.isArray(file.resolve(items[0])) ? items : [items]
  return lists.flatMap(list => {
    const [from, ...others] = pointsIn(file.numbers(list))
    return from ? [{ from, segments: others.map((point): Spot[] => [point]), closed }] : []
  })
}

function covers(area: Polygon, shape: Polygon): boolean {
  const sides = (polygon: Polygon) => {
    const { left, bottom, right, top } = boundsOf(polygon)
    return [right - left, top - bottom]
  }
  const [w, h] = sides(shape)
  const [coveredW, coveredH] = sides(common(shape, area))
  const isEnough = (covered: number, side: number, points: number) =>
    covered > 0 && covered >= Math.min(side * PART, points)
  return (
    isEnough(coveredW, w, w < h ? ACROSS : ALONG) && isEnough(coveredH, h, w < h ? ALONG : ACROSS)
  )
}
