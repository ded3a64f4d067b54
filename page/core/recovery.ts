// Unsaved work outlives accidents: copies of changed documents every few minutes, offered at the next
// start, and a new engine for a document whose engine died.
import { isCertLocked, lockForCerts, openForMe } from '../protect/cert-lock'
import { type AppStore, app } from './app'
import type { Doc } from './doc'
import { Engine } from './engine-client'
import { errorText } from './errors'
import { fileBytes, joinPath } from './util'
import { velm } from './velm'

interface RecoveryRecord {
  name: string
  path: string | null
  /** Milliseconds since 1970. */
  time: number
}

interface RecoveryCopy extends RecoveryRecord {
  copyPath: string
  recordPath: string
}

/** Larger documents get no copies. */
const MAX_COPY_BYTES = 400_000_000
/** After a long task, which no copy interrupts. */
const RETRY_MS = 10_000
/** An engine that stops again so soon isn't restarted. */
const RESTART_PAUSE_MS = 60_000

let recoveryFolder: Promise<string> | undefined

function folder(): Promise<string> {
  recoveryFolder ??= velm.userPath('recovery').then(async path => {
    await velm.mkdir(path)
    return path
  })
  return recoveryFolder
}

async function filesOf(doc: Doc): Promise<{ copyPath: string; recordPath: string }> {
  const path = joinPath(await folder(), doc.id)
  return { copyPath: `${path}.pdf`, recordPath: `${path}.json` }
}

/** Writes copies of the changed documents for the rest of the page's life. */
export function startAutosave(minutes = 3): void {
  const next = (ms: number) =>
    setTimeout(async () => {
      const waits = app.busy !== null
      await autosave()
      next(waits ? RETRY_MS : minutes * 60_000)
    }, ms)
  next(minutes * 60_000)
}

export async function autosave(): Promise<void> {
  if (app.busy) return
  for (const doc of [...app.docs]) {
    if (!doc.dirty || doc.closed || doc.recoverVer === doc.edits) continue
    if ((doc.info?.fileSize ?? 0) > MAX_COPY_BYTES) continue
    // Tried again at the next run.
    await saveRecoveryCopy(doc).catch(() => {})
  }
}

export async function saveRecoveryCopy(doc: Doc): Promise<void> {
  const { copyPath, recordPath } = await filesOf(doc)
  const { edits, bytes } = await doc.inTurn(async () => {
    return { edits: doc.edits, bytes: await doc.saveBytes() }
  })
  // A file that only some people may read stays so.
  const copy = doc.certLock ? await lockForCerts(bytes, doc.certLock) : bytes
  const record: RecoveryRecord = { name: doc.name, path: doc.path, time: Date.now() }
  await velm.writeFile(copyPath, copy)
  await velm.writeFile(recordPath, new TextEncoder().encode(JSON.stringify(record)))
  doc.recoverVer = edits
  // Saved or closed while the copy was written: nobody shall be offered it.
  if (doc.closed || !doc.dirty) await clearRecovery(doc)
}

/** Forgets and deletes the document's copy. Never fails: at worst it is offered once more. */
export async function clearRecovery(doc: Doc): Promise<void> {
  doc.recoverVer = undefined
  const { copyPath, recordPath } = await filesOf(doc)
  await deleteFiles(copyPath, recordPath)
}

async function deleteFiles(...paths: string[]): Promise<void> {
  await Promise.all(paths.map(path => velm.deleteFile(path).catch(() => {})))
}

async function readRecord(recordPath: string): Promise<RecoveryRecord> {
  return JSON.parse(new TextDecoder().decode(await fileBytes(recordPath)))
}

/** The copies that an earlier run left. Records without one are deleted. */
async function findCopies(): Promise<RecoveryCopy[]> {
  const copies: RecoveryCopy[] = []
  for (const recordPath of await velm.listDir(await folder(), ['.json'])) {
    const copyPath = recordPath.replace(/\.json$/i, '.pdf')
    const record = await readRecord(recordPath).catch(() => null)
    if (record?.name && (await velm.exists(copyPath)))
      copies.push({ ...record, copyPath, recordPath })
    else await deleteFiles(recordPath)
  }
  return copies
}

export async function offerRecovery(): Promise<void> {
  // Copies of documents that are open in another window aren't left over.
  if ((await velm.windowCount()) > 1) return
  const copies = await findCopies()
  if (!copies.length) return
  const lines = copies.map(({ name, time }) => `• ${name} (${new Date(time).toLocaleString()})`)
  const choice = await app.ask(
    'Recover unsaved work?',
    `Vellumora closed before these changes were saved:\n${lines.join('\n')}\n\n` +
      'Open the recovered copies? Save them to keep the changes.',
    ['Recover', 'Discard', 'Decide later']
  )
  if (choice === 2) return
  for (const copy of copies) {
    // A copy that didn't open stays for the next start.
    if (choice === 0 && !(await recover(copy).catch(reportCopy(copy)))) continue
    await deleteFiles(copy.copyPath, copy.recordPath)
  }
}

function reportCopy({ name }: RecoveryCopy): (failure: unknown) => false {
  return failure => {
    app.error(failure, `Vellumora could not open the recovered copy of ${name}.`)
    return false
  }
}

/** Opens a copy as the changed document that it was. False when it didn't open. */
async function recover({ copyPath, name, path }: RecoveryCopy): Promise<boolean> {
  const doc = await app.openBytes(await fileBytes(copyPath), name)
  if (!doc) return false
  if (path && (await velm.exists(path))) doc.setFile(path)
  doc.dirty = true
  doc.touch()
  // Another accident must not take what this one left.
  await saveRecoveryCopy(doc)
  return true
}

/** What a document is reopened from, and the local time of its recovery copy when it is that. */
interface Reopened {
  bytes: Uint8Array
  copyTime?: string
}

async function findBytes(doc: Doc): Promise<Reopened | null> {
  if (doc.recoverVer !== undefined) {
    try {
      const { copyPath, recordPath } = await filesOf(doc)
      const bytes = await unlocked(doc, await fileBytes(copyPath))
      const time = new Date((await readRecord(recordPath)).time)
      const copyTime = time.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })
      if (bytes) return { bytes, copyTime }
    } catch {
      // As if there were no copy.
    }
  }
  if (doc.bytes) return { bytes: doc.bytes }
  if (!doc.path) return null
  const bytes = await fileBytes(doc.path)
    .then(file => unlocked(doc, file))
    .catch(() => null)
  return bytes && { bytes }
}

async function unlocked(doc: Doc, file: Uint8Array): Promise<Uint8Array | null> {
  if (!isCertLocked(file)) return file
  return (await openForMe(file, doc.name))?.bytes ?? null
}

const restartEngine: AppStore['restartEngine'] = async (doc, reason) => {
  const { name } = doc
  const now = Date.now()
  const sinceLast = now - (doc.lastRestart ?? 0)
  doc.lastRestart = now
  velm.log('engine', `stopped on ${name}: ${reason}`).catch(() => {})
  if (doc.closed) return
  if (sinceLast < RESTART_PAUSE_MS) {
    app.toast(
      `The PDF engine keeps stopping on ${name}. Close it; if you can, save a copy first. (${reason})`,
      'error'
    )
    return
  }
  // In turn: a change that was under way must not go on in the new engine.
  await doc.inTurn(() => reopen(doc))
}

async function reopen(doc: Doc): Promise<void> {
  const { name, bytes: kept, view } = doc
  const found = await findBytes(doc)
  if (!found) {
    app.toast(`The PDF engine stopped on ${name}. Close it and open it again.`, 'error')
    return
  }
  if (doc.closed) return
  const { refused } = doc.engine
  doc.engine.terminate()
  doc.engine = new Engine()
  doc.engine.refused = refused
  doc.undoStack = []
  doc.redoStack = []
  try {
    const info = await doc.open(found.bytes, doc.password)
    // Only a document that is open can be restarted.
    doc.engine.onCrash = reason => restartEngine(doc, reason)
    if (found.copyTime) {
      doc.bytes = kept
      doc.dirty = true
    }
    doc.scrollTo = { page: Math.min(view.page, info.pageCount - 1) }
    await doc.reload(info)
  } catch (failure) {
    doc.engine.terminate()
    app.toast(
      `The PDF engine stopped on ${name} and the file could not be reopened. Close it and open it again. (${errorText(failure)})`,
      'error'
    )
    return
  }
  app.toast(
    found.copyTime
      ? `The PDF engine stopped on ${name}, so Vellumora restarted it and reopened your work as it was at ${found.copyTime}. Anything after that is lost, and Undo starts again.`
      : `The PDF engine stopped on ${name}, so Vellumora restarted it and reopened the file as it was last saved. Undo starts again.`,
    'info',
    undefined,
    12_000
  )
}

Object.assign(app, { restartEngine } satisfies Partial<AppStore>)
