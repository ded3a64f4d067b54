// Pages of pictures whose text nobody has recognized yet.
import type { Doc } from '../../core/document/doc'

export async function scannedPages(
  doc: Doc,
  pages: number[],
  signal: AbortSignal
): Promise<number[]> {
  const scans: number[] = []
  for (const page of pages.filter(page => doc.canDraw(page))) {
    signal.throwIfAborted()
    const { chars, images } = await doc.engine.call('needsOcr', doc.id, page)
    if (!chars && images) scans.push(page)
  }
  return scans
}
