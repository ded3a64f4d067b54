// A copy of the document in which every object is written afresh: damaged streams keep what can still be
// read of them, and content streams lose what no reader understands.
import { ContentWalker, decodedOrNull } from '../content/content-walker'
import { strayTokens } from '../content/stray-tokens'
import { changeCatalog, changeDict, readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { FileVersion } from '../file/file-version'
import { fullSave, reachable } from '../file/full-save'
import { compacted } from '../file/loaded-file'
import { pageFacts } from '../file/page-facts'
import { pagesOf, setPages } from '../file/page-tree'
import { readBack } from '../file/read-back'
import { openSaved, type SavedObject } from '../file/saved-file'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { pageNumbers } from '../pages/page-order'

export async function repairedCopy(
  doc: OpenDocument,
  progress?: number
): Promise<Uint8Array<ArrayBuffer>> {
  const { engine, password } = doc
  const pace = pacer(doc, progress)
  const file = readableFile(doc)
  const objects = reachable(num => file.object(num), file.trailer.get('Root')!)
  // As a flat list: a damaged tree may go in circles, or count other pages than it has.
  const pages = pagesOf(file, pageNumbers(doc))
  setPages(file, pages)
  changeCatalog(file, ['Pages'], tree => tree.set('Type', '/Pages'))
  const total = objects.size + pages.length
  let done = 0
  for (const [num, object] of objects) {
    await pace(done++, total)
    if (object.data && !(await isIntact(file, object))) salvage(file, num, object)
  }
  const walker = new ContentWalker(file, {
    done({ text, parts }) {
      const strays = strayTokens(text)
      if (!strays.length) return
      const clean = blanked(text, strays)
      for (const { ref, start, end } of parts)
        file.setCompressed(ref.num, file.dict(ref), clean.slice(start, end))
    }
  })
  for (const page of pages) {
    await pace(done++, total)
    changeDict(file, page, [], dict => dict.set('Type', '/Page'))
    walker.page(page)
  }
  const facts = pageFacts(engine, doc.forReading().docPtr)
  try {
    const mended = FileVersion.of(file.finish())
    return readBack(engine, password, { pages: facts, file: mended }, [
      () => fullSave(openSaved(mended, password), { afresh: true })
    ])
  } catch {
    return compacted(engine, doc.version(), password, false, facts)
  }
}

/** The text with spaces in the place of these stretches. */
function blanked(text: string, stretches: [from: number, to: number][]): string {
  let at = 0
  const parts = stretches.map(([from, to]) => {
    const part = text.slice(at, from) + ' '.repeat(to - from)
    at = to
    return part
  })
  return parts.join('') + text.slice(at)
}

/** Whether a stream's data can be inflated to its end. Other filters are left to PDFium. */
async function isIntact(file: EditedFile, { value, data }: SavedObject): Promise<boolean> {
  const [filter] = file.items(file.dict(value).get('Filter')).map(one => file.resolve(one))
  if (filter !== '/FlateDecode') return true
  // Unlike fflate it also verifies the checksum.
  const inflated = new Response(data as Uint8Array<ArrayBuffer>).body!.pipeThrough(
    new DecompressionStream('deflate')
  )
  try {
    await inflated.pipeTo(new WritableStream())
    return true
  } catch {
    return false
  }
}

/** Data that another codec has to decode (DCT, JPX) stays: cut short, it might not show at all. */
function salvage(file: EditedFile, num: number, object: SavedObject): void {
  const filters = file.items(file.dict(object.value).get('Filter')).map(one => file.resolve(one))
  if (filters.every(filter => filter === '/FlateDecode'))
    file.setCompressed(num, file.dict(object.value), decodedOrNull(file, object) ?? '')
}
