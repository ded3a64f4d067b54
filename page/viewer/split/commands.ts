// Commands of split views and of further windows.
import { app, type SplitDirection } from '../../core/app'
import { type CommandDef, defs } from '../../core/commands'
import { moveToNewWindow } from '../../core/files/moving'
import { velm } from '../../core/velm'
import { setSplit, splitOf } from './split'

/** Splits the active document this way, or ends that. */
function splitCommand(dir: SplitDirection, look: Omit<CommandDef, 'run' | 'tab'>): CommandDef {
  // Asked afresh at each call, so the check mark and `run` go by the split of whichever document
  // is active then. No document counts as off.
  const isOn = () => !!app.doc && splitOf(app.doc) === dir
  return {
    tab: 'View',
    ...look,
    // With 'lr' on, running 'split-view' again passes null and ends the split. Running
    // 'split-view-tb' passes 'tb' instead, which turns the halves without ending it, as `setSplit`
    // joins them only for null or for another document.
    run: () => setSplit(app.doc, isOn() ? null : dir),
    filePages: 'view',
    checked: isOn
  }
}

defs([
  splitCommand('lr', {
    id: 'split-view',
    label: 'Split',
    icon: 'square-split-horizontal',
    tip: 'Show this document twice, left and right, to work on one part while you look at another. Each half scrolls and zooms by itself.',
    kw: 'split window two views same document'
  }),
  splitCommand('tb', {
    id: 'split-view-tb',
    label: 'Split top and bottom',
    icon: 'square-split-vertical',
    tip: 'Show this document twice, one half above the other.',
    kw: 'split window horizontal two views'
  }),
  {
    id: 'new-window',
    label: 'New window',
    icon: 'app-window',
    tab: 'View',
    tip: 'Open another Vellumora window, to put documents on two screens.',
    kw: 'window another second screen monitor',
    needsDoc: false,
    run: () => velm.newWindow()
  },
  {
    id: 'move-to-window',
    label: 'Move to a new window',
    icon: 'external-link',
    tab: 'View',
    tip: 'Move this document into a window of its own. You can also drag its tab out of the window.',
    kw: 'window detach tab pop out',
    // The assertion needs an active document. Unlike 'new-window', this entry doesn't set
    // `needsDoc` to false.
    run: () => moveToNewWindow(app.doc!)
  }
])
