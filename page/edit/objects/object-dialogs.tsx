// The dialogs "Size and position" and "See-through".
import { useState } from 'preact/hooks'
import type { Rect } from '../../../engine/types'
import { app } from '../../core/app'
import { CheckBox, NumberField } from '../../core/controls'
import { FormDialog, Hint, LengthField, Row, Slider } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { UNIT_PT, unitOf } from '../../core/util'
import { editState } from '../tool/state'
import { selectionBox, setBox, setOpacity } from './actions'

/** The largest page (ISO 32000-1, annex C). Far beyond it, numbers overflow and the object is lost. */
const MAX_LENGTH = 14_400

/**
 * Multiplies place and size alike. The dialog uses it both ways: by `scale` for showing, by `1 /
 * scale` for setting.
 */
const scaled = ({ x, y, w, h }: Rect, by: number): Rect => ({
  x: x * by,
  y: y * by,
  w: w * by,
  h: h * by
})

export function SizePositionDialog({ doc, close }: DialogProps & { doc: Doc }) {
  const scale = unitOf(doc.pages[editState.page])
  // Measured once, when the dialog opens. `first` stays the reference for the proportions and
  // limits however often the fields change.
  const [first] = useState(() => scaled(selectionBox(), scale))
  const [box, setTyped] = useState(first)
  const [keepsShape, setKeepsShape] = useState(true)
  const [angle, setAngle] = useState(0)
  const unit = app.settings.units

  // Sides are scaled from `first`, not from the last typed box, so repeated typing adds up no
  // rounding. For a box of 100 by 50, typing a width of 200 gives the factor 2 and a height of
  // 100. A side under 0.01 gives no usable factor, so then only the typed side changes. `part` is
  // spread last, which keeps the typed number exact.
  const change = (part: keyof typeof box, value: number) => {
    const scale = keepsShape && first[part] >= 0.01 && value / first[part]
    const isSide = part === 'w' || part === 'h'
    const size = isSide && scale ? { w: first.w * scale, h: first.h * scale } : {}
    setTyped({ ...box, ...size, [part]: value })
  }
  // Positions may be negative, which is left of or above the page. The upper limit grows for an
  // object that is already larger, so its own value stays allowed.
  const length = (label: string, part: keyof typeof box, min = -MAX_LENGTH) => (
    <Row label={label}>
      <LengthField
        unit={unit}
        decimals={3}
        min={min}
        max={Math.max(MAX_LENGTH, first[part])}
        value={box[part]}
        onChange={value => change(part, value)}
      />
    </Row>
  )
  // A hairline is thinner than the least that can be typed, and stays so.
  const least = (side: number) => Math.min(side, 0.01 * UNIT_PT[unit])
  return (
    <FormDialog
      title="Size and position"
      icon="move"
      onClose={close}
      onOk={() => {
        // The dialog is gone before the change begins, so after a failure the values must be typed
        // again.
        close()
        return attempt(() => setBox(doc, scaled(box, 1 / scale), angle))
      }}
    >
      {length('From the left', 'x')}
      {length('From the top', 'y')}
      {length('Width', 'w', least(first.w))}
      {length('Height', 'h', least(first.h))}
      <Row>
        <CheckBox label="Keep the same shape" value={keepsShape} onChange={setKeepsShape} />
      </Row>
      <Row label="Turn by">
        <NumberField min={-360} max={360} width={76} suffix="°" value={angle} onChange={setAngle} />
      </Row>
      <Hint>Measured on the page from its top left corner. A positive angle turns clockwise.</Hint>
    </FormDialog>
  )
}

export function OpacityDialog({ doc, close }: DialogProps & { doc: Doc }) {
  // Starts at 60 whatever the selection's opacity is now; the present value isn't read.
  const [solid, setSolid] = useState(60)
  return (
    <FormDialog
      title="See-through"
      icon="blend"
      onClose={close}
      onOk={() => {
        close()
        // The slider counts in percent and `setOpacity` gets a share: 60 becomes 0.6.
        return attempt(() => setOpacity(doc, solid / 100))
      }}
    >
      <Row label="How solid">
        <Slider min={0} max={100} suffix="%" value={solid} onChange={setSolid} />
      </Row>
      <Hint>100% is solid; lower lets what is behind show through.</Hint>
    </FormDialog>
  )
}
