// Copies pages with all that belongs to them: from another PDF, or beside the pages themselves.

import type { EditedFile } from '../file/edited-file'
import { hasPages, inheritance, pageCompleter } from '../file/page-tree'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { CopiedFields } from './copied-fields'
import { CopiedTags } from './copied-tags'
import { FileCopier } from './file-copier'

/** What ties a page to the rest of its document. */
const TIES = new Set(['Type', 'Parent', 'StructParents', 'B', 'DPart', 'Annots'])

/** What makes up the picture of a signature. */
const LOOKS = new Set(['Type', 'Subtype', 'Rect', 'AP', 'F', 'NM', 'M'])

/** What a document has already. Copying pages adds what they bring. */
export interface PresentParts {
  /** The names of its fields. */
  fields: Set<string>
  /** Streams that came with other pages, by what they hold. */
  streams?: Map<string, Ref>
}

/** Copies of these pages for `setPages`. When both files are the same document, `beside` says so. */
export function copyPages(
  from: EditedFile,
  to: EditedFile,
  pages: Ref[],
  present: PresentParts = { fields: new Set() },
  beside = false
): Ref[] {
  const copier = new PageCopier(from, to, present, beside)
  const copies = runsOf(pages).flatMap(run => copier.copyRun(run))
  copier.finish()
  return copies
}

/** Fields stay joined among pages that are listed together, each once. */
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

class PageCopier {
  private readonly copier: FileCopier
  private readonly fields: CopiedFields
  private readonly tags: CopiedTags
  private readonly inherited: (page: PdfDict) => PdfDict
  private readonly complete: (page: PdfDict) => PdfDict

  constructor(
    private readonly from: EditedFile,
    to: EditedFile,
    { fields, streams }: PresentParts,
    private readonly beside: boolean
  ) {
    this.copier = new FileCopier(from, to, beside, streams)
    this.fields = new CopiedFields(this.copier, fields)
    this.tags = new CopiedTags(this.copier, !hasPages(to))
    this.inherited = inheritance(from)
    this.complete = pageCompleter(to)
  }

  copyRun(pages: Ref[]): Ref[] {
    const { from, copier } = this
    copier.startRun()
    const copies = pages.map(page => copier.reserve(page))
    for (const page of pages) copier.links.addPage(page, copier.reserve(page))
    const annots = pages.map(page =>
      from.list(from.dict(page).get('Annots')).filter(annot => this.isCopied(annot))
    )
    for (const annot of annots.flat()) if (annot instanceof Ref) copier.reserve(annot)
    this.fields.add(annots.flat().filter(annot => !this.isSigned(annot)))
    const tags = this.tags.add([...pages, ...annots.flat()])
    let next = pages.length
    pages.forEach((page, i) => {
      const own = annots[i].map(annot => this.copyAnnot(annot, copies[i], tags[next++]))
      copier.write(page, this.copyPage(page, own, tags[i]))
    })
    copier.finishRun()
    this.fields.finishRun()
    return copies
  }

  /** Puts fields and layers into the lists of the document. */
  finish(): void {
    this.fields.join()
    this.tags.join()
    this.copier.finish()
  }

  /** Nothing is left of a signature that can't be seen. */
  private isCopied(annot: PdfValue): boolean {
    const dict = this.from.dict(annot)
    const [x1, y1, x2, y2] = this.from.numbers(dict.get('Rect'))
    return dict.size > 0 && !(this.isSigned(annot) && (x1 === x2 || y1 === y2 || !dict.has('AP')))
  }

  /** A signature is valid in its own file only; a copy is no more than its picture. */
  private isSigned(annot: PdfValue): boolean {
    const dict = this.from.dict(annot)
    return this.from.inherited(dict, 'FT') === '/Sig' && !!this.from.inherited(dict, 'V')
  }

  private copyPage(page: Ref, annots: PdfValue[], tags?: string): PdfDict {
    const dict = this.from.dict(page)
    const copy: PdfDict = new Map()
    for (const [key, value] of [...this.inherited(dict), ...dict])
      if (!TIES.has(key)) copy.set(key, this.copier.copy(value, true))
    // A damaged file may have lost parts of a page.
    const contents = copy.get('Contents')
    if (Array.isArray(contents))
      copy.set(
        'Contents',
        contents.filter(part => part instanceof Ref)
      )
    if (annots.length) copy.set('Annots', annots)
    if (tags) copy.set('StructParents', tags)
    return this.complete(copy)
  }

  private copyAnnot(annot: PdfValue, page: Ref, tag?: string): PdfValue {
    const { from, copier } = this
    const dict = new Map(from.dict(annot))
    dict.delete('P')
    if (this.isSigned(annot)) {
      for (const key of dict.keys()) if (!LOOKS.has(key)) dict.delete(key)
      dict.set('Subtype', '/Stamp')
    }
    const action = from.dict(dict.get('A'))
    const leads = action.get('S') === '/GoTo' && !this.beside
    if (leads && !this.copier.links.destination(action.get('D') ?? [], copier)) dict.delete('A')
    const copy = (copier.copy(dict) as PdfDict).set('P', page)
    if (tag) copy.set('StructParent', tag)
    if (!(annot instanceof Ref)) return copy
    copier.write(annot, copy)
    return copier.reserve(annot)
  }
}
