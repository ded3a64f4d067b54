// Mending a page tree whose /Kids or /Count promise pages that the file doesn't have.
import type { FileVersion } from './file-version'
import { type PdfValue, Ref } from './pdf-syntax'
import type { SavedFile, SavedObject } from './saved-file'

/** The file plus an incremental update that lists and counts only the pages that are there. */
export function withoutMissingPages(file: SavedFile): FileVersion {
  const changed = new Map<number, SavedObject>()
  const seen = new Set<number>()
  const countPages = (node: PdfValue | undefined): number => {
    const dict = file.dict(node)
    if (!dict.has('Kids')) return dict.size && (dict.get('Type') ?? '/Page') === '/Page' ? 1 : 0
    if (!(node instanceof Ref) || seen.has(node.num)) return 0
    seen.add(node.num)
    const listed = file.list(dict.get('Kids'))
    const counts = listed.map(countPages)
    const kids = listed.filter((_, i) => counts[i] > 0)
    const count = counts.reduce((sum, pages) => sum + pages, 0)
    if (kids.length < listed.length || count !== Number(file.resolve(dict.get('Count'))))
      changed.set(node.num, { value: new Map(dict).set('Kids', kids).set('Count', String(count)) })
    return count
  }
  countPages(file.dict(file.trailer.get('Root')).get('Pages'))
  return file.updatedWith(changed)
}
