// Remembers the text of pages that were searched. Whoever types a word looks for each of its beginnings, and
// reading all pages of a long document again takes about a second.
import type { LoadedFile } from '../file/loaded-file'
import type { OpenDocument } from '../open-document'

interface SearchedPage {
  text: string
  /** Without what `bare` leaves out: most pages are searched only once. */
  isBare?: boolean
}

const searched = new WeakMap<LoadedFile, Map<number, SearchedPage>>()

/** Letters and digits alone: a match may run across spaces, hyphens and line ends. */
const bare = (text: string) =>
  text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '')

/** For a document that was only read. */
function pagesOf(doc: OpenDocument): Map<number, SearchedPage> | null {
  const { loaded } = doc
  if (loaded.mayBeChanged) return null
  const pages = searched.get(loaded) ?? new Map()
  searched.set(loaded, pages)
  return pages
}

export function keepSearched(doc: OpenDocument, page: number, text: string): void {
  const pages = pagesOf(doc)
  if (pages && !pages.has(page)) pages.set(page, { text })
}

/** Whether a page is known to have no match. */
export function surelyLacks(doc: OpenDocument, page: number, query: string): boolean {
  const known = pagesOf(doc)?.get(page)
  const wanted = bare(query)
  // PDFium has rules of its own for the case of other letters.
  if (!known || !/^[a-z\d]+$/.test(wanted)) return false
  if (!known.isBare) Object.assign(known, { text: bare(known.text), isBare: true })
  return !known.text.includes(wanted)
}
