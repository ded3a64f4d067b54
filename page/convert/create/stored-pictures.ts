// The pictures that a file brings with it, as addresses in its page.
import { TooLarge } from '../../../common/unzip'

/** What a page may hold. A file can show one picture ten thousand times. */
const MOST_LETTERS = 250_000_000

/** A call takes only so many arguments, and three bytes make four letters. */
const PIECE = 3 * 8192

export class StoredPictures {
  #room = MOST_LETTERS

  add(type: string, bytes: Uint8Array): string {
    const pieces: string[] = []
    for (let at = 0; at < bytes.length; at += PIECE)
      pieces.push(btoa(String.fromCharCode(...bytes.subarray(at, at + PIECE))))
    return this.address(type, pieces.join(''))
  }

  address(type: string, base64: string): string {
    this.#room -= base64.length
    if (this.#room < 0) throw new TooLarge()
    return `data:${type};base64,${base64}`
  }
}
