// Pictures that an office document has only the web addresses of. Nothing fetches them for its PDF.
import { strFromU8 } from 'fflate'
import { TooLarge, unzip } from '../../../common/unzip'

/** The parts of a package that hold what it shows, and those that say where its pictures are. */
const PARTS =
  /^(content\.xml|(word|ppt|xl)\/(.*\/)?(document|header\d*|footer\d*|slide\d+|drawing\d+|sheet\d+)\.xml(\.rels)?)$/

/** An office program would take all of the computer's memory for more, and hours. */
const MOST_BYTES = 200_000_000

const OPEN_DOCUMENT = /<draw:image\b[^<>]*\bxlink:href="(https?|ftp):/
const ADDRESS = /<Relationship\b(?=[^<>]*\/image")[^<>]*\bTarget="(https?|ftp):/
/** A picture can be linked and stored as well. */
const NOT_STORED = /<a:blip\b(?![^<>]*\br:embed=)[^<>]*\br:link=/

/** Fails for a file that is too large for any program. */
export function linksPictures(file: Uint8Array): boolean {
  try {
    const parts = unzip(file, name => PARTS.test(name), MOST_BYTES)
    const texts = Array.from(parts.values(), part => strFromU8(part))
    const has = (pattern: RegExp) => texts.some(text => pattern.test(text))
    return has(OPEN_DOCUMENT) || (has(ADDRESS) && has(NOT_STORED))
  } catch (failure) {
    if (failure instanceof TooLarge) throw failure
    // The older kinds are no packages.
    return false
  }
}
