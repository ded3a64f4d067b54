// The host's own operations as rows of the operation table, with rendering and text extraction.

import { annotBitmaps, renderAnnots } from './annots/annot-rendering'
import type { SaveOptions } from './file/saving'
import type { EngineHost } from './host'
import { pageSource, textWithAnswers } from './layout/page-source'
import { bitmap, encodePage, render, renderInto } from './reading/rendering'
import {
  extractText,
  fileTexts,
  packedPageText,
  pageText,
  search,
  textRange,
  textRects,
  webLinks
} from './reading/text-reading'
import { textTurns } from './reading/text-turns'
import type { OpTable } from './table'
import { registerFont } from './text/fonts'

type Bytes = Uint8Array | ArrayBuffer

/**
 * The satisfies clause checks the rows against OpTable and still keeps their own parameter and
 * result types for callers.
 */
export const engineHostOps = {
  // An omitted password or page limit arrives as undefined, so the host's defaults apply: an empty
  // password and no limit.
  open: (host: EngineHost, id: string, bytes: Bytes, password?: string, firstPages?: number) =>
    host.open(id, bytes, password, firstPages),
  close: (host: EngineHost, id: string) => host.close(id),
  info: (host: EngineHost, id: string) => host.info(id),
  save: (host: EngineHost, id: string, options?: SaveOptions) => host.save(id, options),
  snapshot: (host: EngineHost, id: string) => host.snapshot(id),
  hasSnapshot: (host: EngineHost, id: string, snap: number) => host.hasSnapshot(id, snap),
  restore: (host: EngineHost, id: string, snap: number) => host.restore(id, snap),
  // An empty or omitted password falls back to the one the document already has. Its snapshots and
  // their numbering are kept.
  replace: (host: EngineHost, id: string, bytes: Bytes, password?: string) =>
    host.replace(id, bytes, password),
  dropSnapshot: (host: EngineHost, id: string, snap: number) => host.dropSnapshot(id, snap),
  // Pages count from 0, so page 1 of a one-page document fails with "There is no page 2."
  toPdf: (host: EngineHost, id: string, page: number, x: number, y: number) =>
    host.toPdf(id, page, x, y),
  // This uses peek because st, outside a reading, closes the form environment and forgets the
  // current file version, so that the next snapshot would have to write the file anew.
  checkNextObjects: (host: EngineHost, id: string) => host.peek(id).loaded.checkNext(),
  registerFont,
  render,
  renderInto,
  renderAnnots,
  bitmap,
  annotBitmaps,
  encodePage,
  packedPageText,
  pageText,
  extractText,
  fileTexts,
  search,
  textRects,
  textRange,
  textTurns,
  webLinks,
  pageSource,
  textWithAnswers
} satisfies OpTable
