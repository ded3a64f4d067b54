// The bar below the system's title bar, which shows the document's name: the quick access toolbar and
// the Tell me box.
import { app } from '../../core/app'
import { CMDS, can, cmd, run } from '../../core/commands'
import { IconButton, type MenuItem, openMenuBelow } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { ribbonMenu } from '../ribbon/ribbon'
import { TellMe } from './tell-me'
import './title-bar.css'

/**
 * Ids from the settings that CMDS doesn't know are filtered out first, because quickButton takes
 * for granted that the command exists.
 */
export function TitleBar() {
  return (
    <header class="title-bar">
      <div class="quick-access" role="toolbar" aria-label="Quick access">
        {app.settings.quickAccess.filter(id => CMDS.has(id)).map(quickButton)}
      </div>
      <TellMe />
    </header>
  )
}

function quickButton(id: string) {
  const row = cmd(id)!
  const button = (
    <IconButton
      key={id}
      class="title-button"
      icon={row.icon ?? 'file'}
      label={row.label}
      keys={row.keys}
      id={id}
      disabled={!can(id)}
      onClick={() => run(id)}
      onContextMenu={ribbonMenu}
    />
  )
  // Only undo and redo get the arrow for several steps, and only with a document open, since its
  // state comes from that document's stacks.
  if (!app.doc || (id !== 'undo' && id !== 'redo')) return button
  return (
    <>
      {button}
      <IconButton
        class="title-button title-drop"
        icon="chevron-down"
        size={12}
        label={id === 'undo' ? 'Undo several steps' : 'Redo several steps'}
        disabled={!stepsOf(app.doc, id).length}
        onClick={event => undoHistoryMenu(event, id)}
      />
    </>
  )
}

/**
 * These are also the names of the methods that takeSteps calls on the document, so they have to
 * change together.
 */
type Direction = 'undo' | 'redo'

function stepsOf(doc: Doc, direction: Direction) {
  return direction === 'undo' ? doc.undoStack : doc.redoStack
}

/** Opens the list of the latest changes; choosing one undoes (or redoes) it and all newer ones. */
function undoHistoryMenu(event: MouseEvent, direction: Direction): void {
  const { doc } = app
  if (doc) openMenuBelow(event.currentTarget as Element, historyItems(doc, direction))
}

export function historyItems(doc: Doc, direction: Direction): MenuItem[] {
  // The newest change is at the end of the stack. slice makes a copy, so reverse leaves the
  // document's own stack in order.
  const newestFirst = stepsOf(doc, direction).slice(-25).reverse()
  return newestFirst.map(({ label }, at) => ({
    label: `${label || 'Change'}${at > 0 ? ` (${at + 1} steps)` : ''}`,
    icon: direction === 'undo' ? 'undo-2' : 'redo-2',
    // The row at index 2 is the third newest change, so it reads "(3 steps)" and takes 3 steps,
    // the two newer changes first.
    run: () => takeSteps(doc, direction, at + 1)
  }))
}

/**
 * Each step is awaited before the next begins, as each works on what the last one left. A failure
 * ends the loop and is reported; the steps already taken stay, and the redraw shows them.
 */
async function takeSteps(doc: Doc, direction: Direction, count: number) {
  try {
    for (let step = 0; step < count; step++) await doc[direction]()
  } catch (error) {
    app.error(error)
  }
  app.notify()
}
