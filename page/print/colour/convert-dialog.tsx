// The dialog that asks how colours are to change between screen and print.
import { useState } from 'preact/hooks'
import { CheckBox } from '../../core/controls'
import { FormDialog, Hint, Row } from '../../core/controls/form'
import type { ColorChoices, Direction } from './convert-colors'
import { IntentPick, ProfilePick } from './profile-pick'
import { colorSettings } from './profiles'

interface Props {
  to: Direction
  close: (choices?: ColorChoices) => void
}

const DIRECTIONS = {
  cmyk: {
    title: 'Change to print colors (CMYK)',
    icon: 'printer',
    flags: [
      ['keepBlack', 'Black and gray text and lines print with black ink only'],
      [
        'outputIntent',
        'Note the profile in the file, so the print shop knows which colors are meant'
      ]
    ],
    hint: 'Ask the print shop which profile they use (such as FOGRA39 or GRACoL) and choose its file; the built-in one suits most coated paper. You can Undo the change.'
  },
  rgb: {
    title: 'Change to screen colors (RGB)',
    icon: 'palette',
    flags: [['useOwn', "Use the file's own print profile when it has one"]],
    hint: 'Print colors are worked out for the screen through the profile. You can Undo the change.'
  }
} as const

export function ColorConvertDialog({ to, close }: Props) {
  const [choices, setChoices] = useState<ColorChoices>(() => {
    const { recentProfiles: _, ...remembered } = colorSettings()
    return remembered
  })
  const set = (patch: Partial<ColorChoices>) => setChoices(old => ({ ...old, ...patch }))
  const { title, icon, flags, hint } = DIRECTIONS[to]
  return (
    <FormDialog
      title={title}
      icon={icon}
      size="mid"
      ok="Change colors"
      onOk={() => close(choices)}
      onClose={() => close()}
    >
      <Row label="Print colors">
        <ProfilePick path={choices.profilePath} onChange={profilePath => set({ profilePath })} />
      </Row>
      <Row label="How colors change">
        <IntentPick value={choices.intent} onChange={intent => set({ intent })} />
      </Row>
      <Row>
        {flags.map(([flag, label]) => (
          <CheckBox
            key={flag}
            label={label}
            value={choices[flag]}
            onChange={on => set({ [flag]: on })}
          />
        ))}
      </Row>
      <Hint>{hint}</Hint>
    </FormDialog>
  )
}
