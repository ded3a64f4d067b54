// Copying comments into a document as the objects they are, with their appearance streams and with every
// entry that the engine knows nothing of.
import { type Matrix, multiply } from '../../common/matrix'
import { TEXT_LOG, textDates, textLog } from '../annots/text-log'
import { editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import { type PdfDict, type PdfValue, Ref, textString } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { ObjectCopier } from '../pages/copying/object-copier'
import { pageNumbers } from '../pages/page-order'
import { HIDDEN, textAt } from './comment-entries'
import { placedComment } from './comment-placing'
import { FIRST_NAME, KnownComments, type Present, textOf } from './known-comments'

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
  /** The document had it as it was earlier. */
  isNewer: boolean
}

/** Entries that point into the comment's own file. */
const LEFT_BEHIND = ['P', 'Popup', 'IRT', 'Parent']
/** What ties a comment to its document, also when it gets a newer text. */
const TIES = ['NM', FIRST_NAME, 'P', 'Popup', 'IRT', 'RT', 'OC', 'StructParent']

/** Where another version of a comment is put, so that both can be seen. */
const BESIDE: Matrix = [1, 0, 0, 1, 14, -14]

/**
 * Adds those of the comments that the document lacks, each after the one it answers, and brings the
 * others up to date. Each batch gets its own copies of the objects that it refers to.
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
    const write = (ref: Ref, page: number, dict: PdfDict, isNewer = false) => {
      file.set(ref.num, dict)
      const bare = !dict.has('AP') && !(Number(file.resolve(dict.get('F'))) & HIDDEN)
      added.push({ page, id: textAt(file, dict, 'NM'), bare, isNewer })
    }
    for (const incoming of batches) {
      const copier = new ObjectCopier(from, file)
      const byKey = new Map<string, Present>()
      for (const comment of parentsFirst(incoming)) {
        const { annot, key, matrix } = comment
        const original = from.dict(annot)
        const placed = placedComment(from, original, matrix)
        const { name, present, isNewer, isOther } = known.match(from, placed, comment)
        if (present) {
          byKey.set(key, present)
          if (!isNewer) continue
          const ref = lists.refTo(present)
          const own = file.dict(ref)
          const dict = copyOf(copier, placed).set('Type', '/Annot').set('NM', textString(name))
          for (const tie of TIES) if (own.has(tie)) dict.set(tie, own.get(tie)!)
          write(ref, present.page, dict, true)
          continue
        }
        const parent = comment.parent && (byKey.get(comment.parent) ?? known.named(comment.parent))
        // A review state means nothing without its comment; a reply is still worth reading.
        if (comment.parent && !parent && original.has('State')) continue
        const page = parent ? parent.page : comment.page
        const ref = annot instanceof Ref ? copier.reserve(annot) : file.add('null')
        const dict = copyOf(
          copier,
          isOther ? placedComment(from, original, multiply(matrix, BESIDE)) : placed
        )
        for (const [entry, value] of comment.entries ?? []) dict.set(entry, value)
        dict.set('Type', '/Annot').set('NM', textString(name)).set('P', pages[page])
        if (comment.name && comment.name !== name) dict.set(FIRST_NAME, textString(comment.name))
        // From here on it is known whether this document changes the text.
        const remark = textOf(from, original)
        if (remark.text) dict.set(TEXT_LOG, textString(textLog(remark.text, textDates(remark))))
        if (parent) dict.set('IRT', lists.refTo(parent))
        else dict.delete('RT')
        const flags = Number(from.resolve(original.get('F'))) || 0
        if (comment.parent && !parent) dict.set('F', String(flags & ~HIDDEN))
        lists.of(page).push(ref)
        byKey.set(key, { page, annot: ref })
        known.take(name)
        write(ref, page, dict)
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
  refTo(present: Present): Ref {
    const { annot, page } = present
    if (annot instanceof Ref) {
      // PDFium follows /IRT only to an annotation with a /Type.
      const dict = this.file.dict(annot)
      if (!dict.has('Type')) this.file.set(annot.num, new Map(dict).set('Type', '/Annot'))
      return annot
    }
    const at = this.file.list(this.file.dict(this.pages[page]).get('Annots')).indexOf(annot)
    const list = this.of(page)
    const ref = list[at] instanceof Ref ? list[at] : this.file.add(annot)
    list[at] = ref
    return ref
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
