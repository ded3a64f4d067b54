// Choosing paper in a dialog.
import { Segmented } from '../../core/controls'
import { Row } from '../../core/controls/form'
import { PAPER, type PaperName } from '../../core/util'

/** The options of a list of paper sizes. */
export const PAPERS = (Object.keys(PAPER) as PaperName[]).map(name => [name, name] as const)

export function paperSize(name: PaperName, landscape = false): [number, number] {
  const [width, height] = PAPER[name]
  return landscape ? [height, width] : [width, height]
}

const ORIENTATIONS = [
  ['portrait', 'Portrait'],
  ['landscape', 'Landscape']
] as const

export function OrientationRow(props: {
  landscape: boolean
  onChange: (landscape: boolean) => void
}) {
  return (
    <Row label="Orientation">
      <Segmented
        value={props.landscape ? 'landscape' : 'portrait'}
        options={ORIENTATIONS}
        onChange={value => props.onChange(value === 'landscape')}
      />
    </Row>
  )
}
