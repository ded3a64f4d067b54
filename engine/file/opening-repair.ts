// What PDFium neither mends nor survives in a file, mended before it opens it.
import { nodesWithoutCircles } from './number-tree-repair'
import { misplacedObjects } from './offset-repair'
import { SavedFile } from './saved-file'

/** The file plus an incremental update with the mended objects; null when there are none. */
export function mendedFile(bytes: Uint8Array, password: string): Uint8Array<ArrayBuffer> | null {
  const file = new SavedFile(bytes, password)
  const objects = misplacedObjects(file)
  const labels = file.dict(file.trailer.get('Root')).get('PageLabels')
  for (const [num, node] of nodesWithoutCircles(file, labels)) objects.set(num, node)
  return objects.size ? file.with(objects) : null
}
