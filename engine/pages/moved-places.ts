// Links, bookmarks and named places lead to a spot on a page, which moves when the page is scaled.

import { outlineItems } from '../document/bookmark-writing'
import type { EditedFile } from '../file/edited-file'
import { decimal, type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { apply, type Matrix } from '../matrix'

/** By the kinds of views: which of its numbers are places, from the left or from below. */
const PLACES: Record<string, ('x' | 'y')[] | undefined> = {
  '/XYZ': ['x', 'y'],
  '/FitH': ['y'],
  '/FitV': ['x'],
  '/FitR': ['x', 'y', 'x', 'y'],
  '/FitBH': ['y'],
  '/FitBV': ['x']
}

/** `matrices` say how the content of pages has moved, by the numbers of the pages. */
export function movePlaces(file: EditedFile, pages: Ref[], matrices: Map<number, Matrix>): void {
  const mover = new PlaceMover(file, matrices)
  const { catalog } = file
  for (const page of pages)
    for (const annot of file.list(file.dict(page).get('Annots'))) mover.change(annot, ['Dest', 'A'])
  for (const item of outlineItems(file)) mover.change(item, ['Dest', 'A'])
  mover.changeNames(file.dict(catalog.get('Names')).get('Dests'))
  mover.change(catalog.get('Dests'), [...file.dict(catalog.get('Dests')).keys()])
}

class PlaceMover {
  /** Objects that are changed already, or needn't be. */
  private readonly done = new Set<number>()

  constructor(
    private readonly file: EditedFile,
    private readonly matrices: Map<number, Matrix>
  ) {}

  /** Changes these entries of an object. */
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

  /** A place, or what leads to one; the same value when nothing of it has moved. */
  private moved(value: PdfValue): PdfValue {
    if (value instanceof Ref) {
      const found = this.done.has(value.num) ? undefined : this.file.resolve(value)
      this.done.add(value.num)
      const changed = found && this.moved(found)
      if (changed && changed !== found) this.file.set(value.num, changed)
      return value
    }
    // A named place has no kind, an action of going there has this one.
    if (value instanceof Map)
      return (value.get('S') ?? '/GoTo') === '/GoTo' ? this.entries(value, ['D']) : value
    const [page, kind, ...numbers] = Array.isArray(value) ? value : []
    const matrix = page instanceof Ref && this.matrices.get(page.num)
    const places = PLACES[String(kind)]
    if (!matrix || !places) return value
    const moved = numbers.map((number, i) => {
      const place = Number(this.file.resolve(number))
      // Views may leave a place as it is.
      if (!places[i] || Number.isNaN(place)) return number
      return decimal(apply(matrix, place, place)[places[i] === 'x' ? 0 : 1])
    })
    return [page, kind, ...moved]
  }
}
