// Finds what is damaged in a file whose cross-reference sections can be read.
import { eachRef } from './pdf-syntax'
import type { SavedFile } from './saved-file'

/** An object's number, with some blanks in front. */
const LONGEST_HEAD = 32
const [BLANK, DIGIT_0] = [0x20, 0x30]

/**
 * The numbers of the objects that can't be read where they should be, or that readers may understand
 * differently. With a range, of these objects and of the deleted ones that they refer to.
 */
export function oddObjects(file: SavedFile, from = 1, end = file.size): number[] {
  const odd: number[] = []
  for (let num = from; num < end; num++) {
    try {
      const entry = file.entryOf(num)
      if (!entry) continue
      if ('stream' in entry) {
        const stream = file.objectStream(entry.stream)
        if (!stream.isIntact || stream.isOdd(entry.index, num)) odd.push(num)
      } else if (entry.at) {
        const read = file.objects.read(entry.at)
        if (read?.num !== num || read.isOdd) odd.push(num)
      }
    } catch {
      odd.push(num)
    }
  }
  // PDFium, like others, goes on showing a deleted object that something refers to.
  const { deleted } = file
  return deleted.size ? [...odd, ...referredTo(file, deleted, from, end)] : odd
}

/** Those of these numbers that objects of this range refer to. */
function referredTo(file: SavedFile, numbers: Set<number>, from = 1, end = file.size): Set<number> {
  const found = new Set<number>()
  for (let num = from; num < end; num++)
    try {
      const { value = 'null' } = file.object(num) ?? {}
      eachRef(value, ref => numbers.has(ref.num) && found.add(ref.num))
    } catch {
      // An unreadable object refers to nothing.
    }
  return found
}

/** Those of these numbers that the file refers to without having such objects: a change may add them. */
export function missingObjects(file: SavedFile, numbers: number[]): Set<number> {
  const free = new Set(numbers.filter(num => num < file.size && !file.has(num)))
  return free.size ? referredTo(file, free) : free
}

/**
 * Whether an object is elsewhere than the cross-reference sections say, where other readers find it. So
 * many are looked at: bytes that were lost or added move all that comes after them.
 */
export function hasMisplacedObjects(file: SavedFile, most = file.size): boolean {
  const missing = new Set<number>()
  for (let num = 1; num < file.size; num += Math.ceil(file.size / most)) {
    const entry = file.entryOf(num)
    // Some writers list the numbers that they don't use at offset 0.
    if (entry && 'at' in entry && entry.at && numberAt(file, entry.at) !== num) missing.add(num)
  }
  // Looking for them would fetch all that hasn't arrived yet.
  if (missing.size && !file.bytes.isWhole) return true
  const step = 2 ** 20
  for (let from = 0; missing.size && from < file.bytes.length; from += step)
    for (const [, num] of file.bytes.text(from, step + 32).matchAll(/\s(\d+) \d+ obj/g))
      if (missing.has(Number(num))) return true
  return false
}

function numberAt(file: SavedFile, offset: number): number {
  const bytes = file.bytes.subarray(offset, offset + LONGEST_HEAD)
  let at = 0
  while (bytes[at] <= BLANK) at++
  let num = 0
  for (; bytes[at] >= DIGIT_0 && bytes[at] < DIGIT_0 + 10; at++)
    num = 10 * num + bytes[at] - DIGIT_0
  return num
}
