// The editor that lies exactly over a widget while it is filled in, and looks as the saved answer will.

import { useEffect, useLayoutEffect, useRef } from 'preact/hooks'
import { FIELD } from '../../../common/annot-subtypes'
import { noteFault } from '../../../common/faults'
import type { FieldValue, WidgetStyle } from '../../../common/forms/form-types'
import type { FieldWidget, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import type { Doc } from '../../core/document/doc'
import { pressAhead, stopTypingAhead } from '../../core/document/type-ahead'
import { endTyping } from '../../core/document/typing'
import { attempt } from '../../core/job'
import { putPixels, withPixels } from '../../viewer/drawing/canvases'
import { wantedScale } from '../../viewer/drawing/pictures'
import { place } from '../../viewer/overlay/place'
import { ChoiceEditor } from './choice-editor'
import { DateButton } from './date-button'
import {
  answerOnItsWay,
  closeEditor,
  commitEdit,
  type FieldEdit,
  formEdit,
  isRefused
} from './editing'
import { FieldText, holdsOneOfSeveralLines } from './field-text'
import { TextEditor } from './text-editor'
import { takesText } from './widgets'

interface Props {
  edit: FieldEdit
  /** As it is now; the edit's own is as it was. */
  widget: FieldWidget
  style: WidgetStyle
  ppp: number
  /** The editor has closed: 1 leads to the next field, -1 to the one before, 0 stays. */
  moveOn(step: number, left?: Left): void
}

/**
 * How somebody who is done with a field has left it; after "line", typing goes on behind the answer. "typed on":
 * what was typed since was refused.
 */
export type Left = 'closed' | 'line' | 'given up' | 'typed on'

/** In a field without any typing of its own, these keys mean the answers before it. */
export function undoingCommand({
  key,
  ctrlKey,
  metaKey,
  shiftKey
}: KeyboardEvent): string | undefined {
  if (!ctrlKey && !metaKey) return undefined
  return { z: shiftKey ? 'redo' : 'undo', y: 'redo' }[key.toLowerCase()]
}

/** The last answer may still be on its way into the document. */
export const undoAnswer = (doc: Doc, command: string): Promise<unknown> =>
  attempt(async () => {
    await endTyping(doc)
    await run(command)
  })

export function FieldEditor({ edit, widget, style, ppp, moveOn }: Props) {
  const { doc } = edit
  const { field } = widget
  const holder = useRef<HTMLDivElement>(null)
  const isOpen = formEdit.open.get(doc) === edit
  const control = () => holder.current?.querySelector<HTMLInputElement>('.field-control')
  useLayoutEffect(() => {
    const input = isOpen && control()
    if (!input) return
    input.focus({ preventScroll: true })
    if (edit.goesOn !== undefined) input.setSelectionRange(input.value.length, input.value.length)
    else input.select?.()
    holder.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    const text = stopTypingAhead()
    const isApart = /\S/.test(edit.goesOn ?? '') && /\S$/.test(input.value)
    const opensNext = () => formEdit.open.has(doc) && formEdit.open.get(doc) !== edit
    pressAhead(isApart ? ` ${text}` : text, opensNext)
  }, [edit, isOpen])

  const finish = (step: number, left?: Left) => commitEdit(doc) && moveOn(step, left)
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.isComposing || !isOpen) return
    const breaksLine = event.target instanceof HTMLTextAreaElement
    const undoing = edit.typed === undefined && undoingCommand(event)
    if (event.key === 'Escape') {
      closeEditor(doc)
      moveOn(0, 'given up')
    } else if (event.key === 'Tab' && !event.ctrlKey) finish(event.shiftKey ? -1 : 1, 'closed')
    else if (event.key === 'Enter' && !breaksLine)
      finish(0, takesText(widget) && holdsOneOfSeveralLines(field, box) ? 'line' : 'closed')
    else if (undoing) {
      finish(0)
      void undoAnswer(doc, undoing)
    } else return
    event.preventDefault()
    event.stopPropagation()
  }
  const onFocusOut = (event: FocusEvent) => {
    // Looking something up in another window doesn't end the typing.
    if (formEdit.open.get(doc) !== edit || document.activeElement === event.target) return
    // The question may be about this answer.
    if (app.dialogs.length && isRefused(edit)) return
    if (!commitEdit(doc)) setTimeout(() => control()?.focus())
  }

  const own = edit.logic.fields.get(field.name)
  const options = own?.look.opts ?? []
  const chosen = options.filter((_, i) => field.options?.[i]?.isSelected).map(one => one.value)
  const known: FieldValue = field.type === FIELD.LIST ? chosen : (chosen[0] ?? field.value)
  const value = answerOnItsWay(doc, field.name) ?? known
  const { x, y, w, h } = style.rect
  const turn = (doc.pages[style.page].rot * 90 - style.rot + 360) % 360
  const box = { ...style, w: turn % 180 ? h : w, h: turn % 180 ? w : h, ppp, turn }
  const props = { edit, field, box, value }
  if (!isOpen && field.type === FIELD.LIST) return null
  return (
    <div
      ref={holder}
      class="field-editor"
      role="none"
      data-open={isOpen || undefined}
      data-own-presses
      style={place(x * ppp, y * ppp, w * ppp, h * ppp)}
      onKeyDown={onKeyDown}
      onFocusOut={onFocusOut}
      // The control keeps the focus, wherever in the editor the press is.
      onMouseDown={event => event.target === control() || event.preventDefault()}
    >
      <Backdrop doc={doc} style={style} ppp={ppp} covers={!!field.value} />
      {!isOpen ? (
        <FieldText {...props} />
      ) : field.type === FIELD.TEXT ? (
        <TextEditor {...props} />
      ) : (
        <ChoiceEditor {...props} choose={() => finish(0, 'closed')} />
      )}
      {isOpen && own?.fmt?.kind === 'date' && (
        <DateButton edit={edit} value={value} pattern={own.fmt.fmt} />
      )}
    </div>
  )
}

interface BackdropProps {
  doc: Doc
  style: WidgetStyle
  ppp: number
  /** The page's picture shows an answer here. */
  covers: boolean
}

/** Hides the old answer behind the field's background, or behind the bare page where it has none. */
function Backdrop({ doc, style: { page, rect, fill, inset }, ppp, covers }: BackdropProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const area: Rect = {
    x: rect.x + inset,
    y: rect.y + inset,
    w: rect.w - 2 * inset,
    h: rect.h - 2 * inset
  }
  useEffect(() => {
    if (fill) return
    const options = {
      scale: Math.min(8, wantedScale(ppp)),
      rect: area,
      annots: false,
      forms: false
    }
    withPixels(doc, page, options, pixels => canvas.current && putPixels(canvas.current, pixels))
      // Plain paper will do.
      .catch(noteFault)
  }, [ppp])
  const background = fill || (covers ? 'white' : undefined)
  const at = place(inset * ppp, inset * ppp, area.w * ppp, area.h * ppp)
  return <canvas ref={canvas} class="field-backdrop" style={{ ...at, background }} />
}
