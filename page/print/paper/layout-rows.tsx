// The rows of the print dialog that say how pages lie on sheets, and how those are printed.
import { CheckBox, NumberField, Segmented } from '../../core/controls'
import { Hint, Row, Select } from '../../core/controls/form'
import { plural } from '../../core/util'
import { duplexOf, fixesDuplex, type PrintOptions } from './options'
import { onWindows, type RowsProps } from './printer-rows'

const PRINT_PAPERS = ['Letter', 'Legal', 'Tabloid', 'A3', 'A4', 'A5', 'B5', 'Executive'] as const

const AUTO_PAPER = {
  normal: 'Same as each page',
  multi: 'Same as the pages',
  booklet: 'Same as the pages',
  poster: 'Letter'
}

type Choices<Key extends keyof PrintOptions> = [value: PrintOptions[Key], label: string][]

const LAYOUTS: Choices<'layout'> = [
  ['normal', 'One per sheet'],
  ['multi', 'Several per sheet'],
  ['booklet', 'Booklet'],
  ['poster', 'Poster']
]
const FITS: Choices<'fit'> = [
  ['fit', 'Fit'],
  ['actual', 'Actual size'],
  ['shrink', 'Shrink large pages'],
  ['custom', 'Scale']
]
const PER_SHEET: Choices<'perSheet'> = ([2, 4, 6, 9, 16] as const).map(n => [n, String(n)])
const ORDERS: Choices<'order'> = [
  ['across', 'Across, then down'],
  ['down', 'Down, then across']
]
const BOOK_SIDES: Choices<'bookSides'> = [
  ['both', 'Both sides'],
  ['front', 'Fronts only'],
  ['back', 'Backs only']
]
const BINDINGS: Choices<'binding'> = [
  ['left', 'Left (most books)'],
  ['right', 'Right']
]
const ORIENTS: Choices<'orient'> = [
  ['auto', 'Turn to suit'],
  ['portrait', 'Portrait'],
  ['landscape', 'Landscape']
]
const DUPLEX: Choices<'duplex'> = [
  ['simplex', 'One-sided'],
  ['longEdge', 'Two-sided, flip on long edge'],
  ['shortEdge', 'Two-sided, flip on short edge']
]
const COLORS = [
  ['color', 'Color'],
  ['gray', 'Black and white']
] as const
const QUALITIES: Choices<'dpi'> = [
  [150, 'Draft'],
  [300, 'Normal'],
  [600, 'High']
]

/** The function that gives a control the value of one option, and the way to change it. */
export function binder({ options, set }: RowsProps) {
  return <Key extends keyof PrintOptions>(key: Key) => ({
    value: options[key],
    onChange: (value: PrintOptions[Key]) => set({ [key]: value })
  })
}

interface LayoutRowsProps extends RowsProps {
  /** Only one page per sheet can be printed. */
  isFixed: boolean
  /** How many sheets the first page takes as a poster. */
  tileCount: number
}

export function LayoutRows(props: LayoutRowsProps) {
  const { layout, paper } = props.options
  const bind = binder(props)
  const Rows = { normal: SizeRows, multi: GridRows, booklet: BookletRows, poster: PosterRows }[
    layout
  ]
  // The poster's own paper is Letter, which needn't stand in the list twice.
  const papers = PRINT_PAPERS.filter(name => name !== AUTO_PAPER[layout] || name === paper)
  return (
    <>
      <Row label="Layout">
        <Segmented options={LAYOUTS} disabled={props.isFixed} {...bind('layout')} />
      </Row>
      <Rows {...props} />
      <Row label="Paper">
        <Select
          options={[['auto', AUTO_PAPER[layout]], ...papers.map(name => [name, name] as const)]}
          {...bind('paper')}
        />
        {(paper !== 'auto' || layout === 'poster') && layout !== 'booklet' && (
          <Select label="Orientation" options={ORIENTS} {...bind('orient')} />
        )}
      </Row>
    </>
  )
}

function SizeRows(props: LayoutRowsProps) {
  const bind = binder(props)
  return (
    <Row label="Size">
      <Segmented options={FITS} {...bind('fit')} />
      {props.options.fit === 'custom' && (
        <NumberField label="Scale" min={10} max={400} suffix="%" {...bind('scale')} />
      )}
      <CheckBox
        label="Printer's marks (crop and registration marks, page information)"
        {...bind('marks')}
      />
    </Row>
  )
}

function GridRows(props: LayoutRowsProps) {
  const bind = binder(props)
  return (
    <>
      <Row label="Pages per sheet">
        <Segmented options={PER_SHEET} {...bind('perSheet')} />
      </Row>
      <Row label="Order">
        <Segmented options={ORDERS} {...bind('order')} />
        <CheckBox label="Border around each page" {...bind('border')} />
      </Row>
    </>
  )
}

function BookletRows(props: LayoutRowsProps) {
  const bind = binder(props)
  return (
    <>
      <Row label="Sides">
        <Segmented options={BOOK_SIDES} {...bind('bookSides')} />
      </Row>
      <Row label="Binding">
        <Segmented options={BINDINGS} {...bind('binding')} />
        <Hint>
          Fold the printed stack in half to make the booklet.{' '}
          {props.options.bookSides === 'both'
            ? 'The printer prints both sides, flipping on the short edge.'
            : 'Print the fronts, put the stack back in the tray, then print the backs.'}
        </Hint>
      </Row>
    </>
  )
}

function PosterRows(props: LayoutRowsProps) {
  const bind = binder(props)
  return (
    <>
      <Row label="Enlarge">
        <NumberField min={100} max={1000} step={10} suffix="%" {...bind('posterScale')} />
        {props.tileCount > 0 && (
          <span class="print-remark">{plural(props.tileCount, 'sheet')} per page</span>
        )}
      </Row>
      <Row label="Overlap">
        <NumberField min={0} max={2} step={0.05} suffix="in" {...bind('overlap')} />
        <CheckBox label="Cut marks" {...bind('cutMarks')} />
        <CheckBox label="Labels (row and column)" {...bind('labels')} />
      </Row>
    </>
  )
}

export function OutputRows(props: RowsProps & { mostDpi?: number }) {
  const { options, set, mostDpi } = props
  const bind = binder(props)
  return (
    <>
      <Row label="Two-sided">
        <Select
          options={DUPLEX}
          disabled={fixesDuplex(options)}
          {...bind('duplex')}
          value={duplexOf(options)}
        />
      </Row>
      <Row label="Color">
        <Segmented
          options={COLORS}
          value={options.color ? 'color' : 'gray'}
          onChange={chosen => set({ color: chosen === 'color' })}
        />
      </Row>
      <Row label="Quality">
        <Segmented
          options={QUALITIES}
          disabled={!!mostDpi}
          {...bind('dpi')}
          value={mostDpi ?? options.dpi}
        />
        {mostDpi && <Hint>The author of this PDF allows only low-resolution printing.</Hint>}
      </Row>
      {onWindows() && (
        <Row>
          <CheckBox
            label="Show the Windows print window too (paper tray, stapling and other printer settings)"
            disabled={!!options.tray}
            {...bind('dialog')}
            value={options.dialog && !options.tray}
          />
        </Row>
      )}
    </>
  )
}
