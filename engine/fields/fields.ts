// The widgets of a document's fields, as records like those of other annotations.
import { readFields } from '../annots/annotations'
import type { OpenDocument } from '../open-document'
import type { FieldWidget } from '../types'

/** Slow in a large form; `fieldAnswers` has names and values alone. */
export function fields(doc: OpenDocument): FieldWidget[] {
  return readFields(doc, [...doc.forReading().pages.keys()])
}

export function pageFields(doc: OpenDocument, page: number): FieldWidget[] {
  return readFields(doc, [page])
}
