// Everything about one field, in tabs. OK writes what was changed, as one undo step.
import type { ComponentType } from 'preact'
import { useLayoutEffect, useState } from 'preact/hooks'
import { FIELD } from '../../../../common/annot-subtypes'
import type { FieldWidget } from '../../../../engine/types'
import { app } from '../../../core/app'
import { FormDialog } from '../../../core/controls/form'
import { TabList } from '../../../core/controls/tab-list'
import type { DialogProps } from '../../../core/dialogs'
import type { Doc } from '../../../core/document/doc'
import { FIELD_KINDS, kindOf } from '../../fields/field-kinds'
import { applyFieldSettings } from '../../fields/field-settings'
import { NEW_FIELD_LOOK } from '../../fields/new-fields'
import { ActionEditor } from './action-editor'
import { GeneralTab, LookTab, OptionsTab } from './basic-tabs'
import { calculationProblem, changesOf, type Draft, readDraft, type TabProps } from './field-draft'
import { useRead } from './parts'
import { CalculateTab, FormatTab } from './value-tabs'

function ActionTab({ doc, draft, edit, others }: TabProps) {
  const onChange = (action: Draft['action']) => edit({ action })
  return <ActionEditor doc={doc} action={draft.action} names={others} onChange={onChange} />
}

const { TEXT, COMBO, LIST, CHECKBOX, RADIO, BUTTON } = FIELD

/** With the field types that have the tab; all, when none are named. */
const TABS: Record<string, [Panel: ComponentType<TabProps>, types?: number[]]> = {
  General: [GeneralTab],
  Look: [LookTab],
  Options: [OptionsTab, [TEXT, COMBO, LIST, CHECKBOX, RADIO]],
  Format: [FormatTab, [TEXT]],
  Calculate: [CalculateTab, [TEXT]],
  Action: [ActionTab, [BUTTON]]
}

interface SettingsProps extends DialogProps<true> {
  doc: Doc
  widget: FieldWidget
}

export function SettingsDialog({ doc, widget, close }: SettingsProps) {
  const read = useRead(() => readDraft(doc, widget), close)
  const [edits, setEdits] = useState<Partial<Draft>>({})
  const [tab, setTab] = useState('General')
  const [busy, setBusy] = useState(false)
  // Typing replaces the name that a new field was given.
  useLayoutEffect(() => {
    if (read && document.activeElement instanceof HTMLInputElement) document.activeElement.select()
  }, [read])
  if (!read) return null
  const { name, type } = widget.field
  const draft = { ...read.draft, ...edits }
  const edit = (patch: Partial<Draft>) => setEdits(earlier => ({ ...earlier, ...patch }))

  const apply = async () => {
    const changes = changesOf(read, draft, type)
    setBusy(true)
    try {
      if (Object.keys(changes).length) await applyFieldSettings(doc, name, changes)
      // Buttons and signature fields have a look of their own, which no text field should take over.
      if (type !== BUTTON && type !== FIELD.SIGNATURE) await rememberLook(draft)
      close(true)
    } catch (failure) {
      app.error(failure, 'Vellumora could not change the field.')
      setBusy(false)
    }
  }
  const kind = kindOf(type)
  const problem = calculationProblem(read, draft)
  const shown = Object.keys(TABS).filter(label => TABS[label][1]?.includes(type) ?? true)
  const [Panel] = TABS[tab]
  return (
    <FormDialog
      title={`${kind ? FIELD_KINDS[kind].label : 'Field'} settings`}
      icon={kind && FIELD_KINDS[kind].icon}
      size="mid"
      disabled={busy || !draft.name.trim() || !!problem}
      onOk={apply}
      onClose={() => close()}
    >
      <TabList tabs={Object.fromEntries(shown.map(id => [id, id]))} tab={tab} onChoose={setTab} />
      <div key={tab} class="form field-panel" role="tabpanel" aria-label={tab}>
        <Panel
          {...{ doc, widget, draft, edit, problem }}
          others={read.others}
          exported={read.exported}
        />
      </div>
    </FormDialog>
  )
}

/** The next new field looks like this one. */
function rememberLook({ look: { size, color, fill, border } }: Draft): Promise<void> {
  const colors = { fill: fill || NEW_FIELD_LOOK.fill, border: border || NEW_FIELD_LOOK.border }
  return app.setToolProps('form-field', { size, color: color || NEW_FIELD_LOOK.color, ...colors })
}
