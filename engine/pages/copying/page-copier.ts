// Copies pages with their annotations, fields and tags, from another PDF or within one.

import type { EditedFile } from '../../file/edited-file'
import { hasPages, inheritance, pageCompleter } from '../../file/page-tree'
import { type PdfDict, type PdfValue, Ref } from '../../file/pdf-syntax'
import { CopiedFields } from './copied-fields'
import { CopiedTags } from './copied-tags'
import { ObjectCopier } from './object-copier'
import { withUsedResources } from './used-resources'

/** Page entries that are rebuilt, or that link the page to the rest of its document. */
const REBUILT = new Set([
  'Type',
  'Parent',
  'Kids',
  'Count',
  'StructParents',
  'B',
  'DPart',
  'Annots'
])

/** The entries of a signature widget that survive when it becomes a stamp. */
const STAMP_KEYS = new Set(['Type', 'Subtype', 'Rect', 'AP', 'F', 'NM', 'M'])

/** What the target holds already. Copying pages adds to it. */
export interface TargetInventory {
  /** The names of its root fields. */
  fields: Set<string>
  /** Streams that came with earlier pages, by fingerprint. */
  streams?: Map<string, Ref>
  /** Objects of discarded pages. The copies become these, so destinations lead to them. */
  vacant?: Ref[]
  /** It takes structure elements although its own pages may have none. */
  takesTags?: boolean
}

/** Copies of these pages, for `setPages`. `sameDocument` says that `from` and `to` are one. */
export function copyPages(
  from: EditedFile,
  to: EditedFile,
  pages: Ref[],
  present: TargetInventory = { fields: new Set() },
  sameDocument = false
): Ref[] {
  const copier = new PageCopier(from, to, present, sameDocument)
  const copies = copier.copy(pages)
  copier.finish()
  return copies
}

/** Cuts the list where a page repeats. Within a run, widgets of one field keep sharing it. */
function runsOf(pages: Ref[]): Ref[][] {
  const runs: Ref[][] = []
  let seen = new Set<number>()
  for (const page of pages) {
    if (!runs.length || seen.has(page.num)) {
      runs.push([])
      seen = new Set()
    }
    seen.add(page.num)
    runs[runs.length - 1].push(page)
  }
  return runs
}

export class PageCopier {
  readonly copier: ObjectCopier
  private readonly vacant: Ref[]
  /** Some pages stay behind in another document. */
  private leavesPages = false
  private readonly fields: CopiedFields
  private readonly tags: CopiedTags
  private readonly inherited: (page: PdfDict) => PdfDict
  private readonly complete: (page: PdfDict) => PdfDict

  constructor(
    private readonly from: EditedFile,
    to: EditedFile,
    { fields, streams, vacant = [], takesTags }: TargetInventory,
    private readonly sameDocument: boolean
  ) {
    this.vacant = [...vacant]
    this.copier = new ObjectCopier(from, to, sameDocument, streams)
    this.fields = new CopiedFields(this.copier, fields)
    this.tags = new CopiedTags(this.copier, !!takesTags || !hasPages(to))
    this.inherited = inheritance(from)
    this.complete = pageCompleter(to)
  }

  copy(pages: Ref[]): Ref[] {
    const { from } = this
    const count = Number(from.resolve(from.dict(from.catalog.get('Pages')).get('Count')))
    this.leavesPages = !this.sameDocument && new Set(pages).size !== count
    return runsOf(pages).flatMap(run => this.copyRun(run))
  }

  private copyRun(pages: Ref[]): Ref[] {
    const { from, copier } = this
    copier.startRun()
    const copies = pages.map(page => copier.reserve(page, this.vacant.shift()))
    for (const page of pages) copier.destinations.addPage(page, copier.reserve(page))
    const annots = pages.map(page =>
      from.list(from.dict(page).get('Annots')).filter(annot => this.isCopied(annot))
    )
    for (const annot of annots.flat()) if (annot instanceof Ref) copier.reserve(annot)
    this.fields.add(annots.flat().filter(annot => !this.isSigned(annot)))
    const tags = this.tags.add([...pages, ...annots.flat()])
    let next = pages.length
    pages.forEach((page, i) => {
      // The page first: pruning its resources changes its annotations' appearance streams too.
      const copy = this.copyPage(page, tags[i])
      const own = annots[i].map(annot => this.copyAnnot(annot, copies[i], tags[next++]))
      copier.write(page, own.length ? copy.set('Annots', own) : copy)
    })
    copier.finishRun()
    const holders = [...copies, ...annots.flat().flatMap(annot => copier.copyOf(annot) ?? [])]
    this.fields.finishRun(holders, this.leavesPages)
    return copies
  }

  /** Merges fields, structure elements and optional content groups into the catalog. */
  finish(): void {
    this.fields.join()
    this.tags.join()
    this.copier.finish()
  }

  /** Invisible signatures are dropped. */
  private isCopied(annot: PdfValue): boolean {
    const dict = this.from.dict(annot)
    const [x1, y1, x2, y2] = this.from.numbers(dict.get('Rect'))
    return dict.size > 0 && !(this.isSigned(annot) && (x1 === x2 || y1 === y2 || !dict.has('AP')))
  }

  /** A signature is valid in its own file only, so a copy keeps just its appearance. */
  private isSigned(annot: PdfValue): boolean {
    const dict = this.from.dict(annot)
    return this.from.inherited(dict, 'FT') === '/Sig' && !!this.from.inherited(dict, 'V')
  }

  private copyPage(page: Ref, tags?: string): PdfDict {
    const dict = this.from.dict(page)
    const copy: PdfDict = new Map()
    const whole = new Map([...this.inherited(dict), ...dict])
    for (const [key, value] of this.leavesPages ? withUsedResources(this.from, whole) : whole)
      if (!REBUILT.has(key)) copy.set(key, this.copier.copy(value, true))
    // A damaged file may have lost some of a page's content streams.
    const contents = copy.get('Contents')
    if (Array.isArray(contents))
      copy.set(
        'Contents',
        contents.filter(part => part instanceof Ref)
      )
    if (tags) copy.set('StructParents', tags)
    return this.complete(copy)
  }

  private copyAnnot(annot: PdfValue, page: Ref, tag?: string): PdfValue {
    const { from, copier } = this
    const dict = new Map(from.dict(annot))
    dict.delete('P')
    if (this.isSigned(annot)) {
      for (const key of dict.keys()) if (!STAMP_KEYS.has(key)) dict.delete(key)
      dict.set('Subtype', '/Stamp')
    }
    const action = from.dict(dict.get('A'))
    const isGoTo = action.get('S') === '/GoTo' && !this.sameDocument
    if (isGoTo && !this.copier.destinations.destination(action.get('D') ?? [], copier))
      dict.delete('A')
    const copy = (copier.copy(dict) as PdfDict).set('P', page)
    if (tag) copy.set('StructParent', tag)
    if (!(annot instanceof Ref)) return copy
    copier.write(annot, copy)
    return copier.reserve(annot)
  }
}
