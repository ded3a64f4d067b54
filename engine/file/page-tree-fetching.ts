// The page tree of a large file that is still on its way from the disk.
import { type PdfValue, Ref } from './pdf-syntax'
import type { SavedFile } from './saved-file'

/** Most nodes are shorter. */
const NODE_BYTES = 512

/** Has the objects of each level fetched together. PDFium would ask for one page after the other. */
export function fetchPageTree(file: SavedFile): void {
  const { arriving } = file.bytes
  if (!arriving || arriving.isWhole) return
  const seen = new Set<number>()
  const isNew = (value: PdfValue | undefined): value is Ref =>
    value instanceof Ref && !seen.has(value.num) && !!seen.add(value.num)
  const offsetOf = ({ num }: Ref): number[] => {
    const entry = file.entryOf(num)
    const place = entry && 'stream' in entry ? file.entryOf(entry.stream) : entry
    return place && 'at' in place ? [place.at] : []
  }
  let nodes = [file.dict(file.trailer.get('Root')).get('Pages')].filter(isNew)
  while (nodes.length) {
    arriving.needEach(nodes.flatMap(offsetOf).map(at => [at, at + NODE_BYTES]))
    nodes = nodes.flatMap(node => file.list(file.dict(node).get('Kids')).filter(isNew))
  }
}
