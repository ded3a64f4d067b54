// The dialog for how pages change while presenting.
import { useState } from 'preact/hooks'
import { app } from '../../core/app'
import { CheckBox } from '../../core/controls'
import { FormDialog, Hint, Row, Select } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { presentOpts } from './presenting'

/**
 * Edits how pages come in, the pointer dot and the timer. The choices are a draft in the dialog's
 * state, begun from what presentOpts answers, and are written back only on OK; closing in another
 * way drops them. The first word of each pair is the stored value, the second the text shown.
 */
const TRANSITIONS = [
  ['none', 'Straight to the next page'],
  ['fade', 'Fade in'],
  ['slide', 'Slide in']
] as const

export function PresentOptionsDialog({ close }: DialogProps<boolean>) {
  // Passed as a function, so the stored options are read for the first render only and later
  // renders keep the draft.
  const [options, setOptions] = useState(presentOpts)
  const set = (change: Partial<typeof options>) => setOptions({ ...options, ...change })
  return (
    <FormDialog
      title="Presenting"
      onClose={close}
      onOk={async () => {
        // The key has to be the one that presentOpts reads.
        await app.setToolProps('present', options)
        close(true)
      }}
    >
      <Row label="Page changes">
        <Select
          value={options.transition}
          options={TRANSITIONS}
          onChange={transition => set({ transition })}
        />
      </Row>
      <Row>
        <CheckBox
          label="Show the pointer as a red dot"
          value={options.pointer}
          onChange={pointer => set({ pointer })}
        />
        <CheckBox
          label="Show a timer in the corner"
          value={options.timer}
          onChange={timer => set({ timer })}
        />
      </Row>
      <Hint>Present with F5. Arrow keys, Space or a click move between pages; Esc stops.</Hint>
    </FormDialog>
  )
}
