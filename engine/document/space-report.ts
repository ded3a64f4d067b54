// What takes room in the document's file, as it would be saved now.

import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { isReadable, SavedFile } from '../file/saved-file'
import type { SaveOptions } from '../file/saving'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'

export type SpaceKind =
  'pictures' | 'fonts' | 'content' | 'drawings' | 'attachments' | 'metadata' | 'rest'

export interface SpaceReport {
  /** The file's length in bytes. */
  total: number
  /** The largest first; none is empty. */
  parts: { kind: SpaceKind; bytes: number }[]
}

/**
 * Two passes: the first collects the streams and what other objects say of them, the second sorts
 * them into kinds.
 */
export async function spaceReport(doc: OpenDocument, options: SaveOptions): Promise<SpaceReport> {
  const pace = pacer(doc)
  const saved = doc.save(options)
  // A damaged file that wasn't changed is saved as it came.
  const file = new SavedFile(isReadable(saved) ? saved : doc.written(), doc.password)
  const { length: total } = file.bytes
  /** The kinds of streams that don't say it themselves, by their numbers. */
  const known = new Map<number, SpaceKind>()
  const streams: [num: number, dict: PdfDict, bytes: number][] = []
  // Only references are noted, as a value written in place has no number of its own. If two
  // objects name the same stream, the later note counts.
  const note = (values: Iterable<PdfValue | undefined>, kind: SpaceKind) => {
    for (const value of values) if (value instanceof Ref) known.set(value.num, kind)
  }
  for (let num = 1; num < file.size; num++) {
    await pace(num, file.size)
    const entry = file.entryOf(num)
    const value = entry && file.object(num)?.value
    if (!entry || !(value instanceof Map)) continue
    // A page has one content stream or a list of them, so both forms are noted.
    const contents = value.get('Type') === '/Page' ? value.get('Contents') : undefined
    note([contents, ...file.list(contents)], 'content')
    note(
      ['FontFile', 'FontFile2', 'FontFile3'].map(key => value.get(key)),
      'fonts'
    )
    note(file.dict(value.get('EF')).values(), 'attachments')
    // An object without a place of its own in the file adds no bytes here, but what it refers to
    // has been noted above.
    if (!('at' in entry)) continue
    const { data, end } = file.objects.whole(entry.at)!
    if (data) streams.push([num, value, end - entry.at])
  }
  const sizes = new Map<SpaceKind, number>()
  // Starts with the whole file and loses each stream that has a kind. What remains covers
  // everything else: plain objects, cross-references and streams of no known kind.
  let rest = total
  // This waits until all objects were seen, because a stream may have a lower number than the page
  // or font that names it.
  for (const [num, dict, bytes] of streams) {
    const kind = kindOf(dict, known.get(num))
    if (kind === 'rest') continue
    sizes.set(kind, (sizes.get(kind) ?? 0) + bytes)
    rest -= bytes
  }
  const parts = [...sizes, ['rest', Math.max(0, rest)] as const]
    .filter(([, bytes]) => bytes > 0)
    .map(([kind, bytes]) => ({ kind, bytes }))
  return { total, parts: parts.sort((a, b) => b.bytes - a.bytes) }
}

/**
 * The order matters: a picture stays one even if it is attached, and a form used as page content
 * counts as content. After the second test, only attachments are left in `known`.
 */
function kindOf(dict: PdfDict, known: SpaceKind | undefined): SpaceKind {
  if (dict.get('Subtype') === '/Image') return 'pictures'
  if (known === 'fonts' || known === 'content') return known
  if (dict.get('Subtype') === '/Form') return 'drawings'
  if (known || dict.get('Type') === '/EmbeddedFile') return 'attachments'
  return dict.get('Type') === '/Metadata' ? 'metadata' : 'rest'
}
