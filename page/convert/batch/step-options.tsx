// The choices of one step of a recipe.
import type { ComponentChildren } from 'preact'
import { CheckBox, ColorButton, NumberField, Segmented } from '../../core/controls'
import { Hint, Select, TextField } from '../../core/controls/form'
import { SLOTS, type Slot } from '../../pages/marks/mark-specs'
import { REDACT_PATTERNS } from '../../protect/redaction/patterns'
import { EXPORTS, type ExportKind } from '../export/kinds'
import { kindOf, type RecipeStep, type StepChoices, type StepId } from './step-kinds'

interface EditorProps<Choices> {
  choices: Choices
  set: (change: Partial<Choices>) => void
}

const QUARTERS = [
  [1, 'Right'],
  [3, 'Left'],
  [2, 'Upside down']
] as const
const SCAN_SWITCHES = [
  ['whiten', 'Whiten paper'],
  ['contrast', 'More contrast'],
  ['specks', 'Remove specks'],
  ['bw', 'Black and white']
] as const
const PLACES: [Slot, string][] = [
  ['bc', 'Bottom center'],
  ['br', 'Bottom right'],
  ['bl', 'Bottom left'],
  ['tc', 'Top center'],
  ['tr', 'Top right'],
  ['tl', 'Top left']
]
const STAMPED = [
  ['first', 'First page'],
  ['last', 'Last page'],
  ['all', 'Every page']
] as const
const LEVELS = [
  ['high', 'High quality'],
  ['medium', 'Medium'],
  ['low', 'Smallest']
] as const
const PROPERTIES = [
  ['title', 'Title'],
  ['author', 'Author'],
  ['subject', 'Subject'],
  ['keywords', 'Keywords']
] as const
const PANES = [
  ['none', 'Pages only'],
  ['bookmarks', 'With bookmarks'],
  ['thumbs', 'With page pictures']
] as const
const ZOOMS = [
  ['default', "Reader's own zoom"],
  ['page', 'Whole page'],
  ['width', 'Page width'],
  ['actual', 'Actual size']
] as const
const SOUGHT = [
  ...REDACT_PATTERNS.map(({ id, label }) => [id, label] as const),
  ['words', 'These words…'] as const
]
const EXPORT_KINDS = Object.entries(EXPORTS).map(
  ([kind, { label }]) => [kind as ExportKind, label] as const
)

const EDITORS: {
  [Id in StepId]?: (props: EditorProps<StepChoices[Id]>) => ComponentChildren
} = {
  rotate: ({ choices, set }) => (
    <Segmented<number>
      label="Direction"
      options={QUARTERS}
      value={choices.quarter}
      onChange={quarter => set({ quarter })}
    />
  ),
  'keep-pages': ({ choices, set }) => (
    <>
      Pages
      <TextField
        label="Pages"
        placeholder="1-3, 5"
        value={choices.range}
        onChange={range => set({ range })}
      />
    </>
  ),
  'clean-scans': ({ choices, set }) =>
    SCAN_SWITCHES.map(([key, label]) => (
      <CheckBox key={key} label={label} value={choices[key]} onChange={on => set({ [key]: on })} />
    )),
  split: ({ choices, set }) => (
    <>
      Every
      <NumberField
        label="Pages in each file"
        whole
        min={1}
        max={9999}
        suffix="pages"
        value={choices.every}
        onChange={every => set({ every })}
      />
    </>
  ),
  watermark: ({ choices, set }) => (
    <>
      <TextField
        label="Watermark text"
        placeholder="Text"
        value={choices.text}
        onChange={text => set({ text })}
      />
      <ColorButton
        label="Color"
        value={choices.color}
        onPick={color => set({ color: color ?? '#c00000' })}
      />
      <NumberField
        label="Opacity"
        min={5}
        max={100}
        suffix="% solid"
        value={choices.opacity}
        onChange={opacity => set({ opacity })}
      />
    </>
  ),
  numbers: ({ choices, set }) => (
    <>
      <TextField
        label="Text"
        placeholder="Page {page} of {pages}"
        value={choices.format}
        onChange={format => set({ format })}
      />
      <Select
        label="Place"
        options={PLACES}
        value={choices.where}
        onChange={where => set({ where })}
      />
    </>
  ),
  'header-footer': ({ choices, set }) => (
    <>
      <div class="step-slots">
        {SLOTS.map(slot => {
          const label = PLACES.find(([id]) => id === slot)![1]
          return (
            <TextField
              key={slot}
              label={label}
              placeholder={label}
              value={choices[slot]}
              onChange={text => set({ [slot]: text })}
            />
          )
        })}
      </div>
      <Hint>{'{page} {pages} {date} {title} {file}'}</Hint>
    </>
  ),
  bates: ({ choices, set }) => (
    <>
      <span>
        Prefix
        <TextField
          label="Prefix"
          placeholder="ABC"
          value={choices.prefix}
          onChange={prefix => set({ prefix })}
        />
      </span>
      <span>
        Start
        <NumberField
          label="Start"
          whole
          width={90}
          min={1}
          max={1_000_000_000}
          value={choices.start}
          onChange={start => set({ start })}
        />
      </span>
      <span>
        Digits
        <NumberField
          label="Digits"
          whole
          min={1}
          max={12}
          value={choices.digits}
          onChange={digits => set({ digits })}
        />
      </span>
      <Hint>Numbers carry on from file to file.</Hint>
    </>
  ),
  stamp: ({ choices, set }) => (
    <>
      <TextField
        label="Stamp text"
        placeholder="APPROVED"
        value={choices.text}
        onChange={text => set({ text })}
      />
      <ColorButton
        label="Color"
        value={choices.color}
        onPick={color => set({ color: color ?? '#2e7d32' })}
      />
      <Select
        label="Pages"
        options={STAMPED}
        value={choices.where}
        onChange={where => set({ where })}
      />
    </>
  ),
  compress: ({ choices, set }) => (
    <Segmented
      label="Quality"
      options={LEVELS}
      value={choices.level}
      onChange={level => set({ level })}
    />
  ),
  properties: ({ choices, set }) => (
    <>
      <div class="step-pairs">
        {PROPERTIES.map(([key, label]) => (
          <TextField
            key={key}
            label={label}
            placeholder={label}
            value={choices[key]}
            onChange={text => set({ [key]: text })}
          />
        ))}
      </div>
      <Hint>{'Empty boxes leave a property as it is. {name} and {date} work here too.'}</Hint>
    </>
  ),
  'open-view': ({ choices, set }) => (
    <>
      <Select
        label="Side pane"
        options={PANES}
        value={choices.pane}
        onChange={pane => set({ pane })}
      />
      <Select label="Zoom" options={ZOOMS} value={choices.fit} onChange={fit => set({ fit })} />
    </>
  ),
  redact: ({ choices, set }) => (
    <>
      <Select
        label="What to redact"
        options={SOUGHT}
        value={choices.pattern}
        onChange={pattern => set({ pattern })}
      />
      {choices.pattern === 'words' && (
        <TextField
          label="Words"
          placeholder="word, another word"
          value={choices.words}
          onChange={words => set({ words })}
        />
      )}
      <Hint>Removed for good in the saved copies.</Hint>
    </>
  ),
  password: ({ choices, set }) => (
    <TextField
      secret
      label="Password to open"
      placeholder="Password to open"
      value={choices.password}
      onChange={password => set({ password })}
    />
  ),
  export: ({ choices, set }) => (
    <Select
      label="Format"
      options={EXPORT_KINDS}
      value={choices.kind}
      onChange={kind => set({ kind })}
    />
  ),
  print: () => <Hint>Uses the printer and settings you last printed with.</Hint>
}

interface StepOptionsProps {
  step: RecipeStep
  onChange: (choices: object) => void
}

export function StepOptions({ step, onChange }: StepOptionsProps) {
  const kind = kindOf(step.action)
  const Editor = kind && (EDITORS[kind.id] as (props: EditorProps<object>) => ComponentChildren)
  if (!Editor) return null
  return (
    <div class="step-options">
      {Editor({ choices: { ...kind.defaults, ...step.o }, set: onChange })}
    </div>
  )
}
