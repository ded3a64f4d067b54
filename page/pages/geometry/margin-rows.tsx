// The length fields for the sides of a page.
import type { Margins } from '../../../engine/types'
import { app } from '../../core/app'
import { LengthField, Row } from '../../core/controls/form'
import { UNIT_PT } from '../../core/util'

const SIDES: [keyof Margins, string][] = [
  ['t', 'Top'],
  ['b', 'Bottom'],
  ['l', 'Left'],
  ['r', 'Right']
]

export function evenMargins(points: number): Margins {
  return { l: points, t: points, r: points, b: points }
}

/** Half of the user's unit on every side. */
export function firstMargins(): Margins {
  return evenMargins(UNIT_PT[app.settings.units] / 2)
}

interface MarginRowsProps {
  margins: Margins
  onChange: (margins: Margins) => void
  /** One field sets all four sides. */
  even?: boolean
}

export function MarginRows({ margins, onChange, even }: MarginRowsProps) {
  return (
    <>
      {SIDES.slice(0, even ? 1 : 4).map(([side, label]) => (
        <Row key={side} label={label}>
          <LengthField
            unit={app.settings.units}
            min={0}
            step={0.1}
            value={margins[side]}
            onChange={points =>
              onChange(even ? evenMargins(points) : { ...margins, [side]: points })
            }
          />
        </Row>
      ))}
    </>
  )
}
