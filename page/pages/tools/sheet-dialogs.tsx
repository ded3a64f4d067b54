// The dialogs for cutting pages into parts, for a booklet and for an overlay.
import { useState } from 'preact/hooks'
import { Button, CheckBox, NumberField, Segmented } from '../../core/controls'
import { FormDialog, Hint, Row, Select, Slider } from '../../core/controls/form'
import { PDF_FILTER } from '../../core/files/filters'
import { attempt } from '../../core/job'
import { basename, type PaperName, plural } from '../../core/util'
import { velm } from '../../core/velm'
import { endings, type ToolDialogProps, usePageRange } from './dialog-parts'
import { makeBooklet, type OverlayOptions, overlay, splitTiles } from './sheets'

/**
 * Collects the choices for three page tools in local state and passes them on as closures to
 * `endings`, which run `splitTiles`, `makeBooklet` or `overlay`. The split and overlay dialogs
 * take `pages` and a ready-made `row` from `usePageRange`; an empty `pages` disables their OK
 * button. The booklet has no range, because it uses the whole document. Numbers shown in the hints
 * are worked out again on each render, so they follow the state without effects.
 */
const CUTS = [
  ['sides', 'Left and right halves'],
  ['ends', 'Top and bottom halves'],
  ['grid', 'A grid']
] as const

export function SplitPartsDialog({ doc, close }: ToolDialogProps) {
  // The type comes from the first item of each entry in `CUTS`, so the table and the state can't
  // drift apart.
  const [cut, setCut] = useState<(typeof CUTS)[number][0]>('sides')
  // Kept apart from `cut`, so a grid that was typed in is still there after a look at the halves.
  const [grid, setGrid] = useState({ columns: 2, rows: 2 })
  const [rightFirst, setRightFirst] = useState(false)
  const { pages, row } = usePageRange(doc)
  // Also computed for 'grid', where the next line ignores it. A new kind of cut would end up here
  // as top and bottom halves unless it gets a case of its own.
  const halves = cut === 'sides' ? { columns: 2, rows: 1 } : { columns: 1, rows: 2 }
  const { columns, rows } = cut === 'grid' ? grid : halves
  // Builds the field for one direction and leaves the other count as it is. Parts must be whole,
  // so 2.6 becomes 3. Both fields may go down to 1, but 1 by 1 cuts nothing, and the dialog then
  // disables its OK button.
  const gridField = (key: keyof typeof grid, word: string) => (
    <NumberField
      label={`Parts ${word}`}
      suffix={word}
      min={1}
      max={10}
      value={grid[key]}
      onChange={count => setGrid({ ...grid, [key]: Math.round(count) })}
    />
  )
  // The order of parts matters only with parts side by side, so its check box goes away when there
  // is one column. The last hint multiplies: 3 pages in a grid of 2 by 2 become 12.
  return (
    <FormDialog
      title="Split pages into parts"
      icon="table-columns-split"
      ok="Split"
      disabled={!pages.length || columns * rows < 2}
      {...endings(close, () => splitTiles(doc, pages, columns, rows, rightFirst))}
    >
      <Hint>
        Cuts each page into smaller pages. Use it for scans that show two pages of a book side by
        side, or to print a large page as tiles.
      </Hint>
      <Row label="Cut into">
        <Segmented value={cut} options={CUTS} onChange={setCut} />
      </Row>
      {cut === 'grid' && (
        <Row label="Grid">
          {gridField('columns', 'across')}
          {gridField('rows', 'down')}
        </Row>
      )}
      {row}
      {columns > 1 && (
        <Row>
          <CheckBox
            label="The right-hand part comes first (books read right to left)"
            value={rightFirst}
            onChange={setRightFirst}
          />
        </Row>
      )}
      <Hint>
        {pages.length
          ? `${plural(pages.length, 'page')} will become ${pages.length * columns * rows}.`
          : 'Type page numbers like 1-3, 5 or all.'}
      </Hint>
    </FormDialog>
  )
}

/**
 * The inner `as const` keeps each pair a tuple with a literal name, so that the chosen value fits
 * `PaperName`. The papers are called sideways because `makeBooklet` passes the long side as the
 * width.
 */
const BOOKLET_PAPERS = (['Letter', 'Legal', 'Tabloid', 'A4', 'A3'] as const).map(
  name => [name, `${name} (sideways)`] as const
)

export function BookletDialog({ doc, close }: ToolDialogProps) {
  const [paper, setPaper] = useState<PaperName>('Letter')
  const [rightToLeft, setRightToLeft] = useState(false)
  // A sheet holds four pages, two on each side. With 10 pages that is 3 sheets with 12 places,
  // which leaves 2 blanks; there are never more than 3.
  const sheets = Math.ceil(doc.count / 4)
  const blanks = 4 * sheets - doc.count
  // Both forms are given because the verb changes along with the noun.
  const need = plural(doc.count, 'page needs', 'pages need')
  const filling = blanks ? `, with ${plural(blanks, 'blank page')} at the end` : ''
  return (
    <FormDialog
      title="Booklet"
      icon="book-open"
      ok="Make booklet"
      {...endings(close, () => makeBooklet(doc, paper, rightToLeft))}
    >
      <Hint>
        Makes a new PDF with two pages on each side of a sheet, in the order a folded booklet needs.
      </Hint>
      <Row label="Paper">
        <Select value={paper} options={BOOKLET_PAPERS} onChange={setPaper} />
      </Row>
      <Row>
        <CheckBox
          label="Bound on the right (books read right to left)"
          value={rightToLeft}
          onChange={setRightToLeft}
        />
      </Row>
      <Hint>
        {`${need} ${plural(sheets, 'sheet')} of paper${filling}.`}
        <br />
        To print: choose two-sided printing, flipped on the <b>short edge</b>, then fold the stack
        in half.
      </Hint>
    </FormDialog>
  )
}

const PLACES = [
  ['top', 'On top'],
  ['behind', 'Behind']
] as const
/**
 * The first page here is the first of the chosen ones: on pages 2 to 4, 'match' puts page 1 of the
 * other PDF on page 2. Chosen pages beyond its last page get nothing.
 */
const PICKS = [
  ['first', 'Its first page on every page'],
  ['match', 'Page 1 on the first page, page 2 on the second, and so on'],
  ['repeat', 'Its pages in turn, starting over when they run out']
] as const
const FITS = [
  ['fit', 'Fit the page'],
  ['stretch', 'Stretch to fill the page'],
  ['actual', 'Its own size, centered']
] as const

/**
 * Holds only the path of the other PDF; its bytes are read by `overlay`, after OK.
 */
export function OverlayDialog({ doc, close }: ToolDialogProps) {
  const [path, setPath] = useState('')
  const [place, setPlace] = useState<'top' | 'behind'>('top')
  const [pick, setPick] = useState<OverlayOptions['pick']>('first')
  const [fit, setFit] = useState<OverlayOptions['fit']>('fit')
  const [strength, setStrength] = useState(100)
  const { pages, row } = usePageRange(doc, 'On pages')
  // The file dialog answers a list, of which only the first path counts. An empty list leaves the
  // earlier choice in place.
  const choose = async () => {
    const title = 'Choose the PDF to lay over the pages'
    const [chosen] = await velm.openDialog({ title, filters: PDF_FILTER })
    if (chosen) setPath(chosen)
  }
  // The slider works in percent and `overlay` in fractions, so 80 becomes 0.8. The slider's
  // minimum keeps the opacity at 0.1 or more.
  const options = { path, pick, behind: place === 'behind', fit, pages, opacity: strength / 100 }
  return (
    <FormDialog
      title="Overlay a PDF"
      icon="layers-2"
      ok="Apply"
      disabled={!path || !pages.length}
      {...endings(close, () => overlay(doc, options))}
    >
      <Hint>
        Puts the pages of another PDF on top of these pages or behind them: a letterhead, a frame, a
        form to fill in.
      </Hint>
      <Row label="PDF to add">
        <Button label="Choose…" focus onClick={() => attempt(choose)} />
        <span class="form-file" title={path} translate={!path}>
          {path ? basename(path) : 'No file chosen'}
        </span>
      </Row>
      <Row label="Place it">
        <Segmented value={place} options={PLACES} onChange={setPlace} />
      </Row>
      <Row label="Use">
        <Select value={pick} options={PICKS} onChange={setPick} />
      </Row>
      <Row label="Size">
        <Select value={fit} options={FITS} onChange={setFit} />
      </Row>
      <Row label="Strength">
        <Slider min={10} max={100} step={5} suffix="%" value={strength} onChange={setStrength} />
      </Row>
      {row}
    </FormDialog>
  )
}
