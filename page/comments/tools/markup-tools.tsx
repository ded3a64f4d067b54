// The tools that mark text by dragging across it, or a box where there is no text.
import type { PageText, Point } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { between, charUnder, endAt } from '../../core/document/text-geometry'
import { attempt } from '../../core/job'
import { dragRect, svgRect } from '../../viewer/tools/box-tool'
import { registerTool, type Tool, toolInUse } from '../../viewer/tools/tools'
import { addMarkup, MARKUP_SUBTYPES, markSelection } from './markup'
import './drawing/sketch.css'

/** A press this close to a character is on text. */
const TEXT_REACH = 3
const SMALLEST_BOX = 3

interface MarkupDrag {
  doc: Doc
  page: number
  from: Point
  to: Point
  /** Absent while the page's text is on its way. */
  text?: PageText
}

const isOnText = ({ text, from }: MarkupDrag) =>
  !!text && charUnder(text, from.x, from.y, TEXT_REACH) !== null

/** A drag along a line that began beside it, as at its indent, means the line. */
function crossesText({ text, from, to }: MarkupDrag): boolean {
  if (!text) return false
  const [dx, dy] = [to.x - from.x, to.y - from.y]
  const steps = Math.ceil(Math.hypot(dx, dy) / TEXT_REACH)
  for (let step = 0; step <= steps; step++) {
    const part = step / (steps || 1)
    const char = charUnder(text, from.x + part * dx, from.y + part * dy, TEXT_REACH)
    if (char === null) continue
    const angle = text.angles?.[char] ?? 0
    if (Math.abs(dy * Math.cos(angle) - dx * Math.sin(angle)) < SMALLEST_BOX) return true
  }
  return false
}

function selectDragged({ doc, page, from, to, text }: MarkupDrag): void {
  const [start, end] = between(endAt(text!, from.x, from.y), endAt(text!, to.x, to.y))
  doc.sel = start === end ? null : { kind: 'text', page, start, end }
}

async function mark(tool: string, drag: MarkupDrag): Promise<void> {
  const done = toolInUse()
  const { doc, page } = drag
  drag.text ??= await doc.text(page)
  const box = dragRect(drag)
  doc.sel = null
  doc.touch()
  if (isOnText(drag) || crossesText(drag)) {
    selectDragged(drag)
    if (!(await markSelection(doc, tool))) return
  } else if (box.w < SMALLEST_BOX || box.h < SMALLEST_BOX) return
  else await addMarkup(doc, page, tool, MARKUP_SUBTYPES[tool]!, [box])
  done()
}

function markupTool(id: string, label: string, verb = label.toLowerCase()): Tool {
  let drag: MarkupDrag | null = null
  return {
    id,
    label,
    cls: 'tool-text',
    hint: `Drag across text to ${verb} it. Drag over a picture or an empty area to mark a box.`,
    down({ doc, i: page, x, y }) {
      const begun: MarkupDrag = { doc, page, from: { x, y }, to: { x, y } }
      drag = begun
      // The drag goes on meanwhile, so that the first press on a page isn't lost.
      void attempt(async () => {
        begun.text = await doc.text(page)
      })
    },
    move({ vc, i, x, y }) {
      if (i !== drag?.page) return
      drag.to = { x, y }
      if (isOnText(drag)) selectDragged(drag)
      vc.emitPage(i)
    },
    up() {
      const ended = drag
      drag = null
      return ended && attempt(() => mark(id, ended))
    },
    deactivate() {
      drag = null
    },
    overlay(doc, page, ppp) {
      if (drag?.doc !== doc || drag.page !== page || !drag.text || isOnText(drag)) return null
      return <rect class="sketch-marked" {...svgRect(dragRect(drag), ppp)} />
    }
  }
}

registerTool(markupTool('highlight', 'Highlight'))
registerTool(markupTool('underline', 'Underline'))
registerTool(markupTool('strikeout', 'Strikethrough', 'strike through'))
registerTool(markupTool('squiggly', 'Squiggly underline'))
registerTool(markupTool('redact', 'Redact'))
