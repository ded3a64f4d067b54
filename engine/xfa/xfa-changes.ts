// What has become of an XFA form between two revisions of its file, for checking signatures.
import { childrenOf, textIn, type XmlElement } from '../../common/xml-reader'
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

export function xfaChange(old: EditedFile, now: EditedFile): 'answers' | 'signedAnswers' | 'form' {
  const [before, after] = [old, now].map(readDatasets)
  if (!before || !after || xmlBesideDatasets(old) !== xmlBesideDatasets(now)) return 'form'
  return keepsValues(before, after) ? 'answers' : 'signedAnswers'
}
