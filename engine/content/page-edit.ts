// Entry points for reading a page's content, changing it and adding to it. The content stream is
// written once, when the change is complete.

import type { EngineHost } from '../host'
import type { PageContext } from '../layer'
import { withTempDoc } from '../temp-doc'
import type { Placement } from './content-types'
import { ContentWriter, waitingWriter } from './content-writer'
import { type LoadedPage, resetTextPage, writeContent } from './loaded-page'
import { Inserter } from './placing'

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
  // Pending changes to other pages stay pending: applying them would reload the page that is in
  // use.
  state.settle = undefined
  try {
    const held = state.hold.get(page)
    return held ? use(held) : host.e.cache.getContext(id)!.borrowPage(page, use)
  } finally {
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
  if (writer) {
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
    return writerFor(host, id)!.edit(page, edit)!.result
  }
  return withPage(host, id, page, ctx => {
    try {
      const result = edit(ctx)
      writeContent(host, ctx)
      resetTextPage(host, ctx)
      return result
    } catch (error) {
      // The next change would write what this one left half done: let the page be read again.
      if (!host.peek(id).hold.has(page)) ctx.disposeImmediate()
      throw error
    }
  })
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
  const writer = writerFor(host, id)
  return writer
    ? writer.add(page, placement, draw)
    : editPage(host, id, page, loaded => draw(new Inserter(host, loaded, placement)))
}

/** `ContentWriter` needs room for two copies of the file in the WebAssembly heap. */
const MAX_FILE = 500_000_000

/** The document's content writer; null for a file so large that PDFium has to edit it in place. */
export function writerFor(host: EngineHost, id: string): ContentWriter | null {
  const waiting = waitingWriter(host, id)
  if (waiting) return waiting
  return host.peek(id).size > MAX_FILE ? null : ContentWriter.start(host, id)
}
