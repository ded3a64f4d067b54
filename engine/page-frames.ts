// Writing how pages are framed: their turn and their boxes.
import type { EngineHost } from './host'
import type { PageContext } from './layer'
import { SavedFile, type SavedObject } from './saved-file'
import type { PageBox } from './types'

const SETTERS = {
  MediaBox: 'FPDFPage_SetMediaBox',
  CropBox: 'FPDFPage_SetCropBox',
  BleedBox: 'FPDFPage_SetBleedBox',
  TrimBox: 'FPDFPage_SetTrimBox',
  ArtBox: 'FPDFPage_SetArtBox'
} as const

/** What changes of a page's frame, by the names that the file has for it. */
export type Frame = { -readonly [Box in keyof typeof SETTERS]?: PageBox } & {
  /** Clockwise quarter turns, 0 to 3. */
  turns?: number
}

/** PDFium reads a page's whole content to change its frame; from this many pages on that takes long. */
const MANY = 200

/** Changes the frames of pages, which must exist, and reads the pages again. */
export function setFrames(host: EngineHost, id: string, frames: Map<number, Frame>): void {
  const { current } = host.peek(id)
  if (current && frames.size >= MANY && !host.signedCount(host.e.cache.getContext(id)!.docPtr)) {
    host.reload(id, withFrames(host, id, new SavedFile(current), frames))
    return
  }
  const ctx = host.ctx(id)
  for (const [page, frame] of frames) ctx.borrowPage(page, loaded => setFrame(host, loaded, frame))
  host.pagesChanged(id)
}

export function setFrame(
  { m }: EngineHost,
  { pagePtr }: PageContext,
  { turns, ...boxes }: Frame
): void {
  if (turns !== undefined) m.FPDFPage_SetRotation(pagePtr, turns)
  for (const [name, { left, bottom, right, top }] of Object.entries(boxes))
    m[SETTERS[name as keyof typeof SETTERS]](pagePtr, left, bottom, right, top)
}

function withFrames(
  host: EngineHost,
  id: string,
  file: SavedFile,
  frames: Map<number, Frame>
): Uint8Array<ArrayBuffer> {
  const changed = new Map<number, SavedObject>()
  for (const [page, { turns, ...boxes }] of frames) {
    const num = host.page(id, page).objectNumber!
    const value = file.object(num)?.value
    if (!(value instanceof Map)) throw new Error('Vellumora could not change the page.')
    const dict = new Map(value)
    if (turns !== undefined) dict.set('Rotate', String(turns * 90))
    for (const [name, { left, bottom, right, top }] of Object.entries(boxes))
      dict.set(name, [left, bottom, right, top].map(number))
    changed.set(num, { value: dict })
  }
  return file.with(changed)
}

/** PDF knows no exponents. */
const number = (value: number) => String(Number(value.toFixed(4)))
