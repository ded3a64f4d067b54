// The rows that say what a button does.
import type { ButtonAction } from '../../../../common/forms/form-types'
import { typedAddress } from '../../../core/addresses'
import { NumberField, Segmented } from '../../../core/controls'
import { Row, TextField } from '../../../core/controls/form'
import type { Doc } from '../../../core/document/doc'
import { NameList, SelectRow } from './parts'

/** As each starts when it is chosen. */
const ACTIONS: [action: ButtonAction, label: string][] = [
  [{ kind: 'none' }, 'Nothing'],
  [{ kind: 'reset' }, 'Clear the form'],
  [{ kind: 'print' }, 'Print'],
  [{ kind: 'url', url: 'https://' }, 'Open a web page'],
  [{ kind: 'page', page: 0 }, 'Go to a page'],
  [{ kind: 'email', to: '' }, 'Email the filled form'],
  [{ kind: 'show', fields: [], hide: true }, 'Show or hide fields'],
  [{ kind: 'image' }, 'Let people add a picture']
]
/**
 * The action stores a single `hide` boolean; these two keys exist only for the control and are
 * turned back into it on change.
 */
const EFFECTS = [
  ['hide', 'Hide'],
  ['show', 'Show']
] as const

/**
 * The editor keeps no state of its own. The caller holds the action and must pass the new one back
 * in for a change to show.
 */
interface ActionEditorProps {
  doc: Doc
  action: ButtonAction
  /**
   * Gets a complete action each time, never a patch, so the caller can replace the old one
   * outright.
   */
  onChange: (action: ButtonAction) => void
  /** The fields that it may show or hide. */
  names: string[]
}

/**
 * Choosing another kind sends that kind's starting action from ACTIONS, so details entered for the
 * former kind are not carried over. Each row below shows for one kind only and copies the action
 * with one property changed; the starting actions are shared objects and must not be altered in
 * place. Pages count from 0 in the action and from 1 on screen, so page 0 appears as 1 and typing
 * 3 stores 2.
 */
export function ActionEditor({ doc, action, onChange, names }: ActionEditorProps) {
  return (
    <>
      <SelectRow
        label="When clicked"
        options={ACTIONS.map(([{ kind }, label]) => [kind, label] as const)}
        value={action.kind}
        onChange={kind => onChange(ACTIONS.find(([fresh]) => fresh.kind === kind)![0])}
      />
      {action.kind === 'url' && (
        <Row label="Web address">
          <TextField
            value={action.url}
            onChange={url => onChange({ ...action, url: typedAddress(url) })}
          />
        </Row>
      )}
      {action.kind === 'page' && (
        <Row label="Page">
          <NumberField
            whole
            min={1}
            max={doc.count}
            value={action.page + 1}
            onChange={number => onChange({ ...action, page: number - 1 })}
          />
        </Row>
      )}
      {action.kind === 'email' && (
        <Row label="Send to">
          <TextField
            placeholder="forms@example.com"
            value={action.to}
            onChange={to => onChange({ ...action, to })}
          />
        </Row>
      )}
      {action.kind === 'show' && (
        <Row label="Fields">
          <Segmented
            options={EFFECTS}
            value={action.hide ? 'hide' : 'show'}
            onChange={effect => onChange({ ...action, hide: effect === 'hide' })}
          />
          <NameList
            names={names}
            chosen={action.fields}
            onChange={fields => onChange({ ...action, fields })}
          />
        </Row>
      )}
    </>
  )
}
