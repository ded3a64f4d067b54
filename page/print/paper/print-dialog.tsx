// The print dialog: which pages, on which printer and how, beside a picture of the sheets.
import { useEffect, useMemo, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, CheckBox, NumberField } from '../../core/controls'
import { FormDialog, Row, Select } from '../../core/controls/form'
import { PageRangeField } from '../../core/controls/page-range'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt, runJob } from '../../core/job'
import { parseRanges, plural } from '../../core/util'
import { velm } from '../../core/velm'
import { binder, LayoutRows, OutputRows } from './layout-rows'
import { layoutSheets, type PrintSource, posterSheets } from './layouts'
import {
  lastPrinter,
  type PrintOptions,
  paperCount,
  printerDefaults,
  remember,
  rememberedFor
} from './options'
import { PrinterRow, TrayRows, usePrinter } from './printer-rows'
import { printDoc, sentTo } from './printing'
import { SheetPreview } from './sheet-preview'
import { docSrc, visibleRegion } from './sources'
import './print-dialog.css'

const PAGE_CHOICES = [
  ['all', 'All'],
  ['cur', 'Current page'],
  ['view', 'What is showing in the window'],
  ['sel', 'Selected pages'],
  ['range', 'Pages…']
] as const
const FILTERS = [
  ['all', 'Odd and even'],
  ['odd', 'Odd only'],
  ['even', 'Even only']
] as const
const CONTENTS = [
  ['all', 'Document and comments'],
  ['doc', 'Document only'],
  ['stamps', 'Document and stamps'],
  ['forms', 'Form fields only']
] as const

interface PageChoice {
  kind: (typeof PAGE_CHOICES)[number][0]
  range: string
  filter: (typeof FILTERS)[number][0]
  reverse: boolean
  /** The visible region as it was when "view" was chosen; null with any other kind. */
  view: PrintOptions['view']
}

const isOnePage = ({ kind }: PageChoice) => kind === 'cur' || kind === 'view'

function chosenPages(doc: Doc, choice: PageChoice, selected: number[] = []): number[] {
  const { kind, range, filter, reverse, view } = choice
  // The filter is hidden for these two, so it must not take their page away.
  if (kind === 'cur') return [doc.view.page]
  if (kind === 'view') return view ? [view.page] : []
  if (kind === 'range' && !range.trim()) return []
  const pages = kind === 'sel' ? selected : parseRanges(kind === 'all' ? 'all' : range, doc.count)
  const kept = (pages ?? []).filter(page => filter !== (page % 2 ? 'odd' : 'even'))
  return reverse ? kept.toReversed() : kept
}

interface PrintDialogProps extends DialogProps<true> {
  doc: Doc
  /** The selected pages, where the dialog was opened for those. */
  pages?: number[]
}

export function PrintDialog({ doc, pages: selected, close }: PrintDialogProps) {
  const [chosen, setChosen] = useState(() => printerDefaults(lastPrinter()))
  const [choice, setChoice] = useState<PageChoice>({
    kind: selected ? 'sel' : 'all',
    range: selected?.map(page => page + 1).join(', ') ?? `1-${doc.count}`,
    filter: 'all',
    reverse: false,
    view: null
  })
  const [summary, setSummary] = useState(false)
  const [busy, setBusy] = useState(false)
  const set = (changes: Partial<PrintOptions>) => setChosen(old => ({ ...old, ...changes }))

  const [units, setUnits] = useState<PrintSource['units']>()
  useEffect(() => {
    doc.engine.call('userUnits', doc.id).then(setUnits, () => {})
  }, [doc, doc.engine, doc.pages])

  const papers = usePrinter(chosen.printer, velm.printerPapers)
  const isView = choice.kind === 'view'
  const { src, pages, options, sheets } = useMemo(() => {
    const src = docSrc(doc, units)
    const pages = chosenPages(doc, choice, selected)
    const options: PrintOptions = isView
      ? { ...chosen, layout: 'normal', view: choice.view }
      : chosen
    return { src, pages, options, sheets: layoutSheets(src, pages, options, papers) }
  }, [doc, doc.engine, doc.pages, units, selected, choice, chosen, papers])
  const { printer, copies, layout, what, color } = options
  const bind = binder({ options, set })

  const print = async () => {
    setBusy(true)
    await attempt(() => remember(chosen))
    await attempt(async () => {
      const count = await runJob('Preparing pages for the printer', job =>
        printDoc(doc, { ...options, pages, summary, papers }, job)
      )
      close(true)
      app.toast(await sentTo(plural(count, 'sheet'), printer), 'ok')
    }, 'Printing did not work.')
    setBusy(false)
  }
  const printOthers = () => {
    close()
    void app.dialog('print-files')
  }
  const count = paperCount(sheets, options)
  const paper = plural(count, 'sheet')
  const total = `${plural(pages.length, 'page')} on ${paper}`

  return (
    <FormDialog
      title="Print"
      icon="printer"
      size="wide"
      ok={busy ? 'Printing…' : 'Print'}
      disabled={busy || !sheets.length}
      onOk={print}
      onClose={() => close()}
      extra={
        <>
          <Button label="Print other files…" onClick={printOthers} />
          <span class="print-total">{copies > 1 ? `${total} × ${copies}` : total}</span>
        </>
      }
    >
      <div class="print">
        <div class="form">
          <PrinterRow
            withProperties
            printer={printer}
            onChange={name => set({ tray: '', trays: {}, ...rememberedFor(name), printer: name })}
          />
          <TrayRows options={options} set={set} sheets={sheets} />
          <Row label="Copies">
            <NumberField min={1} max={999} whole {...bind('copies')} />
            {copies > 1 && <CheckBox label="Collate" {...bind('collate')} />}
          </Row>
          <PagesRow doc={doc} hasSelection={!!selected} choice={choice} onChange={setChoice} />
          <Row label="Include">
            <Select options={CONTENTS} {...bind('what')} />
            <CheckBox
              label="Comment summary after the pages"
              value={summary}
              onChange={setSummary}
            />
          </Row>
          <LayoutRows
            options={options}
            set={set}
            isFixed={isView}
            tileCount={
              layout === 'poster' && pages.length ? posterSheets(src, pages[0], options, papers) : 0
            }
          />
          <OutputRows options={options} set={set} mostDpi={src.mostDpi} />
        </div>
        <SheetPreview {...{ sheets, what, color }} areSides={count < sheets.length} />
      </div>
    </FormDialog>
  )
}

interface PagesRowProps {
  doc: Doc
  hasSelection: boolean
  choice: PageChoice
  onChange: (choice: PageChoice) => void
}

function PagesRow({ doc, hasSelection, choice, onChange }: PagesRowProps) {
  const set = (changes: Partial<PageChoice>) => onChange({ ...choice, ...changes })
  return (
    <Row label="Pages">
      <Select
        value={choice.kind}
        options={PAGE_CHOICES.filter(([kind]) => kind !== 'sel' || hasSelection)}
        onChange={kind => set({ kind, view: kind === 'view' ? visibleRegion(doc) : null })}
      />
      {choice.kind === 'range' && (
        <PageRangeField
          label="Which pages"
          count={doc.count}
          value={choice.range}
          onChange={range => set({ range })}
        />
      )}
      {!isOnePage(choice) && (
        <span class="print-filter">
          <Select
            label="Odd or even pages"
            value={choice.filter}
            options={FILTERS}
            onChange={filter => set({ filter })}
          />
          <CheckBox label="Reverse" value={choice.reverse} onChange={reverse => set({ reverse })} />
        </span>
      )}
    </Row>
  )
}
