// Copies pages with all that belongs to them: from another PDF, or beside the pages themselves.
import { CopiedFields } from './copied-fields'
import type { EditedFile } from './edited-file'
import { FileCopier } from './file-copier'
import { inheritance, pageCompleter } from './page-tree'
import { type PdfDict, type PdfValue, Ref } from './pdf-syntax'

/** What ties a page to the rest of its document. */
const TIES = new Set(['Type', 'Parent', 'StructParents', 'B', 'DPart', 'Annots'])

/**
 * Copies of these pages for `setPages`. `names` are the fields that the document has already. When both
 * files are the same document, `beside` says so.
 */
export function copyPages(
  from: EditedFile,
  to: EditedFile,
  pages: Ref[],
  names: Set<string>,
  beside = false
): Ref[] {
  const copier = new PageCopier(from, to, names, beside)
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
  private readonly inherited: (page: PdfDict) => PdfDict
  private readonly complete: (page: PdfDict) => PdfDict

  constructor(
    private readonly from: EditedFile,
    to: EditedFile,
    names: Set<string>,
    private readonly beside: boolean
  ) {
    this.copier = new FileCopier(from, to, beside)
    this.fields = new CopiedFields(this.copier, names)
    this.inherited = inheritance(from)
    this.complete = pageCompleter(to)
  }

  copyRun(pages: Ref[]): Ref[] {
    const { from, copier } = this
    copier.startRun()
    const copies = pages.map(page => copier.reserve(page))
    for (const page of pages) copier.links.addPage(page, copier.reserve(page))
    const annots = pages.map(page =>
      from.list(from.dict(page).get('Annots')).filter(annot => from.dict(annot).size)
    )
    for (const annot of annots.flat()) if (annot instanceof Ref) copier.reserve(annot)
    this.fields.add(annots.flat())
    pages.forEach((page, i) => {
      const own = annots[i].map(annot => this.copyAnnot(annot, copies[i]))
      copier.write(page, this.copyPage(page, own))
    })
    copier.finishRun()
    this.fields.finishRun()
    return copies
  }

  /** Puts fields and layers into the lists of the document. */
  finish(): void {
    this.fields.join()
    this.copier.finish()
  }

  private copyPage(page: Ref, annots: PdfValue[]): PdfDict {
    const dict = this.from.dict(page)
    const copy: PdfDict = new Map()
    for (const [key, value] of [...this.inherited(dict), ...dict])
      if (!TIES.has(key)) copy.set(key, this.copier.copy(value, true))
    if (annots.length) copy.set('Annots', annots)
    return this.complete(copy)
  }

  private copyAnnot(annot: PdfValue, page: Ref): PdfValue {
    const { from, copier } = this
    const dict = new Map(from.dict(annot))
    for (const key of ['P', 'StructParent']) dict.delete(key)
    // A signature is valid in its own file only.
    if (from.inherited(dict, 'FT') === '/Sig') dict.delete('V')
    const action = from.dict(dict.get('A'))
    const leads = action.get('S') === '/GoTo' && !this.beside
    if (leads && !this.copier.links.destination(action.get('D') ?? [], copier)) dict.delete('A')
    const copy = (copier.copy(dict) as PdfDict).set('P', page)
    if (!(annot instanceof Ref)) return copy
    copier.write(annot, copy)
    return copier.reserve(annot)
  }
}
