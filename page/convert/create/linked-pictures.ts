// Pictures that an office document has only the web addresses of. Nothing fetches them for its PDF.
import { strFromU8 } from 'fflate'
import { unzip } from '../../../common/unzip'

/** The parts of a package that show pictures, and those that say where they are. */
const PARTS =
  /^(content\.xml|(word|ppt|xl)\/(.*\/)?(document|header\d*|footer\d*|slide\d+|drawing\d+)\.xml(\.rels)?)$/

/** Whoever writes larger ones links no pictures. */
const MOST_BYTES = 200_000_000

const OPEN_DOCUMENT = /<draw:image\b[^<>]*\bxlink:href="(https?|ftp):/
const ADDRESS = /<Relationship\b(?=[^<>]*\/image")[^<>]*\bTarget="(https?|ftp):/
/** A picture can be linked and stored as well. */
const NOT_STORED = /<a:blip\b(?![^<>]*\br:embed=)[^<>]*\br:link=/

export function linksPictures(file: Uint8Array): boolean {
  try {
    const parts = unzip(file, name => PARTS.test(name), MOST_BYTES)
    const texts = Array.from(parts.values(), part => strFromU8(part))
    const has = (pattern: RegExp) => texts.some(text => pattern.test(text))
    return has(OPEN_DOCUMENT) || (has(ADDRESS) && has(NOT_STORED))
  } catch {
    // The older kinds are no packages, and nobody's document is that large.
    return false
  }
}
