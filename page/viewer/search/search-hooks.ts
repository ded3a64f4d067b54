// What features do with all the hits of a search.
import type { Doc } from '../../core/document/doc'

export const searchHooks: {
  redactAll?: (doc: Doc) => unknown
  highlightAll?: (doc: Doc) => unknown
} = {}
