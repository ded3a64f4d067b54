// Remembers the text of pages that were searched. Whoever types a word looks for each of its beginnings, and
// reading all pages of a long document again takes about a second.
import type { LoadedFile } from '../file/loaded-file'
import type { EngineHost } from '../host'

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
function pagesOf(host: EngineHost, id: string): Map<number, SearchedPage> | null {
  const { loaded } = host.peek(id)
  if (loaded.mayBeChanged) return null
  const pages = searched.get(loaded) ?? new Map()
  searched.set(loaded, pages)
  return pages
}

export function keepSearched(host: EngineHost, id: string, page: number, text: string): void {
  const pages = pagesOf(host, id)
  if (pages && !pages.has(page)) pages.set(page, { text })
}

/** Whether a page is known to have no match. */
export function surelyLacks(host: EngineHost, id: string, page: number, query: string): boolean {
  const known = pagesOf(host, id)?.get(page)
  const wanted = bare(query)
  // PDFium has rules of its own for the case of other letters.
  if (!known || !/^[a-z\d]+$/.test(wanted)) return false
  if (!known.isBare) Object.assign(known, { text: bare(known.text), isBare: true })
  return !known.text.includes(wanted)
}
