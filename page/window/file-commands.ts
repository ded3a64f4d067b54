// Commands that open, save and close documents, and the everyday editing commands.

import { app } from '../core/app'
import { defs } from '../core/commands'
import type { Doc } from '../core/document/doc'
import { warmEngine } from '../core/document/engine-client'
import { mustAllow } from '../core/document/permissions'
import { keyOf } from '../core/document/protection'
import { isUnsaved, tellSaved } from '../core/document/typing'
import { newBlank } from '../core/files/blank'
import { OPEN_FILTERS, PDF_FILTER } from '../core/files/filters'
import { pdfFileName } from '../core/files/results'
import { saveDoc, writeCopy } from '../core/files/saving'
import { attempt } from '../core/job'
import { keepCopy } from '../core/own-copy'
import { basename, dirname, fileBytes, joinPath, stripExt } from '../core/util'
import { velm } from '../core/velm'
import { selectedText } from '../viewer/tools/text-selection'

/**
 * Registers the commands for files, tabs and everyday editing through `defs`, once, when the
 * module is loaded. The functions above that table hold the flows with several steps, and the
 * short commands call `app`, `velm` or the document directly. A command takes its target from
 * `app.doc` at the moment it runs and hands that document on, so the longer flows keep working on
 * the same one while a dialog is open. Saving runs through `saveDoc`, whose false answer stops
 * whatever was to follow it.
 */
async function openDialog(): Promise<void> {
  // It is ready when the user has found the file.
  warmEngine()
  const paths = await velm.openDialog({
    title: 'Open',
    // What belongs together mostly lies together.
    defaultPath: app.doc?.path ? dirname(app.doc.path) : undefined,
    multi: true,
    filters: OPEN_FILTERS
  })
  // One file after the other, so the tabs come in the order of the list. An empty list opens
  // nothing.
  for (const path of paths) {
    try {
      await app.openPath(path)
    } catch (error) {
      // The other files still open.
      app.error(error, `Vellumora could not open ${basename(path)}.`)
    }
  }
}

/** False when the user cancelled or the document could not be saved. */
async function saveAs(doc: Doc): Promise<boolean> {
  // A document that has a file is offered that file again. One without is offered its name with a
  // PDF ending, as "Plan.pdf" for "Plan.docx".
  const path = await velm.saveDialog({
    title: 'Save As',
    defaultPath: doc.path ?? `${stripExt(doc.name)}.pdf`,
    filters: PDF_FILTER
  })
  return path ? saveDoc(doc, path) : false
}

export async function saveCopy(doc: Doc): Promise<void> {
  const path = await velm.saveDialog({
    title: 'Save a Copy',
    defaultPath: `${stripExt(doc.path ?? doc.name)} (copy).pdf`,
    filters: PDF_FILTER
  })
  // Without a path nothing is written and no message appears. A copy that fails throws in the next
  // step, before it could be reported as saved.
  if (!path) return
  await writeCopy(doc, path)
  tellSaved(doc, `Saved a copy as ${basename(path)}`)
}

export async function renameFile(doc: Doc): Promise<void> {
  const from = doc.path
  if (!from) return
  // The prompt shows "Plan" for "Plan.pdf", and `pdfFileName` makes a file name of the answer
  // again.
  const shown = basename(from).replace(/\.pdf$/i, '')
  const answer = await app.prompt('Rename file', 'New name', shown)
  if (!answer?.trim()) return
  const name = pdfFileName(answer)
  // This has to come before the look at the disk: the document's own file would be found there and
  // reported as a clash.
  if (name === basename(from)) return
  const to = joinPath(dirname(from), name)
  if (await velm.exists(to)) {
    app.toast(`There is already a file called ${name} in that folder.`, 'error')
    return
  }
  if (doc.dirty) {
    const save = await app.confirm(
      'Save first?',
      'The changes will be saved, then the file renamed.',
      'Save and rename',
      'Cancel',
      false,
      'rename-save'
    )
    // Saving comes before the renaming, while the document still points to its old path. If the
    // user cancels or the save answers false, the file keeps its name.
    if (!save || !(await saveDoc(doc))) return
  }
  await velm.renameFile(from, to)
  // Only after the disk has done its part. When the renaming throws, the document still points to
  // the old path, where its file still is.
  doc.setFile(to)
  doc.touch()
  app.toast(`Renamed to ${name}.`, 'ok')
  // The file has its new name whatever becomes of the list.
  await Promise.allSettled([velm.removeRecent(from), velm.addRecent(to, { pages: doc.count })])
  // Read after both changes to the list have ended, well or not, so that the window shows what the
  // list really holds now.
  app.recent = await velm.recent()
}

/** Opens the file as it was last saved in place of the document. */
export async function revert(doc: Doc): Promise<void> {
  const { path, name } = doc
  if (!path) return
  // With nothing unsaved there is nothing to lose, so the file is read again without a question.
  if (isUnsaved(doc)) {
    const question = `Throw away the changes you made to ${name} since it was last saved?`
    if (!(await app.confirm('Revert to saved?', question, 'Revert', 'Cancel', true))) return
  }
  // A copy of its own, taken before the old document is closed, to give the reopened one the same
  // view.
  const view = { ...doc.view }
  // Opened first: if the file is damaged or gone by now, the document stays.
  const key = keyOf(doc.saved.protection)
  // The key comes from the protection in the saved state, because these bytes are the file on disk
  // and not the document as it is now.
  const saved = await app.openBytes(await fileBytes(path), basename(path), path, key)
  if (!saved) return
  // For a moment both documents are open. Closing the old one first would leave the user with
  // neither if the file could not be opened.
  await app.closeDoc(doc, false)
  saved.view = view
  saved.goTo({ page: view.page })
}

/**
 * Loaded at the first copy or paste. Later calls get the same module.
 */
const commentClipboard = () => import('../comments/clipboard')

async function copy(doc: Doc): Promise<void> {
  const { copyComments } = await commentClipboard()
  const text = await selectedText(doc)
  // Selected text goes before comments, which are tried when there is no text. If there are none
  // either, nothing is said.
  if (text) {
    // Stands before the clipboard is written, so a refusal leaves its contents as they were.
    mustAllow(doc, 'copy')
    await velm.writeClipboard({ text })
    await keepCopy(() => null)
    app.toast('Copied the selected text.', 'ok', undefined, 1800)
  } else if (await copyComments(doc))
    app.toast('Copied the comment. Paste it with Ctrl+V.', 'ok', undefined, 1800)
}

async function selectPageText(doc: Doc): Promise<void> {
  const { page } = doc.view
  const { n } = await doc.text(page)
  // Covers the page in view from 0 to n. Text on other pages is not selected.
  doc.sel = { kind: 'text', page, start: 0, end: n }
  doc.touch()
}

function switchDoc(step: 1 | -1): void {
  // The length is added because the remainder of a negative number is negative in JavaScript. With
  // three documents, going back from 0 gives (0 - 1 + 3) % 3 = 2, and going on from 2 gives 6 % 3
  // = 0 rather than 3.
  app.setActive((app.active + step + app.docs.length) % app.docs.length)
}

/**
 * Asked also while no document is open, hence the question marks.
 */
const hasPath = () => !!app.doc?.path
const severalDocs = () => app.docs.length > 1

// The commands that read `app.doc!` leave out `needsDoc: false`. A new command that sets it must
// not count on a document.
defs([
  {
    id: 'new',
    label: 'Blank PDF',
    icon: 'file-plus',
    tab: 'File',
    tip: 'Start a new PDF with one blank page.',
    keys: 'Ctrl+N',
    needsDoc: false,
    run: () => newBlank()
  },
  {
    id: 'open',
    label: 'Open',
    icon: 'folder-open',
    tab: 'File',
    tip: 'Open a PDF, or a picture, text or Office file to turn into a PDF.',
    keys: 'Ctrl+O',
    needsDoc: false,
    run: openDialog
  },
  {
    id: 'save',
    label: 'Save',
    icon: 'save',
    tab: 'File',
    keys: 'Ctrl+S',
    run: () => saveDoc(app.doc!)
  },
  {
    id: 'save-as',
    label: 'Save As',
    icon: 'file-down',
    tab: 'File',
    keys: 'Ctrl+Shift+S, F12',
    run: () => saveAs(app.doc!)
  },
  {
    id: 'email',
    label: 'Email',
    icon: 'mail',
    tab: 'File',
    tip: 'Send this PDF in an email.',
    kw: 'mail send share attach outlook',
    run: async () => (await import('../core/files/mail')).emailDoc(app.doc!)
  },
  {
    id: 'save-copy',
    label: 'Save a copy',
    icon: 'copy-plus',
    tab: 'File',
    run: () => saveCopy(app.doc!)
  },
  {
    id: 'save-all',
    label: 'Save all',
    icon: 'save',
    tab: 'File',
    needsDoc: false,
    run: async () => {
      // Splits the unsaved documents in two lists: first those that have a path, then those that
      // have none.
      const [placed, unplaced] = [true, false].map(has =>
        app.docs.filter(doc => isUnsaved(doc) && !!doc.path === has)
      )
      // A disk that doesn't answer keeps no other document from being saved.
      const saved = Promise.all(placed!.map(doc => saveDoc(doc)))
      // One at a time, while the saves started above go on side by side.
      for (const doc of unplaced!) await saveDoc(doc)
      // The command ends when the slowest of them is done, and a save among them that throws is
      // reported from here.
      await saved
    },
    enabled: () => app.docs.some(isUnsaved)
  },
  {
    id: 'close',
    label: 'Close',
    icon: 'x',
    tab: 'File',
    keys: 'Ctrl+W, Ctrl+F4',
    run: () => app.closeDoc(app.doc!)
  },
  {
    id: 'close-all',
    label: 'Close all',
    icon: 'x',
    tab: 'File',
    keys: 'Ctrl+Shift+W',
    needsDoc: false,
    run: async () => {
      // Goes through a copy of the list, since closing takes documents out of it. The first
      // document that stays open ends the loop and keeps the rest open too.
      for (const doc of [...app.docs]) if (!(await app.closeDoc(doc))) break
    }
  },
  {
    id: 'reopen-closed',
    label: 'Reopen closed tab',
    icon: 'rotate-ccw',
    tab: 'File',
    tip: 'Open again the document you closed last.',
    needsDoc: false,
    run: () => {
      // The path leaves the list even if the file can't be opened, so the next call goes on to the
      // one before it. `enabled` keeps an empty list from getting here.
      const path = app.closedPaths.pop()!
      return attempt(() => app.openPath(path), `Vellumora could not open ${basename(path)}.`)
    },
    enabled: () => app.closedPaths.length > 0
  },
  {
    id: 'rename-file',
    label: 'Rename file…',
    icon: 'pencil',
    tab: 'File',
    tip: 'Give the file on disk a new name.',
    run: () => renameFile(app.doc!),
    enabled: hasPath
  },
  {
    id: 'revert',
    label: 'Revert to saved',
    icon: 'refresh-cw',
    tab: 'File',
    run: () => revert(app.doc!),
    enabled: hasPath
  },
  {
    id: 'show-folder',
    label: 'Show in folder',
    icon: 'folder',
    tab: 'File',
    run: () => velm.showInFolder(app.doc!.path!),
    enabled: hasPath
  },
  {
    id: 'next-doc',
    label: 'Next document',
    icon: 'chevron-right',
    tab: 'View',
    keys: 'Ctrl+Tab',
    repeats: true,
    needsDoc: false,
    run: () => switchDoc(1),
    enabled: severalDocs
  },
  {
    id: 'prev-doc',
    label: 'Previous document',
    icon: 'chevron-left',
    tab: 'View',
    keys: 'Ctrl+Shift+Tab',
    repeats: true,
    needsDoc: false,
    run: () => switchDoc(-1),
    enabled: severalDocs
  },
  {
    id: 'undo',
    label: 'Undo',
    icon: 'undo-2',
    tab: 'Home',
    keys: 'Ctrl+Z',
    repeats: true,
    run: () => app.doc!.undo(),
    enabled: () => app.doc?.canUndo
  },
  {
    id: 'redo',
    label: 'Redo',
    icon: 'redo-2',
    tab: 'Home',
    keys: 'Ctrl+Y, Ctrl+Shift+Z',
    repeats: true,
    run: () => app.doc!.redo(),
    enabled: () => app.doc?.canRedo
  },
  {
    id: 'copy',
    label: 'Copy',
    icon: 'copy',
    tab: 'Home',
    tip: 'Copy the selected text.',
    keys: 'Ctrl+C',
    run: () => copy(app.doc!),
    enabled: () => app.doc?.sel?.kind === 'text' || app.doc?.sel?.kind === 'annots'
  },
  {
    id: 'paste',
    label: 'Paste',
    icon: 'clipboard-paste',
    tab: 'Home',
    tip: 'Paste a copied comment, or a picture or text from the clipboard as a new comment.',
    keys: 'Ctrl+V',
    filePages: 'edit',
    run: async () => (await commentClipboard()).paste(app.doc!)
  },
  {
    id: 'select-all',
    label: 'Select all text',
    icon: 'text-cursor',
    tab: 'Home',
    keys: 'Ctrl+A',
    run: () => selectPageText(app.doc!)
  },
  {
    id: 'deselect',
    label: 'Clear selection',
    icon: 'x',
    tab: 'Home',
    run: () => {
      app.doc!.sel = null
      app.doc!.touch()
    }
  }
])
