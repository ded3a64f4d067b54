// The field by which dialogs ask which pages to work on.
import { parseRanges } from '../util'
import { TextField } from './form'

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
