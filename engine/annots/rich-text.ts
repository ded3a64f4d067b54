// The rich text of comments (ISO 32000-1, 12.7.3.4): a few programs write their words nowhere else.
import { elementsNamed, readXml, textIn, type XmlElement } from '../../common/xml-reader'

/** Its words, one line for each paragraph. */
export function plainText(rich: XmlElement): string {
  const paragraphs = elementsNamed(rich, 'p')
  return (paragraphs.length ? paragraphs : [rich]).map(textIn).join('\n').trim()
}

/** The same of what stands in /RC; nothing when that is damaged. */
export function wordsOf(rc: string): string {
  const root = readXml(new TextEncoder().encode(rc))
  return root ? plainText(root) : ''
}
