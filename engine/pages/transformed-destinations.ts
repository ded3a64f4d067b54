// Applies the matrices of resized pages to the destinations that point at them.

import { byName } from '../../common/by-name'
import { apply, type Matrix } from '../../common/matrix'
import { outlineItems } from '../document/bookmarks'
import type { EditedFile } from '../file/edited-file'
import { decimal, type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'

/** The axis of each operand, by type of explicit destination (ISO 32000-1, 12.3.2.2). */
const AXES = byName<('x' | 'y')[]>({
  '/XYZ': ['x', 'y'],
  '/FitH': ['y'],
  '/FitV': ['x'],
  '/FitR': ['x', 'y', 'x', 'y'],
  '/FitBH': ['y'],
  '/FitBV': ['x']
})

/** `matrices` has the transform of each resized page, by the page's object number. */
export function transformDestinations(
  file: EditedFile,
  pages: Ref[],
  matrices: Map<number, Matrix>
): void {
  const transformer = new DestinationTransformer(file, matrices)
  const { catalog } = file
  for (const page of pages)
    for (const annot of file.list(file.dict(page).get('Annots')))
      transformer.change(annot, ['Dest', 'A'])
  for (const item of outlineItems(file)) transformer.change(item, ['Dest', 'A'])
  transformer.changeNames(file.dict(catalog.get('Names')).get('Dests'))
  transformer.change(catalog.get('Dests'), [...file.dict(catalog.get('Dests')).keys()])
}

class DestinationTransformer {
  /** Object numbers that have been visited. */
  private readonly done = new Set<number>()

  constructor(
    private readonly file: EditedFile,
    private readonly matrices: Map<number, Matrix>
  ) {}

  /** Transforms the destinations under these keys of an indirect dictionary. */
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

  /** Transforms a destination or a GoTo action; returns the same value when nothing changes. */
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
    const [page, kind, ...numbers] = Array.isArray(value) ? value : []
    const matrix = page instanceof Ref && this.matrices.get(page.num)
    const axes = AXES.get(String(kind))
    if (!matrix || !axes) return value
    const moved = numbers.map((number, i) => {
      const coordinate = Number(this.file.resolve(number))
      // A null operand means "keep the current value".
      if (!axes[i] || Number.isNaN(coordinate)) return number
      return decimal(apply(matrix, coordinate, coordinate)[axes[i] === 'x' ? 0 : 1])
    })
    return [page, kind, ...moved]
  }
}
