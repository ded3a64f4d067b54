// Choosing in a drop-down list or a list box, with the pointer or the keys.
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks'
import { FIELD } from '../../../common/annot-subtypes'
import { FIELD_FLAGS } from '../../../common/forms/form-types'
import { Icon } from '../../core/controls'
import { clamp } from '../../core/util'
import { setTyped } from './editing'
import { type EditorProps, TextArea } from './field-text'

const MOST_ROWS = 8
/** Between the list and the edge of the view, with that between the list and its field. */
const GAP_PX = 10
/** Between the rows and the edge of the list. */
const ROW_GAP_PX = 4
/** Letters that follow each other within this time spell one word. */
const TYPE_AHEAD_MS = 800

interface Room {
  place: 'above' | 'below'
  maxHeight?: string
}

/** Where the list fits into the part of the pages that is in sight, or the side with more room. */
function roomFor(list: HTMLElement): Room {
  const field = list.parentElement!.getBoundingClientRect()
  const view = list.closest('.viewer')!.getBoundingClientRect()
  const [above, below] = [field.top - view.top - GAP_PX, view.bottom - field.bottom - GAP_PX]
  const isBelow = below >= list.offsetHeight || below >= above
  return {
    place: isBelow ? 'below' : 'above',
    maxHeight: `${Math.floor(isBelow ? below : above)}px`
  }
}

export function ChoiceEditor({
  edit,
  field,
  box,
  value,
  choose
}: EditorProps & { choose(): void }) {
  const options = edit.logic.fields.get(field.name)?.look.opts ?? []
  const isList = field.type === FIELD.LIST
  const isMultiple = isList && !!(field.flag & FIELD_FLAGS.MULTISELECT)
  const takesText = !isList && !!(field.flag & FIELD_FLAGS.EDIT)
  const chosen = [edit.typed ?? value].flat()
  const firstChosen = options.findIndex(option => chosen.includes(option.value))
  // Where several can be chosen, the keys move a cursor and Space chooses.
  const [cursor, setCursor] = useState(firstChosen)
  const active = isMultiple ? cursor : firstChosen
  /** What is typed stays as it is, even where it spells an export value. */
  const [written, setWritten] = useState<string | null>(null)
  const text = isList ? '' : (written ?? options[firstChosen]?.label ?? chosen.join(''))
  const list = useRef<HTMLDivElement>(null)
  const spelt = useRef({ word: '', at: 0 })
  const [room, setRoom] = useState<Room>({ place: 'below' })
  // Once the field has been scrolled into view.
  useEffect(() => setRoom(roomFor(list.current!)), [])
  useLayoutEffect(() => {
    // Not into view: the page stays where it is.
    const row = list.current?.children[active] as HTMLElement | undefined
    if (!row) return
    const { scrollTop, clientHeight } = list.current!
    const last = row.offsetTop + row.offsetHeight - clientHeight
    list.current!.scrollTop = clamp(scrollTop, last + ROW_GAP_PX, row.offsetTop - ROW_GAP_PX)
  }, [active, room])

  const pick = (index: number) => {
    const picked = options[index].value
    const others = chosen.filter(one => one && one !== picked)
    setCursor(index)
    setWritten(null)
    setTyped(edit, !isMultiple ? picked : chosen.includes(picked) ? others : [...others, picked])
  }
  const spell = (char: string, now: number) => {
    const { word, at } = spelt.current
    const goesOn = now - at < TYPE_AHEAD_MS && word !== char
    spelt.current = { word: goesOn ? word + char : char, at: now }
    const fits = options.flatMap(({ label }, i) =>
      label.toLowerCase().startsWith(spelt.current.word) ? i : []
    )
    return fits.find(i => i >= active + (goesOn ? 0 : 1)) ?? fits[0]
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const { key } = event
    if (event.ctrlKey || event.metaKey || !options.length) return
    const steps: Record<string, number> = {
      ArrowDown: 1,
      ArrowUp: -1,
      PageDown: MOST_ROWS,
      PageUp: -MOST_ROWS,
      ...(!takesText && { Home: -options.length, End: options.length })
    }
    const go = (index = -1) => index >= 0 && (isMultiple ? setCursor(index) : pick(index))
    if (key in steps) go(clamp(active + steps[key], 0, options.length - 1))
    else if (takesText) return
    else if (key === ' ' && isMultiple) pick(Math.max(0, active))
    else if (key === 'Delete' || key === 'Backspace') setTyped(edit, '')
    else if (key.length === 1) go(spell(key.toLowerCase(), event.timeStamp))
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <>
      <TextArea field={field} box={box} text={text}>
        <input
          class="field-control"
          role="combobox"
          aria-label={field.alternateName || field.name}
          aria-expanded="true"
          aria-controls="field-choices"
          aria-activedescendant={active < 0 ? undefined : `field-choice-${active}`}
          readOnly={!takesText}
          autocomplete="off"
          value={text}
          onKeyDown={onKeyDown}
          onInput={({ currentTarget }) => {
            setWritten(currentTarget.value)
            setTyped(edit, currentTarget.value)
          }}
        />
        {/* No placeholder: its translation would take the field's name along. */}
        {!isList && !text && (
          <span class="field-prompt" translate aria-hidden="true">
            Choose…
          </span>
        )}
      </TextArea>
      <div
        ref={list}
        id="field-choices"
        class="field-choices"
        role="listbox"
        tabIndex={-1}
        aria-multiselectable={isMultiple}
        data-place={isList ? 'over' : room.place}
        style={{
          '--rows': clamp(options.length, isList ? 2 : 0, MOST_ROWS),
          maxHeight: isList ? undefined : room.maxHeight
        }}
        hidden={!isList && !options.length}
      >
        {options.map((option, i) => (
          <button
            key={i}
            type="button"
            id={`field-choice-${i}`}
            role="option"
            tabIndex={-1}
            aria-selected={chosen.includes(option.value)}
            data-active={i === active || undefined}
            onClick={() => {
              pick(i)
              if (!isMultiple) choose()
            }}
          >
            <Icon name="check" />
            <span>{option.label}</span>
          </button>
        ))}
      </div>
    </>
  )
}
