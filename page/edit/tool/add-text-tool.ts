// The tool "Add text": a click or a dragged box opens an empty editor.
import { attempt } from '../../core/job'
import { boxTool } from '../../viewer/tools/box-tool'
import { registerTool } from '../../viewer/tools/tools'
import { commitEdit, openEditor, startNewText } from '../text/editing'
import { editorOn } from '../text/text-edit-box'
import { editState } from './state'
import './outlines.css'

/** A box no wider than this counts as a click. */
const MIN_WIDTH = 20

const dragging = boxTool({
  id: 'add-text',
  label: 'Add text',
  hint: 'Click where the text goes (or drag a box for wrapped text), then type. Ctrl+Enter or clicking outside finishes.',
  bar: true,
  look: 'new-text-frame',
  html: editorOn,
  hover: () => 'text',
  deactivate: () => void attempt(commitEdit),
  done: ({ x, y, w }, _, { doc, page }) =>
    openEditor(() => startNewText(doc, page, x, y, w > MIN_WIDTH ? w : 0))
})

registerTool({
  ...dragging,
  down(event) {
    if (!editState.editing) return dragging.down?.(event)
    void attempt(commitEdit)
    return false
  }
})
