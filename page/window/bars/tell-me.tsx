// "Tell me what you want to do": finds commands by words and runs them.
import { useEffect, useId, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { type CommandDef, can, run, searchCommands } from '../../core/commands'
import { Icon } from '../../core/controls'
import './tell-me.css'

export function TellMe() {
  const box = useRef<HTMLInputElement>(null)
  const [text, setText] = useState('')
  // An index into the found commands, so it goes back to 0 whenever the text, and with it the
  // list, changes.
  const [marked, setMarked] = useState(0)
  const [open, setOpen] = useState(false)
  const listId = useId()
  /** What had the focus before the box. */
  const before = useRef<EventTarget | null>(null)
  const found = searchCommands(text)
  // An empty box shows neither the list nor the "No commands match" line, even while it has the
  // focus.
  const shown = open && text !== ''

  useEffect(() => {
    // Registering once is enough, as the box is looked up when the request comes.
    app.focusTellMe.answer(() => {
      box.current?.focus()
      box.current?.select()
    })
  }, [])

  // Empties the box and gives the focus back to whatever had it before. If that was nothing, or no
  // HTML element, the box merely loses the focus.
  const leave = () => {
    setText('')
    setOpen(false)
    box.current?.blur()
    if (before.current instanceof HTMLElement) before.current.focus({ preventScroll: true })
  }
  // Enter with no match passes undefined, and a command that can't run now is ignored with the
  // list left open. The box is left first, so that the command starts with the focus back where
  // the reader was working.
  const choose = (row: CommandDef | undefined) => {
    if (!row || !can(row.id)) return
    leave()
    void run(row.id)
  }
  const pressed = (event: KeyboardEvent) => {
    if (event.isComposing) return
    // The mark stops at both ends instead of going round. With an empty list ArrowDown sets it to
    // -1, where found has no entry, so Enter does nothing; the next typing sets it to 0 again.
    if (event.key === 'ArrowDown') setMarked(Math.min(marked + 1, found.length - 1))
    else if (event.key === 'ArrowUp') setMarked(Math.max(marked - 1, 0))
    else if (event.key === 'Enter') choose(found[marked])
    else if (event.key === 'Escape') leave()
    else return
    // Reached only by the keys handled above: they neither move the caret nor get to the window's
    // shortcuts. Other keys have returned by now and go on as usual.
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div class="tell-me">
      <Icon name="search" size={14} />
      <input
        ref={box}
        value={text}
        placeholder="Tell me what you want to do (Alt+Q)"
        aria-label="Tell me what you want to do"
        role="combobox"
        aria-expanded={shown}
        aria-controls={listId}
        aria-activedescendant={shown && found[marked] ? `${listId}-${marked}` : undefined}
        autocomplete="off"
        spellcheck={false}
        onInput={event => {
          setText(event.currentTarget.value)
          setMarked(0)
          setOpen(true)
        }}
        onFocus={event => {
          // For a focus event the related target is the element that is losing the focus; it is
          // null if there was none in the page.
          before.current = event.relatedTarget
          setOpen(true)
        }}
        onBlur={() => setTimeout(() => setOpen(false), 150)}
        onKeyDown={pressed}
      />
      {shown && found.length > 0 && (
        <div class="tell-me-list" role="listbox" id={listId} aria-label="Commands">
          {found.map((row, at) => (
            <Result
              key={row.id}
              id={`${listId}-${at}`}
              row={row}
              marked={at === marked}
              onChoose={() => choose(row)}
            />
          ))}
        </div>
      )}
      {shown && found.length === 0 && (
        <p class="tell-me-list tell-me-nothing" role="status">
          No commands match “{text}”. Try other words, or open Help.
        </p>
      )}
    </div>
  )
}

interface ResultProps {
  id: string
  row: CommandDef
  marked: boolean
  onChoose: () => void
}

/**
 * The id has to be the one that the box names in aria-activedescendant, since the focus stays in
 * the box and a screen reader finds the marked row only through it.
 */
function Result({ id, row, marked, onChoose }: ResultProps) {
  // A command may list several shortcuts separated by commas; the first one is shown.
  const keys = row.keys?.split(',')[0]
  return (
    <button
      type="button"
      id={id}
      class={marked ? 'marked' : ''}
      role="option"
      aria-selected={marked}
      tabIndex={-1}
      disabled={!can(row.id)}
      // On the press, so that the box keeps the focus until the command runs.
      onMouseDown={event => {
        event.preventDefault()
        onChoose()
      }}
      ref={element => {
        // This function is new on each render, so Preact calls it again each time and the list
        // follows the mark. It also gets null when the row goes away. With "nearest" a row already
        // in view doesn't move.
        if (marked) element?.scrollIntoView({ block: 'nearest' })
      }}
    >
      <Icon name={row.icon ?? 'file'} />
      <span class="tell-me-label">{row.label}</span>
      <span class="tell-me-place">{keys ? `${row.tab} · ${keys}` : row.tab}</span>
    </button>
  )
}
