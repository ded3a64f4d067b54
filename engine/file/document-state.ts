// All that an open document is made of, its undo steps included, so that a page can keep it for when this engine
// ends. A file goes there once: of its later versions, only what was appended.
import { cached } from '../../common/cached'
import { isTooLarge } from '../../common/large-arrays'
import type { OpenDocument } from '../open-document'
import { FileVersion } from './file-version'
import { type Origin, withFiles } from './origin'
import type { Snapshot } from './snapshots'

/** A `FileVersion`, as the numbers of its parts. */
type Parts = number[]

interface KeptSnapshot {
  file: Parts
  password: string
  origin: Origin<Parts>
}

export interface DocumentState {
  size: number
  now: KeptSnapshot
  /** By the ids that the page knows. */
  snapshots: Map<number, KeptSnapshot>
}

/** The file that a page opened a document from. Whoever has that needn't be sent it. */
const OPENED = 0

/** A step back that would need more beside the document isn't kept. */
const MOST_FOR_UNDO = 1_000_000

const numbers = new WeakMap<Uint8Array, number>()
let last = OPENED

export function noteOpened(file: Uint8Array): void {
  numbers.set(file, OPENED)
}

/** The state, and those of its parts that the page doesn't have. Null when one of these is too large for it. */
export function documentState(
  doc: OpenDocument,
  has: number[]
): { state: DocumentState; parts: Map<number, Blob> } | null {
  const known = new Set(has)
  const parts = new Map<number, Blob>()
  let isPossible = true
  const numberOf = (part: Uint8Array) => {
    const number = numbers.get(part) ?? ++last
    numbers.set(part, number)
    if (isTooLarge(part)) isPossible &&= known.has(number)
    else if (!known.has(number)) parts.set(number, new Blob([part as Uint8Array<ArrayBuffer>]))
    known.add(number)
    return number
  }
  const partsOf = (file: FileVersion) => file.parts.map(numberOf)
  // What a page gets is moved there.
  const keptOrigin = cached((origin: Origin) => ({
    ...withFiles(origin, partsOf),
    tail: origin.tail.slice()
  }))
  const keep = ({ file, password, origin }: Snapshot): KeptSnapshot => ({
    file: partsOf(file),
    password,
    origin: keptOrigin(origin)
  })
  const now = doc.asItIs()
  const near = doc.snapshots.entries.filter(
    ([, { file }]) => now.file.sizeOfOthers([file]) <= MOST_FOR_UNDO
  )
  const snapshots = new Map(near.map(([id, snapshot]) => [id, keep(snapshot)]))
  const state = { size: doc.size, now: keep(now), snapshots }
  return isPossible ? { state, parts } : null
}

/** What the state was made of. */
export function fromState(
  { now, snapshots }: DocumentState,
  parts: Map<number, Uint8Array>
): { now: Snapshot; snapshots: Map<number, Snapshot> } {
  for (const [number, part] of parts) {
    numbers.set(part, number)
    last = Math.max(last, number)
  }
  /** What is appended to each version, by its number; versions that share their beginning share it again. */
  const followers = new Map<FileVersion | undefined, Map<number, FileVersion>>()
  const versionOf = (file: Parts): FileVersion => {
    let version: FileVersion | undefined
    for (const number of file) {
      const next = followers.get(version) ?? new Map<number, FileVersion>()
      followers.set(version, next)
      const part = parts.get(number)!
      const following = next.get(number) ?? version?.append(part) ?? FileVersion.of(part)
      next.set(number, following)
      version = following
    }
    return version!
  }
  const originOf = cached((kept: Origin<Parts>) => withFiles(kept, versionOf))
  const restore = ({ file, password, origin }: KeptSnapshot): Snapshot => ({
    file: versionOf(file),
    password,
    origin: originOf(origin)
  })
  return {
    now: restore(now),
    snapshots: new Map([...snapshots].map(([id, snapshot]) => [id, restore(snapshot)]))
  }
}
