// Moving a document to another window: the one it leaves hands it over, the new one opens it. Until it has
// opened there, it stays where it was.
import type { MovedDocument } from '../../../host/contract'
import { app } from '../app'
import type { Doc } from '../document/doc'
import type { CertLock } from '../document/protection'
import { lossOf, tryToEndTyping } from '../document/typing'
import { calledOffBy, type Job, runJob } from '../job'
import { fileBytes } from '../util'
import { velm } from '../velm'
import { knownFiles } from './file-facts'
import { saveRecoveryCopy } from './recovery'
import { takeFile } from './taken-file'
import { noteTempFile, tempFilesOf } from './traces'

/** How the new window tells the old one that it has the document, or couldn't open it. */
interface Arrival {
  file: string
  hasOpened: boolean
}

const openChannel = () => new BroadcastChannel('moved documents')

/** `at` is the screen point where the document's tab was dropped. */
export async function moveToNewWindow(doc: Doc, at?: { x: number; y: number }): Promise<void> {
  const unstored = await tryToEndTyping(doc)
  if (
    unstored.size &&
    !(await app.confirm(`Move ${doc.name}?`, lossOf(unstored), 'Move', 'Cancel', true))
  )
    return
  for (const typing of unstored.keys()) await typing.giveUp()
  const hasMoved = await runJob(`Moving ${doc.name} to a new window`, async job => {
    // What was typed last is on its way into the document.
    await doc.inTurn(async () => {})
    const { edits } = doc
    const moved = await packed(doc)
    const hasOpened = await arrivalOf(moved.file, job, () => velm.newWindow([moved], at))
    // The busy box keeps the user from changing it meanwhile, but work that had begun may have.
    return hasOpened && doc.edits === edits
  })
  if (!hasMoved) return
  const { closedPaths } = app
  await app.closeDoc(doc, false)
  // It isn't closed, only elsewhere.
  app.closedPaths = closedPaths
}

async function packed(doc: Doc): Promise<MovedDocument> {
  const { path, name, view, hasSecretsOnDisk } = doc
  const { password, lock } = doc.protection
  const isSaved = path !== null && !doc.dirty
  const copy = async () => {
    const { file, end } = await doc.inTurn(() => takeFile(doc))
    return noteTempFile(doc, velm.tempFile(name, file).finally(end))
  }
  return {
    file: isSaved ? path : await copy(),
    path,
    name,
    dirty: !isSaved,
    page: view.page,
    view: { ...view },
    key: lock ? keyFrom(lock) : password,
    known: knownFiles.get(doc),
    hasSecretsOnDisk,
    tempFiles: await tempFilesOf(doc)
  }
}

/** Without the signed file, which the new window finds in the copy. */
const keyFrom = ({ seed, envelopes, perms, isOwn }: CertLock) => ({ seed, envelopes, perms, isOwn })

/** Whether the document has opened in the window that `send` makes. */
async function arrivalOf(file: string, job: Job, send: () => Promise<unknown>): Promise<boolean> {
  const channel = openChannel()
  let stop = () => {}
  const arrived = new Promise<boolean>((resolve, reject) => {
    stop = () => reject(job.signal.reason)
    channel.onmessage = ({ data }: MessageEvent<Arrival>) => {
      if (data.file === file) resolve(data.hasOpened)
    }
  })
  try {
    return await calledOffBy(
      job,
      () => stop(),
      async () => {
        await Promise.race([send(), arrived])
        return arrived
      }
    )
  } finally {
    channel.close()
  }
}

/** Opens a document that another window handed over. */
export async function openMovedDoc(moved: MovedDocument): Promise<void> {
  let hasOpened = false
  try {
    hasOpened = await open(moved)
  } finally {
    const channel = openChannel()
    channel.postMessage({ file: moved.file, hasOpened } satisfies Arrival)
    channel.close()
  }
}

async function open({ file, path, name, dirty, page, ...more }: MovedDocument): Promise<boolean> {
  const markUnsaved = (doc: Doc) => {
    doc.wentAheadOf(doc.saved, more.hasSecretsOnDisk)
    // Another program may have changed the file since it was opened over there.
    if (more.known) knownFiles.set(doc, more.known)
  }
  const unsaved = dirty ? { markUnsaved } : undefined
  const doc = await app.openBytes(await fileBytes(file), name, path, more.key, unsaved)
  if (!doc) return false
  for (const path of more.tempFiles ?? []) void noteTempFile(doc, Promise.resolve(path))
  Object.assign(doc.view, more.view)
  if (page) doc.goTo({ page })
  doc.touch()
  if (file === path) return true
  // The handed-over file is the only copy of its changes until there is another.
  if (dirty) await saveRecoveryCopy(doc)
  await velm.deleteFile(file).catch(() => {})
  return true
}
