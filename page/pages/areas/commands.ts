// Commands and tools that read what lies in a dragged box: a table, or the words of a scan.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { boxTool } from '../../viewer/tools/box-tool'
import { registerTool, setTool, toolDone } from '../../viewer/tools/tools'
import './areas.css'

/** Narrower and lower boxes come from a click or a slip. */
const LEAST_TABLE = { w: 10, h: 6 }
const LEAST_WORDS = { w: 8, h: 6 }

/** The parts of a row that chooses a tool. */
const chooses = (tool: string) => ({
  run: () => setTool(tool),
  checked: () => app.ui.tool === tool
})

defs([
  {
    id: 'tool-table',
    label: 'Select a table',
    icon: 'table',
    tab: 'Convert',
    tip: 'Drag around a table to copy it or save it for Excel.',
    kw: 'table extract copy cells spreadsheet',
    act: 'copy',
    filePages: 'edit',
    ...chooses('table')
  },
  {
    id: 'tool-ocr-area',
    label: 'Read words in an area',
    icon: 'scan-text',
    tab: 'Convert',
    tip: 'Drag around words in a scan or picture to read them and copy them.',
    kw: 'ocr area region copy text from image',
    act: 'copy',
    filePages: 'edit',
    ...chooses('ocr-area')
  }
])

registerTool(
  boxTool({
    id: 'table',
    label: 'Select a table',
    hint: 'Drag a box around a table, then copy it or save it for a spreadsheet.',
    cls: 'tool-cross',
    look: 'area-table',
    async done(box, { e }, { doc, page }) {
      if (box.w < LEAST_TABLE.w || box.h < LEAST_TABLE.h) return
      const { offerTable } = await import('./table-area')
      await offerTable(doc, page, box, { x: e.clientX, y: e.clientY })
    }
  })
)

registerTool(
  boxTool({
    id: 'ocr-area',
    label: 'Read words in an area',
    hint: 'Drag a box around the words to read (for scans and pictures).',
    cls: 'tool-cross',
    look: 'area-words',
    async done(box, _, { doc, page }) {
      if (box.w < LEAST_WORDS.w || box.h < LEAST_WORDS.h) return
      toolDone()
      const { showWords } = await import('./word-area')
      await showWords(doc, page, box)
    }
  })
)
