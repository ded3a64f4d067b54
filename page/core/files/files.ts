// Opening and closing documents. Every way a file comes in ends in `openPath` or `openBytes`.
import type { FilePlace } from '../../../common/file-place'
import type { FileStat } from '../../../host/contract'
import { app } from '../app'
import { Doc } from '../document/doc'
import { EngineError, warmEngine } from '../document/engine-client'
import type { FileKey } from '../document/protection'
import { endTyping, isUnsaved, lossOf, tryToEndTyping } from '../document/typing'
import { cancelled, isQuiet, Refusal } from '../errors'
import { freeBytes } from '../free-bytes'
import type { AnswerTo } from '../hook'
import { droppedBy, runJob } from '../job'
import { basename, clamp, fileBytes } from '../util'
import { velm } from '../velm'
import { factsOf, findOpen, knownFiles } from './file-facts'
import { createFromFiles, docOpened, drawEarly, isCertLocked, openForMe } from './hooks'
import { addToRecent } from './recent'
import { clearRecovery, offerLastCopy } from './recovery'
import { isSoon, SOON_MS, saveDoc, saveUnderWay, secretsDropped } from './saving'
import './traces'

const MAX_VIEWS = 200
const MAX_CLOSED_PATHS = 20
/** When the opened document has had the processor for itself for a while. */
const NEXT_ENGINE_AFTER_MS = 1000
/** Pages that are read before a document shows. */
const FIRST_PAGES = 100
/** The same while the file is still arriving, when each may cost a request. */
const FIRST_FETCHED_PAGES = 5

/** PDFium counts a file's bytes in 32 bits. */
const MOST_BYTES = 2 ** 32

/** The side pane that a file asks for, by its page mode. */
const PANE_OF_MODE: Record<number, string> = { 1: 'bookmarks', 2: 'thumbs', 5: 'attachments' }

/** Work under way, by what it works on: who asks for the same again gets the first one's answer. */
class Running<Key, Result> {
  readonly #jobs = new Map<Key, Promise<Result>>()

  get keys(): Key[] {
    return [...this.#jobs.keys()]
  }

  run(key: Key, job: () => Promise<Result>): Promise<Result> {
    const running = this.#jobs.get(key)
    if (running) return running
    const started = job().finally(() => this.#jobs.delete(key))
    this.#jobs.set(key, started)
    return started
  }
}

const opening = new Running<string, Doc | null>()
const closing = new Running<Doc | 'window', boolean>()

/** Whether the bytes begin like a PDF; some have other things before their header. */
export function looksLikePdf(bytes: Uint8Array): boolean {
  return new TextDecoder('latin1').decode(bytes.subarray(0, 1024)).includes('%PDF-')
}

const openPath: AnswerTo<typeof app.openPath> = (path, { password } = {}) =>
  opening.run(path, async () => {
    const open = await findOpen(path)
    if (open) {
      app.setActive(app.docs.indexOf(open))
      return open
    }
    // It starts while the file is read.
    warmEngine()
    const early = app.cli ? undefined : await openEarly(path, password)
    if (early !== undefined) return early
    // Before it is read: what another program writes meanwhile is newer than what shows.
    const file = factsOf(path)
    const bytes = await readShown(path)
    if (!/\.pdf$/i.test(path) && !looksLikePdf(bytes)) return createFromFiles([path])
    const doc = await openBytes(bytes, basename(path), path, password, { file })
    if (!doc?.saved.bytes) freeBytes(bytes)
    return doc
  })

/**
 * Opens a large file before all of it is read. Null when the user cancelled, undefined for a file that has to
 * be read first.
 */
async function openEarly(path: string, password?: string): Promise<Doc | null | undefined> {
  const place = /\.pdf$/i.test(path) ? await velm.openParts(path).catch(() => null) : null
  if (!place) return undefined
  // Reading all of it first would only take long.
  if (place.size >= MOST_BYTES) {
    velm.closeParts(place.address).catch(() => {})
    throw new Refusal(`${basename(path)} is larger than 4 GB. Vellumora can't open such files.`)
  }
  const doc = new Doc()
  doc.name = basename(path)
  const file = factsOf(path)
  let early: null | undefined = null
  try {
    if (await openHere(doc, place, password)) return await present(doc, path, file)
    doc.dispose()
  } catch (failure) {
    // Somebody works on it already, and that work is nowhere else.
    if (isUnsaved(doc)) {
      app.error(failure, `Vellumora could not read all of ${doc.name}.`)
      return doc
    }
    // It is damaged, locked for some people, or another one by now: reading all of it tells.
    if (app.docs.includes(doc)) await app.closeDoc(doc, false)
    else doc.dispose()
    early = undefined
  }
  // A document that has opened does so when it closes.
  velm.closeParts(place.address).catch(() => {})
  return early
}

/** Reads a file, and shows so from the start. A server may take long, or never answer. */
function readShown(path: string): Promise<Uint8Array> {
  return runJob(`Opening ${basename(path)}`, ({ signal }) => {
    const stopped = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason))
    })
    return Promise.race([fileBytes(path), stopped])
  })
}

interface Opening {
  file?: Promise<FileStat | null> | null
  markUnsaved?(doc: Doc): void
}

async function openBytes(
  bytes: Uint8Array,
  name: string,
  path: string | null = null,
  key?: FileKey,
  { file = path ? factsOf(path) : null, markUnsaved }: Opening = {}
): Promise<Doc | null> {
  const doc = new Doc()
  doc.name = name
  try {
    const opened = await openHere(doc, bytes, key)
    if (!opened) {
      doc.dispose()
      return null
    }
  } catch (failure) {
    // Damage that ends the engine shows as its last words, which tell the user nothing.
    const died = doc.engine.dead
    if (died) velm.log('engine', `stopped opening ${name}: ${failure}`).catch(() => {})
    doc.dispose()
    app.error(
      died ? new Error('The file is damaged, and the PDF engine stopped on it.') : failure,
      `Vellumora could not open ${name}.`
    )
    return null
  }
  try {
    return await present(doc, path, file, markUnsaved)
  } catch (failure) {
    const keeps = isUnsaved(doc)
    if (!keeps) await app.closeDoc(doc, false)
    app.error(failure, `Vellumora could not open ${name}.`)
    return keeps ? doc : null
  }
}

/** Shows a document that has opened, and reads what it was opened without. Fails when its damage shows only then. */
async function present(
  doc: Doc,
  path: string | null,
  file: Opening['file'],
  markUnsaved?: Opening['markUnsaved']
): Promise<Doc> {
  doc.setFile(path)
  markUnsaved?.(doc)
  file?.then(facts => knownFiles.has(doc) || knownFiles.set(doc, facts))
  applyDefaultView(doc)
  docOpened(doc)
  const drawn = app.cli ? null : drawEarly(doc)
  app.attach(doc)
  const pane = PANE_OF_MODE[doc.info!.pageMode]
  if (pane) app.ui.leftPane = pane
  // Starting an engine takes longer than opening most files, so the next document finds one ready.
  if (!app.cli) setTimeout(warmEngine, NEXT_ENGINE_AFTER_MS)
  if (path && !app.cli) await addToRecent(doc)
  if (!doc.unread && !doc.engine.arrival) return doc
  await drawn
  try {
    await doc.readPages()
  } catch (failure) {
    // A document that was closed meanwhile needs none, and one whose engine stopped is opened anew.
    if (!doc.closed && !doc.engine.dead) throw failure
  }
  return doc
}

/** Opens the file in the document, asking for what unlocks it. False when the user cancelled. */
async function openHere(
  doc: Doc,
  file: Uint8Array | FilePlace,
  known: FileKey = '',
  isSealed = file instanceof Uint8Array && isCertLocked(file)
): Promise<boolean> {
  const bytes = file instanceof Uint8Array ? file : null
  const plain = bytes && isSealed ? await openForMe(bytes, doc.name, known) : { bytes: file }
  if (!plain) return false
  const lock = 'lock' in plain ? plain.lock : undefined
  const firstPages = bytes ? FIRST_PAGES : FIRST_FETCHED_PAGES
  for (let typed: string | null = typeof known === 'string' ? known : ''; typed !== null; ) {
    const tried: string = typed
    try {
      // The engine of a document that wasn't opened ends, whatever the file keeps it busy with.
      await runJob(`Opening ${doc.name}`, job =>
        droppedBy(
          job,
          () => {},
          () => doc.open(plain.bytes, lock ?? tried, firstPages)
        )
      )
      return true
    } catch (failure) {
      if (isQuiet(failure)) return false
      const code = failure instanceof EngineError && failure.code
      // The quick look misses an encryption dictionary in the middle of a large file.
      if (code === 'security' && bytes && !isSealed) return openHere(doc, bytes, known, true)
      if (code !== 'password') throw failure
      typed = await app.dialog<string>('password', { name: doc.name, wrong: tried !== '' })
    }
  }
  return false
}

const applyDefaultView: AnswerTo<typeof app.applyDefaultView> = doc => {
  const { restoreView, views, defaultMode, defaultZoom } = app.settings
  const remembered = doc.path && restoreView ? views[doc.path.toLowerCase()] : undefined
  if (remembered) {
    const { page, zoom, fit, mode } = remembered
    Object.assign(doc.view, { zoom, fit, mode, page: clamp(page, 0, Math.max(doc.count - 1, 0)) })
    // A document begins above its first page, where nothing has to scroll.
    if (doc.view.page) doc.goTo({ page: doc.view.page })
    return
  }
  doc.view.mode = defaultMode
  if (defaultZoom === 'width' || defaultZoom === 'page') doc.view.fit = defaultZoom
  else {
    doc.view.fit = null
    doc.view.zoom = (Number.parseInt(defaultZoom, 10) || 100) / 100
  }
}

const rememberView: AnswerTo<typeof app.rememberView> = doc => {
  if (!doc.path || !app.settings.restoreView) return
  const { page, zoom, fit, mode } = doc.view
  const views = { ...app.settings.views, [doc.path.toLowerCase()]: { page, zoom, fit, mode } }
  const newest = Object.entries(views).slice(-MAX_VIEWS)
  app.saveSettings({ views: Object.fromEntries(newest) }).catch(() => {})
}

/** Whether nothing of the document could be saved: its engine has stopped and isn't being restarted. */
async function isLost(doc: Doc): Promise<boolean> {
  return doc.engine.dead && (await doc.settled(SOON_MS)) && doc.engine.dead
}

const closeDoc: AnswerTo<typeof app.closeDoc> = (doc, ask = true) =>
  closing.run(doc, async () => {
    if (doc.closed) return true
    const lost = await isLost(doc)
    // Whoever closes without being asked has seen to it.
    const unstored = ask && !lost ? await tryToEndTyping(doc) : new Map()
    const settled = await doc.settled(SOON_MS)
    const save = saveUnderWay(doc)
    if (save && !(await isSoon(save.ended))) {
      const choice = ask ? await askAboutSave(doc) : 1
      if (choice === 2) return false
      if (choice === 0) await save.ended
      else save.control.abort(cancelled())
      ask &&= choice === 0
    }
    if (ask) await secretsDropped(doc)
    // The save may have waited for what wasn't settled before.
    const isChanged = doc.dirty || !(settled || (await doc.settled(0)))
    if (ask && !lost && (isChanged || unstored.size) && !(await mayClose(doc, isChanged, unstored)))
      return false
    rememberView(doc)
    if (doc.path) app.closedPaths = [...app.closedPaths, doc.path].slice(-MAX_CLOSED_PATHS)
    if (app.ui.side === doc.id) app.ui.side = null
    if (app.ui.reflow === doc.id) app.ui.reflow = null
    if (app.ui.split?.id === doc.id) app.ui.split = null
    // The window's own close button works while a dialog is open.
    for (const dialog of app.dialogs) if (dialog.doc === doc) app.closeDialog(dialog)
    const { dead } = doc.engine
    const index = app.docs.indexOf(doc)
    app.docs = app.docs.filter(other => other !== doc)
    doc.dispose()
    app.dropNotices(doc.id)
    const active = app.active > index ? app.active - 1 : app.active
    app.setActive(Math.min(active, app.docs.length - 1))
    // An editor that is still open has nothing left to write to, and closes.
    await endTyping(doc)
    await (dead ? offerLastCopy(doc) : clearRecovery(doc))
    return true
  })

const askAboutSave = ({ name }: Doc) =>
  app.ask(
    'Still saving',
    `${name} is still being saved. If you close it now, the file stays as it was before.`,
    ['Wait', "Don't save", 'Cancel']
  )

/**
 * Asks about unsaved changes, while the document shows, and about typing that can't be stored in it, for these
 * reasons. False keeps it open.
 */
async function mayClose(
  doc: Doc,
  isChanged: boolean,
  unstored: Awaited<ReturnType<typeof tryToEndTyping>>
): Promise<boolean> {
  const before = app.doc
  if (doc !== before) app.setActive(app.docs.indexOf(doc))
  const lost = lossOf(unstored)
  if (!isChanged) return app.confirm(`Close ${doc.name}?`, lost, 'Close', 'Cancel', true)
  const question = `Do you want to save the changes you made to ${doc.name}?`
  const choice = await app.ask(
    'Save changes?',
    unstored.size ? `${question}\n\n${lost}` : question,
    ['Save', "Don't save", 'Cancel']
  )
  if (choice === 0) for (const typing of unstored.keys()) await typing.giveUp()
  const closes = choice === 0 ? (await saveDoc(doc)) && !doc.dirty : choice === 1
  // Whoever cancels wants to see to this document.
  if (closes && before && app.docs.includes(before)) app.setActive(app.docs.indexOf(before))
  return closes
}

/** The open files, the active one last: reopening them in this order shows it. */
export function openPaths(): string[] {
  const active = app.doc?.path
  const paths = app.docs.flatMap(({ path }) => path ?? [])
  return active ? [...paths.filter(path => path !== active), active] : paths
}

/** Closes every document and then the window; the first one that stays open keeps the rest. */
export function closeWindow(): Promise<boolean> {
  return closing.run('window', async () => {
    const session = openPaths()
    const before = new Set(opening.keys)
    for (const doc of [...app.docs]) if (!(await app.closeDoc(doc))) return false
    await app.saveSettings({ session }).catch(() => {})
    // Another start of the program may have handed a file over meanwhile.
    if (app.docs.length || opening.keys.some(path => !before.has(path))) return false
    await velm.closeNow()
    return true
  })
}

app.openPath.answer(openPath)
app.openBytes.answer(openBytes)
app.applyDefaultView.answer(applyDefaultView)
app.rememberView.answer(rememberView)
app.closeDoc.answer(closeDoc)
