// The commands that choose a comment tool, and the dialogs that belong to the tools.
import { app } from '../../core/app'
import { type CommandArgument, type CommandDef, defs } from '../../core/commands'
import type { IconName } from '../../core/controls/icons'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'
import { drawState } from '../records'
import { chooseTool } from './choose'
// A pen draws without a tool being chosen, so the pencil is there from the start.
import './drawing/ink-tools'

/** These mark text that is selected already, instead of becoming the tool. */
const MARKS_SELECTION = ['highlight', 'underline', 'strikeout', 'squiggly']

/**
 * The text marks first try to mark what is selected. If there is no text selection, or
 * `markSelection` gives a falsy result, the id goes to `chooseTool` like any other. `lock` matters
 * only on that second path; marking a selection ignores it.
 */
async function runTool(id: string, { lock }: CommandArgument = {}): Promise<void> {
  // Counts on an open document: for a text mark, `doc.sel` would throw on null. The tool commands
  // leave `needsDoc` unset, while the measuring scale, which can do without a document, sets it to
  // false.
  const doc = app.doc!
  if (MARKS_SELECTION.includes(id) && doc.sel?.kind === 'text') {
    const { markSelection } = await import('./markup')
    // Returning here keeps the mark from also becoming the tool, so what was in use before stays
    // in use.
    if (await markSelection(doc, id)) return
  }
  await chooseTool(id, { lock })
}

/**
 * Builds the command for one tool. The command's id gets a prefix, so 'rect' becomes 'tool-rect',
 * but `runTool` and `checked` work with the bare 'rect', which has to equal the id the tool was
 * registered under. `more` is typed to hold only keys and search words, because it is spread last
 * and would otherwise replace what is set before it.
 */
function tool(
  id: string,
  label: string,
  icon: IconName,
  tip: string,
  more?: Pick<CommandDef, 'keys' | 'kw'>
): CommandDef {
  return {
    id: `tool-${id}`,
    label,
    icon,
    tab: 'Comment',
    tip,
    // Setting the scale changes nothing in the document.
    act: id === 'calibrate' ? undefined : 'annotate',
    filePages: 'edit',
    // The caller's argument is handed through, as `lock` reaches `chooseTool` only this way.
    run: argument => runTool(id, argument),
    // Worked out at each call from the tool now in use. With `drawState.toPage` set, the same id
    // can be in use without this command counting as checked.
    checked: () => app.ui.tool === id && !drawState.toPage,
    ...more
  }
}

// Most entries choose a tool, so each of their ids needs a registered tool: 'distance', for
// instance, is registered with the polygon tools and 'rect' with the dragged shapes. The last
// three open dialogs instead and are written out in full.
defs([
  tool(
    'highlight',
    'Highlight',
    'highlighter',
    'Highlight text. Select text first, or pick this and drag across it.',
    { keys: 'Ctrl+Shift+H' }
  ),
  tool('underline', 'Underline', 'underline', 'Underline text.', { keys: 'Ctrl+Shift+U' }),
  tool('strikeout', 'Strikethrough', 'strikethrough', 'Cross out text.', { keys: 'Ctrl+Shift+X' }),
  tool('squiggly', 'Squiggly', 'spline', 'Underline text with a wavy line.'),
  tool('note', 'Sticky note', 'sticky-note', 'Add a note icon that opens to show your comment.', {
    keys: 'Ctrl+Shift+N'
  }),
  tool('textbox', 'Text box', 'type', 'Add a box of text on the page.', { keys: 'Ctrl+Shift+T' }),
  tool(
    'typewriter',
    'Typewriter',
    'text-cursor-input',
    'Type straight onto the page, for filling in forms that have no fields.'
  ),
  tool(
    'callout',
    'Callout',
    'message-square-text',
    'Add a text box with an arrow pointing at something.'
  ),
  tool(
    'caret',
    'Insert text',
    'chevron-up',
    'Mark where words should be added, with a note saying what.'
  ),
  tool('pencil', 'Draw', 'pencil', 'Draw freehand.'),
  tool(
    'highlighter',
    'Highlighter pen',
    'brush',
    'Highlight freehand, over pictures or scanned pages.'
  ),
  tool('eraser', 'Eraser', 'eraser', 'Erase parts of drawings.'),
  tool('rect', 'Rectangle', 'square', 'Draw a rectangle.'),
  tool('ellipse', 'Oval', 'circle', 'Draw an oval or circle.'),
  tool(
    'cloud',
    'Cloud',
    'cloud',
    'Draw a cloud shape, the usual way to mark a change on drawings.'
  ),
  tool('line', 'Line', 'minus', 'Draw a line.'),
  tool('arrow', 'Arrow', 'move-up-right', 'Draw an arrow.'),
  tool('polygon', 'Polygon', 'pentagon', 'Draw a shape with straight sides.'),
  tool('polyline', 'Connected lines', 'spline', 'Draw connected straight lines.'),
  tool('distance', 'Distance', 'ruler', 'Measure the distance between two points.'),
  tool(
    'perimeter',
    'Perimeter',
    'ruler-dimension-line',
    'Measure the length around connected lines.'
  ),
  tool('area', 'Area', 'square-dashed', 'Measure the area of a shape.'),
  tool(
    'attach',
    'Attach file',
    'paperclip',
    'Put a file inside the PDF, shown as a paperclip on the page.'
  ),
  tool(
    'calibrate',
    'Set scale from a length',
    'ruler',
    'Click both ends of something whose real length you know; measurements use that scale.',
    { kw: 'calibrate measure scale' }
  ),
  tool('angle', 'Angle', 'triangle-right', 'Measure an angle with three clicks.', {
    kw: 'measure degrees protractor'
  }),
  tool(
    'circle-measure',
    'Circle',
    'circle-dot-dashed',
    'Measure a circle’s radius and area by dragging from its center.',
    { kw: 'measure radius diameter area' }
  ),
  tool('count', 'Count', 'hash', 'Click things to count them, with a running total.', {
    kw: 'tally takeoff measure'
  }),
  {
    id: 'stamps',
    label: 'Stamp',
    icon: 'stamp',
    tab: 'Comment',
    tip: 'Stamp the page: Approved, Draft, Confidential, your own pictures and more.',
    kw: 'approved draft confidential',
    act: 'annotate',
    filePages: 'edit',
    // The document is read when the command runs, not when it is defined, so the dialog gets the
    // one that is open then.
    run: () => app.dialog('stamps', { doc: app.doc })
  },
  {
    id: 'measure-scale',
    label: 'Measuring scale',
    icon: 'pencil-ruler',
    tab: 'Comment',
    tip: 'Set the drawing scale measurements use, such as 1 in = 10 ft.',
    needsDoc: false,
    run: () => app.dialog('measure-scale')
  },
  {
    id: 'comment-props',
    label: 'Comment properties',
    icon: 'sliders-horizontal',
    tab: 'Comment',
    act: 'annotate',
    enabled: () => app.doc?.sel?.kind === 'annots',
    run() {
      const doc = app.doc!
      // Repeats the test from `enabled`, which also narrows the type so that `page` and `ids` can
      // be read. With another kind of selection nothing opens. If several comments are selected,
      // the dialog gets only the first id.
      if (doc.sel?.kind === 'annots')
        return app.dialog('annot-props', { doc, page: doc.sel.page, id: doc.sel.ids[0] })
    }
  }
])

// The name must equal the one passed to `app.dialog`. The import stands inside a function, so
// registering a dialog doesn't load its module yet.
registerDialog(
  'annot-props',
  lazy(async () => (await import('./properties-dialog')).PropertiesDialog)
)
registerDialog(
  'stamps',
  lazy(async () => (await import('../stamps/stamps-dialog')).StampsDialog)
)
registerDialog(
  'measure-scale',
  lazy(async () => (await import('../measure/scale-dialogs')).ScaleDialog)
)
// Comes from the same module as the measuring scale, under a name of its own; none of the commands
// above opens it.
registerDialog(
  'measure-known',
  lazy(async () => (await import('../measure/scale-dialogs')).KnownLengthDialog)
)
