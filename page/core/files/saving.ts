// Saving documents to their own file or another one, after signing, and as a copy.
import { noteFault } from '../../../common/faults'
import type { FileStat } from '../../../host/contract'
import { app, type ToastAction } from '../app'
import type { Doc } from '../document/doc'
import { stepTaken } from '../document/doc-changes'
import { EngineError } from '../document/engine-client'
import { hidesMore } from '../document/protection'
import { endWhatCanBe, isUnsaved, storeTyping, tellSaved, typingSaved } from '../document/typing'
import { cancelled, Refusal } from '../errors'
import { freeBytes } from '../free-bytes'
import { droppedBy, runBeside, runJob } from '../job'
import { basename, stripExt } from '../util'
import { provenBy, velm } from '../velm'
import { backUp, offerToDeleteBackup } from './backup'
import { changedElsewhere, factsOf, findOpen, knownFiles } from './file-facts'
import { beforeSave, forgetFileText } from './hooks'
import { addToRecent, renewThumbnail } from './recent'
import { clearRecovery, offerToDeleteCopies, renewRecoveryCopy, saveRecoveryCopy } from './recovery'
import { sealed } from './sealing'
import { type TakenFile, takeFile } from './taken-file'

/** Who closes a document or saves it elsewhere waits this long for what is under way. */
export const SOON_MS = 3000

async function askForPath({ path, name }: Doc): Promise<string | null> {
  const named = /\.pdf$/i.test(name) ? name : `${stripExt(name)}.pdf`
  return velm.saveDialog({
    title: 'Save As',
    // Beside a file that somebody else has changed, not over it.
    defaultPath: path ? `${stripExt(path)} (copy).pdf` : named,
    filters: [{ name: 'PDF', extensions: ['pdf'] }]
  })
}

/** Where to save a document whose file another program may have changed meanwhile. */
export async function askIfNewer(doc: Doc, found: FileStat | null) {
  if (!changedElsewhere(doc, found)) return 'replace'
  const choice = await app.ask(
    'Replace the newer file?',
    `${doc.name} was changed by another program after you opened it. Saving here would take away those changes.`,
    ['Save As', 'Replace', 'Cancel']
  )
  return (['elsewhere', 'replace', 'cancel'] as const)[choice]
}

/** A save that is under way. Typing and other work go on meanwhile. */
interface Save {
  path: string
  control: AbortController
  ended: Promise<unknown>
}

const saves = new Map<Doc, Save>()

export const saveUnderWay = (doc: Doc): Save | undefined => saves.get(doc)

/** Whether the promise settles soon. */
export function isSoon(promise: Promise<unknown>): Promise<boolean> {
  const late = new Promise<false>(resolve => setTimeout(resolve, SOON_MS, false))
  return Promise.race([promise.then(() => true), late])
}

/** For what is about to replace the file, too: whoever looks at it earlier takes the save for another program's. */
export async function saveEnded(doc: Doc): Promise<void> {
  const save = saves.get(doc)
  const wait = async () => void (await save?.ended)
  if (save) await runJob(`Saving ${doc.name}`, job => droppedBy(job, () => {}, wait))
}

/** Saves to the target or the document's own file, asking for one when there is neither. */
export async function saveDoc(doc: Doc, target?: string): Promise<boolean> {
  const chosen = target ?? (doc.path ? undefined : await askForPath(doc))
  if (chosen === null) return false
  await storeTyping(doc)
  // One after the other. But who saves elsewhere because a disk doesn't answer needn't wait for it.
  for (let save = saves.get(doc); save; save = saves.get(doc))
    if (!chosen || save.path === chosen) await save.ended
    else if (!(await isSoon(save.ended))) save.control.abort(cancelled())
  // Only now: the one before may have given the document another file, and the former one is to stay as it is.
  const path = chosen ?? doc.path!
  const control = new AbortController()
  const saved = runBeside(
    `Saving ${basename(path)}`,
    signal => saveTo(doc, path, !chosen, signal),
    control
  )
  const forget = () => {
    if (saves.get(doc) === save) saves.delete(doc)
  }
  // Whoever waits for its end finds it gone, or would wait for it again.
  const clean = (outcome: Outcome) => {
    forget()
    // It asks something. Meanwhile, the document mustn't count as still being saved.
    if (outcome === 'hiding') void dropOldSecrets(doc)
  }
  const save = { path, control, ended: saved.then(clean, forget) }
  saves.set(doc, save)
  let outcome: Outcome
  try {
    outcome = await saved
  } catch (failure) {
    app.error(failure, 'Vellumora could not save the file.')
    // Work that can't be saved must outlive the window at least.
    if (failure instanceof EngineError && failure.code === 'unreadable')
      await saveRecoveryCopy(doc).catch(noteFault)
    return false
  }
  await save.ended
  if (outcome === 'elsewhere') {
    const other = await askForPath(doc)
    return other ? saveDoc(doc, other) : false
  }
  if (outcome === 'hiding') await secretsDropped(doc)
  return outcome !== 'cancelled'
}

/** For a notice about what reaches the file with the next save. It stands until then or an undo. */
export const saveAction = (doc: Doc): ToastAction => ({
  label: 'Save',
  run: () => saveDoc(doc),
  docId: doc.id,
  saves: true
})
stepTaken.listen(docId => app.dropSaveNotices(docId))

/** "hiding": it was saved, and the file no longer tells all that it told before. */
type Outcome = 'saved' | 'hiding' | 'elsewhere' | 'cancelled'

async function saveTo(
  doc: Doc,
  path: string,
  asks: boolean,
  signal: AbortSignal
): Promise<Outcome> {
  const oldPath = doc.path
  // At once: an undo that comes while the disk is asked mustn't reach the file.
  const date = new Date()
  const taken = doc.inTurn(() => takeFile(doc, date))
  // Whoever stops the save needs none.
  taken.catch(() => {})
  try {
    const found = await factsOf(path)
    // A server may answer long after the save was given up.
    signal.throwIfAborted()
    const choice = asks && oldPath ? await askIfNewer(doc, found) : 'replace'
    if (choice === 'cancel') return 'cancelled'
    if (choice === 'elsewhere') return choice
    if (!(await beforeSave(doc))) return 'cancelled'
    if (path !== oldPath) await mustBeFree(path, doc)
    const told = doc.saved.protection
    await writeDoc(doc, path, taken, date, found, signal)
    if (path !== oldPath) await addToRecent(doc)
    app.dropSaveNotices(doc.id)
    tellSaved(doc, `Saved ${basename(path)}`)
    return hidesMore((await taken).protection, told) ? 'hiding' : 'saved'
  } finally {
    taken.then(
      ({ end }) => end(),
      () => {}
    )
  }
}

const dropping = new WeakMap<Doc, Promise<void>>()

/** For a document that closes: nobody else asks about its backup. */
export const secretsDropped = async (doc: Doc): Promise<void> => dropping.get(doc)

/** After a save that removed or locked away something: what the program keeps, and the backup, may still have it. */
export function dropOldSecrets(doc: Doc): Promise<void> {
  const drop = async (path: string) => {
    await renewThumbnail(doc).catch(noteFault)
    await forgetFileText(path).catch(noteFault)
    await offerToDeleteBackup(path)
    await offerToDeleteCopies(path)
  }
  const dropped = drop(doc.path!)
  dropping.set(doc, dropped)
  return dropped
}

/**
 * Fails for the file of another document that is open: its tab would show what is no longer there, and
 * saving it would take away what was written.
 */
export async function mustBeFree(path: string, doc?: Doc): Promise<void> {
  const open = await findOpen(path)
  if (open && open !== doc)
    throw new Refusal(`${basename(path)} is open. Close it first, or choose another name.`)
}

const NO_FILE: FileStat = { size: 0, mtimeMs: 0, dir: false }

/** `replaced` is the file that the user knows or has agreed to replace. */
async function writeDoc(
  doc: Doc,
  path: string,
  taken: Promise<TakenFile>,
  date: Date,
  replaced: FileStat | null,
  signal: AbortSignal
): Promise<void> {
  const { edits, protection, bytes, typed, file } = await taken
  signal.throwIfAborted()
  await backUp(path)
  signal.throwIfAborted()
  const key = `save ${doc.id}`
  const stop = () => void velm.stopRequest(key)
  signal.addEventListener('abort', stop)
  try {
    await velm.writeFile(path, file, { replaces: replaced, key })
  } catch (failure) {
    // If another program has written it meanwhile, the next save asks.
    if (path === doc.path) knownFiles.set(doc, replaced ?? NO_FILE)
    throw failure
  } finally {
    signal.removeEventListener('abort', stop)
  }
  const facts = await factsOf(path)
  // Cancel may have come a moment too late.
  if (path === doc.path || !signal.aborted) knownFiles.set(doc, facts)
  signal.throwIfAborted()
  if (doc.closed) return
  const kept = bytes && doc.keepBytes(bytes) ? bytes : null
  doc.savedAs(kept, protection, file)
  doc.savedVer = edits
  if (bytes && !kept) freeBytes(bytes)
  doc.setFile(path)
  if (doc.dirty) doc.savedOn(date)
  // What was changed since the bytes were taken isn't in the file.
  if (doc.edits === edits) doc.dirty = false
  typingSaved(doc, typed)
  // A copy may have what was done since. But it may also tell what the file no longer does.
  void (isUnsaved(doc) ? renewRecoveryCopy(doc) : clearRecovery(doc))
  doc.touch()
  await doc.inTurn(async () => doc.forgetStepsIfFinal())
}

/**
 * Writes a file that signing has made of the document, which goes on as that file. `replaced` is the file
 * that was there when signing began. Answers whether the document's own file told more before.
 */
export async function saveSigned(
  doc: Doc,
  bytes: Uint8Array,
  path: string,
  replaced: FileStat | null
): Promise<boolean> {
  await mustBeFree(path, doc)
  const { hasSecretsOnDisk } = doc
  await doc.inTurn(async () => {
    await backUp(path)
    let facts: Promise<FileStat | null> | undefined
    await doc.startOver(bytes, doc.protection, async opened => {
      await velm.writeFile(path, provenBy(bytes, opened), { replaces: replaced })
      facts = factsOf(path)
    })
    knownFiles.set(doc, (await facts) ?? null)
    doc.setFile(path)
    doc.dirty = false
    void clearRecovery(doc)
    doc.touch()
  })
  void addToRecent(doc)
  return hasSecretsOnDisk
}

/** Writes the document as it is now, or a rewritten one, to another file; the document goes on with its own. */
export async function writeCopy(
  doc: Doc,
  path: string,
  rewrite?: () => Promise<Uint8Array>
): Promise<void> {
  await mustBeFree(path)
  if (rewrite) {
    await endWhatCanBe(doc)
    await velm.writeFile(path, await sealed(doc, await doc.inTurn(rewrite), true))
    return
  }
  await storeTyping(doc)
  const { file, end } = await doc.inTurn(() => takeFile(doc, new Date()))
  await velm.writeFile(path, file).finally(end)
}
