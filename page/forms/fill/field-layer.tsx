// Form fields on a page: where they are, what a click on one does, and the editor of the one being filled in.
import { useEffect, useLayoutEffect, useRef } from 'preact/hooks'
import { FIELD } from '../../../common/annot-subtypes'
import { FIELD_FLAGS } from '../../../common/forms/form-types'
import type { FieldWidget } from '../../../engine/types'
import { app } from '../../core/app'
import { allows } from '../../core/document/permissions'
import { isShortcut, pressAhead, stopTypingAhead } from '../../core/document/type-ahead'
import { attempt } from '../../core/job'
import { useRedraw } from '../../core/redraw'
import { annotRect } from '../../viewer/controller'
import type { LayerProps } from '../../viewer/overlay/layers'
import { place } from '../../viewer/overlay/place'
import { rectsPath } from '../../viewer/tools/comment-handles'
import { isShown } from '../../viewer/tools/comment-picking'
import { cachedLogic, readLogic } from '../logic/form-logic'
import {
  activateField,
  commitEdit,
  type FieldEdit,
  formEdit,
  isShownIn,
  leaveEditor,
  openEditor,
  typeInto
} from './editing'
import { FieldEditor, type Left, undoAnswer, undoingCommand } from './field-editor'
import { isPassword } from './field-text'
import { crossPages, nextPageWithFields, takeCrossing } from './page-crossing'
import {
  hasEditor,
  isChosen,
  isFillable,
  labelOf,
  styleOf,
  tabOrder,
  tabStops,
  takesText
} from './widgets'
import './field-layer.css'

const ROLES = { [FIELD.CHECKBOX]: 'checkbox', [FIELD.RADIO]: 'radio' } as const
const ARROW_STEPS: Record<string, number> = {
  ArrowDown: 1,
  ArrowRight: 1,
  ArrowUp: -1,
  ArrowLeft: -1
}

/** The tools with which people fill in forms. */
const POINTING = ['select', 'hand']

/** The answer as a screen reader may say it. */
function answerIn({ field }: FieldWidget): string | undefined {
  if (isPassword(field)) return undefined
  const chosen = field.options?.filter(option => option.isSelected).map(({ label }) => label)
  return chosen?.join(', ') || field.value
}

/** What is typed after a field was left would otherwise get lost in silence. */
function tellClosed(isLast: boolean): void {
  const keys = isLast ? 'F2' : 'Tab to go on, or F2'
  const text = `You have left this field, so nothing is added to it. Press ${keys} to change its answer.`
  if (!app.toasts.some(toast => toast.text === text)) app.toast(text)
}

export function FieldLayer({ doc, page, ppp, annots, front }: LayerProps) {
  const redraw = useRedraw()
  const layer = useRef<HTMLDivElement>(null)
  const isReturning = useRef(false)
  /** The field that was left last and still has the focus. */
  const left = useRef<{ id: string; how: Left }>(null)
  const isFront = useRef(front)
  isFront.current = front
  useLayoutEffect(() => {
    formEdit.listeners.add(redraw)
    return () => {
      formEdit.listeners.delete(redraw)
      const edit = formEdit.open.get(doc)
      if (!edit || !isFront.current || !isShownIn(edit, doc, page)) return
      // A page that has left the view comes back with an answer that is refused. Another tool shows no fields.
      if (POINTING.includes(app.ui.tool) && !doc.designForms) commitEdit(doc)
      else leaveEditor(doc)
    }
  }, [])
  // Read ahead, so that the first click finds it.
  useEffect(() => void readLogic(doc).then(redraw), [doc.logicVer])

  const fillable = annots.filter(
    (annot): annot is FieldWidget =>
      'field' in annot && isShown(annot) && isFillable(annot as FieldWidget)
  )
  const widgets = tabOrder(fillable, cachedLogic(doc)?.tabs.get(page))
  const stops = tabStops(widgets)
  const edits = [...formEdit.settling, front && formEdit.open.get(doc)].filter(
    one => one && isShownIn(one, doc, page)
  )
  const editOf = new Map(edits.map(edit => [(edit as FieldEdit).widget.id, edit as FieldEdit]))
  const shaded = widgets.filter(
    ({ id, field }) =>
      id !== formEdit.open.get(doc)?.widget.id && !cachedLogic(doc)?.fields.get(field.name)?.signed
  )
  const required = shaded.filter(({ field }) => field.flag & FIELD_FLAGS.REQUIRED)

  /** After the editor has closed. Without a next one, the field keeps the keyboard's place on the page. */
  const moveOn = ({ widget, logic }: FieldEdit, step: number, how?: Left) => {
    const here = widgets.find(({ id }) => id === widget.id)
    const next = step ? stops[stops.indexOf(here!) + step] : undefined
    if (next && hasEditor(next) && styleOf(logic, next))
      return openEditor({ doc, widget: next, logic })
    focusOn(next ?? here)
    const goesOn = next || (step && crossPages(doc, page, step))
    left.current = how && !goesOn ? { id: widget.id, how } : null
  }
  /** Without opening its editor. */
  const focusOn = (widget?: FieldWidget) => {
    isReturning.current = true
    const index = widgets.indexOf(widget!)
    layer.current?.querySelectorAll<HTMLElement>('.page-field')[index]?.focus()
    isReturning.current = false
  }
  /** Whoever tabs into a text field from elsewhere wants to type. */
  const enter = (widget: FieldWidget) => {
    const mayAsk = doc.locked || !allows(doc.info, 'fill') || doc.info?.signatureCount
    if (!mayAsk && hasEditor(widget)) void attempt(() => typeInto(doc, widget))
    else pressAhead(stopTypingAhead(), () => formEdit.open.has(doc))
  }
  const onArrival = ({ relatedTarget, currentTarget }: FocusEvent, widget: FieldWidget) => {
    const isByKey = relatedTarget && (currentTarget as Element).matches(':focus-visible')
    if (!isByKey || isReturning.current) return
    left.current = null
    enter(widget)
  }
  const onKeyDown = (event: KeyboardEvent, widget: FieldWidget) => {
    const isLetter = event.key.length === 1 && !isShortcut(event)
    const how = left.current?.id === widget.id ? left.current.how : undefined
    const undoing = undoingCommand(event)
    if (undoing) {
      event.preventDefault()
      event.stopPropagation()
      // What is typed next is another answer.
      left.current = null
      return void undoAnswer(doc, undoing)
    }
    if (event.key === 'F2' && hasEditor(widget)) {
      event.preventDefault()
      event.stopPropagation()
      return void attempt(() => typeInto(doc, widget, { goesOn: true }))
    }
    // Whoever is done with a field may want to open it again. But who types on means the next one.
    const opens = takesText(widget)
      ? how !== 'typed on' && event.key === 'Enter' && !event.repeat
      : [' ', 'Enter'].includes(event.key)
    if (how && how !== 'line' && !opens && (isLetter || event.key === 'Enter')) {
      event.preventDefault()
      event.stopPropagation()
      left.current = { id: widget.id, how: 'typed on' }
      const isLast = widget === stops.at(-1) && nextPageWithFields(doc, page, 1) === undefined
      return tellClosed(isLast)
    }
    if (isLetter && takesText(widget) && (event.key !== ' ' || how)) {
      event.stopPropagation()
      return void attempt(() => typeInto(doc, widget, { first: event, goesOn: !!how }))
    }
    // Space ticks or opens the field; it must not also turn the page.
    if (event.key === ' ') event.stopPropagation()
    const arrow = widget.field.type === FIELD.RADIO && !event.altKey && ARROW_STEPS[event.key]
    if (arrow) {
      event.preventDefault()
      event.stopPropagation()
      const group = widgets.filter(({ field }) => field.name === widget.field.name)
      const next = group.at((group.indexOf(widget) + arrow) % group.length)!
      focusOn(next)
      return void attempt(() => activateField(doc, next))
    }
    if (event.key !== 'Tab' || event.ctrlKey) return
    const step = event.shiftKey ? -1 : 1
    const isStop = (stop: FieldWidget) =>
      stop === widget ||
      (ROLES[widget.field.type] === 'radio' && stop.field.name === widget.field.name)
    const next = stops[stops.findIndex(isStop) + step]
    if (next) arriveAt(next)
    if (next || crossPages(doc, page, step)) event.preventDefault()
  }
  const arriveAt = (widget: FieldWidget) => {
    left.current = null
    focusOn(widget)
    enter(widget)
  }
  useEffect(() => {
    const step = front && stops.length && takeCrossing(doc, page)
    if (!step) return
    arriveAt(stops.at(step > 0 ? 0 : -1)!)
  })

  return (
    <div class="field-layer" ref={layer}>
      {app.settings.highlightFields && (
        <svg class="page-marks" aria-hidden="true">
          <path class="mark-field" d={rectsPath(shaded.map(annotRect), ppp)} />
          <path class="mark-field-required" d={rectsPath(required.map(annotRect), ppp)} />
        </svg>
      )}
      {widgets.map(widget => {
        const { x, y, w, h } = annotRect(widget)
        const { field } = widget
        const role = ROLES[field.type]
        return (
          <button
            key={widget.id}
            type="button"
            translate={false}
            class={field.type === FIELD.TEXT ? 'page-field page-field-text' : 'page-field'}
            // It names the button, too; an equal label beside it would be read out twice.
            title={labelOf(widget)}
            aria-description={hasEditor(widget) ? answerIn(widget) : undefined}
            tabIndex={stops.includes(widget) ? 0 : -1}
            {...(role && { role, 'aria-checked': isChosen(widget) })}
            style={place(x * ppp, y * ppp, w * ppp, h * ppp)}
            onFocus={event => onArrival(event, widget)}
            onKeyDown={event => onKeyDown(event, widget)}
            onClick={({ detail }) =>
              attempt(() =>
                // By a key.
                !detail && takesText(widget)
                  ? typeInto(doc, widget, { goesOn: left.current?.how === 'given up' })
                  : activateField(doc, widget)
              )
            }
          />
        )
      })}
      {widgets.map(widget => {
        const edit = editOf.get(widget.id)
        const style = edit && styleOf(edit.logic, widget)
        if (!style) return null
        const props = { edit, widget, style, ppp }
        return <FieldEditor key={widget.id} {...props} moveOn={(...way) => moveOn(edit, ...way)} />
      })}
    </div>
  )
}
