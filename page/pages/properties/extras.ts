// Reading and changing a document's properties, and saving its XMP record.
import type { DocExtras, ExtrasChange } from '../../../engine/document/extras'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { folderOf, safeName, unprotectedNote } from '../../core/files/results'
import { joinPath, stripExt } from '../../core/util'
import { velm } from '../../core/velm'

export type Description = Record<'title' | 'author' | 'subject' | 'keywords', string>

/** Writes those of the fields that differ from the document's. */
export async function writeDescription(doc: Doc, fields: Partial<Description>): Promise<void> {
  const changed = Object.entries(fields)
    .filter(([key, text]) => text !== (doc.info?.metadata[key as keyof Description] ?? ''))
    .map(([key, text]) => [key, text || null])
  if (!changed.length) return
  const write = () => doc.engine.call('setMetadata', doc.id, Object.fromEntries(changed))
  await changeInfo(doc, 'Change properties', write)
}

export function readExtras(doc: Doc): Promise<DocExtras> {
  return doc.engine.call('extras', doc.id)
}

/** Writes what differs from the document's extras; what is left out stays. */
export async function writeExtras(doc: Doc, wanted: ExtrasChange): Promise<void> {
  if (!Object.keys(wanted).length) return
  const { custom, lang, direction } = wanted
  const now = await readExtras(doc)
  const change: ExtrasChange = {}
  if (custom && !sameEntries(custom, now.custom)) change.custom = custom
  if (lang !== undefined && lang.trim() !== now.lang.trim()) change.lang = lang
  if (direction && direction !== now.direction) change.direction = direction
  if (!Object.keys(change).length) return
  const write = () => doc.engine.call('setExtras', doc.id, change)
  await changeInfo(doc, 'Change document properties', write)
}

export async function saveXmp(doc: Doc): Promise<void> {
  const { xmp } = await readExtras(doc)
  if (!xmp) {
    app.toast('This PDF has no XMP record.')
    return
  }
  const path = await velm.saveDialog({
    title: 'Save the XMP record',
    defaultPath: joinPath(folderOf(doc), safeName(`${stripExt(doc.name)}.xmp`)),
    filters: [{ name: 'XMP', extensions: ['xmp', 'xml'] }]
  })
  if (!path) return
  await velm.writeFile(path, new TextEncoder().encode(xmp))
  app.toast(`Saved the XMP record.${unprotectedNote(doc)}`, 'ok')
}

/** One undo step that no page shows. */
export async function changeInfo(
  doc: Doc,
  label: string,
  write: () => Promise<unknown>
): Promise<void> {
  await doc.change(label, write, [])
  await doc.refreshInfo()
  doc.touch()
}

function sameEntries(a: Map<string, string>, b: Map<string, string>): boolean {
  return a.size === b.size && [...a].every(([name, text]) => b.get(name) === text)
}
