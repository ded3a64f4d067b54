// Looking things up in the parts of a Word document.
import { childrenNamed, localName, type XmlElement } from '../../../common/xml-reader'

type Maybe = XmlElement | null | undefined

export const all = (element: Maybe, name: string): XmlElement[] => childrenNamed(element, name)

/** Asked for so often that a list of all children would take longer than the rest of the reading. */
export function first(element: Maybe, name: string): XmlElement | undefined {
  for (const part of element?.content ?? [])
    if (typeof part !== 'string' && localName(part) === name) return part
}

/** What a child element of this name says: `<w:jc w:val="center"/>`. */
export const valOf = (element: Maybe, name: string): string | undefined =>
  first(element, name)?.attributes.get('w:val')

/** A property that is there is on, unless it says otherwise (ECMA-376, part 1, 17.17.4). */
export const isOn = (element: Maybe): boolean =>
  !!element && !/^(0|false|off|none)$/.test(element.attributes.get('w:val') ?? '')
