// An office document can link pictures, texts and spreadsheets by where they lie on the reader's computer.
// Whoever converts it would have their own files in its PDF, and send them along with it. So an office
// program only gets a copy that links nothing outside of itself.
import { strToU8, zipSync } from 'fflate'
import { fromLatin1, toLatin1 } from '../../../common/crypto/bytes'
import { TooLarge, unzip } from '../../../common/unzip'
import { writeXml } from '../../../common/xml'
import { childrenOf, localName, readXml, textIn, type XmlElement } from '../../../common/xml-reader'
import { withoutIndirect } from './binary-formulas'
import { patchStreams } from './compound-file'

export interface OwnContent {
  /** Null when the file links nothing. */
  copy: Uint8Array | null
  /** Whether its PDF lacks pictures. One can be linked and stored as well. */
  lacksPictures: boolean
}

/** An office program would take all of the computer's memory for more, and hours. */
const MOST_BYTES = 1_000_000_000

/** Fails for a file that is too large for any program. */
export function withoutOutsideLinks(file: Uint8Array): OwnContent {
  const start = toLatin1(file.subarray(0, 200))
  if (start.startsWith('PK')) return closedPackage(file)
  if (start.startsWith('{\\rt')) return closedRtf(file)
  if (isMarkup(file)) {
    const links = new Links(new Set())
    const copy = links.without(file)
    return { copy, lacksPictures: links.lacksPictures }
  }
  return { copy: patchStreams(file, withoutIndirect), lacksPictures: false }
}

/** In UTF-8 or UTF-16. */
const isMarkup = (bytes: Uint8Array) =>
  /^(\xef\xbb\xbf|\xff\xfe|\xfe\xff)?\s*<\0?[?!\w]/.test(toLatin1(bytes.subarray(0, 200)))

/** What may hold a link, also where its letters are written as references. */
const SUSPECT =
  /href|image-data|<[\w:]*Relationship\s|INDIRECT|&#|<!\[CDATA|<!--|<!DOCTYPE|<\?(?!xml\s)/i
const IS_MARKUP = /\.(xml|rels|vml|svg)$/i
/** Office programs tell an SVG by what is in it, whatever its name. */
const IS_PICTURE = /\.(png|jpe?g|gif|bmp|tiff?|[ew]mf)$/i

function closedPackage(file: Uint8Array): OwnContent {
  const names: string[] = []
  const isWanted = (name: string) => {
    names.push(name)
    return IS_MARKUP.test(name) || IS_PICTURE.test(name)
  }
  const parts = partsOf(file, isWanted)
  for (const [name, part] of parts) if (IS_PICTURE.test(name) && !isMarkup(part)) parts.delete(name)
  const inside = new Set(names)
  // Programs differ in which of two parts of one name they read.
  let isChanged = inside.size < names.length
  const links = new Links(inside)
  const change = (name: string, changed: Uint8Array | null) => {
    if (changed) parts.set(name, changed)
    isChanged ||= !!changed
  }
  const relations = [...parts].filter(([name]) => IS_RELATIONS.test(name))
  const sources = new Set(
    relations.filter(([, part]) => mayLeadOutside(part)).map(([name]) => sourceOf(name))
  )
  const uses = new Map<string, Uses>()
  for (const [name, part] of parts)
    if (sources.has(name))
      change(
        name,
        links.without(part, root => uses.set(name, usesOf(root)))
      )
    else if (!IS_RELATIONS.test(name)) change(name, links.without(part))
  for (const [name, part] of relations)
    change(name, links.withoutRelations(part, uses.get(sourceOf(name))))
  if (!isChanged) return { copy: null, lacksPictures: false }
  const all = partsOf(file, () => true)
  // OpenDocument 1.2, part 3, 3.3: the media type comes first and isn't compressed.
  const entries = Array.from(all, ([name, part]) => [
    name,
    [parts.get(name) ?? part, { level: name === 'mimetype' ? 0 : 1 }]
  ])
  const copy = zipSync(Object.fromEntries(entries))
  return { copy, lacksPictures: links.lacksPictures }
}

function partsOf(file: Uint8Array, isWanted: (name: string) => boolean): Map<string, Uint8Array> {
  try {
    return unzip(file, isWanted, MOST_BYTES)
  } catch (failure) {
    throw failure instanceof TooLarge ? failure : new Error('It is damaged.')
  }
}

/** "word/document.xml" for "word/_rels/document.xml.rels". */
const sourceOf = (relations: string) => relations.replace(/_rels\/([^/]*)\.rels$/i, '$1')

const IS_RELATIONS = /\.rels$/i

/** Whether it is worth finding out who uses these relations. */
const mayLeadOutside = (relations: Uint8Array) => {
  const text = new TextDecoder().decode(relations)
  return /external|&#/i.test(text) || text.includes('\0')
}

/** These only lead somewhere when the reader clicks. */
const HYPERLINKS = new Set(['a', 'hyperlink', 'hlinkClick', 'hlinkHover', 'hlinkMouseOver'])
const PICTURES = /^(image|fill-image|background-image|list-level-style-image|blip)$/
/** Where a spreadsheet has what it calculates. */
const FORMULAS = /^(f|formula\d?|definedName)$/i
/** It makes an address of any text, also one of another file, which is read then. */
const INDIRECT = /INDIRECT/i

/** Takes the links out of a document's parts, and notes whether it lacks pictures without them. */
class Links {
  lacksPictures = false
  #isChanged = false

  constructor(private readonly inside: Set<string>) {}

  /** `look` sees all that the part has, before it is changed. */
  without(part: Uint8Array, look?: (root: XmlElement) => void): Uint8Array | null {
    const change = (root: XmlElement) => {
      look?.(root)
      this.#close(root)
    }
    return this.#rewritten(part, change, !!look)
  }

  /** ECMA-376, part 2, 9: what the parts of a package refer to. */
  withoutRelations(part: Uint8Array, uses?: Uses): Uint8Array | null {
    return this.#rewritten(part, root => {
      for (const { attributes } of childrenOf(root)) {
        if (!/^external$/i.test(attributes.get('TargetMode') ?? '')) continue
        const use = uses?.get(attributes.get('Id') ?? '')
        if (use?.isHyperlink) continue
        // Office programs write this for a picture that they couldn't find.
        attributes.set('Target', 'NULL')
        this.#isChanged = true
        this.lacksPictures ||= !!use?.isShown
      }
    })
  }

  #rewritten(
    part: Uint8Array,
    change: (root: XmlElement) => void,
    mustRead = false
  ): Uint8Array | null {
    const text = new TextDecoder().decode(part)
    const encoding = /^\s*<\?xml[^>]*encoding\s*=\s*["']([^"']*)/.exec(text)?.[1] ?? 'utf-8'
    const isHarmless = /^utf-8$/i.test(encoding) && !text.includes('\0') && !SUSPECT.test(text)
    if (isHarmless && !mustRead) return null
    const root = readXml(part)
    if (!root && isHarmless) return null
    if (!root) throw new Error('It is damaged.')
    this.#isChanged = false
    change(root)
    // What isn't read here as others read it is written plainly.
    const isPlain = /^(utf-8|us-ascii|iso-8859-1|windows-1252|utf-16)$/i.test(encoding)
    return this.#isChanged || !isPlain || text.includes('<!DOCTYPE')
      ? strToU8(`<?xml version="1.0" encoding="UTF-8"?>\n${writeXml(root)}`)
      : null
  }

  #close(element: XmlElement): void {
    const { attributes } = element
    const name = localName(element)
    for (const [key, value] of attributes) {
      const own = key.slice(key.indexOf(':') + 1)
      if (own === 'formula' || own === 'Formula') this.#closeFormula(element, key, value)
      const isLink = own === 'image-data' || (own === 'href' && !HYPERLINKS.has(name))
      if (!isLink || this.#isInside(value)) continue
      attributes.set(key, '')
      this.#isChanged = true
      this.lacksPictures ||= PICTURES.test(name)
    }
    let isCalculated = false
    for (const part of element.content) {
      if (typeof part === 'string') continue
      if (FORMULAS.test(localName(part)) && INDIRECT.test(textIn(part))) {
        part.content = ['NA()']
        isCalculated = true
      } else this.#close(part)
    }
    if (!isCalculated) return
    this.#isChanged = true
    // The figure that was stored with the formula stays.
    if (childrenOf(element).some(child => localName(child) === 'v'))
      element.content = element.content.filter(
        part => typeof part === 'string' || localName(part) !== 'f'
      )
  }

  #closeFormula({ attributes, content }: XmlElement, key: string, value: string): void {
    if (!INDIRECT.test(value)) return
    if (content.length) attributes.delete(key)
    else attributes.set(key, `${/^\w+:/.exec(value)?.[0] ?? ''}=NA()`)
    this.#isChanged = true
  }

  #isInside(address: string): boolean {
    if (/^(#|data:)/.test(address) || !address) return true
    const path = address.replace(/^\.\//, '').replace(/\/$/, '')
    if (/^\/|^\.\.|\/\.\.|:/.test(path)) return false
    return (
      this.inside.has(path) || Array.from(this.inside).some(name => name.startsWith(`${path}/`))
    )
  }
}

const attribute = ({ attributes }: XmlElement, name: string) =>
  Array.from(attributes).find(([key]) => key.endsWith(`:${name}`))?.[1]

/** What a relation is used for. */
interface Use {
  /** Only something to click leads there. */
  isHyperlink: boolean
  /** A picture that isn't stored as well. */
  isShown: boolean
}

type Uses = Map<string, Use>

/** By whatever any attribute says, relations among it. */
function usesOf(root: XmlElement): Uses {
  const uses: Uses = new Map()
  const look = (element: XmlElement) => {
    const name = localName(element)
    const isShown = PICTURES.test(name) && !attribute(element, 'embed')
    for (const value of element.attributes.values()) {
      const known = uses.get(value)
      uses.set(value, {
        isHyperlink: HYPERLINKS.has(name) && known?.isHyperlink !== false,
        isShown: isShown || !!known?.isShown
      })
    }
    for (const child of childrenOf(element)) look(child)
  }
  look(root)
  return uses
}

/** Fields whose result is read from another file. */
const FILE_FIELD = /^\s*(INCLUDE\w*|IMPORT|LINK|DDE\w*)\b/i
/** It goes on to the end of the group in which it stands. */
const INSTRUCTION = /(?:\\\*\s*)?\\fldinst\b/g

/** Keeps what such a field showed when the file was saved. */
function closedRtf(file: Uint8Array): OwnContent {
  const rtf = toLatin1(file)
  const pieces: string[] = []
  let kept = 0
  let lacksPictures = false
  for (const { index } of rtf.matchAll(INSTRUCTION)) {
    if (index < kept) continue
    const end = groupEnd(rtf, index)
    const instruction = rtfText(rtf.slice(index, end))
    if (!FILE_FIELD.test(instruction)) continue
    pieces.push(rtf.slice(kept, index))
    kept = end
    lacksPictures ||= /^\s*(INCLUDEPICTURE|IMPORT)/i.test(instruction)
  }
  if (!kept) return { copy: null, lacksPictures }
  return { copy: fromLatin1(pieces.join('') + rtf.slice(kept)), lacksPictures }
}

/** The brace that ends the group in which this place is. */
function groupEnd(rtf: string, start: number): number {
  const brace = /\\[\s\S]|[{}]/g
  brace.lastIndex = start
  let depth = 0
  for (let found = brace.exec(rtf); found; found = brace.exec(rtf)) {
    if (found[0] === '{') depth++
    if (found[0] === '}' && depth-- === 0) return found.index
  }
  return rtf.length
}

/** The characters of a group, without how they look. */
const rtfText = (group: string) =>
  group
    .replace(/[\r\n{}]/g, '')
    .replace(/\\'([\da-f]{2})|\\u(-?\d+) ?\??|\\[a-z]+-?\d* ?|\\\*/gi, (_, hex, code) =>
      hex || code ? String.fromCharCode(hex ? Number.parseInt(hex, 16) : Number(code)) : ''
    )
