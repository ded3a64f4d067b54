// Unsaved work outlives accidents: copies of changed documents every few minutes, offered at the next
// start, and a new engine for a document whose engine died.

import { noteFault } from '../../../common/faults'
import type { FilePlace } from '../../../common/file-place'
import type { FileStat } from '../../../host/contract'
import { app } from '../app'
import type { Doc } from '../document/doc'
import { Engine, EngineError } from '../document/engine-client'
import { type FileKey, hidesMore, keyOf, type Protection } from '../document/protection'
import {
  fileToRecover,
  finishEditors,
  hasNewTyping,
  isTyping,
  isUnsaved,
  typedIn,
  typingCopied,
  typingGivenUp,
  typingRecovered
} from '../document/typing'
import { errorText } from '../errors'
import type { AnswerTo } from '../hook'
import { basename, fileBytes, fmtTime, joinPath } from '../util'
import { velm } from '../velm'
import { factsOf, knownFiles } from './file-facts'
import { isCertLocked, openForMe } from './hooks'
import { takeFile } from './taken-file'

interface RecoveryRecord {
  name: string
  path: string | null
  /** Milliseconds since 1970. */
  time: number
  /** What the document's file was like: it may be changed before the work is recovered. */
  file?: FileStat | null
  /** That still tells what was removed from the document or locked away. */
  hasSecrets?: boolean
}

interface CopyFiles {
  copyPath: string
  recordPath: string
}

type RecoveryCopy = RecoveryRecord & CopyFiles

/** Larger documents get no copies. */
export const MAX_COPY_BYTES = 400_000_000
/** Up to this size a copy is made without anybody having to wait for it. */
const QUICK_COPY_BYTES = 50_000_000
/** Up to this size a copy is made unnoticed even while somebody reads on. */
const SMALL_BYTES = 2_000_000
/** Without a change for so long, somebody has paused. */
const PAUSE_MS = 5000
const AUTOSAVE_MS = 3 * 60_000
/** After a long task, which no copy interrupts. */
const RETRY_MS = 10_000
/** A document whose engine never comes back doesn't keep the others from their copies. */
const PATIENCE_MS = 20_000
/** An engine that stops again so soon isn't restarted. */
const RESTART_PAUSE_MS = 60_000
/** The same where nothing was lost: somebody may only have tried once more what it can't do. */
const RESUME_PAUSE_MS = 5000

/** Made each time: the disk may have been full before, or somebody may have tidied up. */
async function folder(): Promise<string> {
  const path = await velm.userPath('recovery')
  await velm.mkdir(path)
  return path
}

async function filesOf(id: string): Promise<CopyFiles> {
  const path = joinPath(await folder(), id)
  return { copyPath: `${path}.pdf`, recordPath: `${path}.json` }
}

/**
 * Copies belong to the window that holds their lock, so that no other takes them for left over. The
 * lock ends with the window, however that ends. False when another window has it, or this one already.
 */
function claim(id: string): Promise<boolean> {
  return new Promise(resolve => {
    const hold = (lock: Lock | null) => {
      resolve(lock !== null)
      return lock && new Promise(() => {})
    }
    void navigator.locks.request(`recovery ${id}`, { ifAvailable: true }, hold)
  })
}

/** Writes copies of the changed documents for the rest of the page's life. */
export function startAutosave(): void {
  const next = (ms: number) =>
    setTimeout(async () => {
      const begun = Date.now()
      const waits = app.busy !== null
      await autosave()
      next(waits ? RETRY_MS : AUTOSAVE_MS - (Date.now() - begun))
    }, ms)
  next(AUTOSAVE_MS)
  addEventListener('blur', () => copyQuickly(app.docs, QUICK_COPY_BYTES))
  /** What each document was like at the last two looks. */
  const looks = new WeakMap<Doc, (string | undefined)[]>()
  setInterval(() => {
    // Once for each pause: on a full disk it would be tried for ever.
    const paused = app.docs.filter(doc => {
      const [last, earlier] = looks.get(doc) ?? []
      const now = `${doc.edits} ${typedIn(doc)}`
      looks.set(doc, [now, last])
      return last === now && earlier !== last
    })
    copyQuickly(paused, SMALL_BYTES)
  }, PAUSE_MS)
}

export function needsCopy(doc: Doc): boolean {
  const hasNew = doc.recoverVer !== doc.edits || hasNewTyping(doc)
  if (!(doc.dirty || isTyping(doc)) || doc.closed || !hasNew) return false
  return (doc.info?.fileSize ?? 0) <= MAX_COPY_BYTES
}

/** The last thing before the program is ended from outside: all copies at once, and the reading places. */
export async function keepWork(): Promise<void> {
  // A long task holds its document's turn; called off, it leaves the document as it was before.
  app.busy?.cancel?.()
  for (const doc of app.docs) app.rememberView(doc)
  await Promise.allSettled(app.docs.filter(needsCopy).map(saveRecoveryCopy))
}

/**
 * A system that shuts down may end the browser in the same moment as the host, too soon for `keepWork`. So
 * there are copies from when the user left the window, or last paused.
 */
function copyQuickly(docs: Doc[], mostBytes: number): void {
  if (app.busy) return
  for (const doc of docs)
    if (needsCopy(doc) && (doc.info?.fileSize ?? 0) <= mostBytes)
      // Tried again at the next run.
      saveRecoveryCopy(doc).catch(noteFault)
}

export async function autosave(): Promise<void> {
  if (app.busy) return
  for (const doc of [...app.docs]) {
    if (!needsCopy(doc)) continue
    if (!(await doc.settled(PATIENCE_MS))) continue
    // Tried again at the next run.
    const copied = saveRecoveryCopy(doc).catch(noteFault)
    await Promise.race([copied, new Promise(resolve => setTimeout(resolve, PATIENCE_MS))])
  }
}

/** Documents with a copy on the disk, or a part of one. */
const copied = new WeakSet<Doc>()

/** How the latest finished copy is protected. The document may have changed that since, or undone it. */
const copyProtection = new WeakMap<Doc, Protection>()

/** What was last begun with each document's copy. */
const lastSteps = new WeakMap<Doc, Promise<void>>()

/**
 * Copies are written and deleted one after the other: one that is slow to write would otherwise take the place of
 * a newer one, or come back after it was deleted.
 */
function inOrder(doc: Doc, step: () => Promise<void>): Promise<void> {
  const done = (lastSteps.get(doc) ?? Promise.resolve()).then(step)
  lastSteps.set(
    doc,
    done.catch(() => {})
  )
  return done
}

export function saveRecoveryCopy(doc: Doc): Promise<void> {
  // Somebody may go to another window several times while a copy is written.
  const isCopied = () => copied.has(doc) && doc.recoverVer === doc.edits && !hasNewTyping(doc)
  return inOrder(doc, async () => {
    if (!doc.closed && !isCopied()) await writeCopy(doc)
  })
}

async function writeCopy(doc: Doc): Promise<void> {
  await claim(doc.id)
  const { copyPath, recordPath } = await filesOf(doc.id)
  const { hasSecrets, ...taken } = await doc.takeTurn(async () => {
    const { hasSecretsOnDisk: hasSecrets } = doc
    return { hasSecrets, ...(await takeFile(doc, undefined, fileToRecover)) }
  })
  const record: RecoveryRecord = {
    name: doc.name,
    path: doc.path,
    time: Date.now(),
    file: knownFiles.get(doc),
    hasSecrets
  }
  copied.add(doc)
  try {
    // The record first: a copy that nobody knows the name of would be worse than a record without one.
    await velm.writeFile(recordPath, new TextEncoder().encode(JSON.stringify(record)))
    await velm.writeFile(copyPath, taken.file)
  } finally {
    taken.end()
  }
  doc.recoverVer = taken.edits
  copyProtection.set(doc, taken.protection)
  typingCopied(doc, taken.typed)
}

typingGivenUp.listen(doc => {
  doc.edits++
  if (!doc.dirty) void clearRecovery(doc)
})

/** Replaces the document's copy, if it has one, because it holds what must not stay on the disk. */
export function renewRecoveryCopy(doc: Doc): Promise<void> {
  return inOrder(doc, async () => {
    if (!copied.has(doc) || doc.closed) return
    try {
      await writeCopy(doc)
    } catch (failure) {
      // The document goes on from its copy when its engine has stopped, as it was before.
      if (!(failure instanceof EngineError && failure.code === 'crash')) await forgetCopy(doc)
    }
  })
}

/** Forgets and deletes the document's copy. Never fails: at worst it is offered once more. */
export const clearRecovery = (doc: Doc): Promise<void> => inOrder(doc, () => forgetCopy(doc))

async function forgetCopy(doc: Doc): Promise<void> {
  if (!copied.delete(doc)) return
  doc.recoverVer = undefined
  await deleteCopy(await filesOf(doc.id))
}

async function deleteCopy({ copyPath, recordPath }: CopyFiles): Promise<void> {
  // A record without its copy is nothing, but a copy without its record would still be offered.
  await velm.deleteFile(copyPath).catch(() => {})
  await velm.deleteFile(recordPath).catch(() => {})
}

/** What is known of a copy; without a readable record it gets a name of its own. */
async function readRecord({ copyPath, recordPath }: CopyFiles): Promise<RecoveryRecord> {
  let record: Partial<RecoveryRecord> | null = null
  try {
    record = JSON.parse(new TextDecoder().decode(await fileBytes(recordPath)))
  } catch {
    // The work counts, not its name.
  }
  const { name = 'Recovered document.pdf', path = null, file, hasSecrets } = record ?? {}
  // The record may already speak of a copy that was never finished.
  const written = await velm.stat(copyPath)
  return { name, path, file, hasSecrets, time: written?.mtimeMs ?? Date.now() }
}

/** The copies that a window left when it ended by accident. Whatever else it left is deleted. */
async function findCopies(): Promise<RecoveryCopy[]> {
  const copies: RecoveryCopy[] = []
  const paths = await velm.listDir(await folder())
  const idOf = (path: string) => basename(path).replace(/\..*/s, '')
  for (const id of new Set(paths.map(idOf))) {
    if (!(await claim(id))) continue
    const files = await filesOf(id)
    const isCopy = paths.includes(files.copyPath)
    const kept = isCopy ? Object.values(files) : []
    for (const path of paths.filter(path => idOf(path) === id && !kept.includes(path)))
      await velm.deleteFile(path).catch(() => {})
    if (isCopy) copies.push({ ...files, ...(await readRecord(files)) })
  }
  // As the documents were copied, which is the order of their tabs.
  return copies.sort((a, b) => a.time - b.time)
}

/** What the user wanted to decide on later. */
let undecided: RecoveryCopy[] = []

/** After a save that removed or locked away something: work that is still to be recovered may tell it. */
export async function offerToDeleteCopies(path: string): Promise<void> {
  const copies = undecided.filter(copy => copy.path === path)
  if (!copies.length) return
  const text = `Unsaved work on ${basename(path)} from before is still kept, so that you can recover it. What you have just removed or protected may be read there.`
  if (!(await app.confirm('Delete the unsaved work?', text, 'Delete', 'Keep it', 'unasked'))) return
  undecided = undecided.filter(copy => !copies.includes(copy))
  for (const copy of copies) await deleteCopy(copy)
}

export async function offerRecovery(): Promise<void> {
  const copies = await findCopies()
  if (!copies.length) return
  const lines = copies.map(({ name, time }) => `• ${name} (${new Date(time).toLocaleString()})`)
  const choice = await app.ask(
    'Recover unsaved work?',
    `Vellumora closed before these changes were saved:\n${lines.join('\n')}\n\n` +
      'Open the recovered copies? Save them to keep the changes.',
    ['Recover', 'Discard', 'Decide later']
  )
  if (choice === 2) {
    undecided = copies
    return
  }
  for (const copy of copies) {
    // A copy that didn't open stays for the next start.
    if (choice === 0 && !(await recover(copy).catch(reportCopy(copy)))) continue
    await deleteCopy(copy)
  }
}

/** Documents that were closed without their engine: nobody could save them, or was asked. */
const lost = new WeakSet<Doc>()

/** For such a document: nothing but its copy still has the changes. */
export async function offerLastCopy(doc: Doc): Promise<void> {
  lost.add(doc)
  await lastSteps.get(doc)
  if (doc.recoverVer === undefined) return
  const files = await filesOf(doc.id)
  const copy = { ...files, ...(await readRecord(files)) }
  const open = async () => {
    if (await recover(copy).catch(reportCopy(copy))) await deleteCopy(copy)
  }
  const time = fmtTime(new Date(copy.time))
  app.toast(
    `Your work on ${copy.name} is kept as it was at ${time}.`,
    'info',
    { label: 'Open it', run: open },
    12_000
  )
}

function reportCopy({ name }: RecoveryCopy): (failure: unknown) => false {
  return failure => {
    app.error(failure, `Vellumora could not open the recovered copy of ${name}.`)
    return false
  }
}

/** Opens a copy as the changed document that it was. False when nothing else has its work yet. */
async function recover(copy: RecoveryCopy): Promise<boolean> {
  const { copyPath, name, path, file, hasSecrets } = copy
  const isThere = path && (await velm.exists(path))
  const markUnsaved = (doc: Doc) => {
    if (isThere) doc.setFile(path)
    if (file) knownFiles.set(doc, file)
    doc.wentAheadOf(doc.saved, hasSecrets)
  }
  const doc = await app.openBytes(await fileBytes(copyPath), name, null, undefined, { markUnsaved })
  if (!doc) return false
  // The file may have been opened again since. As it was saved, nobody needs it beside its newer self.
  for (const other of app.docs)
    if (doc.path && other !== doc && other.path === doc.path && !isUnsaved(other))
      await app.closeDoc(other, false)
  // Another accident must not take what this one left.
  await saveRecoveryCopy(doc)
  return !lost.has(doc)
}

/** What a document is reopened from, and the local time of its recovery copy when it is that. */
interface Reopened extends Opened {
  copyTime?: string
  /** Its own file, as that is now. */
  file?: FileStat | null
}

/** A file without its lock, and what opened it or will open it. */
interface Opened {
  bytes: Uint8Array | FilePlace
  key: FileKey
}

async function findBytes(doc: Doc): Promise<Reopened | null> {
  const { bytes, protection } = doc.saved
  if (doc.recoverVer !== undefined) {
    try {
      const files = await filesOf(doc.id)
      const copy = await unlocked(doc, await fileBytes(files.copyPath), copyProtection.get(doc)!)
      const time = new Date((await readRecord(files)).time)
      const copyTime = fmtTime(time)
      if (copy) return { ...copy, copyTime }
    } catch {
      // As if there were no copy.
    }
  }
  if (bytes) return { bytes, key: keyOf(protection) }
  if (!doc.path) return null
  const file = await factsOf(doc.path)
  const place = protection.lock ? null : await velm.openParts(doc.path).catch(() => null)
  if (place) return { bytes: place, key: protection.password, file }
  const saved = await fileBytes(doc.path)
    .then(file => unlocked(doc, file, protection))
    .catch(() => null)
  return saved && { ...saved, file }
}

async function unlocked(
  { name }: Doc,
  file: Uint8Array,
  protection: Protection
): Promise<Opened | null> {
  if (!isCertLocked(file)) return { bytes: file, key: protection.password }
  const plain = await openForMe(file, name, keyOf(protection))
  return plain && { bytes: plain.bytes, key: plain.lock ?? '' }
}

/** How many pages each document's engine had stopped on when it was last restarted. */
const refusedBefore = new WeakMap<Doc, number>()

const restartEngine: AnswerTo<typeof app.restartEngine> = async (doc, reason) => {
  const { name } = doc
  const now = Date.now()
  const sinceLast = now - (doc.lastRestart ?? 0)
  // A file that was changed while it arrived may be sound by now.
  if (!doc.engine.arrival) doc.lastRestart = now
  velm.log('engine', `stopped on ${name}: ${reason}`).catch(() => {})
  if (doc.closed) return
  const { engine, kept } = doc
  // A page on which it stopped is left alone from now on.
  const isOtherPage = engine.refused.size > (refusedBefore.get(doc) ?? 0)
  refusedBefore.set(doc, engine.refused.size)
  if (!isOtherPage && sinceLast < (kept.isCurrent ? RESUME_PAUSE_MS : RESTART_PAUSE_MS)) {
    app.toast(
      `The PDF engine keeps stopping on ${name}. Close it; if you can, save a copy first. (${reason})`,
      'error'
    )
    return
  }
  if (await doc.restart(() => reopen(doc))) await finishEditors(doc)
}

/** Goes on from the newest state that is kept. False when that isn't possible. */
async function resume(doc: Doc): Promise<boolean> {
  const { engine } = doc
  let next: Engine | undefined
  try {
    const restart = await doc.kept.read()
    if (!restart || doc.closed) return false
    engine.terminate()
    next = new Engine(engine.idPrefix)
    next.refused = engine.refused
    next.onCrash = reason => restartEngine(doc, reason)
    await doc.resume(next, restart)
    return true
  } catch (failure) {
    noteFault(failure)
    next?.terminate()
    return false
  }
}

const tellNothingLost = ({ name }: Doc) =>
  app.toast(`The PDF engine stopped on ${name}, so Vellumora restarted it. Nothing is lost.`)

/** What came back with an earlier state of the document. */
const toldAgain = (protection: Protection, reopened: Protection) =>
  hidesMore(protection, reopened)
    ? ' What you have removed or protected since then is as it was before. Do that again before you share the file.'
    : ''

/** `time` is missing for the file as it was saved. */
const tellLost = ({ name }: Doc, time: string | undefined, lost: string) =>
  app.toast(
    time
      ? `The PDF engine stopped on ${name}, so Vellumora restarted it and reopened your work as it was at ${time}. Anything after that is lost, and Undo starts again.${lost}`
      : `The PDF engine stopped on ${name}, so Vellumora restarted it and reopened the file as it was last saved. Undo starts again.${lost}`,
    'info',
    undefined,
    12_000
  )

/** Whether the document is just as it was. */
async function reopen(doc: Doc): Promise<boolean> {
  const { name, saved, view, protection } = doc
  const { isCurrent, newest } = doc.kept
  const isNewer = newest && newest.edits > doc.savedVer && newest.edits >= (doc.recoverVer ?? 0)
  if ((isCurrent || isNewer) && (await resume(doc))) {
    if (isCurrent) tellNothingLost(doc)
    else {
      doc.forgetSteps()
      doc.dirty = true
      tellLost(doc, fmtTime(new Date(newest!.time)), toldAgain(protection, doc.protection))
    }
    return isCurrent
  }
  const found = await findBytes(doc)
  if (!found) {
    app.toast(`The PDF engine stopped on ${name}. Close it and open it again.`, 'error')
    return false
  }
  if (doc.closed) return false
  const { refused } = doc.engine
  const reopened = found.copyTime ? copyProtection.get(doc)! : saved.protection
  const lost = toldAgain(protection, reopened)
  const isSame = !found.copyTime && !doc.dirty
  const isWhole = isSame && !doc.canUndo && !doc.canRedo
  doc.forgetSteps()
  doc.engine.terminate()
  // The field in which somebody is typing stays open if it is found again.
  doc.engine = new Engine(isSame ? doc.engine.idPrefix : undefined)
  doc.engine.refused = refused
  try {
    const info = await doc.open(found.bytes, found.key)
    // Only a document that is open can be restarted.
    doc.engine.onCrash = reason => restartEngine(doc, reason)
    if (found.copyTime) doc.wentAheadOf(saved, hidesMore(reopened, saved.protection))
    if (found.file) knownFiles.set(doc, found.file)
    typingRecovered(doc)
    await doc.reload(info)
    doc.goTo({ page: view.page })
  } catch (failure) {
    doc.engine.terminate()
    app.toast(
      `The PDF engine stopped on ${name} and the file could not be reopened. Close it and open it again. (${errorText(failure)})`,
      'error'
    )
    return false
  }
  if (isWhole) tellNothingLost(doc)
  else tellLost(doc, found.copyTime, lost)
  return isSame
}

app.restartEngine.answer(restartEngine)
