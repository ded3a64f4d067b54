// The dialog that asks how much smaller the pictures may get.
import { useState } from 'preact/hooks'
import { CheckBox, Segmented } from '../../core/controls'
import { FormDialog, Hint, Row } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { type CompressChoice, SIZE_LEVELS } from './reduce'

type Level = keyof typeof SIZE_LEVELS

const LEVELS = Object.entries(SIZE_LEVELS).map(([id, { label }]) => [id as Level, label] as const)

export function CompressDialog({ close }: DialogProps<CompressChoice>) {
  const [level, setLevel] = useState<Level>('medium')
  const [meta, setMeta] = useState(true)
  const { ppi, quality, text } = SIZE_LEVELS[level]
  return (
    <FormDialog
      title="Reduce file size"
      icon="file-archive"
      ok="Reduce"
      onOk={() => close({ ppi, quality, meta })}
      onClose={() => close()}
    >
      <Row label="Pictures">
        <Segmented value={level} options={LEVELS} onChange={setLevel} />
        <Hint>{`${text} Pictures larger than ${ppi} dots per inch are scaled down.`}</Hint>
      </Row>
      <Row>
        <CheckBox
          label="Also remove editing leftovers other programs store"
          value={meta}
          onChange={setMeta}
        />
      </Row>
      <Hint>Saved files also drop unused parts. You can Undo until you close the file.</Hint>
    </FormDialog>
  )
}
