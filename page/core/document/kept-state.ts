// What a document's engine knows, kept outside of it: when a page is too much for that, another engine goes on
// from here, and nothing is lost.
import { noteFault } from '../../../common/faults'
import type { FilePlace } from '../../../common/file-place'
import { MESSAGE } from '../../../common/large-arrays'
import type { EngineOps } from '../../../engine/ops'
import { copyBytes } from '../util'
import { velm } from '../velm'
import type { Doc } from './doc'
import type { SmallEdit } from './doc-changes'
import type { Protection } from './protection'

type State = Parameters<EngineOps['resume']>[1]

/** As the engine numbers it. */
const OPENED = 0

/** What another engine goes on from. */
export interface Restart {
  state: State
  /** A file that lies on the disk is fetched from there. */
  parts: Map<number, Uint8Array | FilePlace>
  /** What was done since. */
  edits: SmallEdit[]
  protection: Protection
}

/** The document when its engine was last asked. */
interface Moment {
  state: State
  /** `Doc.edits`. */
  edits: number
  protection: Protection
  /** Milliseconds since 1970. */
  time: number
}

/** So many small edits can be done again; each is quicker than asking the engine for all of a long document. */
const MOST_SMALL = 100
/** Up to this size, the file that was opened stays in memory after another was saved. */
const SMALL_BYTES = 16_000_000
/** A search through a long document never rests. */
const SOON_MS = 1000

export class KeptState {
  #last: Moment | undefined
  /** What was done since, as far as it was small. */
  #since: SmallEdit[] = []
  /** `edits` when the engine was asked for what it hasn't told yet. */
  #asked: number | undefined
  #waits = false
  /** What the document's files consist of. */
  readonly #parts = new Map<number, Blob | Uint8Array>()
  /** Where the file that was opened lies on the disk, and so needn't be kept. */
  #place: FilePlace | null = null
  /** It can still be read from there when another file has taken its place. */
  #outlivesSaves = false

  constructor(private readonly doc: Doc) {}

  /** The engine has opened this file, which stays in memory, or one on the disk. */
  opened(file: Uint8Array | FilePlace): void {
    this.forget()
    if (file instanceof Uint8Array) this.#parts.set(OPENED, file)
    else this.#place = file
    // In its first seconds the browser has room for no more than 500 MB of blobs, unless one is fetched.
    if (this.#place?.isFar)
      fetch('data:,x')
        .then(answer => answer.blob())
        .catch(noteFault)
  }

  /** Nobody reads the file on the disk until an engine has stopped. */
  async rest(): Promise<void> {
    const place = this.#place
    if (!place) return
    const outlivesSaves = await velm.restParts(place)
    if (place === this.#place) this.#outlivesSaves = outlivesSaves
  }

  /** The document's file on the disk is another one now, and so is the one in memory. */
  saved(): void {
    const opened = this.#parts.get(OPENED)
    const isLarge = opened instanceof Uint8Array && opened.length > SMALL_BYTES
    if ((this.#place && !this.#outlivesSaves) || isLarge) this.forget()
  }

  /** The engine goes on with another file. */
  forget(): void {
    if (this.#place) velm.closeParts(this.#place.address).catch(() => {})
    this.#place = null
    this.#outlivesSaves = false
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

  /** `Doc.edits` of the newest state that the document can be brought back to, and its time. */
  get newest(): { edits: number; time: number } | null {
    return this.#last
      ? { edits: this.#last.edits + this.#since.length, time: this.#last.time }
      : null
  }

  /** An edit that is about to be counted. It can't be done again after one that wasn't small. */
  note(edit: SmallEdit): void {
    if (this.newest?.edits !== this.doc.edits || this.#since.length > MOST_SMALL) return
    this.#since.push(edit)
    this.#last!.time = Date.now()
  }

  /**
   * Whether the file on the disk needn't be kept. A server or a plugged-in disk may be gone when it is needed, but
   * a page can't keep what is too large for a message.
   */
  get #isOnDisk(): boolean {
    return !!this.#place && (!this.#place.isFar || this.#place.size > MESSAGE.mostBytes)
  }

  /** Ahead of the first change, the engine has little to tell. */
  begin(): void {
    if (!this.#last && (this.#isOnDisk || this.#parts.size)) this.#ask()
  }

  /** Ahead of work that may end the engine. */
  renew(): void {
    if (this.doc.dirty) this.#ask()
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
    engine.call('documentState', doc.id, has).then(told => {
      // It may have been saved since.
      if (this.#asked === undefined) return
      this.#asked = undefined
      if (!told) return
      const { state, parts } = told
      for (const [number, part] of parts) this.#parts.set(number, part)
      const used = partsOf(state)
      for (const number of this.#parts.keys()) if (!used.has(number)) this.#parts.delete(number)
      // What the engine did before it told this has been answered, and counted.
      this.#last = { state, edits: doc.edits, protection: doc.protection, time: Date.now() }
      this.#since = []
    }, noteFault)
  }

  /** The same soon after a change, when nobody waits for the engine. */
  async renewSoon(): Promise<void> {
    const { doc } = this
    if (this.#waits || this.isCurrent || !doc.engine.onCrash) return
    this.#waits = true
    await doc.engine.rested(SOON_MS)
    this.#waits = false
    this.#ask()
  }

  /** The newest state that is known. */
  async read(): Promise<Restart | null> {
    if (!this.#last) return null
    const { state, protection } = this.#last
    const edits = [...this.#since]
    const parts: Restart['parts'] = new Map()
    for (const number of partsOf(state)) {
      const kept = this.#parts.get(number)
      const part = kept instanceof Blob ? new Uint8Array(await kept.arrayBuffer()) : kept
      const found = part ? await copyBytes(part) : this.#place
      if (!found) return null
      parts.set(number, found)
    }
    return { state, parts, edits, protection }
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
