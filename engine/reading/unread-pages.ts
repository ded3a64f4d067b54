// The pages on which a search has nothing to look at, though people see something there: scans, drawings,
// and pages that can't be read.
import { noteFault } from '../../common/faults'
import type { OpenDocument } from '../open-document'
import type { OpenDocuments } from '../open-documents'
import { hasCutCharacters } from './cut-characters'
import { notedText } from './search'
import { searchedText } from './searched-pages'
import { readText, withText } from './text-reading'
import { countUnreadable } from './unreadable-text'

/** Those among these pages that show something but have no text. */
export function textlessPages(doc: OpenDocument, pages: number[]): number[] {
  return pages.filter(page => !searchedText(doc, page)?.trim() && isTextless(doc, page))
}

function isTextless(doc: OpenDocument, page: number): boolean {
  const { m } = doc.engine
  return withText(doc, page, (textPage, count, _, { pagePtr }) => {
    if (!pagePtr) return true
    for (let i = 0; i < count; i++) if (m.FPDFText_GetUnicode(textPage, i) > 32) return false
    return m.FPDFPage_CountObjects(pagePtr) > 0
  })
}

/** Those among these pages with words whose letters can't be told. */
export function unclearPages(doc: OpenDocument, pages: number[]): number[] {
  return pages.filter(page =>
    withText(doc, page, (textPage, count, _, loaded) => {
      const text = readText(doc.engine, textPage, count)
      return countUnreadable(doc.engine, loaded, text) > 0 || hasCutCharacters(doc, page)
    })
  )
}

/** What a search through many files gets of each page: "" where there is nothing to read. */
export interface SearchTexts {
  texts: string[]
  /** Reading these failed. */
  failed: number[]
  /** These show something but have no text. */
  withoutText: number[]
}

export function searchTexts(doc: OpenDocument, pages: number[]): SearchTexts {
  const read: SearchTexts = { texts: [], failed: [], withoutText: [] }
  for (const page of pages) {
    let text = ''
    try {
      text = notedText(doc, page)
      if (!text.trim() && isTextless(doc, page)) read.withoutText.push(page)
    } catch (failure) {
      // After a crash the engine can't go on.
      if (failure instanceof WebAssembly.RuntimeError) throw failure
      noteFault(failure)
      read.failed.push(page)
    }
    read.texts.push(text)
  }
  return read
}

/**
 * Opens a file for its text alone, in place of the last one. The answer is the number of its pages and the
 * texts of those among the wanted ones that it has.
 */
export function fileTexts(docs: OpenDocuments, id: string, bytes: Uint8Array, pages: number[]) {
  const count = docs.openPages(id, bytes)
  const present = pages.filter(page => page < count)
  return { count, ...searchTexts(docs.get(id), present) }
}
