// The tool "Edit text & pictures": its row, its keys and its context menu.
import { app } from '../../core/app'
import { run } from '../../core/commands'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { velm } from '../../core/velm'
import type { ToolEvent } from '../../viewer/controller'
import { ARROWS, registerTool, setTool } from '../../viewer/tools/tools'
import { cachedBlocks, pageBlocks } from '../blocks/blocks'
import { IN_SCAN, whyFixed } from '../blocks/other-text'
import { blockMenu, pasteMenu, shortcutFor } from '../objects/block-menu'
import { canPaste, duplicateSel, pasteClip } from '../objects/copies'
import { commitEdit, openEditor, openText } from '../text/editing'
import { editorOn } from '../text/text-edit-box'
import { drag, hover, press, release, selectOnly } from './gestures'
import { blockOutlines } from './outlines'
import { blockAt, deleteSel, moveSel } from './selection'
import { editState, redraw } from './state'

registerTool({
  id: 'edit',
  label: 'Edit text & pictures',
  hint: 'Click text, a picture or a shape to select it; double-click text to change it. Drag to move. Delete removes.',
  bar: true,
  // A press during a text edit goes no further than committing it: it selects nothing and starts
  // no drag.
  down(event) {
    if (!editState.editing) return press(event)
    void attempt(commitEdit)
    return false
  },
  dbl: event => attempt(() => openEditor(() => openTextAt(event))),
  move: drag,
  up: event => attempt(() => release(event)),
  hover,
  context,
  key,
  overlay: blockOutlines,
  html: editorOn,
  activate() {
    clear()
    // Opening a hyphenated paragraph waits for the dictionary, and does without one that fails.
    velm.spellReady().catch(() => {})
  },
  deactivate() {
    // clear() leaves `editing` alone, so a running edit has to be ended by commitEdit.
    void attempt(commitEdit)
    clear()
  }
})

function clear(): void {
  // The setter of `sel` replaces the whole selection, so this drops a selection of several blocks
  // too.
  editState.sel = null
  editState.drag = null
  editState.hot = ''
}

async function openTextAt({ doc, i, x, y }: ToolEvent): Promise<void> {
  // The first of the two clicks may have ended another edit, which changes the page.
  await commitEdit()
  // blockAt looks up blocks without waiting, so the page's blocks have to be there first,
  // regrouped if the commit changed the page.
  await pageBlocks(doc, i)
  const block = blockAt(doc, i, x, y)
  if (block?.kind === 'text') return openText(doc, i, block, { x, y })
  const reason = await whyFixed(doc, i, x, y)
  // Offered as a button on the notice just when the reason is IN_SCAN; other reasons are shown as
  // plain text.
  const wayOn = { label: 'Make editable', run: () => run('ocr-editable'), docId: doc.id }
  if (reason) app.toast(reason, 'info', reason === IN_SCAN ? wayOn : undefined)
}

function context({ doc, i, x, y, e }: ToolEvent): void {
  if (editState.editing) return
  const block = blockAt(doc, i, x, y)
  if (!block) {
    if (canPaste()) app.openMenu(e.clientX, e.clientY, pasteMenu(doc, i, { x, y }))
    return
  }
  // A right-click on a selected block keeps the others selected with it; on another block it
  // selects that one alone.
  if (editState.page !== i || !editState.sels.includes(block)) selectOnly(i, block)
  redraw(doc)
  app.openMenu(e.clientX, e.clientY, blockMenu(doc, i, e.clientX, e.clientY))
}

/** Keys may come faster than the page changes; each waits until there is a selection again. */
const queue = { waiting: 0, last: Promise.resolve() }

/**
 * Runs changes one after another. Separate presses all queue up, while repeats of a held key are
 * dropped as long as a change is waiting or running.
 */
function enqueue(change: () => Promise<void>, isRepeat: boolean): void {
  // A held key mustn't queue changes that go on after its release.
  if (isRepeat && queue.waiting) return
  queue.waiting++
  // Each change starts after the one before has ended and reads the selection at that moment, not
  // at the key press. Two quick arrow presses therefore move a block two steps, the second from
  // where the first has left it.
  queue.last = queue.last.then(async () => {
    await attempt(change)
    queue.waiting--
  })
}

/**
 * Returns true when a branch below has used the key, and false when the key is left to others. The
 * order of the branches matters: those that work without a selection come before the test for an
 * empty one.
 */
function key(event: KeyboardEvent, doc: Doc): boolean {
  if (editState.editing) return false
  const { key, shiftKey, repeat } = event
  const ctrl = event.ctrlKey || event.metaKey
  const { sels } = editState
  // Once a change alters the page, `sels` is empty until the blocks are selected again. Counting
  // the waiting changes keeps arrows and Ctrl+D working in that gap.
  const hasTarget = sels.length > 0 || queue.waiting > 0
  const shortcut = ctrl && shortcutFor(doc, event)
  // The ribbon and the panes have their own use for these keys.
  const isOnPages = event.target === document.body || !!(event.target as Element).closest('.viewer')
  if (ctrl && key.toLowerCase() === 'a') {
    // The page goes first, because the setter of `sels` stores the current page and its version
    // with the blocks. If no blocks are cached, the selection becomes empty.
    editState.page = doc.view.page
    editState.sels = cachedBlocks(doc, doc.view.page)?.blocks ?? []
  } else if (ctrl && key.toLowerCase() === 'v' && canPaste()) {
    void attempt(() => pasteClip(doc, doc.view.page))
  } else if (ARROWS[key] && !ctrl && isOnPages && hasTarget) {
    // Shift makes the step ten times as long.
    const [dx, dy] = ARROWS[key].map(step => step * (shiftKey ? 10 : 1))
    enqueue(() => moveSel(doc, dx, dy), repeat)
  } else if (ctrl && !shiftKey && key.toLowerCase() === 'd' && hasTarget) {
    enqueue(() => duplicateSel(doc), repeat)
  } else if (key === 'Escape') {
    // The first Escape drops the selection; the next one, with nothing selected, leaves the tool.
    if (sels.length) clear()
    else setTool('select')
  } else if (!sels.length) return false
  else if (shortcut) void attempt(shortcut)
  else if (key === 'Delete' || key === 'Backspace') void attempt(() => deleteSel(doc))
  else if (key === 'Enter' && isOnPages && sels.length === 1 && sels[0].kind === 'text')
    void attempt(() => openEditor(() => openText(doc, editState.page, sels[0])))
  else return false
  redraw(doc)
  return true
}
