// The options of a print-shop copy.
import { useState } from 'preact/hooks'
import { isOpaqueOnly, type PdfxStandard, STDS } from '../../../common/print-standards'
import { CheckBox } from '../../core/controls'
import { FormDialog, Hint, Row, Select } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { IntentPick, ProfilePick } from '../colour/profile-pick'
import { colorSettings } from '../colour/profiles'
import { rememberedChoices } from './choices'
import type { PdfxOptions } from './copies'

const PDFX_STDS = STDS.filter((row): row is [PdfxStandard, string] => row[0] !== 'basic')

export function PdfxDialog({
  std: given,
  close
}: { std?: PdfxStandard } & DialogProps<PdfxOptions>) {
  const [options, setOptions] = useState((): PdfxOptions => {
    const { profilePath, intent, keepBlack } = colorSettings()
    const std = given ?? rememberedChoices().std
    return { std: std === 'basic' ? 'X-4' : std, profilePath, intent, keepBlack }
  })
  const set = (change: Partial<PdfxOptions>) => setOptions(old => ({ ...old, ...change }))
  return (
    <FormDialog
      title="Print-shop copy (PDF/X)"
      icon="printer-check"
      ok="Save a copy…"
      onOk={() => close(options)}
      onClose={() => close()}
    >
      <Row label="Standard">
        <Select
          label="PDF/X standard"
          value={options.std}
          options={PDFX_STDS}
          onChange={std => set({ std })}
        />
      </Row>
      <Row label="Print colors">
        <ProfilePick path={options.profilePath} onChange={profilePath => set({ profilePath })} />
      </Row>
      <Row label="How colors change">
        <IntentPick value={options.intent} onChange={intent => set({ intent })} />
      </Row>
      <Row>
        <CheckBox
          label="Black and gray text and lines print with black ink only"
          value={options.keepBlack}
          onChange={keepBlack => set({ keepBlack })}
        />
      </Row>
      <Hint>
        {
          'Ask the print shop which standard and profile they want. Comments and form fields are drawn into the pages, fonts are embedded, and every page gets a trim box.'
        }
        {isOpaqueOnly(options.std) && ' Pages with see-through parts become pictures.'}
        {' The open document is not changed.'}
      </Hint>
    </FormDialog>
  )
}
