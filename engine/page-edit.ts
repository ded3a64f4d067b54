// The way to a page's own content: reading it, changing it and adding to it. Changes are written once,
// when the change is complete.
import type { Placement } from './content-types'
import { ContentWriter, waitingWriter } from './content-writer'
import type { EngineHost } from './host'
import type { PageContext } from './layer'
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
  const held = host.st(id).hold.get(page)
  return held ? use(held) : host.ctx(id).borrowPage(page, use)
}

/**
 * Changes a page's objects and writes its content. A failed change leaves no trace. The `source` page,
 * if one is given, is loaded beside it, in the same PDFium document.
 */
export function editPage<T>(
  host: EngineHost,
  id: string,
  page: number,
  edit: (page: LoadedPage, source: LoadedPage) => T,
  source = page
): T {
  host.page(id, page)
  host.page(id, source)
  // A page that changes waiting for their place have touched must be read again first.
  if ([page, source].some(one => waitingWriter(host, id)?.hasChanged(one))) host.st(id)
  const writer = host.peek(id).hold.has(page) ? null : writerFor(host, id)
  if (writer) return writer.edit(page, source, edit)
  return withPage(host, id, page, ctx => {
    const change = (beside: LoadedPage) => {
      try {
        return edit(ctx, beside)
      } catch (error) {
        // The next change would write what this one left half done: let the page be read again.
        if (!host.st(id).hold.has(page)) ctx.disposeImmediate()
        throw error
      }
    }
    const result = source === page ? change(ctx) : withPage(host, id, source, change)
    writeContent(host, ctx)
    resetTextPage(host, ctx)
    return result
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

/** In larger files, writing one page anew costs less than another copy of the file. */
const MAX_FILE = 200_000_000

/**
 * Whether PDFium has to change the document in its place: what it encrypts, and signed files, which keep
 * their first version in front.
 */
export function isChangedInPlace(host: EngineHost, id: string): boolean {
  const { docPtr } = host.e.cache.getContext(id)!
  const { size } = host.peek(id)
  return size > MAX_FILE || !!host.m.EPDF_IsEncrypted(docPtr) || host.signedCount(docPtr) > 0
}

function writerFor(host: EngineHost, id: string): ContentWriter | null {
  const waiting = waitingWriter(host, id)
  if (waiting) return waiting
  return isChangedInPlace(host, id) ? null : ContentWriter.start(host, id)
}
