// Arrays that are too large for one message: those that come for a request, and those that wait until the page has
// taken them.
import type { FilePlace } from '../common/file-place'
import { type ArrayInParts, exchange, isInParts, isTooLarge } from '../common/large-arrays'
import { ArrivingFile, type FileSource } from './file/arriving-file'
import { FileVersion } from './file/file-version'

export class LargeArrays {
  readonly #coming = new Map<number, Uint8Array>()
  readonly #fetched = new Map<number, ArrivingFile>()
  readonly #kept = new Map<number, FileVersion>()
  #last = 0

  /** The next part of an array that the page sends. The request that it is for follows the last one. */
  take(number: number, size: number, from: number, part: Uint8Array): void {
    const array = this.#coming.get(number) ?? new Uint8Array(size)
    this.#coming.set(number, array)
    array.set(part, from)
  }

  /** The same for a whole file that the host keeps open. False once it is there. */
  async fetchMore(number: number, { size }: FilePlace, source: FileSource): Promise<boolean> {
    const file = this.#fetched.get(number) ?? new ArrivingFile(size, source)
    this.#fetched.set(number, file)
    if (await file.takeSome()) return true
    this.#fetched.delete(number)
    this.#coming.set(number, file.bytes)
    return false
  }

  /** The arguments of a request with the arrays that have come for it. */
  putBack<Args>(args: Args): Args {
    const arrived = (part: object) => {
      if (!isInParts(part)) return undefined
      const array = this.#coming.get(part.arrayInParts)
      this.#coming.delete(part.arrayInParts)
      return array
    }
    return exchange(args, arrived) as Args
  }

  /** Has a file wait until the page has taken it. */
  keep(file: Uint8Array | FileVersion): ArrayInParts {
    const version = FileVersion.of(file)
    this.#kept.set(++this.#last, version)
    return { arrayInParts: this.#last, size: version.length }
  }

  /** An answer in which what is too large for a message waits here. */
  keepLarge(answer: unknown): unknown {
    return exchange(answer, part =>
      part instanceof Uint8Array && isTooLarge(part) ? this.keep(part) : undefined
    )
  }

  part(number: number, from: number, to: number): Uint8Array {
    return this.#kept.get(number)!.subarray(from, to).slice()
  }

  drop(number: number): void {
    this.#kept.delete(number)
  }
}
