// New PDFs that are made of a document's pages.
import { dictionary, EditedFile } from '../file/edited-file'
import { setPages } from '../file/page-tree'
import { type PdfValue, Ref, toBytes } from '../file/pdf-syntax'
import { writeObjects } from '../file/saved-file'
import type { EngineHost } from '../host'

/** What a new PDF keeps of how the document as a whole is shown and read. */
const KEPT = ['ViewerPreferences', 'Lang']

/** The second line tells other programs that the file isn't text. */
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
    if (from.catalog.has(key)) root.set(key, whole(from, from.catalog.get(key)!))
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

/** A value with everything in it, and no references. */
function whole(file: EditedFile, value: PdfValue, depth = 0): PdfValue {
  const found = depth < 10 ? (file.resolve(value) ?? 'null') : 'null'
  if (Array.isArray(found)) return found.map(item => whole(file, item, depth + 1))
  if (!(found instanceof Map)) return found
  return new Map(Array.from(found, ([key, item]) => [key, whole(file, item, depth + 1)]))
}
