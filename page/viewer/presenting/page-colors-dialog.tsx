// The dialog for showing pages in two colours of one's choosing.
import { useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, ColorButton } from '../../core/controls'
import { FormDialog, Hint, Row } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import './page-colors-dialog.css'

/**
 * Lets the reader pick a paper and an ink colour and shows them on a sample before anything is
 * stored. The pair lives in the dialog's own state: a preset replaces it whole, a colour button
 * changes one half. Only the two buttons that save write to the settings, and both close the
 * dialog afterwards.
 */
const COLOR_PRESETS: [label: string, paper: string, ink: string][] = [
  ['White on black', '#000000', '#ffffff'],
  ['Yellow on black', '#000000', '#ffff00'],
  ['Green on black', '#000000', '#00ff66'],
  ['Black on yellow', '#fff8b0', '#000000'],
  ['Black on light blue', '#d6ecff', '#000000'],
  ['Dark blue on cream', '#fbf3df', '#0b2a6b']
]

export function PageColorsDialog({ close }: DialogProps<boolean>) {
  // Without a saved pair this is white on black, the same values as the first preset, which
  // therefore shows as pressed.
  const [colors, setColors] = useState(
    app.settings.pageColors ?? { paper: '#000000', ink: '#ffffff' }
  )
  // The OK button sends the theme 'custom' with the pair. The other button sends just the theme
  // 'normal', so a pair picked but not confirmed is not stored with it.
  const save = async (settings: Partial<typeof app.settings>) => {
    await app.saveSettings(settings)
    // Comes after the wait: when saving fails, this line is not reached.
    close(true)
  }
  // Worked out anew on each render, so the sample follows every pick.
  const look = { background: colors.paper, color: colors.ink }
  return (
    <FormDialog
      title="Page colors"
      ok="Use these colors"
      onClose={close}
      onOk={() => save({ pageTheme: 'custom', pageColors: colors })}
      extra={
        <Button label="Use the document's colors" onClick={() => save({ pageTheme: 'normal' })} />
      }
    >
      <Hint>
        Pages are shown in two colors of your choosing, which can be easier to read. Printing and
        saving are not changed.
      </Hint>
      <div class="page-color-presets">
        {COLOR_PRESETS.map(([label, paper, ink], i) => (
          <button
            key={label}
            type="button"
            style={{ background: paper, color: ink }}
            data-focus={i === 0 || undefined}
            aria-pressed={paper === colors.paper && ink === colors.ink}
            onClick={() => setColors({ paper, ink })}
          >
            {label}
          </button>
        ))}
      </div>
      <Row label="Colors">
        <ColorButton
          label="Paper"
          value={colors.paper}
          onPick={paper => paper && setColors({ ...colors, paper })}
        />
        <ColorButton
          label="Text and lines"
          value={colors.ink}
          onPick={ink => ink && setColors({ ...colors, ink })}
        />
      </Row>
      <Row label="Looks like">
        <div class="page-color-sample" style={look}>
          <b>Sample heading</b>
          <p>The quick brown fox jumps over the lazy dog.</p>
        </div>
      </Row>
    </FormDialog>
  )
}
