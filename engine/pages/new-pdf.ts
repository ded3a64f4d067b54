// New PDFs that are made of a document's pages.

import { joinPieces, type Piece } from '../../common/pieces'
import { dictionary, EditedFile } from '../file/edited-file'
import { isPackable, OBJECTS_PER_STREAM, objectStream } from '../file/full-save'
import { setPages } from '../file/page-tree'
import { mapValue, type PdfDict, type PdfValue, Ref, toBytes, writeValue } from '../file/pdf-syntax'
import { type SavedObject, writeObjects } from '../file/saved-file'
import { FileBuilder } from '../file/xref-writer'
import type { PdfEngine } from '../pdf-engine'

/** The catalog entries that a new PDF takes over. */
const KEPT = ['ViewerPreferences', 'Lang']

/** The comment with high bytes marks the file as binary (ISO 32000-1, 7.5.2). */
const HEADER = toBytes('%PDF-1.7\n%\xe2\xe3\xcf\xd3')

/** The catalog's number, which every reader looks for first. */
const ROOT = 1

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
  engine: PdfEngine,
  from: EditedFile,
  fill: (to: EditedFile) => Ref[]
): Uint8Array<ArrayBuffer> {
  return joinPieces(newPdfInPieces(engine, from, fill))
}

export function newPdfInPieces(
  engine: PdfEngine,
  from: EditedFile,
  fill: (to: EditedFile) => Ref[]
): Piece[] {
  const to = emptyPdf(engine, from)
  return writeNewPdf(to, fill(to), from.isPacked)
}

/** Writes an `emptyPdf` that has been given these pages. */
export function writeNewPdf(to: EditedFile, pages: Ref[], isPacked = true): Piece[] {
  setPages(to, pages)
  return write(to.changed, dictionary({ Root: new Ref(1) }), isPacked)
}

/** A file without pages, to put objects into. */
export function emptyFile(engine: PdfEngine): EditedFile {
  return new EditedFile(engine, EMPTY)
}

/** A PDF without pages that is shown and read like `from`. */
export function emptyPdf(engine: PdfEngine, from: EditedFile): EditedFile {
  const to = emptyFile(engine)
  const root = new Map(to.dict(new Ref(1)))
  for (const key of KEPT)
    if (from.catalog.has(key)) root.set(key, inlined(from, from.catalog.get(key)!))
  to.set(1, root)
  return to
}

/** A new file of what the catalog and the information dictionary lead to, numbered without gaps. */
export function writeReachable(file: EditedFile, info?: PdfValue): Uint8Array<ArrayBuffer> {
  const numbers = new Map<number, Ref>()
  const renumbered = (value: PdfValue) =>
    mapValue(value, part => {
      if (!(part instanceof Ref)) return part
      if (!numbers.has(part.num)) numbers.set(part.num, new Ref(numbers.size + 1))
      return numbers.get(part.num)!
    })
  const trailer = dictionary({ Root: renumbered(file.trailer.get('Root')!) })
  if (info instanceof Ref) trailer.set('Info', renumbered(info))
  const objects = new Map<number, SavedObject>()
  // The loop also reaches the numbers that it adds.
  for (const [num, ref] of numbers) {
    const { value = 'null', data } = file.object(num) ?? {}
    const own = data && value instanceof Map ? new Map(value).set('Length', '0') : value
    objects.set(ref.num, { value: renumbered(own), data })
  }
  return joinPieces(write(objects, trailer))
}

/** Beside fonts and pictures of so many times their size, plain objects aren't worth the time that packing takes. */
const MUCH_LARGER = 8

/**
 * Packed into object streams if the document itself is saved so, and if that makes the file notably smaller. The
 * objects must be numbered from 1, without gaps.
 */
function write(objects: Map<number, SavedObject>, trailer: PdfDict, isPacked = true): Piece[] {
  const out = new FileBuilder(HEADER)
  const loose = new Map<number, SavedObject>()
  let looseSize = 0
  for (const [num, object] of objects)
    if (num === ROOT || object.data || !isPackable(object)) out.addObject(num, object)
    else {
      const value = writeValue(object.value)
      looseSize += value.length
      loose.set(num, { value })
    }
  const packs = isPacked && looseSize * MUCH_LARGER > out.size
  if (!packs) for (const [num, object] of loose) out.addObject(num, object)
  let size = objects.size + 1
  for (let from = 0; packs && from < loose.size; from += OBJECTS_PER_STREAM) {
    const numbers = [...loose.keys()].slice(from, from + OBJECTS_PER_STREAM)
    const stream = size++
    out.addObject(stream, objectStream(numbers, loose))
    for (const [index, num] of numbers.entries()) out.addCompressed(num, { stream, index })
  }
  const id = `<${crypto.randomUUID().replaceAll('-', '')}>`
  trailer.set('Size', String(size)).set('ID', [id, id])
  return out.finishInPieces(trailer, packs)
}

/** The value with every indirect reference replaced by the object itself. */
function inlined(file: EditedFile, value: PdfValue, depth = 0): PdfValue {
  const found = depth < 10 ? (file.resolve(value) ?? 'null') : 'null'
  if (Array.isArray(found)) return found.map(item => inlined(file, item, depth + 1))
  if (!(found instanceof Map)) return found
  return new Map(Array.from(found, ([key, item]) => [key, inlined(file, item, depth + 1)]))
}
