// Which structure element each object and annotation of a page belongs to.
import { OBJECT } from '../../common/page-objects'
import { bottomOf, holdsCentre, inRect, intersection, padRect, rightOf } from '../../common/rects'
import type { Ref } from '../file/pdf-syntax'
import type { Rect } from '../types'
import { type Element, elementOf } from './elements'
import type { TagBlock } from './structure-types'

interface PlacedObject {
  type: number
  box: Rect
  isBlank: () => boolean
}

/** A link or form field. */
export interface PlacedAnnot {
  type: 'Link' | 'Form'
  box: Rect
  ref: Ref
}

/** Decoration, which screen readers pass over. */
export const ARTIFACT = 'artifact'
export type Owner = Element | typeof ARTIFACT

/** Text reaches out of its line's box by about this much. */
const MARGIN = 2
/** The share of a text's box that a link must cover to own the text. */
const LINKED_SHARE = 0.6
/** A label stands closer above its field than this. */
const LABEL_GAP = 4
/** More than any distance on a page. */
const FAR = 1e5

interface Part {
  block: TagBlock
  element: Element
  cells: { box: Rect; element: Element }[]
}

const areaOf = ({ w, h }: Rect) => w * h
const inRow = ({ y, h }: Rect, at: number) => y <= at && at <= y + h
const isPicture = ({ block }: Part) => block.tag === 'Figure'

export class PageElements {
  /** In reading order. */
  private parts: Part[]
  /** Each link has an element of its own in every part that it has text in. */
  private readonly links: { annot: PlacedAnnot; within: Map<Element, Element> }[]
  /** The element that a link's stands in. */
  private readonly outer = new Map<Element, Element>()
  /** What holds text: the blocks, and the cells of tables. */
  private readonly areas: Rect[]

  constructor(
    blocks: TagBlock[],
    private readonly annots: PlacedAnnot[]
  ) {
    this.areas = blocks.flatMap((block): Rect[] =>
      block.tag === 'Figure' ? [] : (block.rows?.flat() ?? [block])
    )
    this.parts = blocks.map(partOf)
    this.links = annots
      .filter(({ type }) => type === 'Link')
      .map(annot => ({ annot, within: new Map() }))
  }

  /** Whether a text reaches over several columns or cells. */
  isAcross({ type, box }: PlacedObject): boolean {
    if (type !== OBJECT.text) return false
    const middle = box.y + box.h / 2
    const right = rightOf(box)
    let met = 0
    for (const area of this.areas) {
      if (!inRow(area, middle)) continue
      if (Math.min(area.x + area.w, right) - Math.max(area.x, box.x) > 2 * MARGIN) met++
    }
    return met > 1
  }

  ownerOf(object: PlacedObject): Owner {
    const { type, box } = object
    if (type === OBJECT.form) return this.ownerOfForm(box)
    if (type !== OBJECT.text) {
      const isPart = type === OBJECT.image
      const picture = this.partAt(box, part => isPicture(part) && (isPart || !part.block.behind))
      return picture?.element ?? ARTIFACT
    }
    const part = this.partAt(box, one => !one.block.behind) ?? this.newPart(object)
    if (!part || part.block.furniture) return ARTIFACT
    return this.linkedPart(box, cellAt(part, box) ?? part.element)
  }

  /** A form XObject is one object for the page, whatever it draws. */
  private ownerOfForm(box: Rect): Owner {
    const inside = this.parts.filter(({ block }) => holdsCentre(padRect(box, 1), block))
    const texts = inside.filter(part => !isPicture(part))
    if (texts.length > 1 || texts[0]?.cells.length)
      return this.addBeside({ ...box, tag: 'P' }, texts[0]).element
    const [part] = [...texts, ...inside]
    return !part || part.block.furniture ? ARTIFACT : part.element
  }

  /** The smallest part around a box's centre. */
  private partAt(box: Rect, isWanted: (part: Part) => boolean): Part | undefined {
    let found: Part | undefined
    for (const part of this.parts)
      if (
        holdsCentre(padRect(part.block, MARGIN), box) &&
        isWanted(part) &&
        (!found || areaOf(part.block) < areaOf(found.block))
      )
        found = part
    return found
  }

  /** Text that the layout analysis knows nothing of. */
  private newPart({ box, isBlank }: PlacedObject): Part | null {
    if (isBlank()) return null
    return this.addBeside({ ...box, tag: 'P' }, this.before(box))
  }

  private addBeside(block: TagBlock, before: Part | undefined): Part {
    const part = partOf(block)
    this.parts.splice(before ? this.parts.indexOf(before) + 1 : 0, 0, part)
    return part
  }

  /** The part that is read before something in a box of its own: right above it, on its left, or near. */
  private before(box: Rect): Part | undefined {
    const middle = box.y + box.h / 2
    const away = ({ block }: Part) => {
      const across = Math.max(block.x - rightOf(box), 0, box.x - rightOf(block))
      const down = Math.max(block.y - bottomOf(box), 0, box.y - bottomOf(block))
      const isLabel = (!across && down < LABEL_GAP) || (block.x < box.x && inRow(block, middle))
      return Math.hypot(across, down) + (isLabel ? 0 : FAR)
    }
    return this.parts.reduce<Part | undefined>(
      (best, part) => (best && away(best) < away(part) ? best : part),
      undefined
    )
  }

  private linkedPart(box: Rect, element: Element): Element {
    const link = this.links.find(({ annot }) => {
      const shared = intersection(annot.box, box)
      return shared && areaOf(shared) > LINKED_SHARE * areaOf(box)
    })
    if (!link) return element
    const known = link.within.get(element)
    if (known) return known
    const made = elementOf('Link')
    link.within.set(element, made)
    this.outer.set(made, element)
    return made
  }

  /** Marked content comes to its element in the order of the content. */
  take(element: Element, mcid: number): void {
    const outer = this.outer.get(element)
    if (outer && !element.kids.length) outer.kids.push(element)
    element.kids.push(mcid)
  }

  /** Makes the whole page one element. */
  asOne(): Element {
    const [first] = this.parts
    this.parts = [partOf({ ...(first?.block ?? { x: 0, y: 0, w: 0, h: 0 }), tag: 'P' })]
    return this.parts[0].element
  }

  /** Ties the annotations to their elements, once every object has its owner. */
  placeAnnots(): void {
    const linked = new Set<PlacedAnnot>()
    for (const { annot, within } of this.links) {
      const [element] = within.values()
      element?.kids.push(annot.ref)
      if (element) linked.add(annot)
    }
    const inOrder = this.annots.toSorted((a, b) => a.box.y - b.box.y || a.box.x - b.box.x)
    for (const annot of inOrder) {
      if (linked.has(annot)) continue
      const element: Element = { type: annot.type, kids: [annot.ref] }
      const part = this.partAt(annot.box, one => !isPicture(one) && !one.block.furniture)
      if (part) (cellAt(part, annot.box) ?? part.element).kids.push(element)
      else {
        const block: TagBlock = { ...annot.box, tag: 'P' }
        this.addBeside(block, this.before(annot.box)).element.kids.push(element)
      }
    }
  }

  /** The elements that hold something, each list item with those next to it in one list. */
  *elements(): Generator<Element> {
    let list: Element | null = null
    for (const { block, element, cells } of this.parts) {
      const isEmpty = cells.length
        ? !cells.some(cell => cell.element.kids.length)
        : !element.kids.length
      if (isEmpty) continue
      if (block.tag !== 'LBody') {
        if (list) yield list
        list = null
        yield element
        continue
      }
      list ??= elementOf('L')
      list.kids.push(elementOf('LI', element))
    }
    if (list) yield list
  }
}

function partOf(block: TagBlock): Part {
  const rows = (block.rows ?? []).map(row =>
    row.map(cell => ({
      box: cell,
      element: {
        type: cell.heading ? 'TH' : 'TD',
        kids: [],
        attributes: {
          ...(cell.heading && { Scope: '/Column' }),
          ...(cell.colSpan > 1 && { ColSpan: String(cell.colSpan) }),
          ...(cell.rowSpan > 1 && { RowSpan: String(cell.rowSpan) })
        }
      }
    }))
  )
  const kids = rows.map(row => elementOf('TR', ...row.map(({ element }) => element)))
  return { block, element: elementOf(block.tag, ...kids), cells: rows.flat() }
}

/** The cell of a table that an object lies in: by where it begins when it is wider than one. */
function cellAt({ cells }: Part, { x, y, w, h }: Rect): Element | undefined {
  const middle = y + h / 2
  let best: { element: Element; away: number } | undefined
  for (const { box, element } of cells) {
    const at = w > box.w ? x + MARGIN : x + w / 2
    if (inRect(box, at, middle)) return element
    const away =
      Math.max(box.x - at, 0, at - box.x - box.w) +
      // The row counts first.
      100 * Math.max(box.y - middle, 0, middle - box.y - box.h)
    if (!best || away < best.away) best = { element, away }
  }
  return best?.element
}
