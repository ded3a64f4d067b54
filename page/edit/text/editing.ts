// Opening page text for editing, and ending the edit: committed as one undo step, or cancelled.
import type { PageObject } from '../../../engine/content/content-types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { onEndTyping } from '../../core/document/typing'
import { cancelled } from '../../core/errors'
import { setTool, TOOLS } from '../../viewer/tools/tools'
import { type ContentBlock, pageBlocks } from '../blocks/blocks'
import { ALIGN } from '../blocks/paragraphs'
import { STD_FAMS } from '../blocks/standard-fonts'
import { changeSel } from '../tool/selection'
import { editState, redraw, takeLook } from '../tool/state'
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
import { refocus, syncRich } from './surface'
import { DEFAULT_LEAD, editFromBlock, OWN_FONTS, runsOf, type TextEdit } from './text-edit'

/** The page's objects when the open block edit began. */
let objectsAtStart: PageObject[] = []

onEndTyping(commitEdit)

/** Opens a text block: straight text in the editor, with the caret near `caret`; turned text in a prompt. */
export function openText(
  doc: Doc,
  page: number,
  block: ContentBlock,
  caret?: TextEdit['caret']
): Promise<void> {
  return block.fixed ? rewordTurned(doc, page, block) : beginEdit(doc, page, block, caret)
}

export async function beginEdit(
  doc: Doc,
  page: number,
  block: ContentBlock,
  caret?: TextEdit['caret']
): Promise<void> {
  const [{ objs, ver }, runs] = await Promise.all([
    pageBlocks(doc, page),
    blockRuns(doc, page, block)
  ])
  if (editState.editing || doc !== app.doc || ver !== doc.pageVer[page] || app.ui.tool !== 'edit')
    return
  const edit = { ...editFromBlock(doc, page, block, runs), caret }
  objectsAtStart = objs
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
  await doc.engine.call('setObjectsActive', doc.id, page, block.ks, shown)
  doc.invalidate([page])
}

export function startNewText(doc: Doc, page: number, x: number, y: number, width = 0): void {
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
  editState.editing = null
  await showBlock(edit, true)
}

/** Sets the text on the page. When that fails, the edit stays open with everything that was typed. */
export function commitEdit(): Promise<void> {
  const edit = editState.editing
  if (!edit) return Promise.resolve()
  // Whoever started the commit shows its failure.
  if (edit.ending) return edit.ending.catch(() => Promise.reject(cancelled()))
  syncRich(edit)
  if (edit.doc.closed || !hasChanged(edit)) return cancelEdit()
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

async function finish(edit: TextEdit): Promise<void> {
  const { doc, page, block } = edit
  const { engine, id } = doc
  const isBlank = !edit.text.trim()
  const write = async (): Promise<string[]> => {
    if (!block) {
      await engine.call('typeset', id, page, await specFromEdit(doc, edit))
      return []
    }
    await engine.call('setObjectsActive', id, page, block.ks, true)
    // An undo, or another tool, may have changed the page while the editor was open.
    const current = findAgain(block, objectsAtStart, await engine.call('objects', id, page))
    if (!isBlank) return changeBlock(doc, page, current, changeFromEdit(edit), edit.family)
    await engine.call('deleteObjects', id, page, current.ks)
    return []
  }
  try {
    const label = !block ? 'Add text' : isBlank ? 'Delete text' : 'Edit text'
    noteSubstitution(await doc.change(label, write, [page]))
    editState.editing = null
    editState.sel = null
    redraw(doc)
  } catch (failure) {
    edit.ending = undefined
    await reopen(edit)
    throw failure
  }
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

export async function rewordTurned(doc: Doc, page: number, block: ContentBlock): Promise<void> {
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
