// Reading the names, style and character coverage of the faces in an OpenType file or collection.
// Only the table directory and a few tables are read, never the whole file.
import { type FileHandle, open } from 'node:fs/promises'
import type { SystemFontFace } from '../contract'
import { glyphFor } from './cmap'

const MAX_FACES = 64
const MAX_TABLES = 200
const MAX_TABLE_BYTES = 1024 * 1024

/** Bits of the OS/2 table's fsType: restricted licence, and bitmap embedding only. */
const NO_EMBEDDING = 0x0202

const NAME = { family: 1, style: 2, full: 4, ps: 6, group: 16 }

type Tables = Map<string, { offset: number; length: number }>

/** The faces of one file; none when it can't be read. A damaged face is skipped. */
export function readFaces(file: string): Promise<SystemFontFace[]> {
  return withFile(file, async handle => {
    const offsets = await faceOffsets(handle)
    const faces = await Promise.all(
      offsets.map((offset, index) => readFace(handle, offset, file, index).catch(() => null))
    )
    return faces.filter(face => face !== null)
  })
}

/** Those of the characters that a face has glyphs for. */
export function coveredBy({ file, index }: SystemFontFace, chars: string[]): Promise<string[]> {
  return withFile(file, async handle => {
    const tables = await readDirectory(handle, (await faceOffsets(handle))[index])
    const cmap = await readTable(handle, tables, 'cmap')
    return chars.filter(char => glyphFor(cmap, char.codePointAt(0)!))
  })
}

/** How many ems a face advances for each of the characters; 0 for those that it lacks. */
export function advancesIn({ file, index }: SystemFontFace, chars: string[]): Promise<number[]> {
  return withFile(file, async handle => {
    const tables = await readDirectory(handle, (await faceOffsets(handle))[index])
    const [cmap, head, hhea, hmtx] = await Promise.all(
      ['cmap', 'head', 'hhea', 'hmtx'].map(tag => readTable(handle, tables, tag))
    )
    const unitsPerEm = head.readUInt16BE(18)
    const last = hhea.readUInt16BE(34) - 1
    return chars.map(char => {
      const glyph = glyphFor(cmap, char.codePointAt(0)!)
      return glyph && hmtx.readUInt16BE(4 * Math.min(glyph, last)) / unitsPerEm
    })
  })
}

async function withFile<T>(file: string, use: (handle: FileHandle) => Promise<T[]>): Promise<T[]> {
  let handle: FileHandle | undefined
  try {
    handle = await open(file)
    return await use(handle)
  } catch {
    // One unreadable or damaged font must not hide the others.
    return []
  } finally {
    await handle?.close()
  }
}

async function read(handle: FileHandle, position: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, position)
  return buffer.subarray(0, bytesRead)
}

async function faceOffsets(handle: FileHandle): Promise<number[]> {
  const header = await read(handle, 0, 12 + 4 * MAX_FACES)
  if (header.toString('latin1', 0, 4) !== 'ttcf') return [0]
  const count = Math.min(MAX_FACES, header.readUInt32BE(8))
  return Array.from({ length: count }, (_, i) => header.readUInt32BE(12 + 4 * i))
}

async function readDirectory(handle: FileHandle, offset: number): Promise<Tables> {
  const directory = await read(handle, offset, 12 + 16 * MAX_TABLES)
  const count = directory.readUInt16BE(4)
  const tables: Tables = new Map()
  if (count > MAX_TABLES) return tables
  for (let at = 12; at < 12 + 16 * count; at += 16)
    tables.set(directory.toString('latin1', at, at + 4), {
      offset: directory.readUInt32BE(at + 8),
      length: directory.readUInt32BE(at + 12)
    })
  return tables
}

/** The first `limit` bytes of a table; none when the face lacks it. */
async function readTable(handle: FileHandle, tables: Tables, tag: string, limit = MAX_TABLE_BYTES) {
  const table = tables.get(tag)
  return table ? read(handle, table.offset, Math.min(table.length, limit)) : Buffer.alloc(0)
}

async function readFace(
  handle: FileHandle,
  offset: number,
  file: string,
  index: number
): Promise<SystemFontFace | null> {
  const tables = await readDirectory(handle, offset)
  const [nameTable, os2, head, post] = await Promise.all([
    readTable(handle, tables, 'name'),
    readTable(handle, tables, 'OS/2', 64),
    readTable(handle, tables, 'head', 54),
    readTable(handle, tables, 'post', 16)
  ])
  const names = readNames(nameTable)
  const family = names.get(NAME.family) || names.get(NAME.group)
  // The system hides faces whose names begin with a full stop.
  if (!family || family.startsWith('.')) return null
  const [weight, fsType, fsSelection] =
    os2.length === 64 ? [4, 8, 62].map(at => os2.readUInt16BE(at)) : [400, 0, 0]
  const macStyle = head.length === 54 ? head.readUInt16BE(44) : 0
  return {
    file,
    index,
    family,
    style: names.get(NAME.style) || 'Regular',
    full: names.get(NAME.full) ?? '',
    ps: names.get(NAME.ps) ?? '',
    group: names.get(NAME.group) || family,
    weight,
    bold: !!(macStyle & 1 || fsSelection & 0x20),
    italic: !!(macStyle & 2 || fsSelection & 1),
    mono: post.length === 16 && post.readUInt32BE(12) !== 0,
    ttf: tables.has('glyf'),
    cff: tables.has('CFF ') && !tables.has('CFF2'),
    variable: tables.has('fvar'),
    embed: !(fsType & NO_EMBEDDING)
  }
}

/** Windows names in US English are best, then Unicode, other Windows and English Macintosh names. */
function rankOf(platform: number, language: number): number {
  if (platform === 3) return language === 0x409 ? 4 : 2
  if (platform === 0) return 3
  return platform === 1 && language === 0 ? 1 : 0
}

const UTF16 = new TextDecoder('utf-16be')
const WANTED_NAMES = new Set(Object.values(NAME))

function readNames(table: Buffer): Map<number, string> {
  const names = new Map<number, string>()
  if (table.length < 6) return names
  const ranks = new Map<number, number>()
  const end = Math.min(table.length, 6 + 12 * table.readUInt16BE(2))
  for (let at = 6; at + 12 <= end; at += 12) {
    const [platform, language, id, length, offset] = [0, 4, 6, 8, 10].map(field =>
      table.readUInt16BE(at + field)
    )
    const start = table.readUInt16BE(4) + offset
    const rank = rankOf(platform, language)
    if (!WANTED_NAMES.has(id) || start + length > table.length || rank <= (ranks.get(id) ?? 0))
      continue
    const bytes = table.subarray(start, start + length)
    const text = platform === 1 ? bytes.toString('latin1') : UTF16.decode(bytes)
    ranks.set(id, rank)
    names.set(id, text.replaceAll('\0', '').trim())
  }
  return names
}
