// Whether a document is still described as it was. Readers show its title above the pages, and the rest among
// its properties; screen readers begin with the title.
import { localName, readXml, textIn, type XmlElement } from '../../common/xml-reader'
import { textOf } from '../fields/field-tree'
import type { EditedFile } from '../file/edited-file'
import { toText } from '../file/pdf-syntax'
import type { ValueComparison } from './value-comparison'

/** Whoever saves a file leaves a name and the date there. */
const BY_PROGRAMS = ['Producer', 'Creator', 'ModDate']
/** The XMP properties that repeat an entry word for word. Some readers find them in any case. */
const PROPERTIES = ['title', 'creator', 'description']

/** RDF has an element "Description" around them all. */
const isProperty = (name: string) =>
  name !== 'Description' && PROPERTIES.includes(name.toLowerCase())

const infoOf = (file: EditedFile) => file.dict(file.trailer.get('Info'))

/** Each entry that says something, after its key. */
const entriesOf = (file: EditedFile, ignored: string[]) =>
  [...infoOf(file)]
    .filter(([key]) => !ignored.includes(key))
    .map(([key, value]) => [key, textOf(file, value).trim()])
    .filter(([, text]) => text)
    .sort()
    .flat()

function textsIn(element: XmlElement): string[] {
  const attributes = [...element.attributes].flatMap(([name, value]) =>
    isProperty(name.slice(name.indexOf(':') + 1)) ? value.trim() : []
  )
  const parts = element.content.flatMap(part => (typeof part === 'string' ? [] : part))
  if (!isProperty(localName(element))) return [...attributes, ...parts.flatMap(textsIn)]
  // One text for each language or author.
  const items = parts.flatMap(({ content }) => content).filter(item => typeof item !== 'string')
  return [...attributes, ...(items.length ? items : [element]).map(item => textIn(item).trim())]
}

/** The texts of its XMP metadata; null if they can't be read. */
function xmpTexts(file: EditedFile): string[] | null {
  const packet = file.stream(file.catalog.get('Metadata'))
  const xmp = packet ? file.decoded(packet) : new Uint8Array()
  const root = readXml(xmp)
  if (root) return textsIn(root).filter(text => text)
  const text = toText(xmp).toLowerCase()
  return PROPERTIES.some(name => text.includes(name)) ? null : []
}

/** Signing programs such as pyHanko write both anew, with their own name and the date. */
export function keepsDescription({ old, now, drawn }: ValueComparison): boolean {
  // Programs that find no properties begin them with the date.
  const ignored = infoOf(old).has('CreationDate') ? BY_PROGRAMS : [...BY_PROGRAMS, 'CreationDate']
  const [before, after] = [old, now].map(file => entriesOf(file, ignored))
  if (String(before) !== String(after)) return false
  if (drawn.isSame(old.catalog.get('Metadata'), now.catalog.get('Metadata'))) return true
  const [known, texts] = [xmpTexts(old), xmpTexts(now)]
  const isIn = (all: string[]) => (text: string) => all.includes(text) || before.includes(text)
  return !!known && !!texts && texts.every(isIn(known)) && known.every(isIn(texts))
}
