// Looking things up in the parts of a Word document.
import { childNamed, childrenNamed, localName, type XmlElement } from '../../../common/xml-reader'

type Maybe = XmlElement | null | undefined

export const all = childrenNamed
export const first = childNamed

/** What a child element of this name says: `<w:jc w:val="center"/>`. */
export const valOf = (element: Maybe, name: string): string | undefined =>
  first(element, name)?.attributes.get('w:val')

/** A property that is there is on, unless it says otherwise (ECMA-376, part 1, 17.17.4). */
export const isOn = (element: Maybe): boolean =>
  !!element && !/^(0|false|off|none)$/.test(element.attributes.get('w:val') ?? '')

/** Elements that only hold what counts, such as what was inserted while changes were tracked. */
const WRAPPERS = new Set(
  'ins moveTo smartTag customXml sdt sdtContent AlternateContent dir bdo oMathPara'.split(' ')
)

/** The child elements, with those of wrappers in their place. Deleted ones are left out. */
export function flattened(parent: XmlElement, found: XmlElement[] = []): XmlElement[] {
  for (const child of parent.content) {
    if (typeof child === 'string') continue
    const name = localName(child)
    if (!WRAPPERS.has(name)) found.push(child)
    else flattened(name === 'AlternateContent' ? shownOf(child) : child, found)
  }
  return found
}

const PICTURES = new Set(['blip', 'imagedata'])

const holds = (element: XmlElement, names: Set<string>): boolean =>
  element.content.some(
    child => typeof child !== 'string' && (names.has(localName(child)) || holds(child, names))
  )

/**
 * What older programs show in place of the same thing comes after it. Of ink and of new kinds of charts, that is
 * a picture.
 */
function shownOf(alternatives: XmlElement): XmlElement {
  const [choice, fallback] = ['Choice', 'Fallback'].map(name => first(alternatives, name))
  const isPicture =
    choice && fallback && holds(fallback, PICTURES) && !holds(choice, new Set([...PICTURES, 't']))
  return (isPicture ? fallback : (choice ?? fallback)) ?? alternatives
}

/** Other programs may call the namespaces of Word by names of their own. */
const PREFIXES: [namespace: RegExp, prefix: string][] = [
  [/\/wordprocessingml\/(2006\/)?main$/, 'w'],
  [/\/officeDocument\/(2006\/)?relationships$/, 'r'],
  [/\/officeDocument\/(2006\/)?math$/, 'm'],
  [/\/drawingml\/(2006\/)?main$/, 'a'],
  [/\/drawingml\/(2006\/)?wordprocessingDrawing$/, 'wp']
]

export function withUsualPrefixes(root: XmlElement | null): XmlElement | null {
  const usual = new Map<string, string>()
  for (const [name, namespace] of root?.attributes ?? []) {
    const own = /^xmlns:?(.*)/.exec(name)?.[1]
    const prefix = PREFIXES.find(([pattern]) => pattern.test(namespace))?.[1]
    if (own !== undefined && prefix && own !== prefix) usual.set(own, prefix)
  }
  if (!root || !usual.size) return root
  const renamed = (name: string) => {
    const [prefix, local] = name.includes(':') ? name.split(':') : ['', name]
    const known = usual.get(prefix!)
    return known ? `${known}:${local}` : name
  }
  const rename = (element: XmlElement) => {
    element.name = renamed(element.name)
    // Attributes without a prefix belong to no namespace.
    element.attributes = new Map(
      Array.from(element.attributes, ([name, value]) => [
        name.includes(':') ? renamed(name) : name,
        value
      ])
    )
    for (const part of element.content) if (typeof part !== 'string') rename(part)
  }
  rename(root)
  return root
}
