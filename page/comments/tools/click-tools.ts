// Comments that one click places: the sticky note, the paperclip, and the caret for inserted text.

import { CARET, NOTE } from '../../../common/annot-subtypes'
import type { Annot, PageText, Point, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import { caretAt, hasBox, selRects } from '../../core/document/text-geometry'
import { runAt } from '../../core/document/text-runs'
import { attempt } from '../../core/job'
import { basename, fileBytes, toE, uid } from '../../core/util'
import { velm } from '../../core/velm'
import type { ToolEvent } from '../../viewer/controller'
import { registerTool, type Tool, toolDone, toolInUse } from '../../viewer/tools/tools'
import { annotBase, author, type NewComment, props, selectComment } from '../records'
import { addToType } from './comment-typing'
import { ontoPage } from './drawing/geometry'
import { caretRect } from './markup'
import { newNote } from './notes'

const NOTE_SIDE = 20
/** The engine's number for the icon "Comment". */
const COMMENT_ICON = 0

async function addNote({ doc, i: page, x, y }: ToolEvent): Promise<void> {
  const done = toolInUse()
  const { color } = props('note')
  const note = annotBase(NOTE, ontoPage({ x, y, w: NOTE_SIDE, h: NOTE_SIDE }, doc.pages[page]!), {
    contents: '',
    color,
    strokeColor: color,
    opacity: 1,
    name: COMMENT_ICON,
    flags: ['print', 'noZoom', 'noRotate']
  })
  const field = newNote(doc)
  const open = (added: Annot) => {
    field.open(added)
    selectComment(doc, page, added.id)
  }
  await addToType(doc, page, note, 'Add note', { ...field, open })
  done()
}

async function attachFile({ doc, i: page, x, y }: ToolEvent): Promise<void> {
  toolDone()
  const [path] = await velm.openDialog({ title: 'Attach a file' })
  if (!path) return
  const name = basename(path)
  const attachment = {
    id: uid(),
    rect: toE(ontoPage({ x, y, w: 14, h: 20 }, doc.pages[page]!)),
    name,
    data: await fileBytes(path),
    author: author(),
    contents: name,
    color: props('attach').color
  }
  const attach = () => doc.engine.call('createFileAttachment', doc.id, page, attachment)
  await doc.change('Attach file', attach, [page], 'annotate')
  app.toast(`Attached ${name}. Double-click the paperclip to open it.`)
}

/** A caret for the gap between characters that is nearest to a point. */
function caretIn(text: PageText, { x, y }: Point): Rect {
  const index = caretAt(text, x, y)
  const rectAt = (char: number, isBehind: boolean) =>
    caretRect(selRects(text, char, char + 1)[0]!, isBehind !== !!runAt(text, char)?.leftwards)
  if (index < text.n && hasBox(text, index)) return rectAt(index, false)
  // Line breaks have no box, so the end of a line is behind its last character that has one.
  for (let before = index - 1; before >= 0; before--)
    if (hasBox(text, before)) return rectAt(before, true)
  return caretRect({ x, y, w: 0, h: 12 }, false)
}

async function caretFor({ doc, i: page, x, y }: ToolEvent): Promise<NewComment> {
  return annotBase(CARET, caretIn(await doc.text(page), { x, y }), {
    contents: '',
    strokeColor: props('caret').color,
    opacity: 1
  })
}

async function addCaret(click: ToolEvent): Promise<void> {
  const done = toolInUse()
  await addToType(click.doc, click.i, caretFor(click), 'Insert text', newNote(click.doc))
  done()
}

function clickTool(tool: Tool, place: (click: ToolEvent) => Promise<void>): Tool {
  return {
    cls: 'tool-cross',
    clickPlaces: true,
    ...tool,
    down(click) {
      void attempt(() => place(click))
      return false
    }
  }
}

registerTool(
  clickTool({ id: 'note', label: 'Sticky note', hint: 'Click where the note should go.' }, addNote)
)
registerTool(
  clickTool(
    { id: 'attach', label: 'Attach file', hint: 'Click where the paperclip should go.' },
    attachFile
  )
)
registerTool(
  clickTool(
    {
      id: 'caret',
      label: 'Insert text',
      cls: 'tool-text',
      hint: 'Click in the text where words should be added.'
    },
    addCaret
  )
)
