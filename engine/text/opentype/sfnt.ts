// The container of TrueType and OpenType fonts: taking it apart into tables, putting it together, and
// giving a subset its own PostScript name.

export type Tables = Map<string, Uint8Array>

export const viewOf = (bytes: Uint8Array) =>
  new DataView(bytes.buffer, bytes.byteOffset, bytes.length)

const tagAt = (bytes: Uint8Array, at: number) => String.fromCharCode(...bytes.subarray(at, at + 4))

/** The tables of a font, or of one face of a collection, as views of its bytes. */
export function readTables(font: Uint8Array, index = 0): Tables {
  const view = viewOf(font)
  const start = tagAt(font, 0) === 'ttcf' ? view.getUint32(12 + 4 * index) : 0
  const tables: Tables = new Map()
  for (let i = 0; i < view.getUint16(start + 4); i++) {
    const record = start + 12 + 16 * i
    const offset = view.getUint32(record + 8)
    tables.set(tagAt(font, record), font.subarray(offset, offset + view.getUint32(record + 12)))
  }
  return tables
}

/**
 * PDFium takes the first face of a collection. The languages that share ideographs draw many of them in
 * their own way, so this puts the face first whose name ends in the language's code, such as "SC".
 */
export function putLanguageFirst(font: Uint8Array, code: string): void {
  if (tagAt(font, 0) !== 'ttcf') return
  const view = viewOf(font)
  const isWanted = new RegExp(`${code}(-|$)`, 'i')
  for (let index = 0; index < view.getUint32(8); index++) {
    if (!isWanted.test(postScriptName(readTables(font, index)))) continue
    const [first, own] = [0, index].map(face => view.getUint32(12 + 4 * face))
    view.setUint32(12, own)
    view.setUint32(12 + 4 * index, first)
    return
  }
}

const TRUE_TYPE = 0x00010000
const OTTO = 0x4f54544f
const padded = (length: number) => (length + 3) & ~3

export function writeTables(tables: Tables): Uint8Array {
  let at = 12 + 16 * tables.size
  const size = [...tables.values()].reduce((sum, table) => sum + padded(table.length), at)
  const font = new Uint8Array(size)
  const view = viewOf(font)
  const checksum = (from: number, to: number) => {
    let sum = 0
    for (let i = from; i < to; i += 4) sum = (sum + view.getUint32(i)) >>> 0
    return sum
  }
  const power = Math.floor(Math.log2(tables.size))
  view.setUint32(0, tables.has('CFF ') ? OTTO : TRUE_TYPE)
  const searchRange = 16 << power
  for (const [i, value] of [
    tables.size,
    searchRange,
    power,
    16 * tables.size - searchRange
  ].entries())
    view.setUint16(4 + 2 * i, value)
  let adjustment = 0
  for (const [i, name] of [...tables.keys()].sort().entries()) {
    const table = tables.get(name)!
    font.set(table, at)
    if (name === 'head') view.setUint32((adjustment = at + 8), 0)
    const record = 12 + 16 * i
    font.set(
      Array.from(name, char => char.charCodeAt(0)),
      record
    )
    view.setUint32(record + 4, checksum(at, at + table.length))
    view.setUint32(record + 8, at)
    view.setUint32(record + 12, table.length)
    at += padded(table.length)
  }
  if (adjustment) view.setUint32(adjustment, 0xb1b0afba - checksum(0, size))
  return font
}

/** Six capital letters that tell one subset of a font from another (ISO 32000-1, 9.6.4). */
export function subsetTag(font: Uint8Array): string {
  // FNV-1a over every seventh byte.
  let hash = 0x811c9dc5
  for (let i = 0; i < font.length; i += 7) hash = Math.imul(hash ^ font[i], 16777619) >>> 0
  let letters = ''
  for (let n = 0; n < 6; n++) {
    letters += String.fromCharCode(65 + (hash % 26))
    hash = Math.floor(hash / 26) + n * 7919
  }
  return letters
}

const FULL_NAME = 4
const POSTSCRIPT_NAME = 6
const KEPT_NAMES = [0, 1, 2, 3, 4, 5, 6, 16, 17]
const WINDOWS = 3

function readNames(table: Uint8Array | undefined): Map<number, string> {
  const names = new Map<number, string>()
  if (!table) return names
  const view = viewOf(table)
  for (let record = 6; record < 6 + 12 * view.getUint16(2); record += 12) {
    const [platform, id, length, offset] = [0, 6, 8, 10].map(at => view.getUint16(record + at))
    if (!KEPT_NAMES.includes(id) || (names.has(id) && platform !== WINDOWS)) continue
    const start = view.getUint16(4) + offset
    const encoding = platform === WINDOWS || platform === 0 ? 'utf-16be' : 'latin1'
    if (length)
      names.set(id, new TextDecoder(encoding).decode(table.subarray(start, start + length)))
  }
  return names
}

/** A font's PostScript name, with only the characters that a PDF name takes as they are. */
export function postScriptName(tables: Tables): string {
  const names = readNames(tables.get('name'))
  const name = names.get(POSTSCRIPT_NAME) ?? names.get(FULL_NAME) ?? ''
  return name.replace(/[^!-~]|[#%()/<>[\]{}]/g, '') || 'Font'
}

/** The font with a subset tag in front of its PostScript name, from which PDFium takes /BaseFont. */
export function tagFont(font: Uint8Array, tag: string): Uint8Array {
  const tables = readTables(font)
  const names = readNames(tables.get('name'))
  names.set(POSTSCRIPT_NAME, `${tag}+${postScriptName(tables).replace(/^[A-Z]{6}\+/, '')}`)
  const records: number[] = []
  const units: number[] = []
  for (const [id, text] of [...names].sort(([a], [b]) => a - b)) {
    records.push(WINDOWS, 1, 0x409, id, 2 * text.length, 2 * units.length)
    for (let i = 0; i < text.length; i++) units.push(text.charCodeAt(i))
  }
  tables.set('name', words([0, names.size, 6 + 12 * names.size, ...records, ...units]))
  return writeTables(tables)
}

/** Big-endian 16-bit numbers, signed or not. */
export function words(values: number[]): Uint8Array {
  const bytes = new Uint8Array(2 * values.length)
  const view = viewOf(bytes)
  for (const [i, value] of values.entries()) view.setUint16(2 * i, value)
  return bytes
}
