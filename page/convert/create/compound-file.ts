// The older kinds of office files are compound files ([MS-CFB]): their streams are cut into sectors, which lie
// anywhere, and small streams once more into the sectors of a stream that holds them all.
import { joinPieces } from '../../../common/pieces'

type Patch = (stream: Uint8Array) => boolean

const SIGNATURE = 0xe011cfd0
const HEADER_BYTES = 512
const SMALL_SECTOR = 64
const ENTRY_BYTES = 128
const NOWHERE = 0xfffffffe

/** A copy in which `patch` has changed streams, as it says. Null when it has changed none. */
export function patchStreams(file: Uint8Array, patch: Patch): Uint8Array | null {
  const copy = new Uint8Array(file)
  const header = new DataView(copy.buffer)
  const isCompound = copy.length > HEADER_BYTES && header.getUint32(0, true) === SIGNATURE
  if (!isCompound) return patch(copy) ? copy : null
  const size = header.getUint16(30, true) === 12 ? 4096 : 512
  const sectors = cut(copy.subarray(size), size)
  const streamFrom = (start: number) => joinPieces(chainFrom(start, next, sectors))
  // [MS-CFB], 2.5: the header names the first sectors of the file allocation table, and a chain the others.
  const tableSectors = numbersIn(copy.subarray(76, HEADER_BYTES))
  const seen = new Set<number>()
  for (let at = header.getUint32(68, true); sectors[at] && !seen.has(at); ) {
    seen.add(at)
    const named = numbersIn(sectors[at]!)
    at = named.pop()!
    tableSectors.push(...named)
  }
  const next = tableSectors.flatMap(at => (sectors[at] ? numbersIn(sectors[at]) : []))
  // [MS-CFB], 2.6.1: each entry says where its stream begins. The first one's holds the small streams.
  const entries = cut(streamFrom(header.getUint32(48, true)), ENTRY_BYTES)
  const starts = new Set(entries.flatMap(entry => numbersIn(entry.subarray(116, 120))))
  const [root = NOWHERE] = starts
  const small = chainFrom(root, next, sectors).flatMap(sector => cut(sector, SMALL_SECTOR))
  const smallNext = numbersIn(streamFrom(header.getUint32(60, true)))
  const changed = [
    patchChains(starts, next, sectors, patch),
    patchChains(starts, smallNext, small, patch)
  ]
  return changed.includes(true) ? copy : null
}

const cut = (bytes: Uint8Array, size: number) =>
  Array.from({ length: Math.ceil(bytes.length / size) }, (_, i) =>
    bytes.subarray(i * size, (i + 1) * size)
  )

function numbersIn(bytes: Uint8Array): number[] {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
  return Array.from({ length: bytes.length >> 2 }, (_, i) => view.getUint32(4 * i, true))
}

/** The sectors of a stream, in order. `next` has for each sector the one that follows it. */
function chainFrom(start: number, next: number[], sectors: Uint8Array[]): Uint8Array[] {
  const chain = new Set<Uint8Array>()
  for (let at = start; sectors[at] && !chain.has(sectors[at]); at = next[at]!)
    chain.add(sectors[at])
  return [...chain]
}

/** Programs tell a small stream by its size. Here each is looked at as either, whatever it says. */
function patchChains(
  starts: Set<number>,
  next: number[],
  sectors: Uint8Array[],
  patch: Patch
): boolean {
  let isChanged = false
  for (const start of starts) {
    const chain = chainFrom(start, next, sectors)
    const stream = joinPieces(chain)
    if (!patch(stream)) continue
    isChanged = true
    let at = 0
    for (const sector of chain) {
      sector.set(stream.subarray(at, at + sector.length))
      at += sector.length
    }
  }
  return isChanged
}
