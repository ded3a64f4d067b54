// Asks what a new button says and does.
import { useState } from 'preact/hooks'
import type { ButtonAction } from '../../../../common/forms/form-types'
import { ColorButton } from '../../../core/controls'
import { FormDialog, Row, TextField } from '../../../core/controls/form'
import type { DialogProps } from '../../../core/dialogs'
import type { Doc } from '../../../core/document/doc'
import type { ButtonSpec } from '../../fields/new-fields'
import { readLogic } from '../../logic/form-logic'
import { ActionEditor } from './action-editor'
import { sortedNames } from './field-draft'
import { useRead } from './parts'

const USUAL_LABELS: Partial<Record<ButtonAction['kind'], string>> = {
  reset: 'Clear form',
  print: 'Print',
  url: 'Open website',
  page: 'Go to page',
  email: 'Email form',
  show: 'Show / hide',
  none: 'Button'
}

export function ButtonDialog({ doc, close }: DialogProps<ButtonSpec> & { doc: Doc }) {
  const names = useRead(async () => sortedNames((await readLogic(doc)).fields.keys()), close)
  const [label, setLabel] = useState('Clear form')
  const [action, setAction] = useState<ButtonAction>({ kind: 'reset' })
  const [fill, setFill] = useState<string | null>('#e8eef7')
  if (!names) return null
  const changeAction = (next: ButtonAction) => {
    const isUsual = !label || Object.values(USUAL_LABELS).includes(label)
    if (isUsual && next.kind !== action.kind) setLabel(USUAL_LABELS[next.kind] ?? label)
    setAction(next)
  }
  const colors = { fill: fill ?? '#ffffff', text: '#000000', border: '#7a7a7a' }
  return (
    <FormDialog
      title="Add a button"
      icon="mouse-pointer-click"
      ok="Add"
      disabled={!label.trim()}
      onOk={() => close({ label: label.trim(), action, ...colors })}
      onClose={() => close()}
    >
      <Row label="Label">
        <TextField focus value={label} onChange={setLabel} />
      </Row>
      <ActionEditor doc={doc} action={action} names={names} onChange={changeAction} />
      <Row label="Color">
        <ColorButton label="Fill" allowNone value={fill} onPick={setFill} />
      </Row>
    </FormDialog>
  )
}
