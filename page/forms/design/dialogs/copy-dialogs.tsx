// The choices for copying fields: to other pages, or in rows and columns.
import { useState } from 'preact/hooks'
import { NumberField } from '../../../core/controls'
import { FormDialog, Hint, Row } from '../../../core/controls/form'
import { PageRangeField } from '../../../core/controls/page-range'
import type { DialogProps } from '../../../core/dialogs'
import type { Doc } from '../../../core/document/doc'
import { parseRanges } from '../../../core/util'
import type { FieldGrid } from '../../fields/new-fields'

interface CopyPagesProps extends DialogProps<{ pages: number[] }> {
  doc: Doc
  page: number
}

export function CopyPagesDialog({ doc, page, close }: CopyPagesProps) {
  const [text, setText] = useState('all')
  const pages = [...new Set(parseRanges(text, doc.count))].filter(other => other !== page)
  return (
    <FormDialog
      title="Copy fields to other pages"
      icon="copy"
      ok="Copy"
      disabled={!pages.length}
      onOk={() => close({ pages })}
      onClose={() => close()}
    >
      <Hint>
        Puts the selected fields on other pages at the same place. The copies share their values
        with the originals, so a name typed once shows on every page.
      </Hint>
      <Row label="Pages">
        <PageRangeField count={doc.count} value={text} onChange={setText} />
      </Row>
    </FormDialog>
  )
}

export function GridDialog({ close }: DialogProps<FieldGrid>) {
  const [grid, setGrid] = useState({ rows: 3, cols: 1, gapX: 6, gapY: 6 })
  const field = (key: keyof FieldGrid) => ({
    value: grid[key],
    onChange: (value: number) => setGrid(earlier => ({ ...earlier, [key]: value }))
  })
  return (
    <FormDialog
      title="Make copies in a grid"
      icon="copy"
      ok="Make copies"
      disabled={grid.rows * grid.cols < 2}
      onOk={() => close(grid)}
      onClose={() => close()}
    >
      <Hint>
        Repeats the selected field in rows and columns, for tables to fill in. Each copy gets its
        own name (Name_1, Name_2…).
      </Hint>
      <Row label="Rows down">
        <NumberField whole min={1} max={60} {...field('rows')} />
      </Row>
      <Row label="Columns across">
        <NumberField whole min={1} max={20} {...field('cols')} />
      </Row>
      <Row label="Space between">
        <NumberField label="Space across" min={0} max={200} suffix="pt across" {...field('gapX')} />
        <NumberField label="Space down" min={0} max={200} suffix="pt down" {...field('gapY')} />
      </Row>
    </FormDialog>
  )
}
