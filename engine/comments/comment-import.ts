// Adding the comments of an XFDF or FDF file to the document.
import { IDENTITY } from '../../common/matrix'
import { updateAnnot } from '../annots/annot-changes'
import { annots } from '../annots/annotations'
import type { EditedFile } from '../file/edited-file'
import { mapValue, Ref, readValue, toText } from '../file/pdf-syntax'
import type { SavedObject } from '../file/saved-file'
import type { EngineHost } from '../host'
import { pacer } from '../pacing'
import { emptyFile } from '../pages/new-pdf'
import { type AddedComment, addComments, type Incoming } from './comment-copies'
import { isComment } from './comment-entries'
import { isDrawable } from './comment-limits'
import { incomingOf } from './comment-merging'
import { readXfdf } from './xfdf-reader'

export interface CommentImport {
  added: number
  /** Not understood, or for pages that the document lacks. */
  skipped: number
}

export async function importComments(
  host: EngineHost,
  id: string,
  bytes: Uint8Array,
  progress?: number
): Promise<CommentImport> {
  const pace = pacer(host, id, progress)
  const file = emptyFile(host)
  const isFdf = toText(bytes.subarray(0, 5)) === '%FDF-'
  const found: (Incoming | null)[] = []
  for (const comment of isFdf ? readFdf(file, bytes) : readXfdf(file, bytes)) {
    found.push(comment)
    await pace(0, 1)
  }
  if (!found.length) throw new Error('That file has no comments in it.')
  const { pages } = host.peek(id)
  const incoming = found
    .filter(comment => comment !== null)
    .filter(({ annot, page }) => pages[page] && isDrawable(file, file.dict(annot)))
  await pace(0, 1)
  const added = addComments(host, id, file, incoming)
  await drawBare(host, id, added, pace)
  return { added: added.length, skipped: found.length - incoming.length }
}

/** Gives an appearance stream to those without one, so that every viewer shows them. */
async function drawBare(
  host: EngineHost,
  id: string,
  added: AddedComment[],
  pace: ReturnType<typeof pacer>
): Promise<void> {
  const bare = added.filter(({ bare }) => bare)
  const ids = new Set(bare.map(comment => comment.id))
  let done = 0
  for (const page of new Set(bare.map(comment => comment.page)))
    for (const annot of annots(host, id, page)) {
      if (!ids.has(annot.id)) continue
      await pace(done++, bare.length)
      try {
        updateAnnot(host, id, page, annot)
      } catch {
        // What the engine can't draw stays as it came, for viewers to draw from its entries.
      }
    }
}

/** FDF needs no cross-reference table (ISO 32000-1, 12.7.7), so its objects are read one after another. */
function fdfObjects(bytes: Uint8Array): Map<number, SavedObject> {
  const text = toText(bytes)
  const objects = new Map<number, SavedObject>()
  const start = /\b(\d{1,7})\s+\d+\s+obj\b/g
  for (let found = start.exec(text); found; found = start.exec(text)) {
    const read = readValue(text, start.lastIndex)
    if (!read) break
    const { value, end } = read
    const opening = value instanceof Map && /^\s*stream\r?\n/.exec(text.slice(end, end + 20))
    let data: Uint8Array | undefined
    start.lastIndex = end
    if (opening) {
      const from = end + opening[0].length
      const length = Number(value.get('Length'))
      start.lastIndex =
        length >= 0 ? from + length : Math.max(from, text.indexOf('endstream', from))
      data = bytes.subarray(from, start.lastIndex)
      value.set('Length', String(data.length))
    }
    objects.set(Number(found[1]), { value, data })
  }
  return objects
}

function readFdf(file: EditedFile, bytes: Uint8Array): Incoming[] {
  const objects = fdfObjects(bytes)
  const refs = new Map([...objects.keys()].map(num => [num, file.add('null')]))
  const renumbered = (part: string | Ref) =>
    part instanceof Ref ? (refs.get(part.num) ?? 'null') : part
  for (const [num, { value, data }] of objects)
    file.set(refs.get(num)!.num, mapValue(value, renumbered), data)
  const root = [...refs.values()].find(ref => file.dict(ref).has('FDF'))
  const listed = file.list(file.dict(file.dict(root).get('FDF')).get('Annots'))
  const comments = listed
    .filter(annot => isComment(file, annot))
    .map(annot => {
      const page = Number(file.resolve(file.dict(annot).get('Page')) ?? 0)
      return incomingOf(file, annot, page, IDENTITY)
    })
  const keys = new Map(comments.map(({ name, key }) => [name, key]))
  return comments.map(comment => {
    const { parent } = comment
    return { ...comment, parent: parent && (keys.get(parent) ?? parent) }
  })
}
