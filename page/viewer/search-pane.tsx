// The side pane that lists every place where the words stand.
import type { Doc } from '../core/doc'

export function SearchPane(_props: { doc: Doc }) {
  return null
}
