// What has become of an XFA form between two revisions of its file, for checking signatures.
import { childrenOf, readXml, textIn, type XmlElement } from '../../common/xml-reader'
import type { EditedFile } from '../file/edited-file'
import { readDatasets, xmlBesideDatasets } from './xfa-packets'

/** Whether every value of the old data is still there. A check box that isn't ticked holds "0". */
function keepsValues(before: XmlElement, after: XmlElement | undefined): boolean {
  for (const [name, value] of before.attributes)
    if (value && !name.includes(':') && after?.attributes.get(name) !== value) return false
  const children = childrenOf(before)
  if (!children.length) {
    const [old, now] = [textIn(before), after ? textIn(after) : '']
    return !old.trim() || old === now || (old === '0' && now === '1')
  }
  const later = after ? childrenOf(after) : []
  return children.every(child => {
    const at = later.findIndex(({ name }) => name === child.name)
    return keepsValues(child, at < 0 ? undefined : later.splice(at, 1)[0])
  })
}

/** An element with its attributes in order, and its text in one piece however it was written. */
function canonical({ name, attributes, content }: XmlElement, isRoot = false): unknown[] {
  const parts: unknown[] = [name, [...attributes].sort(([a], [b]) => (a < b ? -1 : 1))]
  let text = ''
  const endText = () => {
    // Between the packets of a form blanks mean nothing.
    if (text && !(isRoot && !text.trim())) parts.push(text)
    text = ''
  }
  for (const part of content)
    if (typeof part === 'string') text += part
    else {
      endText()
      parts.push(canonical(part))
    }
  endText()
  return parts
}

/** XFA forms also go by processing instructions, such as the version that they were made for. */
const INSTRUCTION = /<\?(?!xml\s)[\s\S]*?\?>|<!DOCTYPE[^>]*>/g

/** iText writes the whole form anew when it fills it in, with attributes in another order. */
function isSameXml(before: string, after: string): boolean {
  if (before === after) return true
  const [a, b] = [before, after].map(xml => {
    const root = readXml(new TextEncoder().encode(xml))
    return root && JSON.stringify([canonical(root, true), xml.match(INSTRUCTION)])
  })
  return a !== null && a === b
}

export function xfaChange(
  old: EditedFile,
  now: EditedFile
): 'upkeep' | 'answers' | 'signedAnswers' | 'form' {
  const [before, after] = [old, now].map(readDatasets)
  if (!before || !after || !isSameXml(xmlBesideDatasets(old), xmlBesideDatasets(now))) return 'form'
  if (JSON.stringify(canonical(before)) === JSON.stringify(canonical(after))) return 'upkeep'
  return keepsValues(before, after) ? 'answers' : 'signedAnswers'
}
