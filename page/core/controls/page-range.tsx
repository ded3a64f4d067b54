// Fields by which dialogs ask which pages to work on.
import { useState } from 'preact/hooks'
import type { Doc } from '../document/doc'
import { allPages, selectedPages } from '../document/page-selection'
import { parseRanges, rangesText } from '../util'
import { Row, Select, TextField } from './form'

interface PageRangeFieldProps {
  /** How many pages the text may speak of. */
  count: number
  value: string
  onChange: (text: string) => void
  label?: string
  placeholder?: string
  title?: string
  disabled?: boolean
}

/** A text box for page ranges; its border is red while `parseRanges` can't read the text. */
export function PageRangeField(props: PageRangeFieldProps) {
  const { count, label = 'Pages', placeholder = 'for example 1-3, 5, 8-10', ...field } = props
  const wrong = !field.disabled && !parseRanges(field.value, count)?.length
  return <TextField {...field} label={label} placeholder={placeholder} wrong={wrong} />
}

type PageChoice = 'all' | 'current' | 'selected' | 'range'

/**
 * The row "Pages" of a form: all, the current one, the selected ones or a range. `pages` is in ascending
 * order, and null while the range can't be read. Several selected pages are the first choice.
 */
export function usePageChoice(doc: Doc, otherwise: 'all' | 'current' = 'all') {
  const selected = selectedPages(doc)
  const [choice, setChoice] = useState<PageChoice>(selected.length > 1 ? 'selected' : otherwise)
  const [text, setText] = useState(rangesText(selected.length ? selected : [doc.view.page]))
  const options: [PageChoice, string][] = [
    ['all', 'All pages'],
    ['current', `This page (${doc.view.page + 1})`],
    ['range', 'These pages:']
  ]
  if (selected.length > 1) options.splice(2, 0, ['selected', `${selected.length} selected pages`])
  const typed = [...new Set(parseRanges(text, doc.count))].sort((a, b) => a - b)
  const pages = { all: allPages(doc), current: [doc.view.page], selected, range: typed }[choice]
  const row = (
    <Row label="Pages">
      <Select label="Which pages" value={choice} options={options} onChange={setChoice} />
      {choice === 'range' && <PageRangeField count={doc.count} value={text} onChange={setText} />}
    </Row>
  )
  return { pages: pages.length ? pages : null, row }
}
