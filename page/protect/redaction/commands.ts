// Commands and the tool for marking what is to be redacted, and for applying the marks.

import { REDACTION } from '../../../common/annot-subtypes'
import { repeatRedaction } from '../../comments/menu-hooks'
import { chooseTool } from '../../comments/tools/choose'
import { addMarkup } from '../../comments/tools/markup'
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { attempt } from '../../core/job'
import { lazy } from '../../core/lazy'
import { highlightHits, redactHits } from '../../viewer/search/search-hooks'
import { boxTool } from '../../viewer/tools/box-tool'
import { redactSelection } from '../../viewer/tools/select-tool'
import { registerTool, setTool, toolInUse } from '../../viewer/tools/tools'
import './redaction.css'

/**
 * In page units. A box counts by its shorter side, so one of 200 by 2 is dropped as a slip of the
 * pointer, while one of 3 by 3 is kept.
 */
const SMALLEST_BOX = 3

/**
 * The import stands inside a function so that the marking code is loaded when something is first
 * marked. Later calls get the same module again.
 */
const marking = () => import('./marking')

/** The parts of a row that switches a tool on and off. */
const toggles = (tool: string) => ({
  // Running the row again while its tool is on goes back to the select tool, so the same button
  // starts and ends the marking.
  run: () => (app.ui.tool === tool ? setTool('select') : chooseTool(tool)),
  checked: () => app.ui.tool === tool
})

/**
 * Kept under a name because the first row overrides its `run` and still has to call this one.
 */
const REDACT_TOOL = toggles('redact')

defs([
  {
    id: 'redact-mark',
    label: 'Mark for redaction',
    icon: 'square-dashed',
    tab: 'Protect',
    tip: 'Drag across text (or around anything) to mark it to be removed for good.',
    kw: 'black out censor',
    act: 'annotate',
    filePages: 'edit',
    ...REDACT_TOOL,
    // Must stay below the spread, which would otherwise put the plain toggle back. Selected text
    // is marked at once and the tool stays as it is; without such a selection the row switches the
    // tool.
    run: async () =>
      app.doc!.sel?.kind === 'text'
        ? (await marking()).redactSelection(app.doc!)
        : REDACT_TOOL.run()
  },
  {
    id: 'redact-area',
    label: 'Mark an area',
    icon: 'square-dashed-mouse-pointer',
    tab: 'Protect',
    tip: 'Drag a box over pictures, signatures or anything else to remove.',
    act: 'annotate',
    filePages: 'edit',
    ...toggles('redact-box')
  },
  {
    id: 'redact-search',
    label: 'Find & redact',
    icon: 'search',
    tab: 'Protect',
    tip: 'Find words, phone numbers, email addresses, Social Security numbers and more, and mark every one.',
    act: 'annotate',
    filePages: 'edit',
    run: () => app.dialog('redact-search', { doc: app.doc })
  },
  {
    id: 'redact-pages',
    label: 'Redact pages',
    icon: 'file-x',
    tab: 'Protect',
    tip: 'Mark whole pages to be blacked out.',
    act: 'annotate',
    filePages: 'edit',
    run: async () => (await marking()).markWholePages(app.doc!)
  },
  {
    id: 'redact-apply',
    label: 'Apply redactions',
    icon: 'eraser',
    tab: 'Protect',
    tip: 'Remove everything under the redaction marks for good.',
    act: 'modify',
    run: async () => (await import('./applying')).applyRedactions(app.doc!)
  },
  {
    id: 'redact-review',
    label: 'Review and apply',
    icon: 'list-checks',
    tab: 'Protect',
    tip: 'Look over every redaction mark, add a reason code, and apply the ones you keep.',
    kw: 'redaction codes foia exemption review',
    act: 'modify',
    run: () => app.dialog('redact-review', { doc: app.doc })
  }
])

registerTool(
  boxTool({
    id: 'redact-box',
    label: 'Redact an area',
    cls: 'tool-cross',
    hint: 'Drag a box over what should be removed: text, pictures, anything.',
    look: 'redact-frame',
    // `toolInUse` is asked before the wait and its answer is called after it, so the tool is
    // finished with only when the mark has been added. If `addMarkup` fails, `done` is not
    // reached.
    async done(rect, _, { doc, page }) {
      if (Math.min(rect.w, rect.h) < SMALLEST_BOX) return
      const done = toolInUse()
      await addMarkup(doc, page, 'redact', REDACTION, [rect])
      done()
    }
  })
)

// The import runs inside `attempt` as well, so a module that fails to load is handled in the same
// way as a marking that fails.
redactSelection.answer(doc => attempt(async () => (await marking()).redactSelection(doc)))
redactHits.answer(doc => attempt(async () => (await marking()).redactSearchResults(doc)))
highlightHits.answer(doc => attempt(async () => (await marking()).highlightSearchResults(doc)))
repeatRedaction.answer((doc, page, mark) => app.dialog('redact-repeat', { doc, page, mark }))

// The names must match those given to `app.dialog` above. Each dialog's code is imported through
// `lazy`, apart from the commands.
registerDialog(
  'redact-search',
  lazy(async () => (await import('./find-dialog')).FindRedactDialog)
)
registerDialog(
  'redact-review',
  lazy(async () => (await import('./review-dialog')).ReviewDialog)
)
registerDialog(
  'redact-repeat',
  lazy(async () => (await import('./repeat-dialog')).RepeatDialog)
)
