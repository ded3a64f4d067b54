// Entry points for reading a page's content, changing it and adding to it. The content stream is
// written once, when the change is complete.

import type { OpenDocument } from '../open-document'
import type { CachedPage } from '../pages/page-cache'
import { withTempDoc } from '../temp-doc'
import type { Placement } from './content-types'
import { ContentWriter, waitingWriter } from './content-writer'
import { dropSpoilt, type LoadedPage } from './loaded-page'
import type { Inserter } from './placing'

/** Runs `use` on the page that is held for editing, or else on one from the page cache. */
export function withPage<T>(doc: OpenDocument, page: number, use: (ctx: CachedPage) => T): T {
  doc.page(page)
  if (waitingWriter(doc)?.hasChanged(page)) doc.forReading()
  let borrowed: CachedPage | undefined
  try {
    return doc.holdingBack(() => {
      const held = doc.heldPages.get(page)
      if (held) return use(held)
      return doc.pageCache.borrow(page, ctx => use((borrowed = ctx)))
    })
  } finally {
    if (borrowed) dropSpoilt(borrowed)
  }
}

/** Changes a page's objects and writes its content. A failed change leaves no trace. */
export function editPage<T>(doc: OpenDocument, page: number, edit: (page: LoadedPage) => T): T {
  const { engine } = doc
  doc.page(page)
  if (waitingWriter(doc)?.hasAdditions(page)) doc.forReading()
  const writer = writerFor(doc)
  const shown = writer.hasChanged(page)
    ? undefined
    : withPage(doc, page, ctx => engine.m.FPDFPage_CountObjects(ctx.pagePtr))
  const done = writer.edit(page, edit, shown)
  if (done) return done.result
  // PDFium and our parser disagree about this page: let PDFium rewrite the file, then try again.
  doc.reload(withTempDoc(engine, doc.version(), doc.password, ptr => engine.write(ptr)))
  return writerFor(doc).edit(page, edit)!.result
}

/** Draws something new on a page: over its content, or under it when the placement says so. */
export function addToPage<T>(
  doc: OpenDocument,
  page: number,
  placement: Placement,
  draw: (inserter: Inserter) => T
): T {
  doc.page(page)
  return writerFor(doc).add(page, placement, draw)
}

export function writerFor(doc: OpenDocument): ContentWriter {
  return waitingWriter(doc) ?? ContentWriter.start(doc)
}
