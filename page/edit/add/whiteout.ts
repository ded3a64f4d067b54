// The tool "Whiteout".
import type { Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { boxTool } from '../../viewer/tools/box-tool'
import { registerTool } from '../../viewer/tools/tools'
import './frames.css'

const MIN_SIDE = 2

/** Paints an area of a page white. What lies under it stays in the file. */
async function whiteout(doc: Doc, page: number, rect: Rect): Promise<void> {
  const paint = () => doc.engine.call('addRect', doc.id, page, { rect, fill: '#ffffff' })
  await doc.change('Whiteout', paint, [page])
}

registerTool(
  boxTool({
    id: 'whiteout',
    label: 'Whiteout',
    cls: 'tool-cross',
    hint: 'Drag over what you want to cover with white. (To remove content for good, use Protect > Redact.)',
    look: 'whiteout-frame',
    done: (rect, _, { doc, page }) =>
      Math.min(rect.w, rect.h) >= MIN_SIDE && whiteout(doc, page, rect)
  })
)
