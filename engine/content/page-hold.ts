// Pages that stay loaded while some of their objects are hidden. What is hidden is no part of the file.

import type { OpenDocument } from '../open-document'
import type { CachedPage } from '../pages/page-cache'
import { objectsOf, resetTextPage } from './loaded-page'

/** Keeps the page loaded until `releaseHold`. */
export function holdPage(doc: OpenDocument, page: number): CachedPage {
  const { heldPages } = doc.forReading()
  const ctx = heldPages.get(page) ?? doc.forReading().pageCache.acquire(page)
  heldPages.set(page, ctx)
  return ctx
}

/** Shows every hidden object of the page again and lets the page go. */
export function releaseHold(doc: OpenDocument, page: number): void {
  const { engine, heldPages } = doc
  const ctx = heldPages.get(page)
  if (!ctx) return
  for (const object of objectsOf(engine, ctx)) engine.m.FPDFPageObj_SetIsActive(object, true)
  resetTextPage(engine, ctx)
  heldPages.delete(page)
  ctx.release()
}
