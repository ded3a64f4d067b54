// What to do with the current tool, and the button that puts it away. It stands beside the tabs, because
// over the pages it would cover a place where somebody wants to draw.
import { run } from '../../core/commands'
import { Button } from '../../core/controls'
import { currentTool } from '../../viewer/tools/tools'
import './tool-hint.css'

/** Without the tabs it `floats` over the pages: words alone, which let every press through. */
export function ToolHint({ floats }: { floats?: boolean }) {
  const tool = currentTool()
  if (!tool?.hint || tool.bar || tool.id === 'select' || tool.id === 'hand') return null
  const words = typeof tool.hint === 'function' ? tool.hint() : tool.hint
  return (
    <div class="tool-hint" role="status" data-floats={floats}>
      <span data-tip={words}>{words}</span>
      {!floats && <Button label="Done" onClick={() => run('tool-select')} />}
    </div>
  )
}
