// Single entries of an annotation, found by its name.

import type { EngineHost } from '../host'
import { withAnnot } from './annotations'

export function getAnnotString(
  host: EngineHost,
  id: string,
  page: number,
  annot: string,
  key: string
): string {
  return withAnnot(host, id, page, annot, ptr => host.e.getAnnotString(ptr, key)) ?? ''
}

export function setAnnotString(
  host: EngineHost,
  id: string,
  page: number,
  annot: string,
  key: string,
  text: string
): boolean {
  return withAnnot(host, id, page, annot, ptr => host.e.setAnnotString(ptr, key, text)) ?? false
}

export function setAnnotFlags(
  host: EngineHost,
  id: string,
  page: number,
  annot: string,
  flags: number
): boolean {
  return withAnnot(host, id, page, annot, ptr => host.m.FPDFAnnot_SetFlags(ptr, flags)) ?? false
}
