// The widgets of a document's fields, as records like those of other annotations.
import { readFields } from '../annots/annotations'
import type { EngineHost } from '../host'
import type { FieldWidget } from '../types'

/** Slow in a large form; `fieldAnswers` has names and values alone. */
export function fields(host: EngineHost, id: string): FieldWidget[] {
  return readFields(
    host,
    id,
    host.doc(id).pages.map(page => page.index)
  )
}

export function pageFields(host: EngineHost, id: string, page: number): FieldWidget[] {
  return readFields(host, id, [page])
}
