// A document's XMP metadata, in which many programs look for its title and author first.

import { changeCatalog } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import type { FileVersion } from '../file/file-version'
import { pdfDate } from '../file/pdf-dates'
import { Ref } from '../file/pdf-syntax'
import type { DocMetadata } from '../types'

/** The XMP property for each Info entry, and its RDF container if it has one. */
const PROPERTIES: [keyof DocMetadata, name: string, list?: 'Alt' | 'Seq'][] = [
  ['title', 'dc:title', 'Alt'],
  ['subject', 'dc:description', 'Alt'],
  ['author', 'dc:creator', 'Seq'],
  ['keywords', 'pdf:Keywords'],
  ['producer', 'pdf:Producer'],
  ['creator', '(?:xmp|xap):CreatorTool'],
  ['creationDate', '(?:xmp|xap):CreateDate'],
  ['modificationDate', '(?:xmp|xap):ModifyDate']
]

/**
 * Keeps the XMP packet in step with the document information dictionary. False if it says nothing of these
 * values, or there is none.
 */
export function writeXmp(file: EditedFile, values: Partial<DocMetadata>): boolean {
  const ref = file.catalog.get('Metadata')
  const stream = ref instanceof Ref && file.stream(ref)
  if (!stream) return false
  const packet = new TextDecoder().decode(file.decoded(stream))
  const changed = changedXmp(packet, values)
  if (changed === packet) return false
  const data = new TextEncoder().encode(changed)
  const entries = dictionary({ Type: '/Metadata', Subtype: '/XML', Length: String(data.length) })
  changeCatalog(file, [], catalog => catalog.set('Metadata', file.add(entries, data)))
  return true
}

/** The file with this date of modification. One that tells no dates, as after sanitizing, gets none. */
export function withModificationDate(file: EditedFile, date: Date): FileVersion | null {
  const info = file.trailer.get('Info')
  const entries = file.dict(info)
  const isDated = info instanceof Ref && (entries.has('ModDate') || entries.has('CreationDate'))
  if (isDated) file.set(info.num, new Map(entries).set('ModDate', `(${pdfDate(date)})`))
  // A PDF date has no milliseconds, and the two must agree. PDF 2.0 files may have this one only.
  const modificationDate = new Date(1000 * Math.floor(date.getTime() / 1000))
  return writeXmp(file, { modificationDate }) || isDated ? file.update() : null
}

/** The packet with new values. Properties that it lacks aren't added: readers fall back on Info. */
export function changedXmp(packet: string, values: Partial<DocMetadata>): string {
  let changed = packet
  for (const [key, name, list] of PROPERTIES) {
    const value = values[key]
    if (value === undefined) continue
    const text = (value instanceof Date ? value.toISOString() : String(value ?? '')).replace(
      /[<>&"]/g,
      char => ENTITIES[char]
    )
    const language = list === 'Alt' ? ' xml:lang="x-default"' : ''
    const item = list ? `<rdf:${list}><rdf:li${language}>${text}</rdf:li></rdf:${list}>` : text
    const attribute = new RegExp(`\\s(${name})=(?:"[^"]*"|'[^']*')`)
    const element = new RegExp(`<(${name})(?:\\s[^>]*)?(?:/>|>[\\s\\S]*?</${name}>)`)
    changed = changed
      .replace(attribute, (_, own) => (text ? ` ${own}="${text}"` : ''))
      .replace(element, (_, own) => (text ? `<${own}>${item}</${own}>` : ''))
  }
  // dc:subject repeats the keywords one by one, and would be out of date.
  const keywords = /<dc:subject>[\s\S]*?<\/dc:subject>/
  return values.keywords === undefined ? changed : changed.replace(keywords, '')
}

const ENTITIES: Record<string, string> = { '<': '&lt;', '>': '&gt;', '&': '&amp;', '"': '&quot;' }
