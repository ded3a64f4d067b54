// The document information and the XMP packet of a copy. The standards ask that the two agree.
import { escapeXml } from '../../common/xml'
import { dictionary, type EditedFile } from '../file/edited-file'
import { parsePdfDate, pdfDate } from '../file/pdf-dates'
import { type PdfDict, textString } from '../file/pdf-syntax'
import { textOf } from './copy'

export interface CopyNames {
  /** For a document that has none of its own. */
  title: string
  producer: string
}

const NAMESPACES: Record<string, string> = {
  pdfaid: 'http://www.aiim.org/pdfa/ns/id/',
  dc: 'http://purl.org/dc/elements/1.1/',
  xmp: 'http://ns.adobe.com/xap/1.0/',
  pdf: 'http://ns.adobe.com/pdf/1.3/',
  pdfxid: 'http://www.npes.org/pdfx/ns/id/',
  pdfx: 'http://ns.adobe.com/pdfx/1.3/',
  xmpMM: 'http://ns.adobe.com/xap/1.0/mm/'
}

/** The properties that are RDF containers. */
const CONTAINERS: Record<string, string> = {
  'dc:title': 'Alt',
  'dc:description': 'Alt',
  'dc:creator': 'Seq'
}

/**
 * Writes the XMP packet and answers the document information. Without a PDF/X version the copy claims
 * PDF/A-2b.
 */
export function writeMetadata(file: EditedFile, names: CopyNames, pdfxVersion?: string): PdfDict {
  const old = file.dict(file.trailer.get('Info'))
  // XML can't hold control characters, and reads every kind of line end as a line feed.
  const own = (key: string) =>
    textOf(file, old.get(key))
      .replace(/\p{Cc}+/gu, ' ')
      .trim()
  const now = new Date()
  const stated = parsePdfDate(own('CreationDate'))
  const created = stated && stated.getUTCFullYear() <= 9999 ? stated : now
  const texts = {
    Title: own('Title') || names.title,
    Author: own('Author'),
    Subject: own('Subject'),
    Keywords: own('Keywords'),
    Creator: own('Creator') || 'Vellumora',
    Producer: names.producer,
    CreationDate: pdfDate(created),
    ModDate: pdfDate(now),
    GTS_PDFXVersion: pdfxVersion ?? '',
    GTS_PDFXConformance: ''
  }
  const info = new Map([...old].filter(([key]) => own(key) && key !== 'Trapped'))
  for (const [key, text] of Object.entries(texts))
    if (text) info.set(key, textString(text))
    else info.delete(key)
  if (pdfxVersion) info.set('Trapped', '/False')

  const data = new TextEncoder().encode(
    xmpPacket({
      ...(!pdfxVersion && { 'pdfaid:part': '2', 'pdfaid:conformance': 'B' }),
      'dc:format': 'application/pdf',
      'dc:title': texts.Title,
      'dc:creator': texts.Author,
      'dc:description': texts.Subject,
      'pdf:Keywords': texts.Keywords,
      'pdf:Producer': texts.Producer,
      'xmp:CreatorTool': texts.Creator,
      'xmp:CreateDate': isoDate(created),
      'xmp:ModifyDate': isoDate(now),
      'xmp:MetadataDate': isoDate(now),
      ...(pdfxVersion && {
        'pdf:Trapped': 'False',
        'pdfxid:GTS_PDFXVersion': pdfxVersion,
        'pdfx:GTS_PDFXVersion': pdfxVersion,
        'xmpMM:DocumentID': `uuid:${crypto.randomUUID()}`,
        'xmpMM:InstanceID': `uuid:${crypto.randomUUID()}`,
        'xmpMM:VersionID': '1',
        'xmpMM:RenditionClass': 'default'
      })
    })
  )
  file.catalog.set('Metadata', file.add(dictionary({ Type: '/Metadata', Subtype: '/XML' }), data))
  return info
}

const isoDate = (date: Date) => date.toISOString().replace(/\.\d+Z$/, 'Z')

/** Empty properties are left out. */
function xmpPacket(properties: Record<string, string>): string {
  const given = Object.entries(properties).filter(([, text]) => text)
  const prefixes = new Set(given.map(([name]) => name.split(':')[0]))
  const declarations = Array.from(prefixes, prefix => ` xmlns:${prefix}="${NAMESPACES[prefix]}"`)
  const element = (name: string, text: string) => {
    const list = CONTAINERS[name]
    const item = `<rdf:li${list === 'Alt' ? ' xml:lang="x-default"' : ''}>${text}</rdf:li>`
    return `   <${name}>${list ? `<rdf:${list}>${item}</rdf:${list}>` : text}</${name}>`
  }
  return [
    '<?xpacket begin="\ufeff" id="W5M0MpCehiHzreSzNTczkc9d"?>',
    '<x:xmpmeta xmlns:x="adobe:ns:meta/">',
    ' <rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">',
    `  <rdf:Description rdf:about=""${declarations.join('')}>`,
    ...given.map(([name, text]) => element(name, escapeXml(text))),
    '  </rdf:Description>',
    ' </rdf:RDF>',
    '</x:xmpmeta>',
    // Room for programs that edit the packet in place.
    ' '.repeat(2000),
    '<?xpacket end="w"?>'
  ].join('\n')
}
