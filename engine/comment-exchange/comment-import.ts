// Adding the comments of an XFDF or FDF file to the document.
import { IDENTITY } from '../../common/matrix'
import { annotId } from '../annots/annot-ids'
import { eachAnnot, placeOf } from '../annots/annotations'
import { storeAppearance } from '../annots/generated-appearance'
import type { EditedFile } from '../file/edited-file'
import { loadFdf } from '../file/fdf'
import { toText } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { emptyFile } from '../pages/new-pdf'
import { type AddedComment, addComments, type Incoming } from './comment-copies'
import { isComment } from './comment-entries'
import { isDrawable } from './comment-limits'
import { type Arrivals, counted, incomingOf } from './comment-merging'
import { readXfdf } from './xfdf-reader'

interface CommentImport extends Arrivals {
  /** Not understood, or for pages that the document lacks. */
  skipped: number
}

/**
 * Runs in two passes: addComments writes all the dictionaries in one edit, then drawBare draws
 * those that came without an appearance stream. A file in which no comment is found throws before
 * the document is touched.
 */
export async function importComments(
  doc: OpenDocument,
  bytes: Uint8Array,
  progress?: number
): Promise<CommentImport> {
  const pace = pacer(doc, progress)
  const file = emptyFile(doc.engine)
  // Told by the first five bytes; whatever lacks the FDF header is read as XFDF.
  const isFdf = toText(bytes.subarray(0, 5)) === '%FDF-'
  const found: (Incoming | null)[] = []
  for (const comment of isFdf ? readFdf(file, bytes) : readXfdf(file, bytes)) {
    // A null stays in the list, so that it still counts as skipped at the end.
    found.push(comment)
    await pace(0, 1)
  }
  if (!found.length) throw new Error('That file has no comments in it.')
  const { pages } = doc
  // Must come before addComments, since drawBare later has the engine draw what was added. A page
  // number that is NaN or past the end finds no page, and drops out here too.
  const incoming = found
    .filter(comment => comment !== null)
    .filter(({ annot, page }) => pages[page] && isDrawable(file, file.dict(annot)))
  await pace(0, 1)
  const added = addComments(doc, file, incoming)
  await drawBare(doc, added, pace)
  // Of 10 found, 1 null and 2 for absent pages leave 7 incoming and 3 skipped. Those of the 7 that
  // the document already has unchanged appear in no count.
  return { ...counted(added), skipped: found.length - incoming.length }
}

/** Gives an appearance stream to those without one, so that every viewer shows them. */
async function drawBare(
  doc: OpenDocument,
  added: AddedComment[],
  pace: ReturnType<typeof pacer>
): Promise<void> {
  const { engine } = doc
  const bare = added.filter(({ bare }) => bare)
  const ids = new Set(bare.map(comment => comment.id))
  const { m } = engine
  let done = 0
  for (const page of new Set(bare.map(comment => comment.page))) {
    const places: number[] = []
    eachAnnot(engine, doc.forReading().docPtr, page, (annot, _, at) => {
      if (ids.has(annotId(engine, annot))) places.push(at)
    })
    for (const at of places) {
      await pace(done++, bare.length)
      const place = placeOf(doc.forChange(), page)
      const annot = m.EPDFPage_GetAnnotRaw(place.docPtr, page, at)
      try {
        storeAppearance(engine, place, annot)
      } catch {
        // What the engine can't draw stays as it came, for viewers to draw from its entries.
      } finally {
        m.FPDFPage_CloseAnnot(annot)
      }
    }
  }
}

function readFdf(file: EditedFile, bytes: Uint8Array): Incoming[] {
  const listed = file.list(loadFdf(file, bytes).get('Annots'))
  const comments = listed
    .filter(annot => isComment(file, annot))
    .map(annot => {
      // Without a /Page entry a comment goes to the first page, index 0.
      const page = Number(file.resolve(file.dict(annot).get('Page')) ?? 0)
      return incomingOf(file, annot, page, IDENTITY)
    })
  // A reply in FDF names its parent, while a parent that is an indirect object has a key such as
  // "12 R", so names are turned into keys. A name that isn't in this file stays, for addComments
  // to look up among the document's own comments.
  const keys = new Map(comments.map(({ name, key }) => [name, key]))
  return comments.map(comment => {
    const { parent } = comment
    return { ...comment, parent: parent && (keys.get(parent) ?? parent) }
  })
}
