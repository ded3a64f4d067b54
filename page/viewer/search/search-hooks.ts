// What features do with all the hits of a search.
import type { Doc } from '../../core/document/doc'
import { hook } from '../../core/hook'

export const redactHits = hook<(doc: Doc) => unknown>('redactHits')
export const highlightHits = hook<(doc: Doc) => unknown>('highlightHits')
