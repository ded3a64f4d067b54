// Remembers the text of pages that were searched. Whoever types a word looks for each of its beginnings, and
// reading all pages of a long document again takes about a second.
import type { LoadedFile } from '../file/loaded-file'
import type { OpenDocument } from '../open-document'

const searched = new WeakMap<LoadedFile, Map<number, string>>()

/** For a document that was only read. */
function pagesOf({ loaded }: OpenDocument): Map<number, string> | null {
  if (loaded.mayBeChanged) return null
  const pages = searched.get(loaded) ?? new Map()
  searched.set(loaded, pages)
  return pages
}

export function keepSearched(doc: OpenDocument, page: number, text: string): void {
  pagesOf(doc)?.set(page, text)
}

/** The text of a page as it was last searched; none if it isn't known, or may have changed. */
export const searchedText = (doc: OpenDocument, page: number): string | undefined =>
  pagesOf(doc)?.get(page)
