// Looks for words in every PDF of a folder, in several files at a time. With an index, a file is opened
// again only after it has changed.
import { app } from '../../core/app'
import { unreadNotes } from '../../core/document/unread-pages'
import { type Ask, withWorker } from '../../core/task-worker'
import { basename, dirname } from '../../core/util'
import { velm } from '../../core/velm'
import type { FileFacts, FileHits, Words } from './folder-texts'
import { readFiles } from './reading-files'
import type { FoundFile, Searched, Tasks } from './worker'

interface FolderSearchOptions extends Words {
  /** Also the folders inside. */
  deep: boolean
  /** Keep and use an index of the folder. */
  index: boolean
}

export interface FolderSearchSummary {
  files: number
  searched: number
  found: number
  /** Files that need a password. */
  locked: number
  /** Files that are no PDF, or can't be read. */
  bad: number
  fromIndex: number
  /** Files with pages that couldn't be searched. */
  unread: number
  stopped: boolean
}

interface Watcher {
  /** Stops the search at once. */
  signal: AbortSignal
  /** Hears of files with hits, and of those with pages that can't be searched. */
  onHits(found: FileHits): void
  onProgress(index: number, count: number, name: string): void
}

const WORKER = {
  script: 'folder-search.js',
  crashed: 'The search ran out of memory. Search a smaller folder.'
}

/** Files of the index between which the first hits show. */
const KNOWN_AT_ONCE = 100

export async function searchFolder(
  folder: string,
  options: FolderSearchOptions,
  watcher: Watcher
): Promise<FolderSearchSummary> {
  const summary = { files: 0, searched: 0, found: 0, locked: 0, bad: 0, unread: 0, fromIndex: 0 }
  const forgotten = new Set<string>()
  const channel = openChannel()
  channel.onmessage = ({ data }: MessageEvent<string>) => forgotten.add(data)
  // The readers end with the search, however that ends.
  const ended = new AbortController()
  const signal = AbortSignal.any([watcher.signal, ended.signal])
  try {
    await withWorker(WORKER, { signal, step() {} }, (ask: Ask<Tasks>) =>
      searchFiles(folder, options, { ...watcher, signal }, inTurn(ask), summary)
    )
  } catch (failure) {
    if (!watcher.signal.aborted) throw failure
  } finally {
    ended.abort()
    channel.close()
  }
  // The index was read before, and has them again.
  for (const path of forgotten) await dropFromIndexes(path)
  return { ...summary, stopped: watcher.signal.aborted }
}

/** The worker takes one task at a time. */
function inTurn(ask: Ask<Tasks>): Ask<Tasks> {
  let last: Promise<unknown> = Promise.resolve()
  return (...task) => {
    const answer = last.then(() => ask(...task))
    last = answer.catch(() => {})
    return answer
  }
}

async function searchFiles(
  folder: string,
  { deep, index, ...words }: FolderSearchOptions,
  { signal, onHits, onProgress }: Watcher,
  ask: Ask<Tasks>,
  summary: Omit<FolderSearchSummary, 'stopped'>
): Promise<void> {
  const listing = velm.findFiles(folder, ['.pdf'], deep)
  const stored = index ? await readIndex(folder) : null
  const started = ask(
    'start',
    [words, index ? folder : null, stored],
    stored ? [stored.buffer] : []
  )
  const paths = await listing
  summary.files = paths.length
  const withFacts = async (path: string) => ({ path, facts: await factsOf(path) })
  const files: FoundFile[] = await Promise.all(paths.map(withFacts))
  const add = (path: string, { hits, unread, problem }: Searched) => {
    summary[problem ?? 'searched']++
    summary.found += hits.length
    // Most documents with a match have a page with a picture only, such as their cover.
    const told = unread && { ...unread, withoutText: hits.length ? [] : unread.withoutText }
    const notes = told ? unreadNotes(told) : []
    if (notes.length) summary.unread++
    if (hits.length || notes.length) onHits({ file: path, hits, notes })
  }

  await started

  const unread = stored ? [] : files
  for (let from = 0; stored && from < files.length; from += KNOWN_AT_ONCE) {
    const some = files.slice(from, from + KNOWN_AT_ONCE)
    for (const [i, known] of (await ask('known', [some])).entries()) {
      if (!known) unread.push(some[i]!)
      else {
        summary.fromIndex++
        add(some[i]!.path, known)
      }
    }
  }

  const factsBy = new Map(unread.map(({ path, facts }) => [path, facts]))
  await readFiles(
    unread.map(({ path, facts }) => ({ path, size: facts?.size ?? 0 })),
    signal,
    (path, at) => onProgress(summary.fromIndex + at, files.length, basename(path)),
    async (path, text) => {
      // One that the disk doesn't give may be there the next time.
      if (!text) add(path, { hits: [], problem: 'bad' })
      else add(path, await ask('search', [path, text, index ? factsBy.get(path)! : null]))
    }
  )

  const json = index ? await ask('finished', [paths, deep]) : null
  // Without an index the next search takes longer, and that is all.
  if (json) await velm.folderIndex('write', folder, json).catch(() => {})
}

async function factsOf(file: string): Promise<FileFacts | null> {
  const facts = await velm.stat(file).catch(() => null)
  return facts && { size: facts.size, mtime: facts.mtimeMs }
}

const readIndex = (folder: string) => velm.folderIndex('read', folder).catch(() => null)

/** How many files the folder's index holds, and when it was written; null without one. */
export async function indexFacts(folder: string, signal: AbortSignal) {
  const stored = await readIndex(folder)
  if (!stored) return null
  return withWorker(WORKER, { signal, step() {} }, (ask: Ask<Tasks>) =>
    ask('facts', [stored], [stored.buffer])
  )
}

export const forgetFolderIndex = (folder: string) => velm.folderIndex('forget', folder)

/** Tells searches that are under way, in any window, which files' texts mustn't be kept. */
const openChannel = () => new BroadcastChannel('forgotten texts')

/** Takes the file's text out of the indexes of the folders around it. */
export async function forgetFileText(path: string): Promise<void> {
  const channel = openChannel()
  channel.postMessage(path)
  channel.close()
  await dropFromIndexes(path)
}

async function dropFromIndexes(path: string): Promise<void> {
  const { signal } = new AbortController()
  for (let [inner, folder] = [path, dirname(path)]; folder !== inner; ) {
    const stored = await readIndex(folder)
    const json =
      stored &&
      (await withWorker(WORKER, { signal, step() {} }, (ask: Ask<Tasks>) =>
        ask('withoutFile', [stored, path], [stored.buffer])
      ))
    if (json) await velm.folderIndex('write', folder, json)
    ;[inner, folder] = [folder, dirname(folder)]
  }
}

export const rememberedFolder = () =>
  app.toolProps('folderSearch', { folder: app.info.documents, deep: true, index: false })
