// New PDFs that are made of a document's pages.
import { dictionary, EditedFile } from '../file/edited-file'
import { setPages } from '../file/page-tree'
import { type PdfValue, Ref, toBytes } from '../file/pdf-syntax'
import { writeObjects } from '../file/saved-file'
import type { EngineHost } from '../host'

/** The catalog entries that a new PDF takes over. */
const KEPT = ['ViewerPreferences', 'Lang']

/** The comment with high bytes marks the file as binary (ISO 32000-1, 7.5.2). */
const HEADER = toBytes('%PDF-1.7\n%\xe2\xe3\xcf\xd3')

const EMPTY = writeObjects(
  HEADER,
  new Map([
    [1, { value: dictionary({ Type: '/Catalog', Pages: new Ref(2) }) }],
    [2, { value: dictionary({ Type: '/Pages', Count: '0', Kids: [] }) }]
  ]),
  dictionary({ Root: new Ref(1), Size: '3' })
)

/** A PDF of the pages that `fill` puts into the empty one that it gets. */
export function newPdf(
  host: EngineHost,
  from: EditedFile,
  fill: (to: EditedFile) => Ref[]
): Uint8Array<ArrayBuffer> {
  const to = new EditedFile(host, EMPTY)
  const root = new Map(to.dict(new Ref(1)))
  for (const key of KEPT)
    if (from.catalog.has(key)) root.set(key, inlined(from, from.catalog.get(key)!))
  to.set(1, root)
  setPages(to, fill(to))
  const id = `<${crypto.randomUUID().replaceAll('-', '')}>`
  const size = String(Math.max(...to.changed.keys()) + 1)
  return writeObjects(
    HEADER,
    to.changed,
    dictionary({ Root: new Ref(1), Size: size, ID: [id, id] })
  )
}

/** The value with every indirect reference replaced by the object itself. */
function inlined(file: EditedFile, value: PdfValue, depth = 0): PdfValue {
  const found = depth < 10 ? (file.resolve(value) ?? 'null') : 'null'
  if (Array.isArray(found)) return found.map(item => inlined(file, item, depth + 1))
  if (!(found instanceof Map)) return found
  return new Map(Array.from(found, ([key, item]) => [key, inlined(file, item, depth + 1)]))
}
