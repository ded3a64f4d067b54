// What a document's engine knows, kept outside of it: when a page is too much for that, another engine goes on
// from here, and nothing is lost.
import { noteFault } from '../../../common/faults'
import type { EngineOps } from '../../../engine/ops'
import { copyBytes } from '../util'
import type { Doc } from './doc'
import type { SmallEdit } from './doc-changes'
import type { Protection } from './protection'

type State = Parameters<EngineOps['resume']>[1]

/** As the engine numbers it. */
const OPENED = 0

/** What another engine goes on from. */
export interface Restart {
  state: State
  parts: Map<number, Uint8Array>
  /** What was done since. */
  edits: SmallEdit[]
}

/** The document when its engine was last asked. */
interface Moment {
  state: State
  /** `Doc.edits`. */
  edits: number
  protection: Protection
}

/** So many small edits can be done again; each is quicker than asking the engine for all of a long document. */
const MOST_SMALL = 100
/** Up to this size, the file that was opened stays in memory after another was saved. */
const SMALL_BYTES = 16_000_000
/** Of a longer document the engine tells its state only when somebody has paused. */
const MANY_PAGES = 1000
const PAUSE_MS = 5000

export class KeptState {
  #last: Moment | undefined
  /** What was done since, as far as it was small. */
  #since: SmallEdit[] = []
  /** `edits` when the engine was asked for what it hasn't told yet. */
  #asked: number | undefined
  #waits = false
  /** What the document's files consist of. */
  readonly #parts = new Map<number, Blob | Uint8Array>()
  /** The file that was opened lies on the disk, and so needn't be kept. */
  #isOnDisk = false

  constructor(private readonly doc: Doc) {}

  /** The engine has opened this file, which stays in memory, or one on the disk. */
  opened(file: Uint8Array | 'on disk'): void {
    this.forget()
    if (file === 'on disk') this.#isOnDisk = true
    else this.#parts.set(OPENED, file)
  }

  /** The document's file on the disk is another one now, and so is the one in memory. */
  saved(): void {
    const opened = this.#parts.get(OPENED)
    const isLarge = opened instanceof Uint8Array && opened.length > SMALL_BYTES
    if (this.#isOnDisk || isLarge) this.forget()
  }

  /** The engine goes on with another file. */
  forget(): void {
    this.#isOnDisk = false
    this.#parts.clear()
    this.#last = this.#asked = undefined
  }

  /** Whether the document can be made from it. */
  get isCurrent(): boolean {
    const { edits, protection } = this.doc
    const last = this.#last
    const { length } = this.#since
    return last?.protection === protection && edits === last.edits + length && length <= MOST_SMALL
  }

  note(edit: SmallEdit): void {
    if (this.#since.length <= MOST_SMALL) this.#since.push(edit)
  }

  /** Ahead of the first change, the engine has little to tell. */
  begin(): void {
    if (!this.#last && (this.#isOnDisk || this.#parts.size)) this.#ask()
  }

  /** Ahead of work that may end the engine. */
  renew(): void {
    if (this.doc.dirty && this.doc.count <= MANY_PAGES) this.#ask()
  }

  #ask(): void {
    const { doc } = this
    const { edits, engine } = doc
    // Nobody restarts the engine of a document without a window.
    const isPossible = engine.onCrash && !engine.dead && !engine.arrival && !doc.isHalfChanged
    if (!isPossible || this.isCurrent || this.#asked === edits) return
    const has = [...this.#parts.keys()]
    if (this.#isOnDisk) has.push(OPENED)
    this.#asked = edits
    engine.call('documentState', doc.id, has).then(({ state, parts }) => {
      // It may have been saved since.
      if (this.#asked === undefined) return
      this.#asked = undefined
      for (const [number, part] of parts) this.#parts.set(number, part)
      const used = partsOf(state)
      for (const number of this.#parts.keys()) if (!used.has(number)) this.#parts.delete(number)
      // What the engine did before it told this has been answered, and counted.
      this.#last = { state, edits: doc.edits, protection: doc.protection }
      this.#since = []
    }, noteFault)
  }

  /** The same once nobody waits for the engine. */
  async renewSoon(): Promise<void> {
    const { doc } = this
    if (this.#waits || this.isCurrent || !doc.engine.onCrash) return
    this.#waits = true
    for (let edits = -1; doc.count > MANY_PAGES && edits !== doc.edits; ) {
      edits = doc.edits
      await new Promise(resolve => setTimeout(resolve, PAUSE_MS))
    }
    await doc.engine.rested()
    this.#waits = false
    this.#ask()
  }

  /** `readFile` reads the one on the disk; null when that is another one by now. */
  async read(readFile: () => Promise<Uint8Array | null>): Promise<Restart | null> {
    if (!this.#last || !this.isCurrent) return null
    const { state } = this.#last
    const edits = [...this.#since]
    const parts = new Map<number, Uint8Array>()
    for (const number of partsOf(state)) {
      const kept = this.#parts.get(number)
      const part = kept instanceof Blob ? new Uint8Array(await kept.arrayBuffer()) : kept
      const bytes = part ? await copyBytes(part) : await readFile()
      if (!bytes) return null
      parts.set(number, bytes)
    }
    return { state, parts, edits }
  }
}

/** The numbers of all that the state consists of. */
function partsOf({ now, snapshots }: State): Set<number> {
  const used = new Set<number>()
  for (const { file, origin } of [now, ...snapshots.values()])
    for (const number of [file, origin.repair?.damaged ?? [], origin.repair?.result ?? []].flat())
      used.add(number)
  return used
}
