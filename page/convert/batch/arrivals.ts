// Which PDFs of a watched folder are new there, and whole.
import type { FileStat } from '../../../host/contract'
import { app } from '../../core/app'
import { isBackup } from '../../core/files/backup'
import { changedElsewhere, factsOf } from '../../core/files/file-facts'
import { basename, fileBytes } from '../../core/util'
import { velm } from '../../core/velm'

/** A file that keeps its size and time for so long is whole, if it also ends like a PDF. */
export const QUIET_MS = 1500
/** One that doesn't may still be on its way over a slow network; after this long it is taken as it is. */
const LONG_QUIET_MS = 30_000

/** A file's size and time, which tell its versions apart. */
type Version = string

interface Arrival {
  version: Version
  /** Since when the file has been at this version. */
  since: number
}

const { compare } = new Intl.Collator()

export class Arrivals {
  readonly #folder: string
  /** Files that were there before, were handled already, or are results. */
  readonly #known = new Map<string, Version | undefined>()
  /** The known files that have left the folder. */
  readonly #gone = new Set<string>()
  /** The known files of which a newer version counts as an arrival. */
  readonly #handled = new Set<string>()
  readonly #arriving = new Map<string, Arrival>()

  constructor(folder: string) {
    this.#folder = folder
  }

  /** Some files are there, but not yet whole. */
  get areComing(): boolean {
    return this.#arriving.size > 0
  }

  /** Whatever is in the folder now stays as it is. */
  async skipPresent(): Promise<void> {
    await this.skip(await this.#list())
  }

  async skip(paths: string[]): Promise<void> {
    const facts = await Promise.all(paths.map(path => velm.stat(path)))
    for (const [i, path] of paths.entries()) this.#know(path, facts[i] && versionOf(facts[i]))
  }

  /** Gives the new files that are whole, each once. */
  async *next(): AsyncGenerator<string> {
    const paths = await this.#list()
    const here = new Set(paths)
    for (const path of this.#arriving.keys()) if (!here.has(path)) this.#arriving.delete(path)
    const justLeft = new Set<Version | undefined>()
    for (const [path, version] of this.#known) {
      if (here.has(path) || this.#gone.has(path)) continue
      this.#gone.add(path)
      justLeft.add(version)
    }
    for (const path of paths) {
      if (this.#known.has(path) && !this.#gone.has(path) && !this.#handled.has(path)) continue
      const facts = await velm.stat(path)
      if (!facts || facts.dir) continue
      const version = versionOf(facts)
      const isRenamed = !this.#known.has(path) && !this.#arriving.has(path) && justLeft.has(version)
      if (isRenamed || this.#known.get(path) === version || (await isSavedHere(path)))
        this.#know(path, version)
      else if (await this.#isWhole(path, version)) {
        this.#know(path, version)
        this.#handled.add(path)
        yield path
      }
    }
  }

  /** By name, so that they are numbered in that order. */
  async #list(): Promise<string[]> {
    const paths = await velm.listDir(this.#folder, ['.pdf'])
    // Hidden files are other programs' own, such as the notes that some systems keep beside each file.
    const isMeant = (path: string) => !basename(path).startsWith('.') && !isBackup(path)
    return paths.filter(isMeant).sort(compare)
  }

  #know(path: string, version: Version | undefined | null): void {
    this.#known.set(path, version ?? undefined)
    this.#gone.delete(path)
    this.#arriving.delete(path)
  }

  async #isWhole(path: string, version: Version): Promise<boolean> {
    const before = this.#arriving.get(path)
    if (version !== before?.version) {
      this.#arriving.set(path, { version, since: Date.now() })
      return false
    }
    const quietMs = Date.now() - before.since
    if (quietMs >= LONG_QUIET_MS) return true
    // Some programs give a file its full size before they fill it.
    return quietMs >= QUIET_MS && (await endsLikePdf(path))
  }
}

const versionOf = ({ size, mtimeMs }: FileStat): Version => `${size} ${mtimeMs}`

/** Whoever works on a file in this window doesn't send a new one with each save. */
async function isSavedHere(path: string): Promise<boolean> {
  const doc = app.docs.find(open => open.path === path)
  return !!doc && !changedElsewhere(doc, await factsOf(path))
}

async function endsLikePdf(path: string): Promise<boolean> {
  // A file that is still being written can't always be read.
  const bytes = await fileBytes(path).catch(() => new Uint8Array())
  return new TextDecoder('latin1').decode(bytes.subarray(-1024)).includes('%%EOF')
}
