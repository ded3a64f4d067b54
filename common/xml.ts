// Text as it may stand in XML and HTML, in content and in attribute values.
import type { XmlElement } from './xml-reader'

const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;'
}

/** What XML 1.0 (2.2) forbids even as a character reference, lone surrogates included. */
const ILLEGAL = /[^\t\n\r\u0020-\ud7ff\ue000-\ufffd\u{10000}-\u{10ffff}]/gu

export function escapeXml(text: string): string {
  return text.replace(ILLEGAL, '').replace(/[&<>"']/g, char => ENTITIES[char]!)
}

/** For data that must come back as it went: parsers turn a plain carriage return into a line feed. */
export const escapeXmlData = (text: string): string => escapeXml(text).replaceAll('\r', '&#13;')

export function writeXml({ name, attributes, content }: XmlElement): string {
  const pairs = Array.from(attributes, ([key, value]) => ` ${key}="${escapeXmlData(value)}"`)
  const inner = content.map(part =>
    typeof part === 'string' ? escapeXmlData(part) : writeXml(part)
  )
  return `<${name}${pairs.join('')}${content.length ? `>${inner.join('')}</${name}>` : '/>'}`
}
