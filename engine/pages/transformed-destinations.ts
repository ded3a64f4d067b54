// Keeps destinations at their places when pages are resized or split.

import { byName } from '../../common/by-name'
import { apply, type Matrix } from '../../common/matrix'
import { outlineItems } from '../document/bookmarks'
import type { EditedFile } from '../file/edited-file'
import { decimal, type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import type { PageBox } from '../types'

/** A page made of a part of another one, with its box in the page's user space. */
export interface PagePart {
  page: Ref
  box: PageBox
}

/** The axis of each operand, by type of explicit destination (ISO 32000-1, 12.3.2.2). */
const AXES = byName<('x' | 'y')[]>({
  '/XYZ': ['x', 'y'],
  '/FitH': ['y'],
  '/FitV': ['x'],
  '/FitR': ['x', 'y', 'x', 'y'],
  '/FitBH': ['y'],
  '/FitBV': ['x']
})

/** Where a destination's page and operands lead now; the same ones where nothing changes. */
type Move = (page: Ref, axes: ('x' | 'y')[], operands: PdfValue[]) => [Ref, PdfValue[]]

/** `matrices` has the transform of each resized page, by the page's object number. */
export function transformDestinations(
  file: EditedFile,
  pages: Ref[],
  matrices: Map<number, Matrix>
): void {
  moveDestinations(file, pages, (page, axes, operands) => {
    const matrix = matrices.get(page.num)
    if (!matrix) return [page, operands]
    const moved = operands.map((operand, i) => {
      const coordinate = coordinateOf(file, operand)
      if (!axes[i] || coordinate === null) return operand
      return decimal(apply(matrix, coordinate, coordinate)[axes[i] === 'x' ? 0 : 1])
    })
    return [page, moved]
  })
}

/** `parts` has the parts of each split page, by the number that the page's object had. */
export function redirectDestinations(
  file: EditedFile,
  pages: Ref[],
  parts: Map<number, PagePart[]>
): void {
  moveDestinations(file, pages, (page, axes, operands) => {
    // A point within what shows: below and right of its top left corner.
    const x = coordinateOf(file, operands[axes.indexOf('x')], 1)
    const y = coordinateOf(file, operands[axes.lastIndexOf('y')], -1)
    const distance = ({ box }: PagePart) =>
      (x === null ? 0 : Math.max(box.left - x, x - box.right, 0)) +
      (y === null ? 0 : Math.max(box.bottom - y, y - box.top, 0))
    const [nearest] = (parts.get(page.num) ?? []).toSorted((a, b) => distance(a) - distance(b))
    return [nearest?.page ?? page, operands]
  })
}

/** Null where a destination keeps the current value. */
function coordinateOf(file: EditedFile, operand?: PdfValue, inwards = 0): number | null {
  const value = file.resolve(operand)
  return value === undefined || Number.isNaN(Number(value)) ? null : Number(value) + inwards
}

function moveDestinations(file: EditedFile, pages: Ref[], move: Move): void {
  const mover = new DestinationMover(file, move)
  const { catalog } = file
  for (const page of pages)
    for (const annot of file.list(file.dict(page).get('Annots'))) mover.change(annot, ['Dest', 'A'])
  for (const item of outlineItems(file)) mover.change(item, ['Dest', 'A'])
  mover.changeNames(file.dict(catalog.get('Names')).get('Dests'))
  mover.change(catalog.get('Dests'), [...file.dict(catalog.get('Dests')).keys()])
}

class DestinationMover {
  /** Object numbers that have been visited. */
  private readonly done = new Set<number>()

  constructor(
    private readonly file: EditedFile,
    private readonly move: Move
  ) {}

  /** Moves the destinations under these keys of an indirect dictionary. */
  change(owner: PdfValue | undefined, keys: string[]): void {
    if (!(owner instanceof Ref)) return
    const dict = this.file.dict(owner)
    const changed = this.entries(dict, keys)
    if (changed !== dict) this.file.set(owner.num, changed)
  }

  changeNames(node: PdfValue | undefined): void {
    if (!(node instanceof Ref) || this.done.has(node.num)) return
    this.done.add(node.num)
    const dict = this.file.dict(node)
    const names = this.file.list(dict.get('Names'))
    const changed = names.map((item, i) => (i % 2 ? this.moved(item) : item))
    if (changed.some((item, i) => item !== names[i]))
      this.file.set(node.num, new Map(dict).set('Names', changed))
    for (const kid of this.file.list(dict.get('Kids'))) this.changeNames(kid)
  }

  private entries(dict: PdfDict, keys: string[]): PdfDict {
    let changed = dict
    for (const key of keys) {
      const value = dict.get(key)
      const moved = value && this.moved(value)
      if (moved && moved !== value) changed = new Map(changed).set(key, moved)
    }
    return changed
  }

  /** Moves a destination or a GoTo action; returns the same value when nothing changes. */
  private moved(value: PdfValue): PdfValue {
    if (value instanceof Ref) {
      const found = this.done.has(value.num) ? undefined : this.file.resolve(value)
      this.done.add(value.num)
      const changed = found && this.moved(found)
      if (changed && changed !== found) this.file.set(value.num, changed)
      return value
    }
    // The dictionary of a named destination has D like a GoTo action, but no S.
    if (value instanceof Map)
      return (value.get('S') ?? '/GoTo') === '/GoTo' ? this.entries(value, ['D']) : value
    const [page, kind, ...operands] = Array.isArray(value) ? value : []
    const axes = AXES.get(String(kind))
    if (!(page instanceof Ref) || !axes) return value
    const [to, moved] = this.move(page, axes, operands)
    return to === page && moved === operands ? value : [to, kind, ...moved]
  }
}
