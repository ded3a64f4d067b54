// The tree that a file keeps its pages in. Inner nodes may state the size, turn and resources of all
// pages below them, which PDFium forgets when it moves a page to another place of the tree.
import type { DocState, EngineHost } from './host'
import { type PdfDict, type PdfValue, Ref } from './pdf-syntax'
import { SavedFile, type SavedObject } from './saved-file'

const INHERITED = ['Resources', 'MediaBox', 'CropBox', 'Rotate']

/** Documents whose pages are known to state everything themselves. */
const independent = new WeakSet<DocState>()

/** Lets every page state for itself what it has inherited, so that it can stand anywhere. */
export function makePagesIndependent(host: EngineHost, id: string): void {
  if (independent.has(host.peek(id))) return
  const file = new SavedFile(host.written(id))
  const changed = passDown(file)
  if (changed.size) host.reload(id, file.with(changed))
  independent.add(host.peek(id))
}

/** The pages and nodes that change when nothing is left to inherit. */
function passDown(file: SavedFile): Map<number, SavedObject> {
  const changed = new Map<number, SavedObject>()
  const seen = new Set<number>()
  let next = Number(file.trailer.get('Size'))
  const visit = (ref: PdfValue | undefined, inherited: PdfDict) => {
    if (!(ref instanceof Ref) || seen.has(ref.num)) return
    seen.add(ref.num)
    const node = file.object(ref.num)?.value
    if (!(node instanceof Map)) return
    const own = new Map(node)
    const kids = file.resolve(node.get('Kids'))
    if (!Array.isArray(kids)) {
      for (const [key, value] of inherited) if (!own.has(key)) own.set(key, value)
      if (own.size !== node.size) changed.set(ref.num, { value: own })
      return
    }
    const passed = new Map(inherited)
    for (const key of INHERITED) {
      const value = own.get(key)
      if (value === undefined) continue
      own.delete(key)
      if (value instanceof Ref || key !== 'Resources') passed.set(key, value)
      else {
        // Pages share what they shared before.
        changed.set(next, { value })
        passed.set(key, new Ref(next++))
      }
    }
    if (own.size !== node.size) changed.set(ref.num, { value: own })
    for (const kid of kids) visit(kid, passed)
  }
  const catalog = file.resolve(file.trailer.get('Root'))
  if (catalog instanceof Map) visit(catalog.get('Pages'), new Map())
  return changed
}
