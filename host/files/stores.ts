// What the program remembers between its runs: settings, recent files, folder indexes, digital IDs.
import { createHash } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync
} from 'node:fs'
import { access } from 'node:fs/promises'
import { basename, dirname, join, parse, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { decodeText } from '../../common/text-decoding'
import type { DigitalIdEntry, IdMeta, RecentEntry, RecentExtra, StoredSettings } from '../contract'
import type { Handlers } from '../handlers'
import { hasRoom } from '../run-folders'
import { fileBytes } from '../runtime/bytes'
import { ps, psq } from '../system/tools'
import { userFolder, userPath } from '../this-run'
import { askDisk } from './places'
import { saveFile } from './save-file'

/** A store's value. One that is missing counts as empty, and so does one that nobody can read. */
export function readJSON<Value>(path: string, empty: Value): Value {
  try {
    const value = JSON.parse(decodeText(readFileSync(path)))
    const record = typeof value === 'object' && value !== null
    if (record && Array.isArray(value) === Array.isArray(empty)) return value
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return empty
  }
  setAside(path)
  return empty
}

/** What couldn't be read, under its new name, until a page has told it. */
const unreadable: string[] = []

/** The next change of the store would replace what somebody may still be able to save. */
function setAside(path: string): void {
  const { dir, name, ext } = parse(path)
  for (let n = 1; ; n++) {
    const kept = join(dir, `${name} (unreadable${n > 1 ? ` ${n}` : ''})${ext}`)
    if (existsSync(kept)) continue
    try {
      renameSync(path, kept)
      unreadable.push(kept)
    } catch {
      // Where nothing can be renamed, nothing will replace it either.
    }
    return
  }
}

/** Replaces a store in one step. A job's process may write the same store, so each has its own ".tmp". */
export function writeJSON(path: string, value: unknown, indent = 2): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  const whole = `${path}.${process.pid}.tmp`
  writeFileSync(whole, JSON.stringify(value, null, indent), { mode: 0o600, flush: true })
  renameSync(whole, path)
}

// Each change reads, changes and writes without waiting in between, so that no other request's
// change is lost.

export function readSettings(): StoredSettings {
  return readJSON<StoredSettings>(userPath('settings.json'), {})
}

/** Lays the patch over the stored settings, key by key at the top level. */
export function changeSettings(patch: StoredSettings): StoredSettings {
  const settings = { ...readSettings(), ...patch }
  writeJSON(userPath('settings.json'), settings)
  return settings
}

const MOST_RECENT = 60

/** Other programs and people may have written into it. */
function readRecent(): RecentEntry[] {
  const entries = readJSON<Partial<RecentEntry | null>[]>(userPath('recent.json'), [])
  return entries.flatMap(entry => {
    const { path, opened } = entry ?? {}
    if (typeof path !== 'string' || !path) return []
    const names = { path, name: basename(path), folder: dirname(path) }
    return [{ ...entry, ...names, opened: Number.isFinite(opened) ? opened! : 0 }]
  })
}
const writeRecent = (entries: RecentEntry[]): true => {
  writeJSON(userPath('recent.json'), entries)
  return true
}

function addRecent(path: string, extra: RecentExtra = {}): true {
  const entries = readRecent()
  const entry = {
    ...entries.find(old => old.path === path),
    path,
    name: basename(path),
    folder: dirname(path),
    opened: Date.now(),
    ...extra
  }
  if (process.platform === 'win32') void addToSystemRecent(path)
  return writeRecent([entry, ...entries.filter(old => old.path !== path)].slice(0, MOST_RECENT))
}

/** Windows shows its recent documents in the start menu and on the program's taskbar button. */
async function addToSystemRecent(path: string): Promise<void> {
  const signature =
    '[DllImport("shell32.dll", CharSet = CharSet.Unicode)] public static extern void SHAddToRecentDocs(uint kind, string path);'
  const script = `$shell = Add-Type -Name Shell -Namespace Recent -PassThru -MemberDefinition ${psq(signature)}
    $shell::SHAddToRecentDocs(3, ${psq(path)})`
  // The program's own list has the file in any case.
  await ps(script).catch(() => {})
}

function updateRecent(path: string, extra: RecentExtra): true {
  const entries = readRecent()
  const entry = entries.find(old => old.path === path)
  if (entry) writeRecent(entries.map(old => (old === entry ? { ...entry, ...extra } : old)))
  return true
}

/** The list doesn't wait longer for a disk or server. */
const DISK_WAIT_MS = 1000

/** The recent files that exist now. The others stay in the list: their disk may come back. */
async function recent(): Promise<RecentEntry[]> {
  const entries = readRecent()
  const late = wait(DISK_WAIT_MS, false, { ref: false })
  const there = await Promise.all(
    entries.map(({ path }) => {
      const found = askDisk(path, () => access(path)).then(
        () => true,
        () => false
      )
      return Promise.race([found, late])
    })
  )
  return entries.filter((_, i) => there[i])
}

function indexFile(folder: string): string {
  const name = createHash('sha1').update(folder.toLowerCase()).digest('hex').slice(0, 20)
  return userPath('indexes', `${name}.json`)
}

/** An index can be large, so the host passes it on without reading it. */
const folderIndex: Handlers['folderIndex'] = async (what, folder, json) => {
  const file = indexFile(folder)
  if (what === 'read') return fileBytes(file).catch(() => null)
  if (what === 'write' && json) {
    userFolder('indexes')
    await saveFile(file, json)
  } else if (what === 'forget') rmSync(file, { force: true })
  return null
}

const IDS = 'digital-ids'
const ID_ENDING = /\.(pfx|p12)$/i

function idsList(): DigitalIdEntry[] {
  const folder = userFolder(IDS)
  return readdirSync(folder)
    .filter(name => ID_ENDING.test(name))
    .map(name => {
      const path = join(folder, name)
      return { name, path, meta: readJSON(`${path}.json`, {}) }
    })
}

function idsSave(name: string, bytes: Uint8Array, meta: IdMeta = {}): string {
  const kept = idsList().find(({ path }) => readFileSync(path).equals(bytes))
  const path = kept?.path ?? freeIdPath(name)
  if (!kept) writeFileSync(path, bytes, { flag: 'wx', mode: 0o600, flush: true })
  writeJSON(`${path}.json`, { ...kept?.meta, ...meta })
  return path
}

/** A private key that is overwritten can't be had again. */
function freeIdPath(name: string): string {
  const ending = ID_ENDING.exec(name)?.[0] ?? '.pfx'
  const plain = name.replace(ID_ENDING, '').replace(/[^\p{L}\p{M}\p{N}_ .-]/gu, '_')
  const stem = [...plain].slice(0, 60).join('')
  for (let n = 1; ; n++) {
    const path = join(userFolder(IDS), `${stem}${n > 1 ? ` (${n})` : ''}${ending}`)
    if (!existsSync(path)) return path
  }
}

export const storeHandlers = {
  settings: readSettings,
  unreadableStores: () => unreadable.splice(0),
  keepsData: () => hasRoom(userPath()),
  recent,
  addRecent,
  updateRecent,
  removeRecent: path => writeRecent(readRecent().filter(entry => entry.path !== path)),
  clearRecent: () => writeRecent(readRecent().filter(entry => entry.pinned)),
  folderIndex,
  idsList,
  idsSave,
  idsDelete(path) {
    if (dirname(resolve(path)) === userFolder(IDS)) {
      rmSync(path, { force: true })
      rmSync(`${path}.json`, { force: true })
    }
    return true
  }
} satisfies Partial<Handlers>
