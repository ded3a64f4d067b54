// What takes room in the document's file, as it would be saved now.

import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { isReadable, SavedFile } from '../file/saved-file'
import type { SaveOptions } from '../file/saving'
import type { EngineHost } from '../host'
import { pacer } from '../pacing'

export interface SpaceReport {
  /** The file's length in bytes. */
  total: number
  /** The largest first; none is empty. */
  parts: { label: string; bytes: number }[]
}

const REST = 'Everything else'

export async function spaceReport(
  host: EngineHost,
  id: string,
  options: SaveOptions
): Promise<SpaceReport> {
  const pace = pacer(host, id)
  const saved = host.save(id, options)
  // A damaged file that wasn't changed is saved as it came.
  const file = new SavedFile(isReadable(saved) ? saved : host.written(id), host.peek(id).pw)
  const { length: total } = file.bytes
  /** The categories of streams that don't say it themselves, by their numbers. */
  const known = new Map<number, string>()
  const streams: [num: number, dict: PdfDict, bytes: number][] = []
  const note = (values: Iterable<PdfValue | undefined>, label: string) => {
    for (const value of values) if (value instanceof Ref) known.set(value.num, label)
  }
  for (let num = 1; num < file.size; num++) {
    await pace(num, file.size)
    const entry = file.entryOf(num)
    const value = entry && file.object(num)?.value
    if (!entry || !(value instanceof Map)) continue
    const contents = value.get('Type') === '/Page' ? value.get('Contents') : undefined
    note([contents, ...file.list(contents)], 'Page content')
    note(
      ['FontFile', 'FontFile2', 'FontFile3'].map(key => value.get(key)),
      'Fonts'
    )
    note(file.dict(value.get('EF')).values(), 'Attached files')
    if (!('at' in entry)) continue
    const { data, end } = file.objectAt(entry.at)
    if (data) streams.push([num, value, end - entry.at])
  }
  const sizes = new Map<string, number>()
  let rest = total
  for (const [num, dict, bytes] of streams) {
    const label = labelOf(dict, known.get(num))
    if (label === REST) continue
    sizes.set(label, (sizes.get(label) ?? 0) + bytes)
    rest -= bytes
  }
  const parts = [...sizes, [REST, Math.max(0, rest)] as const]
    .filter(([, bytes]) => bytes > 0)
    .map(([label, bytes]) => ({ label, bytes }))
  return { total, parts: parts.sort((a, b) => b.bytes - a.bytes) }
}

function labelOf(dict: PdfDict, known: string | undefined): string {
  if (dict.get('Subtype') === '/Image') return 'Pictures'
  if (known === 'Fonts' || known === 'Page content') return known
  if (dict.get('Subtype') === '/Form') return 'Drawings, stamps and form looks'
  if (known || dict.get('Type') === '/EmbeddedFile') return 'Attached files'
  return dict.get('Type') === '/Metadata' ? 'Metadata' : REST
}
