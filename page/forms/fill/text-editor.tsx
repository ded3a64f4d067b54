// Typing into a text field.
import { FIELD_FLAGS } from '../../../common/forms/form-types'
import { editedValue, withoutBlanks } from '../../../common/forms/formats'
import { tellRefusal } from '../../core/document/typing'
import { setTyped } from './editing'
import {
  Comb,
  cellsOf,
  type EditorProps,
  firstCell,
  isMultiline,
  isPassword,
  masked,
  TextArea
} from './field-text'
import { answersFor } from './remembered'

/** Takes out what has no room. The browser would do that in silence, and let blanks push out digits. */
function fit(input: HTMLInputElement | HTMLTextAreaElement, maxLen: number, isComb: boolean): void {
  // A `maxLen` of 0 means no limit. With room for 5 and an X typed into "12345" after the 2, the
  // value is "12X345" and the caret stands at 3.
  const { value } = input
  if (!maxLen || value.length <= maxLen) return
  const at = input.selectionStart ?? value.length
  const dense = withoutBlanks(value, maxLen, isComb)
  // If blanks were taken out of the whole, they must go from the part before the caret too, since
  // its length is used to cut `dense`.
  const before = dense === value ? value.slice(0, at) : value.slice(0, at).replace(/\s+/g, '')
  // The surplus is cut from just before the caret: "12X" loses one character, "12" is kept, "345"
  // follows.
  const over = Math.max(0, dense.length - maxLen)
  // What stood there before stays.
  const kept = before.slice(0, Math.max(0, before.length - over))
  // The last cut matters when less stands before the caret than must go, so that `kept` is already
  // empty.
  input.value = (kept + dense.slice(before.length)).slice(0, maxLen)
  input.setSelectionRange(kept.length, kept.length)
  // Nothing is told when dropping blanks alone made enough room.
  if (over)
    tellRefusal(`Only ${maxLen} characters fit into this field. What came after them was left out.`)
}

/**
 * Shows what is being typed, even an emptied text, before the stored value. Earlier answers are
 * offered only in plain one-line fields, never for passwords.
 */
export function TextEditor({ edit, field, box, value }: EditorProps) {
  const { fmt } = edit.logic.fields.get(field.name) ?? {}
  const text = String(edit.typed ?? editedValue(fmt, String(value)))
  const cells = cellsOf(field)
  const earlier = isPassword(field) || isMultiline(field) || cells ? [] : answersFor(field.name)
  const shared = {
    class: 'field-control',
    'aria-label': field.alternateName || field.name,
    'aria-required': !!(field.flag & FIELD_FLAGS.REQUIRED),
    value: text,
    // Otherwise as everywhere.
    spellcheck: cells || field.flag & FIELD_FLAGS.NOSPELL ? false : undefined,
    autocomplete: 'off',
    // Cuts first, so that the edit never holds more than the input shows.
    onInput: ({ currentTarget }: { currentTarget: HTMLInputElement | HTMLTextAreaElement }) => {
      fit(currentTarget, field.maxLen ?? 0, cells > 0)
      setTyped(edit, currentTarget.value)
    }
  }
  // In a comb field the input only gives the caret and the selection; the cells show the characters.
  const cell = (box.w / cells) * box.ppp
  // Without cells the width above is a division by zero, so it is used only here. A box 200 wide
  // with 10 cells at 1.5 pixels per unit gives 30px.
  const combed = cells
    ? { '--cell': `${cell}px`, '--first-cell': firstCell(cells, text.length, box.align) }
    : undefined
  // A password flagged as multiline still gets an input, because a textarea can't hide its
  // characters.
  return (
    <TextArea field={field} box={box} text={masked(field, text)}>
      {isMultiline(field) && !isPassword(field) ? (
        <textarea {...shared} />
      ) : (
        <input
          {...shared}
          {...(isPassword(field) ? { type: 'password' } : { list: 'field-answers' })}
          data-comb={cells || undefined}
          style={combed && { ...combed, caretColor: box.color }}
        />
      )}
      {cells > 0 && <Comb cells={cells} text={masked(field, text)} box={box} />}
      {earlier.length > 0 && (
        <datalist id="field-answers">
          {earlier.map(answer => (
            <option key={answer} value={answer} />
          ))}
        </datalist>
      )}
    </TextArea>
  )
}
