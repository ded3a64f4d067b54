// Finding words in a document, page by page, and moving from hit to hit.
import type { LinkTarget } from '../../engine/types'
import type { Doc } from '../core/doc'

/** Where else to look for the words. */
export interface SearchPlaces {
  comments: boolean
  bookmarks: boolean
  fields: boolean
  attachments: boolean
  allDocs: boolean
}

export interface PlaceHit {
  doc: Doc
  kind: 'comment' | 'bookmark' | 'field' | 'attachment' | 'doc'
  page: number
  label: string
  context: string
  id?: string
  target?: LinkTarget
  count?: number
}

export async function runSearch(_doc: Doc, _query: string, _flags = 0, _jump = true) {}
export function show(_doc: Doc): void {}
export function nextHit(_doc: Doc, _step: number): void {}
export function clearSearch(_doc: Doc): void {}
