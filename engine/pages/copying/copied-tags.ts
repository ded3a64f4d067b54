// The structure elements of copied pages, merged into the target's tree (ISO 32000-1, 14.7).
import { changeCatalog } from '../../file/document-edit'
import { dictionary, type EditedFile } from '../../file/edited-file'
import { hasPages } from '../../file/page-tree'
import { type PdfDict, type PdfValue, Ref } from '../../file/pdf-syntax'
import { type Content, StructureTree } from '../../file/structure-tree'
import type { ObjectCopier } from './object-copier'

/** Entries that are rebuilt, or are valid in the source document only. */
const REBUILT = new Set(['K', 'P', 'Pg', 'ID'])

/** Splitting makes many copiers of one file, whose parent tree is read once. */
const SOURCES = new WeakMap<EditedFile, StructureTree>()

export class CopiedTags {
  private readonly source: StructureTree
  private readonly target: StructureTree
  private readonly isTagged: boolean
  /** The copied elements that have no copied parent. */
  private readonly roots: Ref[] = []
  /** New pairs of key and value for the parent tree's Nums. */
  private readonly owners: PdfValue[] = []
  private next: number
  /** The attribute classes that the copied elements belong to: a long document may have thousands. */
  private readonly classes = new Set<string>()

  /** An untagged target stays untagged unless `startsTree`. */
  constructor(
    private readonly copier: ObjectCopier,
    startsTree: boolean
  ) {
    this.source = SOURCES.get(copier.from) ?? new StructureTree(copier.from)
    if (copier.from !== copier.to) SOURCES.set(copier.from, this.source)
    this.target = new StructureTree(copier.to)
    this.isTagged = this.source.root.size > 0 && (startsTree || this.target.root.size > 0)
    this.next = this.isTagged ? this.target.nextParentTreeKey() : 0
  }

  /**
   * Copies the structure elements of these pages or annotations, whose copies must be reserved.
   * Returns each one's key in the parent tree (StructParents or StructParent), if it has elements.
   */
  add(owners: PdfValue[]): (string | undefined)[] {
    if (!this.isTagged) return []
    const { copier, source } = this
    const { from } = copier
    const found: Ref[] = []
    const lists = owners.map(owner => source.elementsOf(from.dict(owner)))
    for (const list of lists)
      for (let element of list)
        while (element instanceof Ref && !copier.copyOf(element) && from.dict(element).has('S')) {
          copier.reserve(element)
          found.push(element)
          element = from.dict(element).get('P') ?? 'null'
        }
    const direct = new Set(lists.flat().map(element => element instanceof Ref && element.num))
    for (const element of found) {
      copier.write(element, this.copyElement(from.dict(element), direct.has(element.num)))
      if (!copier.copyOf(from.dict(element).get('P'))) this.roots.push(copier.reserve(element))
    }
    return lists.map((list, i) => {
      if (!list.length) return undefined
      const copies = list.map(element => copier.copyOf(element) ?? 'null')
      const isPage = from.dict(owners[i]).has('StructParents')
      this.owners.push(String(this.next), isPage ? copies : copies[0])
      return String(this.next++)
    })
  }

  /** Only elements that own marked content have their kids resolved: the others may be huge. */
  private copyElement(element: PdfDict, holdsContent: boolean): PdfDict {
    const { copier, source } = this
    const classes = copier.from.resolve(element.get('C'))
    for (const name of Array.isArray(classes) ? classes : [classes ?? ''])
      this.classes.add(String(copier.from.resolve(name)).slice(1))
    const copy: PdfDict = new Map()
    for (const [key, value] of element) if (!REBUILT.has(key)) copy.set(key, copier.copy(value))
    for (const key of ['P', 'Pg']) {
      const ref = copier.copyOf(element.get(key))
      if (ref) copy.set(key, ref)
    }
    const isRow = this.typeOf(element) === '/TR'
    const kids = source.kidsOf(element).flatMap((kid): PdfValue[] => {
      const own = copier.copyOf(kid)
      if (own) return [own]
      if (kid instanceof Ref && !holdsContent && !isRow) return []
      const content = source.contentOf(kid, element)
      if (content) return this.copyContent(kid, content)
      // Without its empty cells, a table row's columns would shift.
      return isRow && kid instanceof Ref && source.isEmpty(kid) ? [this.copyBlank(kid)] : []
    })
    return copy.set('K', kids)
  }

  private typeOf(element: PdfDict): PdfValue | undefined {
    const type = element.get('S')
    const roles = this.copier.from.dict(this.source.root.get('RoleMap'))
    return roles.get(String(type).slice(1)) ?? type
  }

  private copyContent(kid: PdfValue, { page, annot }: Content): PdfValue[] {
    const { copier } = this
    const found = copier.from.resolve(kid)
    const copies = { Pg: copier.copyOf(page), Obj: copier.copyOf(annot) }
    if (!copies.Pg && !copies.Obj) return []
    if (!(found instanceof Map)) return [found ?? 'null']
    // Marked content inside form XObjects is dropped: their parent tree entries aren't copied.
    if (found.has('Stm') || (annot && !copies.Obj)) return []
    const copy: PdfDict = new Map(found)
    for (const [key, ref] of Object.entries(copies)) if (ref) copy.set(key, ref)
    return [copy]
  }

  private copyBlank(element: Ref): Ref {
    const copy = this.copier.reserve(element)
    this.copier.write(element, this.copyElement(this.copier.from.dict(element), false))
    return copy
  }

  /** Appends the elements to the target's structure tree. */
  join(): void {
    const { to, from } = this.copier
    if (!this.roots.length) return
    const root = this.target.ref instanceof Ref ? this.target.ref : this.startTree()
    const present = this.target.kidsOf(to.dict(root))
    const isDocument = (kid: PdfValue) => to.dict(kid).get('S') === '/Document'
    const parent = present.find(kid => kid instanceof Ref && isDocument(kid)) as Ref | undefined
    const added = this.roots.flatMap((top): Ref[] => {
      const kids = this.target.kidsOf(to.dict(top))
      const isWrapper = parent && isDocument(top) && kids.every(kid => kid instanceof Ref)
      return isWrapper ? (kids as Ref[]) : [top]
    })
    const holder = parent ?? root
    for (const element of added) to.set(element.num, new Map(to.dict(element)).set('P', holder))
    const kids = [...this.target.kidsOf(to.dict(holder)), ...added]
    to.set(holder.num, new Map(to.dict(holder)).set('K', kids))
    changeCatalog(to, ['StructTreeRoot'], tree => tree.set('ParentTreeNextKey', String(this.next)))
    changeCatalog(to, ['StructTreeRoot', 'ParentTree'], tree => {
      const { owners } = this
      const leaf = dictionary({ Limits: [owners[0], owners[owners.length - 2]], Nums: owners })
      if (tree.has('Kids')) tree.set('Kids', [...to.list(tree.get('Kids')), to.add(leaf)])
      else tree.set('Nums', [...to.list(tree.get('Nums')), ...owners])
    })
    for (const key of ['RoleMap', 'ClassMap']) {
      const entries = from.dict(this.source.root.get(key))
      if (entries.size)
        changeCatalog(to, ['StructTreeRoot', key], map => {
          for (const [name, value] of entries)
            if (!map.has(name) && (key === 'RoleMap' || this.classes.has(name)))
              map.set(name, this.copier.copy(value))
        })
    }
  }

  private startTree(): Ref {
    const { to } = this.copier
    const root = to.add(dictionary({ Type: '/StructTreeRoot', K: [] }))
    changeCatalog(to, [], catalog => catalog.set('StructTreeRoot', root))
    // Pages that were there before have no tags, so the document as a whole doesn't conform.
    if (!hasPages(to)) changeCatalog(to, ['MarkInfo'], info => info.set('Marked', 'true'))
    return root
  }
}
