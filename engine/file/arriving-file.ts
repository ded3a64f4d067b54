// A large file that is still on its way from the disk. What somebody reads of it is fetched at once, and the
// rest part by part, so that the first page shows long before the last one is there.
import { codedError } from '../coded-error'

/** Both fail once the file isn't any more what it was when it was opened. */
export interface FileSource {
  /** Fetches the bytes between these offsets at once, and gives them one after another. */
  parts(ranges: Range[]): Uint8Array
  /** The whole file in order, for which nobody waits. */
  stream(): AsyncIterator<Uint8Array>
}

type Range = [from: number, to: number]

const PIECE = 2 ** 12
/** How many pieces are fetched at least: what is read together often stands together. */
const TOGETHER = 16
const LARGEST = 2 ** 11
/** So many stretches fit into the address of one request. */
const MOST_RANGES = 256
/** How long the stream is followed before somebody has to ask for more of it. */
const SOME_MS = 250

export class ArrivingFile {
  readonly bytes: Uint8Array<ArrayBuffer>
  /** 1 for each piece that is there. */
  private readonly pieces: Uint8Array
  private missing: number
  private rest?: AsyncIterator<Uint8Array>
  /** How much has come through that. */
  private streamed = 0
  /** PDFium can't be told why it gets no bytes, so whoever asks next hears it. */
  private failure?: unknown

  constructor(
    size: number,
    private readonly source: FileSource
  ) {
    this.bytes = new Uint8Array(size)
    this.missing = Math.ceil(size / PIECE)
    this.pieces = new Uint8Array(this.missing)
  }

  get isWhole(): boolean {
    return this.missing === 0
  }

  /** Sees to it that the bytes between these offsets are there. */
  need(from: number, to: number): void {
    const { pieces } = this
    const end = Math.min(Math.ceil(to / PIECE), pieces.length)
    const most = Math.min(Math.ceil(end / TOGETHER) * TOGETHER, pieces.length)
    for (let piece = Math.floor(from / PIECE); piece < end && this.missing; piece++) {
      if (pieces[piece]) continue
      let first = piece
      while (first % TOGETHER && !pieces[first - 1]) first--
      while (piece < most && !pieces[piece] && piece - first < LARGEST) piece++
      this.take([[first, piece]])
    }
  }

  /** The same for short stretches all over the file, which one by one would take a request each. */
  needEach(ranges: Range[]): void {
    const wanted = new Set<number>()
    for (const [from, to] of ranges)
      for (let piece = Math.floor(from / PIECE); piece * PIECE < to; piece++)
        if (this.pieces[piece] === 0) wanted.add(piece)
    const stretches = Array.from(wanted, (piece): Range => [piece, piece + 1])
    while (stretches.length) this.take(stretches.splice(0, MOST_RANGES))
  }

  /** Takes what has come of the stream. False once the file is there. */
  async takeSome(): Promise<boolean> {
    const { bytes, source } = this
    this.rest ??= source.stream()
    const until = performance.now() + SOME_MS
    while (this.streamed < bytes.length && performance.now() < until) {
      const { value, done } = await this.rest.next()
      if (done) throw new Error(CUT_SHORT)
      bytes.set(value, this.streamed)
      this.streamed += value.length
    }
    const isWhole = this.streamed >= bytes.length
    // What came last is as it was only if the file still is.
    if (isWhole) source.parts([[bytes.length - 1, bytes.length]])
    this.note(0, isWhole ? this.pieces.length : Math.floor(this.streamed / PIECE))
    return !isWhole
  }

  private note(first: number, end: number): void {
    for (let i = first; i < end; i++) if (!this.pieces[i]) this.missing--
    this.pieces.fill(1, first, end)
  }

  /** Fetches these stretches of pieces. */
  private take(stretches: Range[]): void {
    if (this.failure) throw this.failure
    const { bytes, source } = this
    const ranges = stretches.map(
      ([first, end]): Range => [first * PIECE, Math.min(end * PIECE, bytes.length)]
    )
    try {
      const parts = source.parts(ranges)
      let at = 0
      for (const [from, to] of ranges) {
        bytes.set(parts.subarray(at, at + to - from), from)
        at += to - from
      }
    } catch (failure) {
      this.failure = failure
      throw failure
    }
    for (const [first, end] of stretches) this.note(first, end)
  }
}

export const CUT_SHORT = 'The file was changed, or the disk went away, before all of it was read.'

/** For one that is damaged: whoever opens it reads it as a whole first. */
export const needsWhole = () =>
  codedError('The file has to be read as a whole before it can be opened.', 'whole')
