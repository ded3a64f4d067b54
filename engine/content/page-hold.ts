// Pages that stay loaded while some of their objects are hidden. What is hidden is no part of the file.
import type { EngineHost } from '../host'
import type { PageContext } from '../layer'
import { objectsOf, resetTextPage } from './loaded-page'

/** Keeps the page loaded until `releaseHold`. */
export function holdPage(host: EngineHost, id: string, page: number): PageContext {
  const { hold } = host.st(id)
  const ctx = hold.get(page) ?? host.ctx(id).acquirePage(page)
  hold.set(page, ctx)
  return ctx
}

/** Shows every hidden object of the page again and lets the page go. */
export function releaseHold(host: EngineHost, id: string, page: number): void {
  const { hold } = host.peek(id)
  const ctx = hold.get(page)
  if (!ctx) return
  for (const object of objectsOf(host, ctx)) host.m.FPDFPageObj_SetIsActive(object, true)
  resetTextPage(host, ctx)
  hold.delete(page)
  ctx.release()
}
