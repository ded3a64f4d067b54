// A document's XMP record, in which many programs look for its title and author first.

import { changeCatalog, editDocument } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import type { DocMetadata } from '../types'

/** How the record names each value, and in what kind of list several would stand. */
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

/** Lets the record say the same as the document's information. */
export function updateXmp(host: EngineHost, id: string, values: Partial<DocMetadata>): void {
  const update = (file: EditedFile, readable: () => EditedFile) => {
    const place = file.catalog.get('Metadata')
    const stream = place instanceof Ref && readable().stream(place)
    if (!stream) return
    const record = new TextDecoder().decode(readable().decoded(stream))
    const changed = changedXmp(record, values)
    if (changed === record) return
    const data = new TextEncoder().encode(changed)
    const entries = dictionary({ Type: '/Metadata', Subtype: '/XML', Length: String(data.length) })
    changeCatalog(file, [], catalog => catalog.set('Metadata', file.add(entries, data)))
  }
  editDocument(host, id, update, true)
}

/** The record with other values. What it doesn't state is looked up elsewhere, and stays unstated. */
export function changedXmp(record: string, values: Partial<DocMetadata>): string {
  let changed = record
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
  // The same keywords once more, each for itself.
  const keywords = /<dc:subject>[\s\S]*?<\/dc:subject>/
  return values.keywords === undefined ? changed : changed.replace(keywords, '')
}

const ENTITIES: Record<string, string> = { '<': '&lt;', '>': '&gt;', '&': '&amp;', '"': '&quot;' }
