// What PDFium neither mends nor survives in a file, mended before it opens it.
import type { FileVersion } from './file-version'
import { nodesWithoutCircles } from './number-tree-repair'
import { misplacedObjects } from './offset-repair'
import { openSaved } from './saved-file'

/** The file plus an incremental update with the mended objects; null when there are none. */
export function mendedFile(damaged: FileVersion, password: string): FileVersion | null {
  const file = openSaved(damaged, password)
  const objects = misplacedObjects(file)
  const labels = file.dict(file.trailer.get('Root')).get('PageLabels')
  for (const [num, node] of nodesWithoutCircles(file, labels)) objects.set(num, node)
  return objects.size ? file.updatedWith(objects) : null
}
