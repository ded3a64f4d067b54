// The list of all keys, and the editor that changes them.
import { useEffect, useState } from 'preact/hooks'
import { app } from '../../core/app'
import {
  CMDS,
  type CommandDef,
  commandForKey,
  keyName,
  resetKeys,
  setKeys
} from '../../core/commands'
import { Button, Modal } from '../../core/controls'
import type { DialogProps } from '../../core/dialogs'
import { attempt } from '../../core/job'
import './help.css'

/** Keys that belong to no command. */
const EVERYWHERE_KEYS: [keys: string, what: string][] = [
  ['Ctrl+B / Ctrl+I / Ctrl+U', 'While typing on the page: bold, italic, underline'],
  ['Ctrl+Shift+X', 'While typing on the page: strikethrough'],
  ['Ctrl+Shift+= / Ctrl+=', 'While typing on the page: raised, lowered'],
  ['Ctrl+Enter', 'Finish typing on the page'],
  ['Alt while moving', 'Move freely, without lining up'],
  ['Alt', 'Show the key letters on the ribbon'],
  ['F1', 'Help for the button under the pointer'],
  ['F6 / Shift+F6', 'Move between the ribbon, pane and page'],
  ['Esc', 'Stop the current tool, close menus'],
  ['Space (hold)', 'Pan with the hand tool'],
  ['Alt+Q', 'Tell me what you want to do'],
  ['Ctrl+Tab', 'Next document'],
  ['Home / End', 'First / last page'],
  ['Page Up / Page Down', 'Previous / next page'],
  ['Delete', 'Delete the selected comment or object']
]

export function ShortcutsDialog({ close }: DialogProps) {
  // Groups come in the order in which CMDS first names each tab, and commands without a tab gather
  // under General. The fixed keys are put after them when drawing and are not stored here.
  const sections: Record<string, [keys: string, what: string][]> = {}
  // Commands without keys are left out, so a tab where no command has any gets no heading.
  for (const { keys, label, tab = 'General' } of CMDS.values())
    if (keys) (sections[tab] ??= []).push([keys, label])
  return (
    <Modal
      title="Keyboard shortcuts"
      icon="keyboard"
      size="wide"
      onClose={close}
      footer={<Button label="Close" kind="main" onClick={close} />}
    >
      <div class="shortcuts">
        {[...Object.entries(sections), ['Everywhere', EVERYWHERE_KEYS] as const].map(
          ([title, rows]) => (
            <section key={title}>
              <h3>{title}</h3>
              <dl>
                {rows.map(([keys, what]) => (
                  <div key={what}>
                    <dt>{what}</dt>
                    <dd>
                      <kbd>{keys}</kbd>
                    </dd>
                  </div>
                ))}
              </dl>
            </section>
          )
        )}
      </div>
    </Modal>
  )
}

/**
 * Matches a single letter or digit, Tab or Enter, alone or with Shift: "A", "Shift+7" and
 * "Shift+Tab" match, while "Ctrl+A" and "F5" do not. The u flag is needed for \p{L}, which takes
 * in letters of any script.
 */
const TYPING = /^(Shift\+)?([\p{L}\p{N}]|Tab|Enter)$/u
/**
 * Matches names in which no real key has been pressed yet, such as "Ctrl" or "Ctrl+Shift".
 * "Ctrl+K" does not match, because K is left over.
 */
const MODIFIERS_ONLY = /^((Ctrl|Alt|Shift)(\+|$))+$/

/**
 * Change on a row puts that command into waiting, which makes the effect listen for the next key
 * press. The press either assigns the keys, is refused with a message, or cancels with Escape.
 * Remove and Put back act from the row itself and do not pass through this state.
 */
export function ShortcutEditor({ close }: DialogProps) {
  const [wanted, setWanted] = useState('')
  const [message, setMessage] = useState('')
  // The command whose new keys are awaited, or null when key presses are left alone. Only one row
  // can wait at a time; Change on another row moves the waiting there.
  const [waiting, setWaiting] = useState<CommandDef | null>(null)

  useEffect(() => {
    // Without a waiting command no listener is set, so typing in the search field works as usual.
    if (!waiting) return
    const pressed = (event: KeyboardEvent) => {
      // The press is meant as a choice of keys, so it must not also do its usual work, such as
      // running the command that has these keys now or closing the dialog with Escape.
      event.preventDefault()
      event.stopImmediatePropagation()
      const name = keyName(event)
      // Holding Ctrl on the way to Ctrl+K sends a press of its own. It is passed over, and the
      // waiting goes on.
      if (MODIFIERS_ONLY.test(name)) return
      // A refused key leaves the row waiting, so another can be tried at once. Escape is let
      // through here because it cancels further down.
      if (event.key !== 'Escape' && TYPING.test(name)) {
        setMessage(
          'Use Ctrl, Alt or a function key (F1 to F12) with a letter, so typing stays free.'
        )
        return
      }
      // Ends the waiting before anything is saved, so one press gives one assignment and a key
      // that follows quickly is not caught as well.
      setWaiting(null)
      setMessage('')
      // Escape leaves the command with the keys that it had, and so can't be assigned itself.
      if (event.key === 'Escape') return
      // Has to be looked up before setKeys, because afterwards the keys would already lead to the
      // new command.
      const loser = commandForKey(name)
      void attempt(async () => {
        await setKeys(waiting.id, name)
        // Said only after the keys are saved, and only if another command had them. Pressing the
        // keys that the command already has gives no message.
        if (loser && loser.id !== waiting.id)
          setMessage(`${name} is now ${waiting.label}; ${loser.label} no longer has it.`)
      })
    }
    // Capture on the window gets the press before the focused field or button does. The removal
    // must ask for capture too, or the listener would stay and go on assigning keys to the earlier
    // command.
    window.addEventListener('keydown', pressed, { capture: true })
    return () => window.removeEventListener('keydown', pressed, { capture: true })
  }, [waiting])

  const putBack = () =>
    attempt(async () => {
      const text = 'Every command gets the keys it came with.'
      if (await app.confirm('Put back every shortcut?', text, 'Put them back')) await resetKeys()
    })
  return (
    <Modal
      title="Keyboard shortcuts"
      icon="keyboard"
      size="wide"
      onClose={close}
      footer={
        <>
          <Button label="Put back all" onClick={putBack} />
          <Button label="Done" kind="main" onClick={close} />
        </>
      }
    >
      <div class="shortcut-find">
        <input
          type="search"
          class="text-field"
          placeholder="Find a command"
          aria-label="Find a command"
          value={wanted}
          onInput={event => setWanted(event.currentTarget.value)}
        />
        <span role="status">{message}</span>
      </div>
      <ul class="shortcut-rows">
        {editableCommands(wanted).map(row => (
          <ShortcutRow
            key={row.id}
            row={row}
            isWaiting={row === waiting}
            onChange={() => {
              // An earlier message may speak of another command, so it goes when a new choice
              // starts.
              setMessage('')
              setWaiting(row)
            }}
          />
        ))}
      </ul>
    </Modal>
  )
}

/**
 * Lists what can be changed, by tab and then by label, with commands that have no tab first.
 * Commands without a label are filtered out before sorting, which the label comparison relies on.
 * An empty search text finds all that remain, since every string includes ''.
 */
function editableCommands(text: string): CommandDef[] {
  const wanted = text.trim().toLowerCase()
  return [...CMDS.values()]
    .filter(({ id, label, tab, keys }) => {
      // The search looks through label, tab and keys as one lowercased string, so "ctrl+k" finds a
      // command by its keys. The text must occur in one piece: words in another order do not
      // match.
      const words = [label, tab, keys].filter(Boolean).join(' ').toLowerCase()
      // Ids that start with an underscore stay out of the list, whatever the search text is.
      return label && !id.startsWith('_') && words.includes(wanted)
    })
    .sort((a, b) => (a.tab ?? '').localeCompare(b.tab ?? '') || a.label.localeCompare(b.label))
}

interface ShortcutRowProps {
  row: CommandDef
  isWaiting: boolean
  onChange: () => void
}

function ShortcutRow({ row, isWaiting, onChange }: ShortcutRowProps) {
  const { id, label, tab = 'General', keys } = row
  // Asks whether the settings hold an entry for this command, not what it says. An entry with an
  // empty value counts as well, so Put back can be offered on a row that shows no keys.
  const isOwn = Object.hasOwn(app.settings.keys ?? {}, id)
  // setKeys is used in two ways here: '' leaves the command without keys, null brings back those
  // that it came with. The two must not be swapped. Remove is missing when there is nothing to
  // remove, and Put back when the user has no entry of their own.
  return (
    <li>
      <span class="shortcut-name">
        {label}
        <small>{tab}</small>
      </span>
      {isWaiting ? <em>Press the keys…</em> : keys ? <kbd>{keys}</kbd> : <span>—</span>}
      <Button label="Change" onClick={onChange} />
      {keys && <Button label="Remove" onClick={() => attempt(() => setKeys(id, ''))} />}
      {isOwn && (
        <span data-tip="The keys it came with">
          <Button label="Put back" onClick={() => attempt(() => setKeys(id, null))} />
        </span>
      )}
    </li>
  )
}
