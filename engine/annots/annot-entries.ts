// Single entries of an annotation, found by its name.

import type { EngineHost } from '../host'
import { withAnnot } from './annotations'
import { setAnnotText } from './open-annot'

export function getAnnotString(
  host: EngineHost,
  id: string,
  page: number,
  annot: string,
  key: string
): string {
  // An entry that yields no text and an annotation that yields nothing both become an empty
  // string.
  return withAnnot(host, id, page, annot, open => open.text(key)) ?? ''
}

export function setAnnotString(
  host: EngineHost,
  id: string,
  page: number,
  annot: string,
  key: string,
  text: string
): boolean {
  // False also stands for an annotation that `withAnnot` has no result for.
  return withAnnot(host, id, page, annot, ({ ptr }) => setAnnotText(host, ptr, key, text)) ?? false
}

export function setAnnotFlags(
  host: EngineHost,
  id: string,
  page: number,
  annot: string,
  flags: number
): boolean {
  // `flags` takes the place of the whole bit set, so bits that should stay have to be passed
  // along.
  return (
    withAnnot(host, id, page, annot, ({ ptr }) => host.m.FPDFAnnot_SetFlags(ptr, flags)) ?? false
  )
}
