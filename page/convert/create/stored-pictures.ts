// The pictures that a file brings with it, as addresses in its page.
import { toBase64 } from '../../../common/crypto/bytes'
import { TooLarge } from '../../../common/unzip'

/** What a page may hold. A file can show one picture ten thousand times. */
const MOST_LETTERS = 250_000_000

export class StoredPictures {
  #room = MOST_LETTERS

  add(type: string, bytes: Uint8Array): string {
    return this.address(type, toBase64(bytes))
  }

  address(type: string, base64: string): string {
    this.#room -= base64.length
    if (this.#room < 0) throw new TooLarge()
    return `data:${type};base64,${base64}`
  }
}
