// Named destinations (ISO 32000-1, 12.3.2.3).
import type { EngineHost } from '../host'
import type { NamedDest } from '../types'

const MAX_DESTINATIONS = 10_000
const MAX_NAME_BYTES = 4096

/** By PDFium's fit type (FitH, FitR, FitBH): the index of the top among its parameters. */
const TOPS: Record<number, number> = { 3: 0, 5: 3, 7: 0 }

export function namedDests(host: EngineHost, id: string): NamedDest[] {
  const { m, mem } = host
  const docPtr = host.docPtr(id)
  const count = Math.min(MAX_DESTINATIONS, m.FPDF_CountNamedDests(docPtr))
  const destinations: NamedDest[] = []
  mem.with(MAX_NAME_BYTES + 4, ptr => {
    const sizePtr = ptr + MAX_NAME_BYTES
    for (let index = 0; index < count; index++) {
      m.pdfium.HEAP32[sizePtr >> 2] = MAX_NAME_BYTES
      const dest = m.FPDF_GetNamedDest(docPtr, index, ptr, sizePtr)
      const name = dest && mem.i32(sizePtr) > 2 ? m.pdfium.UTF16ToString(ptr) : ''
      const page = name ? m.FPDFDest_GetDestPageIndex(docPtr, dest) : -1
      // A destination's page may have been deleted.
      if (page >= 0) destinations.push({ name, page, y: topOf(host, dest) })
    }
  })
  const { compare } = new Intl.Collator()
  return destinations.sort((a, b) => compare(a.name, b.name))
}

function topOf({ m, mem }: EngineHost, dest: number): number | null {
  return mem.with(40, ptr => {
    const [hasX, hasY, hasZoom, x, y, zoom] = [0, 4, 8, 12, 16, 20].map(offset => ptr + offset)
    if (m.FPDFDest_GetLocationInPage(dest, hasX, hasY, hasZoom, x, y, zoom))
      return mem.i32(hasY) ? mem.f32(y) : null
    // The count of numbers, then room for four.
    const top = TOPS[m.FPDFDest_GetView(dest, ptr, ptr + 4)]
    return top !== undefined && mem.u32(ptr) > top ? mem.f32(ptr + 4, top) : null
  })
}
