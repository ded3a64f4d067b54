// The pages' way to the user's files: every path is checked, and documents are written whole.
import { randomBytes } from 'node:crypto'
import { lstat, mkdir, open, readdir, rename, rm, stat, writeFile } from 'node:fs/promises'
import { basename, isAbsolute, join, win32 } from 'node:path'
import type { FileStat, NewFile, WriteOptions } from '../contract'
import type { Handlers } from '../handlers'
import { askingWindow, stoppable } from '../requests'
import { tempFolder } from '../run-folders'
import { fileBytes } from '../runtime/bytes'
import { closeParts, openParts, restParts } from '../runtime/open-files'
import { userPath } from '../this-run'
import { askDisk, mayHang, placeOf } from './places'
import { statOf } from './replacing'
import { saveApart } from './save-apart'
import { type Bytes, saveCopy, saveFile, saveNewFile, saveNewFiles } from './save-file'

/** The path itself when a page may use it; otherwise it fails. */
export function realPath(path: unknown, platform = process.platform): string {
  const windows = platform === 'win32'
  if (
    typeof path !== 'string' ||
    path.length > 32_000 ||
    path.includes('\0') ||
    !(windows ? win32.isAbsolute(path) : isAbsolute(path)) ||
    (windows && /^[\\/]{2}[.?][\\/]/.test(path))
  )
    throw new Error('That is not a file path Vellumora can use.')
  // Such names are devices in every folder.
  if (windows && /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i.test(win32.basename(path)))
    throw new Error('That name is reserved by Windows. Choose another name.')
  return path
}

async function fileStat(path: string): Promise<FileStat | null> {
  try {
    const facts = await askDisk(realPath(path), () => stat(path))
    const { id, ...known } = statOf(facts)
    // Servers may number a file anew each time.
    return placeOf(path) ? known : { ...known, id }
  } catch {
    return null
  }
}

async function listDir(folder: string, endings?: string[]): Promise<string[]> {
  try {
    const names = await readdir(realPath(folder))
    return names
      .filter(name => !endings || hasEnding(name, endings))
      .map(name => join(folder, name))
  } catch {
    return []
  }
}

const hasEnding = (name: string, endings: string[]) => {
  const lower = name.toLowerCase()
  return endings.some(ending => lower.endsWith(ending))
}

const MOST_FILES = 5000
const DEEPEST = 8

async function findFiles(folder: string, endings: string[], deep = false): Promise<string[]> {
  const found: string[] = []
  const walk = async (inside: string, depth: number): Promise<void> => {
    for (const entry of await readdir(inside, { withFileTypes: true }).catch(() => [])) {
      if (found.length >= MOST_FILES) return
      const { name } = entry
      if (!entry.isDirectory()) {
        if (hasEnding(name, endings)) found.push(join(inside, name))
      } else if (deep && depth < DEEPEST && !name.startsWith('.') && name !== 'node_modules')
        await walk(join(inside, name), depth + 1)
    }
  }
  await walk(folder, 0)
  return found.sort(new Intl.Collator().compare)
}

const UNUSABLE = process.platform === 'win32' ? /[\0<>:"|?*]/g : /\0/g
/** Leaves room for what comes before the name. */
const LONGEST_NAME = 200

/** Names of attached files come from documents: only their last part counts, and the end of that. */
function safeName(name: string): string {
  const last = name.replace(/^.*[\\/]/s, '').replace(UNUSABLE, '_')
  return Buffer.from(last)
    .subarray(-LONGEST_NAME)
    .toString()
    .replace(/^\ufffd+/, '')
}

async function tempFile(name: string, bytes: Bytes): Promise<string> {
  const folder = tempFolder()
  const safe = name.replace(/[^\w. -]+/g, '_').slice(0, 80)
  for (let time = Date.now(); ; time++) {
    const path = join(folder, `${time.toString(36)}-${safe}`)
    try {
      await writeFile(path, bytes, { flag: 'wx' })
      return path
    } catch (error) {
      // Another file of that name was written in the same millisecond.
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

async function writeNewFiles(folder: string, files: NewFile[], bytes: Uint8Array) {
  const named = files.map(({ name, ranges }) => {
    const pieces = ranges.map(([start, end]) => bytes.subarray(start, end))
    return { name: newName(folder, name), fill: (path: string) => writePieces(path, pieces) }
  })
  return saveNewFiles(folder, named)
}

/** Only the last part of a name counts. */
function newName(folder: string, name: string): string {
  return basename(realPath(join(realPath(folder), basename(name))))
}

async function writePieces(path: string, pieces: Uint8Array[]): Promise<void> {
  const file = await open(path, 'wx')
  try {
    const { bytesWritten } = await file.writev(pieces)
    // A disk that fills up ends the write early without an error. Writing the rest brings the error.
    if (bytesWritten < pieces.reduce((sum, { length }) => sum + length, 0))
      await file.writeFile(Buffer.concat(pieces).subarray(bytesWritten))
  } finally {
    await file.close()
  }
}

/** Whether both paths lead to one file, whatever links and capitals they go by. */
async function isSameFile(one: string, other: string): Promise<boolean> {
  const facts = (path: string) => stat(realPath(path), { bigint: true }).catch(() => null)
  const [a, b] = await Promise.all([facts(one), facts(other)])
  return !!a && a.ino === b?.ino && a.dev === b.dev
}

async function renameFile(from: string, to: string): Promise<true> {
  const target = await lstat(realPath(to)).catch(() => null)
  const source = await lstat(realPath(from))
  // Where capitals don't count, a name that changes only in them finds the file itself.
  const itself = target?.ino === source.ino && from.toLowerCase() === to.toLowerCase()
  if (target && !itself) throw new Error('A file with that name is already there.')
  await rename(from, to)
  return true
}

/** Names the failure of a write whose folder isn't there: the system's words are those for a missing file. */
async function intoFolder<Result>(write: Promise<Result>): Promise<Result> {
  try {
    return await write
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT'
    throw isMissing ? Object.assign(error as Error, { code: 'NO_FOLDER' }) : error
  }
}

export const fileHandlers = {
  readFile: path => askDisk(realPath(path), () => fileBytes(path)),
  openParts(path) {
    const window = askingWindow()?.id
    const isFar = mayHang(realPath(path))
    return askDisk(path, () => openParts(path, isFar, window))
  },
  restParts: ({ address, isFar = false }) => restParts(address, isFar),
  async closeParts(address): Promise<true> {
    await closeParts(address)
    return true
  },
  async writeFile(path: string, bytes: Bytes, { key, replaces }: WriteOptions = {}): Promise<true> {
    const save = mayHang(realPath(path)) ? saveApart : saveFile
    if (key) await intoFolder(stoppable(key, signal => save(path, bytes, { signal, replaces })))
    else await intoFolder(save(path, bytes, { replaces }))
    return true
  },
  async copyFile(from, to): Promise<true> {
    await askDisk(realPath(to), () => saveCopy(realPath(from), to))
    return true
  },
  writeNewFile: (folder: string, name: string, bytes: Bytes) =>
    intoFolder(saveNewFile(folder, newName(folder, name), bytes)),
  writeNewFiles: (folder: string, files: NewFile[], bytes: Uint8Array) =>
    intoFolder(writeNewFiles(folder, files, bytes)),
  isSameFile,
  stat: fileStat,
  exists: async path => Boolean(await fileStat(path)),
  async mkdir(path): Promise<true> {
    await mkdir(realPath(path), { recursive: true })
    return true
  },
  listDir,
  findFiles,
  tempPath(name) {
    const random = randomBytes(3).toString('hex')
    return join(tempFolder(), `${Date.now()}-${random}-${safeName(name)}`)
  },
  tempFile,
  userPath,
  async deleteFile(path): Promise<true> {
    await rm(realPath(path), { force: true })
    return true
  },
  renameFile
} satisfies Partial<Handlers>
