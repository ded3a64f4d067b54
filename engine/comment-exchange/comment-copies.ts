// Copying comments into a document as the objects they are, with their appearance streams and with every
// entry that the engine knows nothing of.
import type { Matrix } from '../../common/matrix'
import { editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import { type PdfDict, type PdfValue, Ref, textString } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { ObjectCopier } from '../pages/copying/object-copier'
import { pageNumbers } from '../pages/page-order'
import { commentsOn, fingerprint, HIDDEN, textAt } from './comment-entries'
import { placedComment } from './comment-placing'

/** A comment of another file, on its way into the document. */
export interface Incoming {
  annot: PdfValue
  page: number
  /** "" when it has none. */
  name: string
  /** What its replies call it. */
  key: string
  /** The key of the comment it answers, or the name of one that the document has. */
  parent?: string
  /** From the user space of its own page to that of the document's. */
  matrix: Matrix
  /** Entries that take the place of its own. */
  entries?: PdfDict
}

export interface AddedComment {
  page: number
  id: string
  /** It shows on the page but has no appearance stream yet. */
  bare: boolean
}

/** A comment that is in the document, or has just been put there. */
interface Present {
  page: number
  annot: PdfValue
}

/** Entries that point into the comment's own file. */
const LEFT_BEHIND = ['P', 'Popup', 'IRT', 'Parent']

/**
 * Adds those of the comments that the document lacks, each after the one it answers. Each batch gets its
 * own copies of the objects that it refers to.
 */
export function addComments(
  doc: OpenDocument,
  from: EditedFile,
  ...batches: Incoming[][]
): AddedComment[] {
  const numbers = pageNumbers(doc)
  const add = (file: EditedFile) => {
    const pages = pageRefs(file, numbers)
    const known = new KnownComments(file, pages)
    const lists = new AnnotLists(file, pages)
    const added: AddedComment[] = []
    for (const incoming of batches) {
      const copier = new ObjectCopier(from, file)
      const byKey = new Map<string, Present>()
      for (const comment of parentsFirst(incoming)) {
        const { annot, key } = comment
        const original = from.dict(annot)
        const placed = placedComment(from, original, comment.matrix)
        const { name, present } = known.match(from, placed, comment)
        if (present) {
          byKey.set(key, present)
          continue
        }
        const parent = comment.parent && (byKey.get(comment.parent) ?? known.named(comment.parent))
        // A review state means nothing without its comment; a reply is still worth reading.
        if (comment.parent && !parent && original.has('State')) continue
        const page = parent ? parent.page : comment.page
        const ref = annot instanceof Ref ? copier.reserve(annot) : file.add('null')
        const dict = copyOf(copier, placed)
        for (const [entry, value] of comment.entries ?? []) dict.set(entry, value)
        dict.set('Type', '/Annot').set('NM', textString(name)).set('P', pages[page])
        if (parent) dict.set('IRT', lists.refTo(parent))
        else dict.delete('RT')
        const flags = Number(from.resolve(original.get('F'))) || 0
        if (comment.parent && !parent) dict.set('F', String(flags & ~HIDDEN))
        file.set(ref.num, dict)
        lists.of(page).push(ref)
        byKey.set(key, { page, annot: ref })
        known.take(name)
        added.push({ page, id: name, bare: !dict.has('AP') && !(Number(dict.get('F')) & HIDDEN) })
      }
      copier.finish()
    }
    lists.write()
    return added
  }
  return editDocument(doc, add, true)
}

/** The comment's dictionary with copies of everything that it alone refers to. */
export function copyOf(copier: ObjectCopier, comment: PdfDict): PdfDict {
  const own = new Map(comment)
  for (const key of LEFT_BEHIND) own.delete(key)
  // Only a clip needs actions, to be played. A stranger's other comments bring no scripts along.
  if (own.get('Subtype') !== '/Screen') for (const key of ['A', 'AA']) own.delete(key)
  return copier.copy(own) as PdfDict
}

function parentsFirst(incoming: Incoming[]): Incoming[] {
  const byKey = new Map(incoming.map(comment => [comment.key, comment]))
  const ordered = new Set<Incoming>()
  for (const comment of incoming) {
    // A set, because a damaged file's replies may answer each other.
    const chain = new Set<Incoming>()
    let link: Incoming | undefined = comment
    for (; link && !ordered.has(link) && !chain.has(link); link = byKey.get(link.parent ?? '\0'))
      chain.add(link)
    for (const ancestor of [...chain].reverse()) ordered.add(ancestor)
  }
  return [...ordered]
}

/** The document's comments, by which it is told whether one that arrives is new. */
class KnownComments {
  private readonly byName = new Map<string, Present>()
  private readonly byFingerprint = new Map<string, Present>()
  private readonly taken = new Set<string>()

  constructor(
    private readonly file: EditedFile,
    pages: Ref[]
  ) {
    pages.forEach((ref, page) => {
      for (const annot of commentsOn(file, ref)) {
        const dict = file.dict(annot)
        const name = textAt(file, dict, 'NM')
        if (name) this.byName.set(name, { page, annot })
        this.byFingerprint.set(fingerprint(file, dict, page), { page, annot })
      }
    })
  }

  named(name: string): Present | undefined {
    return this.byName.get(name) ?? this.byFingerprint.get(name)
  }

  take(name: string): void {
    this.taken.add(name)
  }

  /**
   * The same comment in the document, else a name that is free. Some programs name no comment, and others
   * number them from 1 in every copy: those are known by what they say, and named after it.
   */
  match(from: EditedFile, dict: PdfDict, { name, page }: Incoming) {
    const namesake = this.byName.get(name)
    if (namesake && this.isSame(from, dict, namesake)) return { name, present: namesake }
    // A comment without a name was exported under its fingerprint.
    const nameless = this.byFingerprint.get(name)
    if (nameless) return { name, present: nameless }
    if (name && !namesake && !this.taken.has(name)) return { name }
    const print = fingerprint(from, dict, page)
    let free = print
    const present = this.byFingerprint.get(print) ?? this.named(free)
    for (let n = 2; this.taken.has(free); n++) free = `${print}-${n}`
    return { name: free, present }
  }

  private isSame(from: EditedFile, dict: PdfDict, { annot }: Present): boolean {
    const own = this.file.dict(annot)
    const agree = (key: string) => textAt(from, dict, key) === textAt(this.file, own, key)
    if (dict.get('Subtype') !== own.get('Subtype')) return false
    return agree('T') || (own.has('CreationDate') && agree('CreationDate'))
  }
}

/** The /Annots arrays of the pages that get comments. */
class AnnotLists {
  private readonly lists = new Map<number, PdfValue[]>()

  constructor(
    private readonly file: EditedFile,
    private readonly pages: Ref[]
  ) {}

  of(page: number): PdfValue[] {
    const { file, pages } = this
    const list = this.lists.get(page) ?? [...file.list(file.dict(pages[page]).get('Annots'))]
    this.lists.set(page, list)
    return list
  }

  /** /IRT needs an indirect object: a comment that stands in the array itself becomes one. */
  refTo(present: Present): PdfValue {
    const { annot, page } = present
    if (annot instanceof Ref) {
      // PDFium follows /IRT only to an annotation with a /Type.
      const dict = this.file.dict(annot)
      if (!dict.has('Type')) this.file.set(annot.num, new Map(dict).set('Type', '/Annot'))
      return annot
    }
    const at = this.file.list(this.file.dict(this.pages[page]).get('Annots')).indexOf(annot)
    const list = this.of(page)
    if (!(list[at] instanceof Ref)) list[at] = this.file.add(annot)
    return list[at]
  }

  write(): void {
    const { file } = this
    for (const [page, list] of this.lists) {
      const dict = file.dict(this.pages[page])
      const array = dict.get('Annots')
      if (array instanceof Ref && list.some(annot => annot instanceof Map))
        file.set(array.num, list)
      else file.set(this.pages[page].num, new Map(dict).set('Annots', list))
    }
  }
}
