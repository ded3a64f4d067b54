// The row by which a dialog's choices are kept under a name and brought back.
import { app } from '../core/app'
import { Button } from '../core/controls'
import { Row, Select } from '../core/controls/form'
import { attempt } from '../core/job'
import { useRedraw } from '../core/redraw'

export interface SavedChoicesWords {
  label: string
  /** The list's first row, with and without saved choices. */
  use: string
  none: string
  save: string
  /** The question for a name: its title, its text and the suggested answer. */
  question: [title: string, text: string, name: string]
}

interface SavedChoicesProps<Choices> {
  /** The entry of the tool settings that holds them by name. */
  setting: string
  words: SavedChoicesWords
  current: Choices
  canSave?: boolean
  onUse: (choices: Choices) => void
}

export function SavedChoices<Choices>(props: SavedChoicesProps<Choices>) {
  const { setting, words, current, canSave = true, onUse } = props
  const redraw = useRedraw()
  const saved = app.toolProps<Record<string, Choices>>(setting, {})
  const names = Object.keys(saved)
  const chosen = names.find(name => JSON.stringify(saved[name]) === JSON.stringify(current))
  const save = async () => {
    const name = (await app.prompt(...words.question))?.trim()
    if (!name) return
    await app.setToolProps(setting, { [name]: current })
    app.toast(`Saved “${name}”.`, 'ok')
    redraw()
  }
  return (
    <Row label={words.label}>
      <Select
        value={chosen ?? ''}
        options={[
          ['', names.length ? words.use : words.none],
          ...names.map((name): [string, string] => [name, name])
        ]}
        isName={Boolean}
        disabled={!names.length}
        onChange={name => name && onUse(saved[name]!)}
      />
      <Button label={words.save} disabled={!canSave} onClick={() => attempt(save)} />
    </Row>
  )
}
