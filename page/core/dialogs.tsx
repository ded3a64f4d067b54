// Dialogs by id: the registry, the host that draws the open ones, and the four standard questions.
import type { ComponentType } from 'preact'
import { useRef, useState } from 'preact/hooks'
import { app, type DialogEntry } from './app'
import {
  Button,
  CheckBox,
  Modal,
  recordKey,
  takeComma,
  typedNumber,
  useFocusReturn
} from './controls'
import './dialogs.css'

/** Every dialog gets the properties given to `app.dialog`, and this. */
export interface DialogProps<Result = unknown> {
  /** Ends the dialog with that result; null when left out. */
  close: (result?: Result | null) => void
}

// biome-ignore lint/suspicious/noExplicitAny: each dialog has properties of its own
type Dialog = ComponentType<any>

export const dialogRegistry: Record<string, Dialog> = {}

/** Sets the dialog of an id, such as "print-files"; a later one replaces it. */
export function registerDialog(id: string, dialog: Dialog): void {
  dialogRegistry[id] = dialog
}

/** Draws the open dialogs, the newest on top. */
export function DialogHost() {
  return (
    <>
      {app.dialogs.map(entry => (
        <Entry key={recordKey(entry)} entry={entry} />
      ))}
    </>
  )
}

function Entry({ entry }: { entry: DialogEntry }) {
  // From here on: the covered window has lost the focus before a dialog's code is loaded.
  useFocusReturn()
  const Shown = dialogRegistry[entry.name]
  const close = (result: unknown = null) => app.closeDialog(entry, result)
  if (Shown) return <Shown {...entry.props} close={close} />
  console.warn('no dialog', entry.name)
  setTimeout(close)
  return null
}

interface ConfirmProps extends DialogProps<boolean | { ok: boolean; remember: boolean }> {
  title: string
  text: string
  ok: string
  cancel: string
  danger?: boolean | 'unasked'
  /** Key under which "Don't ask me again" is kept. */
  remember?: string
}

function Confirm({ title, text, ok, cancel, danger, remember, close }: ConfirmProps) {
  const [ticked, setTicked] = useState(false)
  const answer = (yes: boolean) => close(remember ? { ok: yes, remember: yes && ticked } : yes)
  return (
    <Modal
      title={title}
      onClose={() => answer(false)}
      footer={
        <>
          {remember && (
            <span class="dialog-remember">
              <CheckBox label="Don't ask me again" value={ticked} onChange={setTicked} />
            </span>
          )}
          <Button label={cancel} focus={danger === 'unasked'} onClick={() => answer(false)} />
          <Button
            label={ok}
            kind={danger ? 'danger' : 'main'}
            focus={danger !== 'unasked'}
            onClick={() => answer(true)}
          />
        </>
      }
    >
      <p class="dialog-text">{text}</p>
    </Modal>
  )
}

interface AskProps extends DialogProps<number> {
  title: string
  text: string
  buttons: string[]
}

function Ask({ title, text, buttons, close }: AskProps) {
  return (
    <Modal
      title={title}
      onClose={() => close(buttons.length - 1)}
      // As in every dialog, the main button stands at the end.
      footer={buttons
        .map((label, at) => (
          <Button
            key={label}
            label={label}
            kind={at === 0 ? 'main' : 'plain'}
            focus={at === 0}
            onClick={() => close(at)}
          />
        ))
        .reverse()}
    >
      <p class="dialog-text">{text}</p>
    </Modal>
  )
}

interface PromptProps extends DialogProps<string> {
  title: string
  label: string
  value?: string
  /** "decimal" is a number that may have a fraction. */
  type?: 'text' | 'password' | 'number' | 'decimal' | 'date' | 'email' | 'url'
  multiline?: boolean
  /** The main button's label. */
  ok?: string
  onText?: (text: string) => void
}

function Prompt({
  title,
  label,
  value = '',
  type = 'text',
  multiline,
  ok = 'OK',
  onText,
  close
}: PromptProps) {
  const [text, setText] = useState(value)
  const isDecimal = type === 'decimal'
  const number = useRef<HTMLInputElement>(null)
  const answer = () => close(isDecimal ? typedNumber(number.current!) : text)
  const finish = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.isComposing) return
    if (multiline && !event.ctrlKey && !event.metaKey) return
    event.preventDefault()
    answer()
  }
  const shared = {
    value: text,
    'data-focus': true,
    onFocus: selectOnce(),
    onInput: ({ currentTarget }: { currentTarget: { value: string } }) => {
      setText(currentTarget.value)
      onText?.(currentTarget.value)
    },
    onKeyDown: finish
  }
  return (
    <Modal
      title={title}
      onClose={() => close()}
      footer={
        <>
          <Button label="Cancel" onClick={() => close()} />
          <Button label={ok} kind="main" onClick={answer} />
        </>
      }
    >
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the field stands inside it */}
      <label class="dialog-field">
        <span>{label}</span>
        {multiline ? (
          <textarea {...shared} />
        ) : (
          <input
            ref={number}
            type={(isDecimal ? 'number' : type) as 'text'}
            step={isDecimal ? 'any' : undefined}
            onBeforeInput={isDecimal ? takeComma : undefined}
            {...shared}
          />
        )}
      </label>
    </Modal>
  )
}

/** Selects a field's text when it gets the focus for the first time. */
function selectOnce() {
  const done = useRef(false)
  return (event: FocusEvent) => {
    if (!done.current) (event.currentTarget as HTMLInputElement).select()
    done.current = true
  }
}

interface PasswordProps extends DialogProps<string> {
  name: string
  wrong?: boolean
}

function Password({ name, wrong, close }: PasswordProps) {
  const [text, setText] = useState('')
  return (
    <Modal
      title="Password needed"
      icon="lock-keyhole"
      onClose={() => close()}
      footer={
        <>
          <Button label="Cancel" onClick={() => close()} />
          <Button label="Open" kind="main" onClick={() => close(text)} />
        </>
      }
    >
      <p class="dialog-text">
        {wrong && <b class="dialog-wrong">That password is not correct. </b>}
        {`${name} is protected. Type its password to open it.`}
      </p>
      <input
        class="dialog-password"
        type="password"
        aria-label="Password"
        autocomplete="off"
        data-focus
        value={text}
        onInput={event => setText(event.currentTarget.value)}
        onKeyDown={event => event.key === 'Enter' && close(text)}
      />
    </Modal>
  )
}

registerDialog('confirm', Confirm)
registerDialog('ask', Ask)
registerDialog('prompt', Prompt)
registerDialog('password', Password)
