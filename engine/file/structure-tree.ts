// The structure tree of a tagged document and its parent tree (ISO 32000-1, 14.7).
import type { EditedFile } from './edited-file'
import { numberTreeEntries } from './name-tree'
import { type PdfDict, type PdfValue, Ref } from './pdf-syntax'

/** A content item of a structure element: marked content, or an annotation. */
export interface Content {
  page?: Ref
  annot?: Ref
}

export class StructureTree {
  readonly ref: PdfValue | undefined
  readonly root: PdfDict
  private parentTree?: Map<number, PdfValue>

  constructor(private readonly file: EditedFile) {
    this.ref = file.catalog.get('StructTreeRoot')
    this.root = file.dict(this.ref)
  }

  /** The parent tree's entry for a page's /StructParents or an annotation's /StructParent. */
  entryOf(owner: PdfDict): PdfValue | undefined {
    const number = owner.get('StructParents') ?? owner.get('StructParent')
    if (number === undefined || !this.root.size) return undefined
    this.parentTree ??= new Map(numberTreeEntries(this.file, this.root.get('ParentTree')))
    return this.parentTree.get(Number(this.file.resolve(number)))
  }

  /** The elements that a page's content belongs to, or the one of an annotation. */
  elementsOf(owner: PdfDict): PdfValue[] {
    return this.file.items(this.entryOf(owner))
  }

  kidsOf(element: PdfDict): PdfValue[] {
    return this.file.items(element.get('K'))
  }

  /** Whether a kid is an element that holds nothing, such as a cell that was left blank. */
  isEmpty(kid: PdfValue, depth = 0): boolean {
    const element = this.file.dict(kid)
    if (!element.has('S') || depth > 20) return false
    return this.kidsOf(element).every(inner => this.isEmpty(inner, depth + 1))
  }

  /** The content item that a kid refers to; null when the kid is a structure element. */
  contentOf(kid: PdfValue, element: PdfDict): Content | null {
    const found = this.file.resolve(kid)
    const dict = found instanceof Map ? found : new Map<string, PdfValue>()
    const page = dict.get('Pg') ?? element.get('Pg')
    const annot = dict.get('Obj')
    if (dict.size && !dict.has('MCID') && !annot) return null
    return {
      ...(page instanceof Ref && { page }),
      ...(annot instanceof Ref && { annot })
    }
  }

  /** The next unused key of the parent tree. */
  nextParentTreeKey(): number {
    this.parentTree ??= new Map(numberTreeEntries(this.file, this.root.get('ParentTree')))
    const stated = Number(this.file.resolve(this.root.get('ParentTreeNextKey'))) || 0
    return Array.from(this.parentTree.keys()).reduce(
      (next, used) => Math.max(next, used + 1),
      stated
    )
  }
}
