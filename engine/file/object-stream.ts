// A decoded object stream (ISO 32000-1, 7.5.7).
import { type PdfValue, Ref, readValue, referenceAfter } from './pdf-syntax'

/** What follows the number of an object in a reference to it. */
const LONGEST_REST = 32

export class ObjectStream {
  private readonly header: number[]

  constructor(
    private readonly text: string,
    private readonly first: number,
    /** Its data have the right checksum, if any. */
    readonly isIntact: boolean,
    private readonly isCompressed: boolean
  ) {
    this.header = text.slice(0, first).trim().split(/\s+/).map(Number)
  }

  /** The numbers of its objects. */
  get members(): number[] {
    return this.header.filter((_, i) => i % 2 === 0)
  }

  /** The text of each of its objects; null unless it begins with where each is, in that order, and nothing else. */
  get parts(): string[] | null {
    const places = this.header.filter((_, i) => i % 2)
    const isPlain = /^(?:\d+[\t\n\r ]+\d+(?:[\t\n\r ]+|$))+$/.test(this.text.slice(0, this.first))
    if (!isPlain || !places.every((place, i) => (i ? place > places[i - 1] : !place))) return null
    return places.map((place, i) =>
      this.text.slice(this.first + place, this.first + (places[i + 1] ?? this.text.length))
    )
  }

  value(index: number, num: number): PdfValue | null {
    return this.read(index, num)?.value ?? null
  }

  /** The object in its own words. */
  words(index: number, num: number): string {
    const { end = 0 } = this.read(index, num) ?? {}
    return this.text.slice(this.first + this.header[this.placeOf(index, num) + 1], end)
  }

  mentions(name: string): boolean {
    return this.text.includes(name)
  }

  /** Whether the object is this text, on a line that ends with it. */
  says(index: number, num: number, text: string): boolean {
    const at = this.placeOf(index, num)
    return at >= 0 && this.text.startsWith(`${text}\n`, this.first + this.header[at + 1])
  }

  /** Whether the object isn't there, or is damaged. */
  isOdd(index: number, num: number): boolean {
    // The checksum has told.
    if (this.isCompressed) return this.placeOf(index, num) < 0
    const read = this.read(index, num)
    const next = this.header[2 * index + 3] ?? Number.POSITIVE_INFINITY
    return !read || read.isOdd || read.end > this.first + next
  }

  private read(index: number, num: number): ReturnType<typeof readValue> {
    const at = this.placeOf(index, num)
    const read = at < 0 ? null : readValue(this.text, this.first + this.header[at + 1])
    // One that is only a reference is forbidden here (ISO 32000-1, 7.5.7), but readers find it.
    const rest = read && referenceAfter(this.text.slice(read.end, read.end + LONGEST_REST))
    if (!rest) return read
    const value = new Ref(Number(read.value), rest.gen)
    return { value, end: read.end + rest.length, isOdd: true }
  }

  /** The place in the header. Some writers state a wrong index. */
  private placeOf(index: number, num: number): number {
    const isIt = (value: number, i: number) => value === num && i % 2 === 0
    return this.header[index * 2] === num ? index * 2 : this.header.findIndex(isIt)
  }
}
