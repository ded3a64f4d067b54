// The worker of a folder search: it holds the folder's index and looks for the words.
import type { UnreadPages } from '../../core/document/unread-pages'
import { serveTasks } from '../../core/task-server'
import {
  type FileFacts,
  type FileText,
  type FolderHit,
  FolderTexts,
  hitsIn,
  parsed,
  type Words,
  withoutFile
} from './folder-texts'

let texts: FolderTexts | null = null
let words: Words

export interface FoundFile {
  path: string
  /** Null when the disk doesn't tell. */
  facts: FileFacts | null
}

export interface Searched {
  hits: FolderHit[]
  unread?: UnreadPages
  problem: FileText['problem']
}

const searched = (file: string, { pages, unread, problem }: FileText): Searched => ({
  hits: hitsIn(file, pages, words),
  unread,
  problem
})

const TASKS = {
  /** `stored` is the folder's index; without a `folder` the search does without one. */
  start(wanted: Words, folder: string | null, stored: Uint8Array | null): void {
    words = wanted
    texts = folder === null ? null : new FolderTexts(folder, stored)
  },
  /** Null for each file that the index doesn't know as it is now. */
  known: (files: FoundFile[]): (Searched | null)[] =>
    files.map(({ path, facts }) => {
      const text = facts && texts?.textOf(path, facts)
      return text ? searched(path, text) : null
    }),
  search(file: string, text: FileText, facts: FileFacts | null): Searched {
    if (facts) texts?.keep(file, facts, text)
    return searched(file, text)
  },
  finished: (files: string[], deep: boolean): Uint8Array | null =>
    texts?.finished(files, deep) ?? null,
  /** What the dialog tells of an index. */
  facts(stored: Uint8Array): { files: number; built: string } | null {
    const index = parsed(stored)
    return index && { files: Object.keys(index.files).length, built: index.built }
  },
  withoutFile
}

export type Tasks = typeof TASKS

serveTasks(TASKS)
