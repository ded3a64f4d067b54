// The template and datasets packets of an XFA form (ISO 32000-1, 12.7.8). A form is one stream of XML,
// or an array of names and streams that are its parts.
import { writeXml } from '../../common/xml'
import { childNamed, readXml, type XmlElement } from '../../common/xml-reader'
import { acroForm, textOf } from '../fields/field-tree'
import { changeCatalog, editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfValue, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'

const DATASETS = /<((?:[\w.-]+:)?datasets)(?:(?:\s[^>]*)?\/>|[\s>][\s\S]*?<\/\1\s*>)/
const XDP_END = /<\/(?:[\w.-]+:)?xdp\s*>(?=[\s\0]*$)/

const entryOf = (file: EditedFile) => acroForm(file).get('XFA')
const encoded = (text: string) => new TextEncoder().encode(text)

function xmlIn(file: EditedFile, value: PdfValue | undefined): string {
  const stream = file.stream(value)
  return stream ? new TextDecoder().decode(file.decoded(stream)) : ''
}

/** The stream that holds this packet, or all of them. */
function streamFor(file: EditedFile, name: string): PdfValue | undefined {
  if (file.stream(entryOf(file))) return entryOf(file)
  const parts = file.list(entryOf(file))
  return parts.find((_, i) => i % 2 && textOf(file, parts[i - 1]) === name)
}

function readPacket(file: EditedFile, name: string): XmlElement | null {
  const stream = streamFor(file, name)
  const root = readXml(encoded(xmlIn(file, stream)))
  return stream === entryOf(file) ? (childNamed(root, name) ?? null) : root
}

/** Null when there is none, or it isn't well-formed. */
export const readTemplate = (file: EditedFile): XmlElement | null => readPacket(file, 'template')

/** How the countries for which the form was made write numbers and dates; null when it doesn't say. */
export const readLocales = (file: EditedFile): XmlElement | null => readPacket(file, 'localeSet')

/** An empty packet when the form has none; null when it isn't well-formed. */
export function readDatasets(file: EditedFile): XmlElement | null {
  const none = '<xfa:datasets xmlns:xfa="http://www.xfa.org/schema/xfa-data/1.0/"/>'
  return readXml(encoded(DATASETS.exec(xmlIn(file, streamFor(file, 'datasets')))?.[0] ?? none))
}

/** All of the form but its data. */
export function xmlBesideDatasets(file: EditedFile): string {
  const holder = streamFor(file, 'datasets')
  const rest = (part: PdfValue) => xmlIn(file, part).replace(part === holder ? DATASETS : '', '')
  return file.items(entryOf(file)).map(rest).join('')
}

export function writeDatasets(file: EditedFile, datasets: XmlElement): void {
  const packet = writeXml(datasets)
  const stream = streamFor(file, 'datasets')
  if (stream instanceof Ref) {
    const old = xmlIn(file, stream)
    const place = [DATASETS, XDP_END].find(pattern => pattern.test(old))
    const xml = place
      ? old.replace(place, found => packet + (place === XDP_END ? found : ''))
      : packet
    file.setCompressed(stream.num, file.dict(stream), encoded(xml))
    return
  }
  // The last part closes the XML document.
  const added = ['(datasets)', file.addCompressed(new Map(), encoded(packet))]
  const parts = file.list(entryOf(file)).toSpliced(-2, 0, ...added)
  changeCatalog(file, ['AcroForm'], form => form.set('XFA', parts))
}

/** Leaves the ordinary form alone: the entries that make readers look for the XFA form go. */
export function removeXfa(doc: OpenDocument): void {
  const write = (file: EditedFile) => {
    changeCatalog(file, ['AcroForm'], form => form.delete('XFA'))
    changeCatalog(file, [], catalog => catalog.delete('NeedsRendering'))
  }
  editDocument(doc, write, true)
}
