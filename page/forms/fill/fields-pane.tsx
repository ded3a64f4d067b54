// The Form fields pane: every field with its answer.

import { useEffect, useState } from 'preact/hooks'
import { FIELD } from '../../../common/annot-subtypes'
import { noteFault } from '../../../common/faults'
import { FIELD_FLAGS, type FieldAnswer } from '../../../common/forms/form-types'
import type { FieldWidget } from '../../../engine/types'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import { Button, Icon, IconButton } from '../../core/controls'
import { goThroughRows } from '../../core/controls/focus'
import type { Doc } from '../../core/document/doc'
import { xfaOf } from '../../core/document/file-pages'
import { mustAllow } from '../../core/document/permissions'
import { attempt } from '../../core/job'
import { velm } from '../../core/velm'
import { PaneHeader } from '../../viewer/panes/pane-header'
import { isShown } from '../../viewer/tools/comment-picking'
import { currentTool } from '../../viewer/tools/tools'
import { FIELD_KINDS, kindOf } from '../fields/field-kinds'
import { deleteFields } from '../fields/new-fields'
import { activateField } from './editing'
import { hasEditor, labelOf } from './widgets'
import './fields-pane.css'

/**
 * Cut off without an ellipsis, and in the row alone: the menu copies the answer in full.
 */
const LONGEST_ANSWER = 120
/**
 * Includes the ellipsis, so a longer label keeps at most 79 of its own characters. The tooltip has
 * the whole of it.
 */
const LONGEST_LABEL = 80
/** How much of the page shows above a field that is gone to. */
const ROOM_ABOVE = 80
/** The page's picture comes first while somebody types answer after answer. */
const REREAD_DELAY_MS = 150

/**
 * `widgets` is null until the first list has arrived. `rows` is undefined then, which gives a
 * busy, empty list box instead of the sentence that there are no fields.
 */
export function FieldsPane({ doc }: { doc: Doc }) {
  const { widgets, answers } = useFields(doc)
  const [current, setCurrent] = useState<string>()
  const groups = new Set<string>()
  // A group of radio buttons gets one row, that of its first button in the list. `add` returns the
  // set, which is truthy, so the first button of a name passes and later ones find their name
  // taken. Check boxes that share a name keep a row each.
  const rows = widgets?.filter(
    ({ field }) => field.type !== FIELD.RADIO || (!groups.has(field.name) && groups.add(field.name))
  )
  // Check boxes of one name share a value, and the tick belongs to the one whose export value it
  // is: with the value "A", a box that exports "B" stays empty. A box without an export value is
  // ticked by anything but "Off". A field without an answer in the map counts as off and empty.
  const answerOf = ({ field, exportValue }: FieldWidget) => {
    const { value = 'Off', text = '' } = answers.get(field.name) ?? {}
    if (field.type !== FIELD.CHECKBOX) return text
    return value !== 'Off' && value === (exportValue ?? value) ? '✓' : ''
  }

  const showMenu = (event: MouseEvent, widget: FieldWidget) => {
    event.preventDefault()
    scrollToField(doc, widget)
    const { field, pageIndex: page } = widget
    const isSignature = field.type === FIELD.SIGNATURE
    // An empty answer disables copying, so a password can't be copied from here.
    const answer = isSecret(widget) ? '' : answerOf(widget)
    const isInGroup = (other: FieldWidget) =>
      field.type === FIELD.RADIO && other.field.name === field.name && other.pageIndex === page
    // The row of a radio button stands for its group, so deleting takes the buttons of that name
    // along. Those on other pages are left out, because `deleteFields` is given a single page.
    const ids = widgets!.filter(other => other === widget || isInGroup(other)).map(({ id }) => id)
    // Returns the handler for a menu entry. The permission is checked when the entry is chosen,
    // and it has to come before the clipboard is written. Names go through the same check as
    // answers.
    const copy = (text: string) => () =>
      attempt(() => {
        mustAllow(doc, 'copy')
        return velm.writeClipboard({ text })
      })
    app.openMenu(event.clientX, event.clientY, [
      { label: 'Go to it', run: () => goToField(doc, widget) },
      {
        label: 'Settings…',
        icon: 'settings',
        disabled: isSignature,
        run: () => attempt(() => app.dialog('field-props', { doc, page, widget }))
      },
      { label: 'Copy the answer', icon: 'copy', disabled: !answer, run: copy(answer) },
      { label: 'Copy the name', run: copy(field.name) },
      { sep: true },
      {
        label: 'Delete the field',
        icon: 'trash',
        disabled: isSignature && !!doc.info?.signatureCount,
        run: () => attempt(() => deleteFields(doc, page, ids))
      }
    ])
  }

  // One row at a time can be reached with Tab. If the current one is gone after the list was read
  // again, the first row takes over; otherwise the list would have no tab stop.
  const tabStop = rows?.find(({ id }) => id === current) ?? rows?.[0]
  return (
    <>
      <PaneHeader title={rows?.length ? `Form fields (${rows.length})` : 'Form fields'}>
        <IconButton icon="eraser" label="Clear the form" onClick={() => run('form-clear')} />
        <IconButton
          icon="file-output"
          label="Export form data"
          onClick={() => run('form-export')}
        />
        <IconButton
          icon="file-symlink"
          label="Import form data"
          onClick={() => run('form-import')}
        />
      </PaneHeader>
      {xfaOf(doc) ? (
        <div class="pane-empty form-fields">
          <p>This form builds its own pages. Its fields can be listed in a normal copy.</p>
          <Button label="Make a normal copy" onClick={() => run('xfa-normal-copy')} />
        </div>
      ) : rows?.length === 0 ? (
        <div class="pane-empty form-fields">
          <p>This PDF has no form fields.</p>
          <p>To make it fillable, use Forms &gt; Find fields, or add fields yourself.</p>
          <Button label="Find fields" onClick={() => run('form-detect')} />
        </div>
      ) : (
        <div class="form-fields" role="listbox" aria-label="Form fields" aria-busy={!rows}>
          {rows?.map(widget => (
            <div
              key={widget.id}
              role="option"
              aria-selected={widget.id === current}
              tabIndex={widget === tabStop ? 0 : -1}
              onFocus={() => setCurrent(widget.id)}
              onClick={() => goToField(doc, widget)}
              onContextMenu={event => showMenu(event, widget)}
              onKeyDown={onRowKey}
            >
              <FieldRow widget={widget} answer={answerOf(widget)} />
            </div>
          ))}
        </div>
      )}
    </>
  )
}

/**
 * The type is checked first because the meaning of a flag bit in a PDF depends on the field's
 * type.
 */
const isSecret = ({ field }: FieldWidget) =>
  field.type === FIELD.TEXT && !!(field.flag & FIELD_FLAGS.PASSWORD)

/** Some forms put whole instructions into a tooltip. */
const shortened = (label: string) =>
  label.length > LONGEST_LABEL ? `${label.slice(0, LONGEST_LABEL - 1).trimEnd()}…` : label

function FieldRow({ widget, answer }: { widget: FieldWidget; answer: string }) {
  const { type, flag } = widget.field
  const key = kindOf(type)
  // A type that `kindOf` doesn't know still gets a row, with the general word and icon.
  const kind = key === 'sig' ? 'Signature' : key ? FIELD_KINDS[key].label : 'Field'
  const access = flag & FIELD_FLAGS.READONLY ? ' · read-only' : ''
  return (
    <>
      <Icon name={key ? FIELD_KINDS[key].icon : 'form'} />
      <span title={labelOf(widget)} translate={false}>
        {shortened(labelOf(widget))}
        {!!(flag & FIELD_FLAGS.REQUIRED) && (
          <b title="Required" translate>
            {' '}
            *
          </b>
        )}
      </span>
      <small>{`${kind} · page ${widget.pageIndex + 1}${access}`}</small>
      {answer && (
        <q translate={false}>{isSecret(widget) ? '••••••' : answer.slice(0, LONGEST_ANSWER)}</q>
      )}
    </>
  )
}

/**
 * The row is clicked, so keys and pointer share one way to the field. Other keys are left alone,
 * and a handled one doesn't go on to scroll or to reach handlers further out.
 */
function onRowKey(event: KeyboardEvent): void {
  if (goThroughRows(event) || !/^(Enter| )$/.test(event.key)) return
  ;(event.currentTarget as HTMLElement).click()
  event.preventDefault()
  event.stopPropagation()
}

/** The widgets are slow to list in a large form, so filling in reads only the answers again. */
function useFields(doc: Doc) {
  const [widgets, setWidgets] = useState<FieldWidget[] | null>(null)
  const [answers, setAnswers] = useState(new Map<string, FieldAnswer>())
  // Starts a delayed read and returns the effect's cleanup. The cleanup stops a timer that is
  // still waiting, and `isCurrent` drops the result of a read already under way, so an older list
  // can't replace a newer one.
  const follow = <Result,>(read: () => Promise<Result[]>, take: (list: Result[]) => void) => {
    let isCurrent = true
    const start = async () => {
      const list = (await read().catch(noteFault)) ?? []
      if (isCurrent) take(list)
    }
    // Only the first list is read without a delay. Changes in quick succession each restart the
    // timer, so they end in one read.
    const timer = setTimeout(start, widgets ? REREAD_DELAY_MS : 0)
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }
  useEffect(() => follow(() => doc.engine.call('fields', doc.id), setWidgets), [doc, doc.logicVer])
  // A committed answer puts a new step on top of the undo stack and undoing takes it off, so the
  // top step tells when the answers have to be read again.
  useEffect(
    () =>
      follow(
        () => doc.engine.call('fieldAnswers', doc.id),
        list => setAnswers(new Map(list.map(answer => [answer.name, answer])))
      ),
    [doc, doc.logicVer, doc.undoStack.at(-1)]
  )
  return { widgets, answers }
}

/**
 * A field at 300 is scrolled to with 220 at the top; one at 50 would give -30 and is held at 0.
 */
function scrollToField(doc: Doc, { pageIndex, rect }: FieldWidget, smooth = true): void {
  doc.goTo({ page: pageIndex, y: Math.max(0, rect.origin.y - ROOM_ABOVE), smooth })
}

/**
 * With another tool, while the form is being designed, or for a field without an editor or out of
 * sight, this only scrolls.
 */
function goToField(doc: Doc, widget: FieldWidget): Promise<void> {
  const isPointing = ['select', 'hand'].includes(currentTool()?.id ?? '')
  const opens = hasEditor(widget) && isShown(widget) && isPointing && !doc.designForms
  // An editor can't take the keys before its page is in view.
  scrollToField(doc, widget, !opens)
  return attempt(() => opens && activateField(doc, widget))
}
