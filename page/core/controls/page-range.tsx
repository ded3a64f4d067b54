// The field by which dialogs ask which pages to work on.
import { useState } from 'preact/hooks'
import type { Doc } from '../document/doc'
import { parseRanges } from '../util'
import { Select, TextField } from './form'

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

/** What a field for page ranges says while `parseRanges` can't read its text. */
export const rangeFault = (text: string, count: number): string | false =>
  !parseRanges(text, count)?.length &&
  (count === 1
    ? 'The only page is 1.'
    : `Type pages from 1 to ${count}, such as 1-2 or 1, ${count}.`)

/** A text box for page ranges. */
export function PageRangeField(props: PageRangeFieldProps) {
  const { count, placeholder = 'for example 1-3, 5, 8-10', ...field } = props
  const wrong = !field.disabled && rangeFault(field.value, count)
  return <TextField {...field} placeholder={placeholder} wrong={wrong} />
}

/** The pages of a `PageChoice`'s value: "all", "cur" or a range. None for a text that is no range. */
export function choicePages(doc: Doc, choice: string): number[] {
  return choice === 'cur' ? [doc.view.page] : (parseRanges(choice, doc.count) ?? [])
}

interface PageChoiceProps {
  doc: Doc
  value: string
  onChange: (choice: string) => void
}

/** All pages, the current one, or those that the user types. */
export function PageChoice({ doc, value, onChange }: PageChoiceProps) {
  const { count, view } = doc
  // The field stays when "all" is typed into it.
  const [isTyped, setTyped] = useState(value !== 'all' && value !== 'cur')
  const options = [
    ['all', count === 1 ? 'The only page' : `All ${count} pages`],
    ['cur', `Current page (${view.page + 1})`],
    ['range', 'Pages…']
  ] as const
  const choose = (kind: string) => {
    setTyped(kind === 'range')
    onChange(kind === 'range' ? `1-${count}` : kind)
  }
  return (
    <>
      <Select value={isTyped ? 'range' : value} options={options} onChange={choose} />
      {isTyped && (
        <PageRangeField count={count} label="Which pages" value={value} onChange={onChange} />
      )}
    </>
  )
}
