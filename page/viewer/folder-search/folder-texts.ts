// Finding words in the texts of many PDFs, and the index that keeps those texts for the next search. It
// runs in a worker.
import { withWholeWords } from '../../../common/hyphens'
import { typedPattern } from '../../../common/words-pattern'
import type { UnreadPages } from '../../core/document/unread-pages'

/** What the host stores of a folder, as JSON. */
interface FolderIndex {
  folder: string
  /** When it was last written, in ISO 8601; "" for never. */
  built: string
  /** By path. An entry counts only while the file has this size and time of change. */
  files: Record<string, FileFacts & FileText>
}

export interface FileFacts {
  size: number
  mtime: number
}

/** What was read of a file. */
export interface FileText {
  pages: string[]
  /** None for a file with a problem. */
  unread?: UnreadPages
  /** Why it has no pages: it needs a password, or it is no PDF that can be read. */
  problem?: 'locked' | 'bad'
}

export interface Words {
  query: string
  matchCase: boolean
  whole: boolean
}

export interface FolderHit {
  file: string
  /** Page index. */
  page: number
  before: string
  match: string
  after: string
}

/** What the search has to say of a file. */
export interface FileHits {
  file: string
  hits: FolderHit[]
  /** Sentences about pages that couldn't be searched. */
  notes: string[]
}

const MOST_ON_PAGE = 20
/** Characters of context on each side of a match. */
const CONTEXT = 50
/** What is left of a word where the context begins or ends. Some scripts have no spaces. */
const [CUT_BEFORE, CUT_AFTER] = [/^\S{0,20}\s/, /\s\S{0,20}$/]
/** More text than this in one index couldn't be read again in one piece. */
const MOST_TEXT = 200_000_000

export function hitsIn(file: string, pages: string[], { query, matchCase, whole }: Words) {
  const { source, flags } = typedPattern(query, { matchCase, wholeWords: whole })
  const pattern = new RegExp(source, `${flags}g`)
  return pages.flatMap((text, page): FolderHit[] => {
    const hits: FolderHit[] = []
    for (const { 0: match, index } of text.matchAll(pattern)) {
      const end = index + match.length
      const before = shown(text.slice(Math.max(0, index - CONTEXT), index))
      const after = shown(text.slice(end, end + CONTEXT))
      hits.push({
        file,
        page,
        before: index > CONTEXT ? before.replace(CUT_BEFORE, '') : before,
        match: shown(match),
        after: end + CONTEXT < text.length ? after.replace(CUT_AFTER, '') : after
      })
      if (hits.length === MOST_ON_PAGE) break
    }
    return hits
  })
}

const shown = (text: string) => withWholeWords(text).replace(/\s+/g, ' ')

export class FolderTexts {
  readonly #index: FolderIndex
  #isChanged = false
  #length = 0

  constructor(folder: string, stored: Uint8Array | null) {
    this.#index = parsed(stored) ?? { folder, built: '', files: {} }
    for (const { pages } of Object.values(this.#index.files)) this.#length += lengthOf(pages)
  }

  /** Null for a file that has changed since it was read. */
  textOf(file: string, { size, mtime }: FileFacts): FileText | null {
    const known = this.#index.files[file]
    // Older indexes don't tell what couldn't be read.
    const isWhole = known?.unread || known?.problem
    return isWhole && known.size === size && known.mtime === mtime ? known : null
  }

  keep(file: string, { size, mtime }: FileFacts, text: FileText): void {
    this.#forget(file)
    const length = lengthOf(text.pages)
    if (this.#length + length > MOST_TEXT) return
    this.#index.files[file] = { size, mtime, ...text }
    this.#length += length
    this.#isChanged = true
  }

  #forget(file: string): void {
    const old = this.#index.files[file]
    if (!old) return
    this.#length -= lengthOf(old.pages)
    delete this.#index.files[file]
    this.#isChanged = true
  }

  /** The index as it is to be stored, without files that are gone; null when it is stored like that. */
  finished(files: string[], deep: boolean): Uint8Array | null {
    const { folder, built } = this.#index
    const there = new Set(files)
    const isInside = (file: string) => /[\\/]/.test(file.slice(folder.length + 1))
    for (const file of Object.keys(this.#index.files)) {
      // A search that leaves out the folders inside says nothing of their files.
      if (!there.has(file) && (deep || !isInside(file))) this.#forget(file)
    }
    if (!this.#isChanged && built) return null
    this.#index.built = new Date().toISOString()
    return new TextEncoder().encode(JSON.stringify(this.#index))
  }
}

/** The stored index without this file; null when it has no text of it. */
export function withoutFile(stored: Uint8Array, file: string): Uint8Array | null {
  const index = parsed(stored)
  if (!index?.files[file]) return null
  delete index.files[file]
  return new TextEncoder().encode(JSON.stringify(index))
}

const lengthOf = (pages: string[]) => pages.reduce((sum, { length }) => sum + length, 0)

/** Null for an index that is missing or damaged. */
export function parsed(stored: Uint8Array | null): FolderIndex | null {
  try {
    const index = stored && JSON.parse(new TextDecoder().decode(stored))
    const isWhole = Object.values((index as FolderIndex).files).every(({ pages }) =>
      pages.every(text => typeof text === 'string')
    )
    // A path like "__proto__" is a file like any other.
    return isWhole ? { ...index, files: Object.assign(Object.create(null), index.files) } : null
  } catch {
    return null
  }
}
