// The ribbon's tab for the look of the selected comments, or of those that the current tool will make.
import type { ComponentChildren } from 'preact'
import { useEffect, useState } from 'preact/hooks'
import { BORDER, ENDING, FREE_TEXT } from '../../../common/annot-subtypes'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import {
  ColorButton,
  NumberField,
  RibbonColumn,
  RibbonGroup,
  SmallButton
} from '../../core/controls'
import { Select } from '../../core/controls/form'
import { attempt } from '../../core/job'
import { isLocked } from '../../viewer/tools/comment-picking'
import { HELVETICA } from '../records'
import {
  type Format,
  type FormatKey,
  formatComments,
  formatKeys,
  formatOf,
  hasOneColor,
  TOOL_SUBTYPE,
  toolFormat,
  toolFormatKeys
} from './format'
import { type SelectedComments, selectedComments } from './format-title'
import './format-tab.css'

/**
 * Turns the look of comments into ribbon controls, and each pick in them into a change that names
 * just the key it touches. FormatTab takes the look and the list of changeable keys from the first
 * selected comment, or from the current tool when none is selected, and hands both to Colors, Line
 * and Text. These show a control where its key is listed and send the pick through `apply` to
 * `formatComments`. Apart from the figure beside the opacity slider no value is kept here, so a
 * control shows a new value once the tab renders again from the stored look.
 */
type Options = [value: number, label: string][]

const FREE_TEXT_FONTS: Options = [
  [HELVETICA, 'Helvetica'],
  [8, 'Times'],
  [0, 'Courier'],
  [5, 'Helvetica Bold'],
  [9, 'Times Bold'],
  [11, 'Times Italic']
]
/** Text boxes of other programs have these, too; one is in the list only while such a box is selected. */
const RARER_FONTS: Options = [
  [1, 'Courier Bold'],
  [2, 'Courier Bold Italic'],
  [3, 'Courier Italic'],
  [6, 'Helvetica Bold Italic'],
  [7, 'Helvetica Italic'],
  [10, 'Times Bold Italic'],
  [12, 'Symbol'],
  [13, 'Zapf Dingbats']
]
/**
 * List falls back to the first entry when a format has no value for its key, so the plain choice
 * has to stay on top, here and in the other lists.
 */
const BORDER_STYLES: Options = [
  [BORDER.SOLID, 'Solid'],
  [BORDER.DASHED, 'Dashed'],
  [BORDER.CLOUDY, 'Cloudy']
]
const LINE_ENDINGS: Options = [
  [ENDING.NONE, 'None'],
  [ENDING.OPEN_ARROW, 'Open arrow'],
  [ENDING.CLOSED_ARROW, 'Closed arrow'],
  [ENDING.CIRCLE, 'Circle'],
  [ENDING.SQUARE, 'Square'],
  [ENDING.DIAMOND, 'Diamond'],
  [ENDING.BUTT, 'Bar'],
  [ENDING.SLASH, 'Slash']
]
/**
 * The position is the stored value: Center is at index 1, so a click applies `{ align: 1 }`.
 * Reordering the rows would change what the buttons store.
 */
const ALIGNMENTS = [
  ['Left', 'text-align-start'],
  ['Center', 'text-align-center'],
  ['Right', 'text-align-end']
] as const

/**
 * A key left out, or undefined, means "leave as it is", while null is a real choice, such as no
 * fill. That is why the colour pickers turn undefined into null before they call this.
 */
const apply = (format: Format) => void attempt(() => formatComments(format))

interface GroupProps {
  format: Format
  /**
   * These belong to the first comment's kind. In a mixed selection the others pass over a key that
   * means nothing to them: with a rectangle first and a highlight second, a new fill reaches just
   * the rectangle.
   */
  keys: FormatKey[]
  /** The comments are locked. */
  disabled: boolean
}

export function FormatTab() {
  const selected = selectedComments()
  const model = selected?.list[0]
  const { tool } = app.ui
  // A tool that makes no comments has no entry, so this can be undefined despite the `!`. The key
  // list is then empty and the first three groups stay away.
  const subtype = model?.type ?? TOOL_SUBTYPE[tool]!
  // One locked comment disables the controls for the whole selection, just as `formatComments`
  // turns down the whole change.
  const group: GroupProps = {
    format: model ? formatOf(model) : toolFormat(tool),
    keys: model ? formatKeys(subtype) : toolFormatKeys(tool),
    disabled: !!selected?.list.some(isLocked)
  }
  // Width stands for the Line group and font for the Text group. The Comment group depends on the
  // selection alone, so a comment with no changeable keys can still be deleted.
  return (
    <>
      {group.keys.length > 0 && (
        <Colors {...group} label={model ? 'Selected comment' : 'New comments'} subtype={subtype} />
      )}
      {group.keys.includes('width') && <Line {...group} />}
      {group.keys.includes('font') && <Text {...group} />}
      {selected && (
        <RibbonGroup label="Comment">
          <RibbonColumn>
            <SmallButton
              icon="sliders-horizontal"
              label="Properties…"
              onClick={() => run('comment-props')}
            />
            <SmallButton
              icon="trash"
              label="Delete"
              disabled={group.disabled}
              onClick={() => attempt(() => remove(selected))}
            />
          </RibbonColumn>
        </RibbonGroup>
      )}
    </>
  )
}

/**
 * The selection goes first: while the page is read anew, `selectedComments` answers from its last
 * known list as long as the selection is the same, and would go on offering the deleted comments.
 */
function remove({ doc, page, list }: SelectedComments): Promise<void> {
  doc.sel = null
  return doc.deleteAnnots(page, list)
}

function Field({ label, children }: { label: string; children: ComponentChildren }) {
  return (
    <div class="format-field">
      <span>{label}</span>
      {children}
    </div>
  )
}

/**
 * "None" is offered for a fill just where there is also a stroke. A redaction has a fill alone, so
 * it must keep a colour.
 */
function Colors(props: GroupProps & { label: string; subtype: number }) {
  const { format, keys, disabled, label, subtype } = props
  // For a text box, no stroke means a border of width 0, and picking a colour brings back a width
  // of at least 1 if it had none. For other kinds a null stroke changes nothing, so they don't get
  // "None".
  const isText = subtype === FREE_TEXT
  return (
    <RibbonGroup label={label}>
      <RibbonColumn>
        {keys.includes('stroke') && (
          <ColorButton
            icon="palette"
            label={hasOneColor(subtype) ? 'Color' : isText ? 'Border' : 'Line color'}
            value={format.stroke}
            allowNone={isText}
            disabled={disabled}
            onPick={stroke => apply({ stroke: stroke ?? null })}
          />
        )}
        {keys.includes('fill') && (
          <ColorButton
            icon="paint-bucket"
            label="Fill"
            value={format.fill}
            allowNone={keys.includes('stroke')}
            disabled={disabled}
            onPick={fill => apply({ fill: fill ?? null })}
          />
        )}
        {keys.includes('opacity') && <Opacity opacity={format.opacity ?? 1} disabled={disabled} />}
      </RibbonColumn>
    </RibbonGroup>
  )
}

/** The figure follows the slider; the comments change when it is let go. */
function Opacity({ opacity, disabled }: { opacity: number; disabled: boolean }) {
  // Rounding hides floating-point residue: 0.29 * 100 gives 28.999999999999996, shown as 29.
  const stored = Math.round(opacity * 100)
  const [percent, setPercent] = useState(stored)
  // `useState` reads its argument at the first render only, so without this the slider would keep
  // the old figure when another comment is selected. Depending on `stored` alone keeps a render in
  // mid-drag from resetting it.
  useEffect(() => setPercent(stored), [stored])
  return (
    <Field label="Opacity">
      <span class="slider">
        <input
          type="range"
          min={10}
          max={100}
          value={percent}
          aria-label="Opacity"
          disabled={disabled}
          onInput={event => setPercent(event.currentTarget.valueAsNumber)}
          onChange={event => apply({ opacity: event.currentTarget.valueAsNumber / 100 })}
        />
        <output>{`${percent}%`}</output>
      </span>
    </Field>
  )
}

type ListKey = 'style' | 'startArrow' | 'endArrow' | 'font'

function List(props: GroupProps & { label: string; of: ListKey; options: Options }) {
  const { format, keys, disabled, label, of, options } = props
  // Lets Line ask for all its lists at once: an ink comment has none of the three keys and shows
  // just the thickness, a line shows both ends, a rectangle the style.
  if (!keys.includes(of)) return null
  return (
    <Field label={label}>
      <Select
        label={label}
        value={format[of] ?? options[0]![0]}
        options={options}
        disabled={disabled}
        onChange={value => apply({ [of]: value })}
      />
    </Field>
  )
}

/**
 * The thickness is rounded for display, so 1.41732 reads 1.42; the stored width stays exact until
 * somebody enters another.
 */
function Line(group: GroupProps) {
  return (
    <RibbonGroup label="Line">
      <RibbonColumn>
        <Field label="Thickness">
          <NumberField
            label="Thickness"
            value={Number((group.format.width ?? 1).toFixed(2))}
            min={0}
            max={72}
            step={0.5}
            suffix="pt"
            disabled={group.disabled}
            onChange={width => apply({ width })}
          />
        </Field>
        <List {...group} label="Style" of="style" options={BORDER_STYLES} />
        <List {...group} label="Start" of="startArrow" options={LINE_ENDINGS} />
        <List {...group} label="End" of="endArrow" options={LINE_ENDINGS} />
      </RibbonColumn>
    </RibbonGroup>
  )
}

/**
 * Just the font key is checked before this is shown. Size, colour and alignment come with it in
 * the keys of a text box, and no tool fixes them; a tool that did would need its own check here.
 */
function Text(group: GroupProps) {
  const { format, disabled } = group
  // Holds one entry at most. A box in font 6 adds "Helvetica Bold Italic" to the list, as
  // otherwise the current value would match no option; it drops out once another font is stored.
  const rare = RARER_FONTS.filter(([font]) => font === format.font)
  return (
    <RibbonGroup label="Text">
      <RibbonColumn>
        <List {...group} label="Font" of="font" options={[...FREE_TEXT_FONTS, ...rare]} />
        <Field label="Size">
          <NumberField
            label="Size"
            value={Number((format.fontSize ?? 12).toFixed(2))}
            min={4}
            max={144}
            disabled={disabled}
            onChange={fontSize => apply({ fontSize })}
          />
        </Field>
        <ColorButton
          icon="baseline"
          label="Text color"
          value={format.fontColor}
          disabled={disabled}
          onPick={color => apply({ fontColor: color ?? '#000000' })}
        />
      </RibbonColumn>
      <RibbonColumn>
        {ALIGNMENTS.map(([label, icon], align) => (
          <SmallButton
            key={label}
            iconOnly
            icon={icon}
            label={label}
            on={(format.align ?? 0) === align}
            disabled={disabled}
            onClick={() => apply({ align })}
          />
        ))}
      </RibbonColumn>
    </RibbonGroup>
  )
}
