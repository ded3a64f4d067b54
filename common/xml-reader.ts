// Reads XML data files into a tree. Workers have no DOMParser. Document types are passed over, so no
// entity of a file's own is ever expanded or fetched.

export interface XmlElement {
  /** With its prefix, as written. */
  name: string
  attributes: Map<string, string>
  content: (XmlElement | string)[]
}

const DEEPEST = 200
const NAME = '[^\\s<>/=!?"\']+'
const VALUE = `"[^"<]*"|'[^'<]*'`
const TOKEN = new RegExp(
  [
    '(?<text>[^<]+)',
    `<(?<open>${NAME})(?<attributes>(?:\\s+${NAME}\\s*=\\s*(?:${VALUE}))*)\\s*(?<empty>/?)>`,
    `</(?<close>${NAME})\\s*>`,
    '<!\\[CDATA\\[(?<literal>[^]*?)\\]\\]>',
    '<!--[^]*?-->|<\\?[^]*?\\?>|<!DOCTYPE[^[>]*(?:\\[[^\\]]*\\]\\s*)?>'
  ].join('|'),
  'y'
)
const ATTRIBUTE = new RegExp(`\\s(${NAME})\\s*=\\s*(${VALUE})`, 'g')
const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

function unescaped(text: string): string {
  return text.replace(/&(?:(amp|lt|gt|quot|apos)|#(\d+|x[\da-fA-F]+));/g, (all, name, code) => {
    const point = Number(`0${code}`)
    return name ? ENTITIES[name]! : point <= 0x10ffff ? String.fromCodePoint(point) : all
  })
}

/** By the byte-order mark, else by the declaration, else as UTF-8. */
function decoded(bytes: Uint8Array): string {
  const start = String.fromCharCode(...bytes.subarray(0, 100))
  if (start.startsWith('\xff\xfe')) return new TextDecoder('utf-16le').decode(bytes)
  if (start.startsWith('\xfe\xff')) return new TextDecoder('utf-16be').decode(bytes)
  const isLatin = /^<\?xml[^>]*encoding=["'](iso-8859-1|windows-1252)["']/i.test(start)
  return new TextDecoder(isLatin ? 'windows-1252' : 'utf-8').decode(bytes)
}

/** The root element; null when the file isn't well-formed. */
export function readXml(bytes: Uint8Array): XmlElement | null {
  const xml = decoded(bytes).replace(/\r\n?/g, '\n')
  const open: XmlElement[] = [{ name: '', attributes: new Map(), content: [] }]
  for (TOKEN.lastIndex = 0; TOKEN.lastIndex < xml.length; ) {
    const token = TOKEN.exec(xml)?.groups
    if (!token || open.length > DEEPEST) return null
    const { content } = open.at(-1)!
    if (token.text) content.push(unescaped(token.text))
    else if (token.literal) content.push(token.literal)
    else if (token.close && open.pop()!.name !== token.close) return null
    else if (token.open) {
      const element: XmlElement = { name: token.open, attributes: new Map(), content: [] }
      for (const [, name, value] of token.attributes!.matchAll(ATTRIBUTE))
        element.attributes.set(name!, unescaped(value!.slice(1, -1)))
      content.push(element)
      if (!token.empty) open.push(element)
    }
  }
  return open.length === 1 ? (childrenOf(open[0]!)[0] ?? null) : null
}

export function childrenOf({ content }: XmlElement): XmlElement[] {
  return content.filter(part => typeof part !== 'string')
}

/** The elements of this name anywhere inside, in the file's order. */
export function elementsNamed(element: XmlElement, name: string): XmlElement[] {
  return childrenOf(element).flatMap(child =>
    child.name === name ? [child] : elementsNamed(child, name)
  )
}

export function textIn(element: XmlElement): string {
  return element.content.map(part => (typeof part === 'string' ? part : textIn(part))).join('')
}

export const localName = ({ name }: XmlElement): string => name.slice(name.indexOf(':') + 1)

/** The child elements of this name, whatever their prefix. */
export function childrenNamed(element: XmlElement | null | undefined, name: string): XmlElement[] {
  return element ? childrenOf(element).filter(child => localName(child) === name) : []
}

/** The first of them. Large files are asked for it so often that a list of all children would take long. */
export function childNamed(
  element: XmlElement | null | undefined,
  name: string
): XmlElement | undefined {
  for (const part of element?.content ?? [])
    if (typeof part !== 'string' && localName(part) === name) return part
}
