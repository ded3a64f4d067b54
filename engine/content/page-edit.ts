// Entry points for reading a page's content, changing it and adding to it. The content stream is
// written once, when the change is complete.

import type { EngineHost } from '../host'
import type { PageContext } from '../layer'
import { withTempDoc } from '../temp-doc'
import type { Placement } from './content-types'
import { ContentWriter, waitingWriter } from './content-writer'
import { dropSpoilt, type LoadedPage } from './loaded-page'
import type { Inserter } from './placing'

/** Runs `use` on the page that is held for editing, or else on one from the page cache. */
export function withPage<T>(
  host: EngineHost,
  id: string,
  page: number,
  use: (ctx: PageContext) => T
): T {
  host.page(id, page)
  if (waitingWriter(host, id)?.hasChanged(page)) host.st(id)
  const state = host.peek(id)
  const { settle } = state
  let borrowed: PageContext | undefined
  // Pending changes to other pages stay pending: applying them would reload the page that is in
  // use.
  state.settle = undefined
  try {
    const held = state.hold.get(page)
    if (held) return use(held)
    return host.e.cache.getContext(id)!.borrowPage(page, ctx => use((borrowed = ctx)))
  } finally {
    if (borrowed) dropSpoilt(borrowed)
    state.settle ??= settle
  }
}

/** Changes a page's objects and writes its content. A failed change leaves no trace. */
export function editPage<T>(
  host: EngineHost,
  id: string,
  page: number,
  edit: (page: LoadedPage) => T
): T {
  host.page(id, page)
  if (waitingWriter(host, id)?.hasAdditions(page)) host.st(id)
  const writer = writerFor(host, id)
  const shown = writer.hasChanged(page)
    ? undefined
    : withPage(host, id, page, ctx => host.m.FPDFPage_CountObjects(ctx.pagePtr))
  const done = writer.edit(page, edit, shown)
  if (done) return done.result
  // PDFium and our parser disagree about this page: let PDFium rewrite the file, then try again.
  host.reload(
    id,
    withTempDoc(host, host.version(id), host.peek(id).pw, ptr => host.write(ptr))
  )
  return writerFor(host, id).edit(page, edit)!.result
}

/** Draws something new on a page: over its content, or under it when the placement says so. */
export function addToPage<T>(
  host: EngineHost,
  id: string,
  page: number,
  placement: Placement,
  draw: (inserter: Inserter) => T
): T {
  host.page(id, page)
  return writerFor(host, id).add(page, placement, draw)
}

export function writerFor(host: EngineHost, id: string): ContentWriter {
  return waitingWriter(host, id) ?? ContentWriter.start(host, id)
}
