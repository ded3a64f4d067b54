// Opening page text for editing, and ending the edit: committed as one undo step, or cancelled.
import { DEFAULT_LEAD } from '../../../common/text-metrics'
import { app } from '../../core/app'
import { Doc } from '../../core/document/doc'
import { mayLoseSignatures } from '../../core/document/permissions'
import { stopTypingAhead, typingAhead } from '../../core/document/type-ahead'
import { setPageEditor } from '../../core/document/typing'
import { cancelled } from '../../core/errors'
import { clearRecovery } from '../../core/files/recovery'
import { attempt } from '../../core/job'
import { setTool, TOOLS } from '../../viewer/tools/tools'
import { type ContentBlock, pageBlocks } from '../blocks/blocks'
import { ALIGN } from '../blocks/paragraphs'
import { STD_FAMS } from '../blocks/standard-fonts'
import { changeSel } from '../tool/selection'
import { editState, redraw, takeLook } from '../tool/state'
import { withMarksOnWords } from './marked-words'
import { noteMissingLooks } from './missing-looks'
import { noteOverrun } from './overrun'
import { readForEditor } from './own-fonts'
import { runText, sameLook } from './rich-runs'
import {
  blockRuns,
  changeBlock,
  changeFromEdit,
  findAgain,
  noteSubstitution,
  setBlockText,
  specFromEdit
} from './set-text'
import { keepBreaks, refocus, syncRich } from './surface'
import { editFromBlock, layoutKey, OWN_FONTS, runsOf, type TextEdit } from './text-edit'

setPageEditor({
  commit: commitEdit,
  hasTyping: doc => editState.editing?.doc === doc && hasChanged(editState.editing),
  addTyping,
  saved(edits) {
    editState.editing!.savedAt = edits
  },
  recovered(doc) {
    // The page has its text now; finishing the edit would set it a second time.
    if (editState.editing?.doc === doc && editState.editing.copied) editState.editing = null
  }
})

/** Sets the open edit's text in a scratch copy of the document, so that the editor can stay open. */
async function addTyping(doc: Doc, file: Uint8Array, asks = false): Promise<Uint8Array> {
  const edit = editState.editing!
  const scratch = new Doc()
  edit.copied = false
  try {
    await scratch.open(file, doc.protection.password)
    await writeEdit(scratch, { ...edit })
    if (asks && !(await mayLoseSignatures(doc, scratch)))
      throw cancelled('Not saved: the file is signed.')
    const typed = await scratch.saveBytes()
    edit.copied = true
    return typed
  } finally {
    scratch.dispose()
  }
}

/** Runs what opens an editor. The keys that are pressed before it is there go into its text. */
export async function openEditor(open: () => Promise<void>): Promise<void> {
  await typingAhead(open)
  if (!editState.editing) stopTypingAhead()
}

/** Opens a text block: straight text in the editor, with the caret near `caret`; turned text in a prompt. */
export function openText(
  doc: Doc,
  page: number,
  block: ContentBlock,
  caret?: TextEdit['caret']
): Promise<void> {
  return block.fixed ? rewordTurned(doc, page, block) : beginEdit(doc, page, block, caret)
}

async function beginEdit(
  doc: Doc,
  page: number,
  block: ContentBlock,
  caret?: TextEdit['caret']
): Promise<void> {
  const [{ objs, ver }, { runs, breaks, ownFonts }] = await Promise.all([
    pageBlocks(doc, page),
    readForEditor(doc, page, block)
  ])
  // Before anything is typed in vain.
  await doc.mustEdit()
  if (editState.editing || doc !== app.doc || ver !== doc.pageVer[page] || app.ui.tool !== 'edit')
    return
  const edit: TextEdit = {
    ...editFromBlock(doc, page, block, runs),
    caret,
    objects: objs,
    ownFonts
  }
  edit.lines = { key: layoutKey(edit), breaks }
  editState.editing = edit
  editState.page = page
  editState.hot = ''
  takeLook(block)
  await showBlock(edit, false)
}

/** Hides the edited block's objects behind the editor, or shows them again. */
async function showBlock({ doc, page, block }: TextEdit, shown: boolean): Promise<void> {
  redraw(doc)
  if (!block || doc.closed) return
  // The editor doesn't show drawn bullets.
  const bullets = block.lines.map(line => line.bullet)
  const ks = block.ks.filter(k => !bullets.includes(k))
  await doc.engine.call('setObjectsActive', doc.id, page, ks, shown)
  doc.invalidate([page])
}

export async function startNewText(
  doc: Doc,
  page: number,
  x: number,
  y: number,
  width = 0
): Promise<void> {
  await doc.mustEdit()
  const { family, align, size } = editState.style
  editState.editing = {
    ...editState.style,
    doc,
    page,
    block: null,
    box: { x, y, w: width || 60, h: DEFAULT_LEAD * size },
    text: '',
    family: family === OWN_FONTS ? STD_FAMS[0] : family,
    align: align === ALIGN.justify ? ALIGN.left : align,
    lead: DEFAULT_LEAD,
    isNew: true,
    wrapW: width || Math.max(60, doc.pages[page].w - x - 18),
    grow: !width,
    touched: {},
    original: []
  }
  editState.sel = null
  redraw(doc)
}

export async function cancelEdit(): Promise<void> {
  const edit = editState.editing
  if (!edit || edit.ending) return
  const isTyped = !edit.doc.closed && hasChanged(edit)
  editState.editing = null
  await showBlock(edit, true)
  if (isTyped)
    app.toast('What you typed was left out.', 'info', {
      label: 'Keep it',
      run: () => attempt(() => resume(edit))
    })
  if (edit.doc.closed) return
  // The file has what was just thrown away.
  if (edit.savedAt !== undefined) edit.doc.dirty = true
  if (!edit.copied) return
  // The recovery copy has it.
  edit.doc.edits++
  if (!edit.doc.dirty) await clearRecovery(edit.doc)
}

/** Commits a cancelled edit after all. */
async function resume(edit: TextEdit): Promise<void> {
  await commitEdit()
  if (edit.doc.closed) return
  editState.editing = edit
  edit.ending = finish(edit)
  await edit.ending
}

/** Sets the text on the page. When that fails, the edit stays open with everything that was typed. */
export function commitEdit(): Promise<void> {
  const edit = editState.editing
  if (!edit) return Promise.resolve()
  // Whoever started the commit shows its failure.
  if (edit.ending) return edit.ending.catch(() => Promise.reject(cancelled()))
  const isSaved = edit.savedAt === edit.doc.edits
  syncRich(edit)
  if (isSaved) edit.savedAt = edit.doc.edits
  if (edit.doc.closed || !hasChanged(edit)) return cancelEdit()
  keepBreaks(edit)
  edit.ending = finish(edit)
  return edit.ending
}

function hasChanged(edit: TextEdit): boolean {
  if (edit.isNew) return edit.text.trim() !== ''
  if (Object.keys(edit.touched).length || edit.text !== runText(edit.original)) return true
  const [now, before] = [runsOf(edit), edit.original].map(runs =>
    runs.flatMap(run => Array.from(run.text, () => run))
  )
  return Array.from(edit.text).some((char, i) => char !== '\n' && !sameLook(now[i], before[i]))
}

/** Returns the words for which a similar font had to stand in. */
async function writeEdit(doc: Doc, edit: TextEdit): Promise<string[]> {
  const { page, block } = edit
  const { engine, id } = doc
  if (!block) {
    await engine.call('typeset', id, page, await specFromEdit(doc, edit))
    return []
  }
  await engine.call('setObjectsActive', id, page, block.ks, true)
  // An undo, or another tool, may have changed the page while the editor was open.
  const current = findAgain(block, edit.objects!, await engine.call('objects', id, page))
  if (edit.text.trim())
    return withMarksOnWords(doc, [page], () =>
      changeBlock(doc, page, current, changeFromEdit(edit), edit.family)
    )
  await engine.call('deleteObjects', id, page, current.ks)
  return []
}

async function finish(edit: TextEdit): Promise<void> {
  const { doc, page, block } = edit
  const isSaved = edit.savedAt === doc.edits && !doc.dirty
  let before = edit.objects ?? []
  const write = async () => {
    if (!block) before = (await pageBlocks(doc, page)).objs
    return writeEdit(doc, edit)
  }
  try {
    const label = !block ? 'Add text' : edit.text.trim() ? 'Edit text' : 'Delete text'
    noteSubstitution(await doc.change(label, write, [page]))
    // The file has the very text already, unless another change came in between.
    if (isSaved && doc.edits === edit.savedAt! + 1) doc.dirty = false
    editState.editing = null
    editState.sel = null
    redraw(doc)
  } catch (failure) {
    edit.ending = undefined
    await reopen(edit)
    throw failure
  }
  await noteOverrun(doc, page, before, edit.isNew)
  noteMissingLooks(runsOf(edit), edit.original, (await pageBlocks(doc, page)).objs)
}

async function reopen(edit: TextEdit): Promise<void> {
  if (edit.doc.closed) {
    editState.editing = null
    return
  }
  // The commit may have come from leaving the tool or the document.
  if (app.doc !== edit.doc) app.setActive(app.docs.indexOf(edit.doc))
  if (!TOOLS.get(app.ui.tool)?.bar) setTool(edit.block ? 'edit' : 'add-text')
  await showBlock(edit, false)
  refocus(edit)
}

async function rewordTurned(doc: Doc, page: number, block: ContentBlock): Promise<void> {
  const before = runText(await blockRuns(doc, page, block))
  const words = await app.prompt('Change turned text', 'Words', before, { ok: 'Change' })
  if (typeof words !== 'string' || words === before) return
  editState.page = page
  editState.sel = block
  const write = async () => {
    if (words.trim()) noteSubstitution(await setBlockText(doc, page, block, words))
    else await doc.engine.call('deleteObjects', doc.id, page, block.ks)
  }
  await changeSel(doc, 'Change turned text', write, null)
}
