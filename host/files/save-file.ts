// Writes files whole: when a save fails, or the program dies in the middle of one, the file that was
// there stays as it was.
import { randomBytes } from 'node:crypto'
import { createReadStream, rmSync, type Stats } from 'node:fs'
import {
  access,
  constants,
  type FileHandle,
  link,
  lstat,
  open,
  readdir,
  readFile,
  readlink,
  realpath,
  rename,
  rm,
  stat,
  writeFile
} from 'node:fs/promises'
import { basename, dirname, join, parse, resolve, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { crc32 } from 'node:zlib'
import type { FileStat } from '../contract'
import { isOwnerRunning, OWN_MARK } from '../system/tools'
import { userFolder, userPath } from '../this-run'
import { copyAccess, hasAccessList } from './access-list'
import { askDisk, farPlaceOf } from './places'
import { facts, mustBeKnown, replaceKnown } from './replacing'

/** A stream is written as it arrives, so that a large file is never held in memory. */
export type Bytes = Uint8Array | AsyncIterable<Uint8Array>

export interface SaveOptions {
  /** The file as its user knows it, null for none. If it has changed since, it stays and the save fails. */
  replaces?: FileStat | null
  /** Calls the save off, up to the moment in which it replaces the file. */
  signal?: AbortSignal
}

const BUSY = 'The file is open in another program. Close it there, or save under a different name.'
const NOT_WHOLE =
  'What was written could not be read back. The disk may be faulty: save to another place.'

export async function saveFile(
  path: string,
  bytes: Bytes,
  { replaces, signal }: SaveOptions = {}
): Promise<void> {
  const target = await followLinks(path)
  const old = await facts(target)
  // A device or a pipe takes the bytes itself.
  if (old && !old.isFile() && !old.isDirectory()) return writeFile(target, bytes)
  // Moving a file over a write-protected one would succeed.
  if (old) await access(target, constants.W_OK)

  const sibling = siblingOf(target)
  const forget = await note([sibling])
  try {
    // Until it has the old one's rights, nobody else may look into it.
    const file = await open(sibling, 'wx', old ? 0o600 : 0o666)
    const like = old && { path: target, facts: old, isReplaced: true }
    await mustHold(sibling, await fill(file, bytes, like))
    signal?.throwIfAborted()
    if (replaces === undefined) await rename(sibling, target)
    else await replaceKnown(target, sibling, replaces)
  } catch (error) {
    const { code, syscall } = error as NodeJS.ErrnoException
    const noNewFiles = syscall === 'open' && (code === 'EACCES' || code === 'EROFS')
    await rm(sibling, { force: true }).catch(() => {})
    if ((noNewFiles && old) || error instanceof LostRights) {
      if (replaces !== undefined) await mustBeKnown(target, replaces)
      return saveInPlace(target, bytes)
    }
    throw code === 'EBUSY' || code === 'EPERM' ? new Error(BUSY) : error
  } finally {
    await forget()
  }
}

/** A new file, and how its bytes come into the sibling that becomes it. */
interface NewFile {
  name: string
  fill: (sibling: string) => Promise<unknown>
}

/** Writes files under these names, or free ones like them: "a (2).pdf". Answers their paths. */
export async function saveNewFiles(folder: string, files: NewFile[]): Promise<string[]> {
  const siblings = files.map(({ name }) => siblingOf(join(folder, name)))
  const forget = await note(siblings)
  const saves = await Promise.allSettled(
    files.map(async ({ name, fill }, i) => {
      const sibling = siblings[i]!
      try {
        await fill(sibling)
        return await moveToFreeName(sibling, folder, name)
      } finally {
        await rm(sibling, { force: true })
      }
    })
  )
  await forget()
  return saves.map(save => {
    if (save.status === 'rejected') throw save.reason
    return save.value
  })
}

/**
 * Copies a file with its owner and permissions, as far as they can be given. What has the copy's name is replaced,
 * be it a link.
 */
export async function saveCopy(from: string, to: string): Promise<void> {
  const sibling = siblingOf(to)
  const forget = await note([sibling])
  try {
    const facts = await stat(from)
    const file = await open(sibling, 'wx', 0o600)
    await mustHold(sibling, await fill(file, createReadStream(from), { path: from, facts }))
    await rename(sibling, to)
  } finally {
    await rm(sibling, { force: true })
    await forget()
  }
}

export async function saveNewFile(folder: string, name: string, bytes: Bytes): Promise<string> {
  const write = async (sibling: string) => fill(await open(sibling, 'wx'), bytes)
  const [path] = await saveNewFiles(folder, [{ name, fill: write }])
  return path!
}

async function moveToFreeName(from: string, folder: string, wanted: string): Promise<string> {
  const { name, ext } = parse(wanted)
  for (let n = 1; ; n++) {
    const path = join(folder, n === 1 ? name + ext : `${name} (${n})${ext}`)
    try {
      // Unlike a move, a link never replaces a file that another program has just made.
      await link(from, path)
      return path
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if (code === 'EEXIST') continue
      if (code === 'ENOENT' || code === 'ENOSPC') throw error
    }
    // Sticks and some network drives know no links: there an empty file holds the name.
    try {
      await (await open(path, 'wx')).close()
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue
      throw error
    }
    await rename(from, path)
    return path
  }
}

function siblingOf(target: string): string {
  // A name that is nearly as long as names may be leaves no room for an ending.
  const name = Buffer.byteLength(basename(target)) > 230 ? 'saving' : basename(target)
  return join(dirname(target), `${name}.vellumora-${randomBytes(4).toString('hex')}`)
}

// What a save needs after a kill lies in the user-data folder: SAVES/<process>-<random>/…
const SAVES = 'saves'

const saveFolder = () => userFolder(SAVES, `${OWN_MARK}-${randomBytes(4).toString('hex')}`)

/** What each save has half written. A run that ends in the middle takes it away. */
const unfinished = new Set<string[]>()
process.on('exit', () => {
  for (const path of [...unfinished].flat())
    try {
      rmSync(path, { recursive: true, force: true })
    } catch {
      // The others can still go.
    }
})

/** Notes files that the next start removes if this run is killed. A save goes on without its note. */
async function note(siblings: string[]): Promise<() => Promise<void>> {
  const left = [...siblings]
  unfinished.add(left)
  let save = ''
  try {
    save = saveFolder()
    left.push(save)
    await writeFile(join(save, 'siblings'), siblings.join('\0'))
  } catch {
    // The disk of the user-data folder may be full, and that of the file not.
  }
  return async () => {
    unfinished.delete(left)
    if (save) await rm(save, { recursive: true, force: true }).catch(() => {})
  }
}

/** What a file must hold. */
class Sum {
  size = 0
  crc = 0

  add(block: Uint8Array): void {
    this.size += block.length
    this.crc = crc32(block, this.crc)
  }

  async *over(blocks: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
    for await (const block of blocks) {
      this.add(block)
      yield block
    }
  }
}

async function mustHold(path: string, wanted: Sum): Promise<void> {
  const found = new Sum()
  const file = await open(path)
  // A read stream would take new memory for each block, which costs more than the reading.
  const block = Buffer.allocUnsafe(1 << 20)
  try {
    for (;;) {
      const { bytesRead } = await file.read(block, 0, block.length)
      if (!bytesRead) break
      found.add(block.subarray(0, bytesRead))
    }
  } finally {
    await file.close()
  }
  if (found.size !== wanted.size || found.crc !== wanted.crc) throw new Error(NOT_WHOLE)
}

/** Another file, whose owner and permissions a new one gets. */
interface Original {
  path: string
  facts: Stats
  /** The new one takes its place. */
  isReplaced?: boolean
}

/** Only the old file itself can keep its rights. */
class LostRights extends Error {}

/** Gives the file the old one's owner and permissions, writes the bytes to the disk, and closes it. */
async function fill(file: FileHandle, bytes: Bytes, like?: Original | null): Promise<Sum> {
  const sum = new Sum()
  try {
    if (like && !(await giveRights(file, like)) && like.isReplaced) throw new LostRights()
    if (bytes instanceof Uint8Array) {
      await file.writeFile(bytes)
      await file.sync()
      sum.add(bytes)
    } else {
      // The next pieces arrive while these are written.
      const disk = file.createWriteStream({ flush: true, highWaterMark: 1 << 23 })
      await pipeline(sum.over(bytes), disk)
    }
    return sum
  } finally {
    await file.close()
  }
}

/** False where that isn't possible. The file then gives nobody more rights than the old one. */
async function giveRights(file: FileHandle, { path, facts }: Original): Promise<boolean> {
  const { uid, gid, mode } = facts
  const own = await file.stat()
  // Only the system's administrator may give files away, but everybody to the groups that they are in.
  if (uid !== own.uid) await file.chown(uid, gid).catch(() => {})
  if (gid !== own.gid) await file.chown(-1, gid).catch(() => {})
  const now = await file.stat()
  const hasGroup = now.gid === gid
  // Nobody shares the program's own folder, into which it often writes.
  if (process.platform === 'linux' && !path.startsWith(userPath() + sep)) {
    const isCopied = hasGroup && (await copyAccess(path, file))
    // An access list says nothing of its file's owner, who would be shut out of one that belongs to somebody else.
    // A new file may also have got one from its folder.
    const opened = `/proc/${process.pid}/fd/${file.fd}`
    if (!(isCopied && now.uid === uid) && (await hasAccessList(path, opened))) return false
  }
  // What the one group may do is nothing to another.
  await file.chmod(hasGroup ? mode & 0o777 : mode & 0o707)
  return true
}

const PLANTED = 'Another user has put a link there, to another file. Save under a different name.'
/** More than that lead in a circle, which names no file. */
const MOST_LINKS = 40

/** Where a path leads: a link stays a link, and the file that it names is written, or made if it is gone. */
async function followLinks(path: string, links = 0): Promise<string> {
  const entry = await lstat(path).catch(() => null)
  if (!entry?.isSymbolicLink()) return realpath(path).catch(() => path)
  if (links > MOST_LINKS) return path
  const folder = await realpath(dirname(path))
  if (await isPlanted(entry, folder)) throw new Error(PLANTED)
  return followLinks(resolve(folder, await readlink(path)), links + 1)
}

/**
 * In a folder where everybody can write, such as that for temporary files, another user's link would have
 * the save overwrite a file of this user's. Most systems refuse to open such links, but not to read them.
 */
async function isPlanted(link: Stats, folder: string): Promise<boolean> {
  const { mode, uid } = await stat(folder)
  const isShared = (mode & 0o1002) === 0o1002
  return isShared && link.uid !== uid && link.uid !== process.getuid?.()
}

// A folder may refuse new files and yet hold a file that can be written. Then the bytes must go
// straight into that file, and until they are all there, both versions lie in the save's folder: old,
// new and target (the file's path, written last).

async function saveInPlace(target: string, bytes: Bytes): Promise<void> {
  const save = saveFolder()
  const put = async (path: string, from: Bytes) => fill(await open(path, 'w', 0o600), from)
  const discard = () => rm(save, { recursive: true, force: true })
  try {
    await put(join(save, 'new'), bytes)
    await put(join(save, 'old'), createReadStream(target))
    await put(join(save, 'target'), Buffer.from(target))
  } catch (error) {
    await discard()
    throw error
  }
  try {
    await mustHold(target, await put(target, createReadStream(join(save, 'new'))))
  } catch (error) {
    // When this fails too, the next start tries again.
    await put(target, createReadStream(join(save, 'old')))
    await discard()
    throw error
  }
  await discard()
}

/** Removes what a killed run has left half written, or puts the old version in its place. */
export async function mendSaves(): Promise<void> {
  for (const name of await readdir(userPath(SAVES)).catch(() => [])) {
    if (isOwnerRunning(name.split('-')[0]!)) continue
    const save = userPath(SAVES, name)
    const siblings = await readFile(join(save, 'siblings'), 'utf8').catch(() => '')
    const target = await readFile(join(save, 'target'), 'utf8').catch(() => '')
    const left = siblings.split('\0').filter(Boolean)
    const mended = mend(save, left, target)
    // Nobody waits for a server that doesn't answer. What it has is mended once it does.
    if (![...left, target].some(path => path && farPlaceOf(path))) await mended
  }
}

async function mend(save: string, siblings: string[], target: string): Promise<void> {
  for (const path of siblings) await askDisk(path, () => rm(path, { force: true })).catch(() => {})
  const restore = async () => {
    // Whatever else the file holds by now, somebody has written it since.
    if (await isBeginning(target, join(save, 'new')))
      await fill(await open(target, 'w'), createReadStream(join(save, 'old')))
  }
  if (target) await askDisk(target, restore)
  await rm(save, { recursive: true, force: true })
}

/** Whether one file holds the first bytes of another, but not all of them. */
async function isBeginning(part: string, whole: string): Promise<boolean> {
  const [size, wholeSize] = await Promise.all(
    [part, whole].map(async path => (await facts(path))?.size)
  )
  if (size === undefined || wholeSize === undefined || size >= wholeSize) return false
  if (!size) return true
  const blocks = createReadStream(whole, { end: size - 1 })[Symbol.asyncIterator]()
  for await (const block of createReadStream(part)) {
    const { value } = await blocks.next()
    if (!value?.equals(block)) return false
  }
  return true
}
