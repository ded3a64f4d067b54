// Opening page text for editing, and ending the edit: committed as one undo step, or cancelled.
import { DEFAULT_LEAD } from '../../../common/text-metrics'
import type { BlockChange } from '../../../engine/editing/editing-types'
import type { Point } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { stopTypingAhead, typingAhead } from '../../core/document/type-ahead'
import { dropTyping, openTyping, storeField } from '../../core/document/typing'
import { attempt } from '../../core/job'
import { setTool, TOOLS } from '../../viewer/tools/tools'
import { type ContentBlock, pageBlocks } from '../blocks/blocks'
import { ALIGN } from '../blocks/paragraphs'
import { STD_FAMS } from '../blocks/standard-fonts'
import { changeSel } from '../tool/selection'
import { editState, redraw, takeLook } from '../tool/state'
import { countBullets, nextEntries } from './list-numbers'
import { withMarksOnWords } from './marked-words'
import { noteMissingLooks } from './missing-looks'
import { noteOverrun } from './overrun'
import { readForEditor } from './own-fonts'
import { runText, sameLook } from './rich-runs'
import {
  blockRuns,
  changeBlocks,
  changeFromEdit,
  findAgain,
  noteSubstitution,
  setBlockText,
  specFromEdit
} from './set-text'
import { keepBreaks, refocus, syncRich } from './surface'
import { editFromBlock, layoutKey, OWN_FONTS, runsOf, type TextEdit } from './text-edit'

/** What `text` answers while nothing was typed. */
const UNTOUCHED = ''

/** Makes this the open edit. `openTyping` comes again when a cancelled one goes on. */
function open(edit: TextEdit): void {
  edit.typing ??= {
    doc: edit.doc,
    text: () => (hasChanged(edit) ? layoutKey(edit) : UNTOUCHED),
    write: into => (into === edit.doc ? finish(edit) : writeEdit(into, { ...edit })),
    leave: () => close(edit),
    giveUp: () => close(edit),
    closesWhenWritten: true
  }
  openTyping(edit.typing, UNTOUCHED)
  editState.editing = edit
}

/** Shows the page as it is in the document. */
async function close(edit: TextEdit): Promise<void> {
  dropTyping(edit.typing!)
  if (editState.editing !== edit) return
  editState.editing = null
  await showBlock(edit, true)
}

/** Runs what opens an editor. The keys that are pressed before it is there go into its text. */
export async function openEditor(open: () => Promise<void>): Promise<void> {
  await typingAhead(open)
  if (!editState.editing) stopTypingAhead()
}

/** Opens a text block: straight text in the editor, with the caret near `point`; turned text in a prompt. */
export function openText(
  doc: Doc,
  page: number,
  block: ContentBlock,
  point?: Point
): Promise<void> {
  return block.fixed ? rewordTurned(doc, page, block) : beginEdit(doc, page, block, point)
}

async function beginEdit(
  doc: Doc,
  page: number,
  block: ContentBlock,
  point?: Point
): Promise<void> {
  const [{ objs, ver }, { runs, breaks, align, caret, ownFonts }] = await Promise.all([
    pageBlocks(doc, page),
    readForEditor(doc, page, block, point)
  ])
  // Before anything is typed in vain.
  await doc.mustEdit()
  if (editState.editing || doc !== app.doc || ver !== doc.pageVer[page] || app.ui.tool !== 'edit')
    return
  const edit: TextEdit = {
    ...editFromBlock(doc, page, block, runs),
    align,
    caret,
    objects: objs,
    ownFonts
  }
  edit.lines = { key: layoutKey(edit), breaks }
  open(edit)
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
  const bullets = new Set(block.lines.flatMap(line => line.bullet ?? []))
  const ks = block.ks.filter(k => !bullets.has(k))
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
  open({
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
  })
  editState.sel = null
  redraw(doc)
}

export async function cancelEdit(): Promise<void> {
  const edit = editState.editing
  if (!edit || edit.isEnding) return
  const isTyped = !edit.doc.closed && hasChanged(edit)
  await close(edit)
  if (isTyped)
    app.toast('What you typed was left out.', 'info', {
      label: 'Keep it',
      run: () => attempt(() => resume(edit))
    })
}

/** Commits a cancelled edit after all. */
async function resume(edit: TextEdit): Promise<void> {
  await commitEdit()
  if (edit.doc.closed) return
  open(edit)
  await storeField(edit.typing!)
}

/** Sets the text on the page. When that fails, the edit stays open with everything that was typed. */
export async function commitEdit(): Promise<void> {
  const edit = editState.editing
  if (!edit) return
  if (!edit.isEnding) syncRich(edit)
  if (edit.doc.closed || !hasChanged(edit)) await cancelEdit()
  else await storeField(edit.typing!)
}

function hasChanged(edit: TextEdit): boolean {
  if (edit.isWritten) return false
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
  if (edit.text.trim()) {
    const own: [ContentBlock, BlockChange] = [current, changeFromEdit(edit)]
    const isInOwnFonts = edit.family === OWN_FONTS
    const next = isInOwnFonts
      ? await nextEntries(doc, page, current, runText(edit.original), edit.text)
      : []
    return withMarksOnWords(doc, [page], async () => {
      const words = await changeBlocks(doc, page, [own, ...next], edit.family)
      const isLonger = edit.text.split('\n').length > runText(edit.original).split('\n').length
      if (isLonger && current.lines.some(({ bullet }) => bullet?.length))
        await countBullets(doc, page)
      return words
    })
  }
  await engine.call('deleteObjects', id, page, current.ks)
  return []
}

async function finish(edit: TextEdit): Promise<void> {
  const { doc, page, block } = edit
  let before = edit.objects ?? []
  const write = async () => {
    if (!block) before = (await pageBlocks(doc, page)).objs
    const substituted = await writeEdit(doc, edit)
    // A save may come next, before anything else here.
    edit.isWritten = true
    return substituted
  }
  edit.isEnding = true
  try {
    keepBreaks(edit)
    const label = !block ? 'Add text' : edit.text.trim() ? 'Edit text' : 'Delete text'
    noteSubstitution(await doc.change(label, write, [page]))
    editState.editing = null
    editState.sel = null
    redraw(doc)
  } catch (failure) {
    edit.isEnding = edit.isWritten = false
    await reopen(edit)
    throw failure
  }
  await noteOverrun(doc, page, before, edit.isNew)
  noteMissingLooks(runsOf(edit), edit.original, (await pageBlocks(doc, page)).objs)
}

async function reopen(edit: TextEdit): Promise<void> {
  if (edit.doc.closed) return close(edit)
  // The commit may have come from leaving the tool or the document.
  if (app.doc !== edit.doc) app.setActive(app.docs.indexOf(edit.doc))
  if (!TOOLS.get(app.ui.tool)?.bar) setTool(edit.block ? 'edit' : 'add-text')
  await showBlock(edit, false)
  // A dialog that has opened meanwhile keeps the keys.
  if (!app.dialogs.length) refocus(edit)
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
  const { objs } = await pageBlocks(doc, page)
  await changeSel(doc, 'Change turned text', write, null)
  await noteOverrun(doc, page, objs)
}
