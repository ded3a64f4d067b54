// Dialogs for the size of pages, the space around them, and several of them on one sheet.
import { useState } from 'preact/hooks'
import { type RepeatSpec, repeatGrid } from '../../../common/repeat-grid'
import type { PageInfo } from '../../../engine/types'
import { app } from '../../core/app'
import { CheckBox, NumberField, Segmented } from '../../core/controls'
import { FormDialog, Hint, LengthField, Row, Select } from '../../core/controls/form'
import { PageRangeField } from '../../core/controls/page-range'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { allPages } from '../../core/document/page-selection'
import { attempt } from '../../core/job'
import { fmtSize, type PaperName, parseRanges, sizeOf } from '../../core/util'
import { addMargins, type NupChoice, resize, stepRepeat } from './geometry-ops'
import { evenMargins, firstMargins, MarginRows } from './margin-rows'
import { OrientationRow, PAPERS, paperSize } from './paper'

type Props = DialogProps<true> & { doc: Doc }

export function ResizeDialog({ doc, close }: Props) {
  const [paper, setPaper] = useState<PaperName>('Letter')
  const [landscape, setLandscape] = useState(false)
  const [fit, setFit] = useState(true)
  const [all, setAll] = useState(true)
  const apply = () => {
    close(true)
    const pages = all ? allPages(doc) : [doc.view.page]
    return attempt(() => resize(doc, pages, paperSize(paper, landscape), fit))
  }
  return (
    <FormDialog title="Change page size" icon="maximize-2" onOk={apply} onClose={close}>
      <Row label="Paper size">
        <Select value={paper} options={PAPERS} onChange={setPaper} />
      </Row>
      <OrientationRow landscape={landscape} onChange={setLandscape} />
      <CheckBox label="Scale the content to fit the new size" value={fit} onChange={setFit} />
      <CheckBox label="All pages (otherwise only the current page)" value={all} onChange={setAll} />
    </FormDialog>
  )
}

const NUP_LAYOUTS = [
  { cols: 2, rows: 1, landscape: true },
  { cols: 2, rows: 2, landscape: false },
  { cols: 3, rows: 2, landscape: true },
  { cols: 3, rows: 3, landscape: false },
  { cols: 4, rows: 4, landscape: false }
]

export function NupDialog({ close }: DialogProps<NupChoice>) {
  const [chosen, setChosen] = useState(0)
  const [paper, setPaper] = useState<PaperName>('Letter')
  const layout = NUP_LAYOUTS[chosen]!
  const options = NUP_LAYOUTS.map(({ cols, rows }, i) => [i, String(cols * rows)] as const)
  return (
    <FormDialog
      title="Pages per sheet"
      icon="grid-3x3"
      ok="Make PDF"
      onOk={() => close({ ...layout, paper })}
      onClose={close}
    >
      <Hint>
        Makes a new PDF with several pages on each sheet, good for handouts or saving paper.
      </Hint>
      <Row label="Pages per sheet">
        <Segmented value={chosen} options={options} onChange={setChosen} />
      </Row>
      <Row label="Sheet size">
        <Select value={paper} options={PAPERS} onChange={setPaper} />
      </Row>
      <Hint>
        {layout.cols} across, {layout.rows} down, {layout.landscape ? 'landscape' : 'portrait'}{' '}
        sheets.
      </Hint>
    </FormDialog>
  )
}

export function MarginsDialog({ doc, close }: Props) {
  const [even, setEven] = useState(true)
  const [margins, setMargins] = useState(firstMargins)
  const [text, setText] = useState('all')
  const pages = parseRanges(text, doc.count)
  const { units } = app.settings
  const { w, h } = sizeOf(doc.pages[doc.view.page]!)
  const size = { w: w + margins.l + margins.r, h: h + margins.t + margins.b }
  const apply = () => {
    close(true)
    return attempt(() => addMargins(doc, pages!, margins))
  }
  const tick = (on: boolean) => {
    setEven(on)
    if (on) setMargins(evenMargins(margins.t))
  }
  return (
    <FormDialog
      title="Add margins"
      icon="square-dashed"
      ok="Add margins"
      disabled={!pages?.length}
      onOk={apply}
      onClose={close}
    >
      <Hint>
        Pages get larger: blank space is added around them, and what is on them stays where it is.
        Good for binding holes, notes in the margin, or room for a stamp.
      </Hint>
      <CheckBox label="The same on every side" value={even} onChange={tick} />
      <MarginRows margins={margins} even={even} onChange={setMargins} />
      <Row label="Pages">
        <PageRangeField count={doc.count} value={text} onChange={setText} />
      </Row>
      <Hint>This page becomes {fmtSize(size, units)}.</Hint>
    </FormDialog>
  )
}

/** The full size of a card; of a larger page, that at which a sheet has room for two. */
function fittingPercent(
  { w, h }: PageInfo,
  { sheet, margin, gap }: { sheet: RepeatSpec['sheet']; margin: number; gap: number }
): number {
  const holdsTwo = (percent: number) => {
    const spec = { sheet, margin, gapX: gap, gapY: gap, scale: percent / 100 }
    return repeatGrid(w, h, { ...spec, page: 0, marks: true }).cells.length > 1
  }
  let percent = 100
  while (percent > 10 && !holdsTwo(percent)) percent -= 5
  return percent
}

export function StepRepeatDialog({ doc, close }: Props) {
  const { units } = app.settings
  const [number, setNumber] = useState(doc.view.page + 1)
  const [paper, setPaper] = useState<PaperName>(units === 'in' ? 'Letter' : 'A4')
  // An eighth and a quarter of an inch, whatever the unit: cut marks need that much room.
  const [gap, setGap] = useState(9)
  const [margin, setMargin] = useState(18)
  const [percent, setPercent] = useState(() =>
    fittingPercent(doc.pages[doc.view.page]!, { sheet: paperSize(paper), margin, gap })
  )
  const [marks, setMarks] = useState(true)
  const [running, setRunning] = useState(false)
  const page = number - 1
  const sheet = paperSize(paper)
  const spec: RepeatSpec = {
    page,
    sheet,
    scale: percent / 100,
    margin,
    gapX: gap,
    gapY: gap,
    marks
  }
  const { cols, rows } = repeatGrid(doc.pages[page]!.w, doc.pages[page]!.h, spec)
  const count = cols * rows
  const copies = count === 1 ? '1 copy' : `${count} copies`

  const make = async () => {
    setRunning(true)
    await attempt(async () => {
      await stepRepeat(doc, spec)
      close(true)
      app.toast(`Made a sheet with ${copies}. Print it, then cut along the marks.`, 'ok')
    })
    setRunning(false)
  }
  return (
    <FormDialog
      title="Step and repeat"
      icon="layout-grid"
      ok={running ? 'Making…' : 'Make the sheet'}
      disabled={running || !count}
      onOk={make}
      onClose={close}
    >
      <Hint>
        Fills a sheet with copies of one page, for business cards, labels, tickets and name tags.
        The result opens as a new PDF.
      </Hint>
      <Row label="Page">
        <NumberField whole min={1} max={doc.count} width={76} value={number} onChange={setNumber} />
      </Row>
      <Row label="Sheet">
        <Select value={paper} options={PAPERS} onChange={setPaper} />
      </Row>
      <Row label="Size">
        <NumberField
          min={10}
          max={400}
          step={5}
          width={76}
          suffix="%"
          value={percent}
          onChange={setPercent}
        />
      </Row>
      <Row label="Gap between">
        <LengthField unit={units} min={0} step={0.0625} value={gap} onChange={setGap} />
      </Row>
      <Row label="Sheet edges">
        <LengthField unit={units} min={0} step={0.125} value={margin} onChange={setMargin} />
      </Row>
      <CheckBox label="Cut marks" value={marks} onChange={setMarks} />
      <Hint wrong={!count}>
        {count
          ? `${copies} ${count === 1 ? 'fits' : 'fit'}: ${cols} across, ${rows} down.`
          : 'The page does not fit on this sheet. Make it smaller or choose a bigger sheet.'}
      </Hint>
    </FormDialog>
  )
}
