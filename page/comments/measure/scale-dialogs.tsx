// The two ways to set the measuring scale: as a ratio, or from a line of known length.
import { useState } from 'preact/hooks'
import { app } from '../../core/app'
import { NumberField } from '../../core/controls'
import { FormDialog, Hint, Row, Select } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { attempt } from '../../core/job'
import type { MeasureScale } from '../../core/settings'
import { type LengthUnit, UNIT_PT } from '../../core/util'
import { measureScale } from './scale'

/**
 * With no field optional, the form has a value for each of its controls.
 */
type Scale = Required<MeasureScale>

/**
 * Typed as LengthUnit, unlike the real units below, which are plain names.
 */
const PAPER_UNITS: LengthUnit[] = ['in', 'cm', 'mm', 'pt']
/**
 * Points are missing on purpose of the list's two uses: ScaleDialog appends them to its choice,
 * while KnownLengthDialog offers the list as it stands.
 */
const REAL_UNITS = ['in', 'ft', 'yd', 'mi', 'mm', 'cm', 'm', 'km']
const LONGEST = 1_000_000_000

/**
 * Each entry says that so much on paper is so much in real life. For 1:50, 2 cm stand for 1 m, and
 * 100 / 2 is 50. The position in the list is the value of the select box, so the labels can be
 * reworded freely.
 */
const COMMON_SCALES: [label: string, scale: Scale][] = [
  ['Actual size', { paper: 1, paperUnit: 'in', real: 1, unit: 'in' }],
  ['1/4 in = 1 ft (architectural)', { paper: 0.25, paperUnit: 'in', real: 1, unit: 'ft' }],
  ['1/8 in = 1 ft', { paper: 0.125, paperUnit: 'in', real: 1, unit: 'ft' }],
  ['1 in = 10 ft (engineering)', { paper: 1, paperUnit: 'in', real: 10, unit: 'ft' }],
  ['1 in = 100 ft', { paper: 1, paperUnit: 'in', real: 100, unit: 'ft' }],
  ['1:100 (metric)', { paper: 1, paperUnit: 'cm', real: 1, unit: 'm' }],
  ['1:50', { paper: 2, paperUnit: 'cm', real: 1, unit: 'm' }],
  ['1 cm = 1 km (maps)', { paper: 1, paperUnit: 'cm', real: 1, unit: 'km' }]
]

/**
 * Value and label are the same word. The type parameter keeps the exact unit names, so that the
 * choice for paper comes back as a LengthUnit and not as any string.
 */
const asOptions = <Unit extends string>(units: Unit[]) => units.map(unit => [unit, unit] as const)

export function ScaleDialog({ close }: DialogProps<true>) {
  // The function itself is passed, so it is called for the first render alone. From then on this
  // is a draft, and closing the dialog without OK leaves the setting as it was.
  const [scale, setScale] = useState(measureScale)
  // The position in COMMON_SCALES, or -1 for "Choose…".
  const [common, setCommon] = useState(-1)
  // Merges one edited field into the newest draft. The preset is deselected, since its label may
  // no longer fit the values.
  const change = (part: Partial<Scale>) => {
    setScale(scale => ({ ...scale, ...part }))
    setCommon(-1)
  }
  // The dialog closes without waiting for the settings to be written. Saving runs through attempt,
  // as there is no form left by then to show a failure.
  const save = () => {
    close(true)
    return attempt(() => app.saveSettings({ measureScale: scale }))
  }
  return (
    <FormDialog title="Measuring scale" icon="pencil-ruler" onOk={save} onClose={close}>
      <Row label="Common scales">
        <Select
          value={common}
          options={[[-1, 'Choose…'], ...COMMON_SCALES.map(([label], i) => [i, label] as const)]}
          onChange={i => {
            setCommon(i)
            // "Choose…" is -1 and has no entry, so the draft stays. This bypasses change, which
            // would deselect the preset just picked.
            setScale(COMMON_SCALES[i]?.[1] ?? scale)
          }}
        />
      </Row>
      <Row label="On paper">
        <NumberField
          value={scale.paper}
          min={0.001}
          max={100_000}
          step={0.125}
          width={80}
          onChange={paper => change({ paper })}
        />
        <Select
          label="Unit on paper"
          value={scale.paperUnit}
          options={asOptions(PAPER_UNITS)}
          onChange={paperUnit => change({ paperUnit })}
        />
      </Row>
      <Row label="Is in real life">
        <NumberField
          value={scale.real}
          min={0.001}
          max={LONGEST}
          width={80}
          onChange={real => change({ real })}
        />
        <Select
          label="Unit in real life"
          value={scale.unit}
          options={asOptions([...REAL_UNITS, 'pt'])}
          onChange={unit => change({ unit })}
        />
      </Row>
      <Hint>Distance, perimeter and area measurements use this scale.</Hint>
    </FormDialog>
  )
}

/**
 * What the dialog hands back to the tool that asked for it. Closing without OK gives none, and the
 * scale is then left alone.
 */
export interface RealLength {
  value: number
  unit: string
}

/**
 * len is in points on paper, so 144 is shown as 2.00 in. The field accepts 0, for instance while
 * typing, but OK stays disabled until the value is above it.
 */
export function KnownLengthDialog({ len, close }: DialogProps<RealLength> & { len: number }) {
  const [value, setValue] = useState(1)
  // Starts with the unit of the present scale if the list has it. A scale in points isn't covered
  // by the list, so the choice then starts at feet.
  const [unit, setUnit] = useState(REAL_UNITS.find(unit => unit === measureScale().unit) ?? 'ft')
  return (
    <FormDialog
      title="Set the scale"
      icon="ruler"
      ok="Set scale"
      disabled={value <= 0}
      onOk={() => close({ value, unit })}
      onClose={close}
    >
      <p>
        {`The line you drew is ${(len / UNIT_PT.in).toFixed(2)} in long on the page. How long is it in real life?`}
      </p>
      <Row label="Real length">
        <NumberField value={value} min={0} max={LONGEST} width={90} onChange={setValue} />
        <Select label="Unit" value={unit} options={asOptions(REAL_UNITS)} onChange={setUnit} />
      </Row>
    </FormDialog>
  )
}
