// Adding the comments of an XFDF or FDF file to the document.
import { IDENTITY } from '../../common/matrix'
import { updateAnnot } from '../annots/annot-changes'
import { annots } from '../annots/annotations'
import type { EditedFile } from '../file/edited-file'
import { loadFdf } from '../file/fdf'
import { toText } from '../file/pdf-syntax'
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

/**
 * Reads all comments into a scratch file first, then adds those that fit the document in a single
 * call, and at last draws the ones without an appearance.
 */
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
  // readXfdf is a generator, so its elements are decoded one at a time between the pauses; readFdf
  // has its whole list ready before the first.
  for (const comment of isFdf ? readFdf(file, bytes) : readXfdf(file, bytes)) {
    found.push(comment)
    await pace(0, 1)
  }
  // Unreadable comments are in `found` as null, so a file with only those doesn't throw but
  // reports them as skipped.
  if (!found.length) throw new Error('That file has no comments in it.')
  const { pages } = host.peek(id)
  const incoming = found
    .filter(comment => comment !== null)
    .filter(({ annot, page }) => pages[page] && isDrawable(file, file.dict(annot)))
  await pace(0, 1)
  const added = addComments(host, id, file, incoming)
  await drawBare(host, id, added, pace)
  // Of 10 found, with 2 unreadable and 1 for a page that doesn't exist, 7 remain and 3 count as
  // skipped.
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
  // The set visits each page once, however many bare comments it has.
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

function readFdf(file: EditedFile, bytes: Uint8Array): Incoming[] {
  const listed = file.list(loadFdf(file, bytes).get('Annots'))
  const comments = listed
    .filter(annot => isComment(file, annot))
    .map(annot => {
      const page = Number(file.resolve(file.dict(annot).get('Page')) ?? 0)
      return incomingOf(file, annot, page, IDENTITY)
    })
  const keys = new Map(comments.map(({ name, key }) => [name, key]))
  // Replies name their parent, while comments are told apart by key, so the name is exchanged for
  // the key. A parent that isn't in this file keeps its name.
  return comments.map(comment => {
    const { parent } = comment
    return { ...comment, parent: parent && (keys.get(parent) ?? parent) }
  })
}
