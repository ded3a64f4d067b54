// What has become of the resources of signed content. Names that nothing signed uses may come: other programs
// put the fonts of their additions there. But whoever defines a name that signed content uses changes that.

import { type FlateError, FlateErrorCode } from 'fflate'
import { byName } from '../../common/by-name'
import { acroForm, textOf } from '../fields/field-tree'
import { decodeName, type EditedFile, named } from '../file/edited-file'
import { inflate } from '../file/inflate'
import { type PdfDict, type PdfValue, Ref, toText } from '../file/pdf-syntax'
import type { SavedObject } from '../file/saved-file'
import type { Change } from './rule'
import type { ValueComparison } from './value-comparison'

export const keysOf = (a: PdfDict, b: PdfDict): string[] => [...new Set([...a.keys(), ...b.keys()])]

/** These replace the device colour spaces, without being named (ISO 32000-1, 8.6.5.6). */
export const DEFAULT_SPACE = /^Default(Gray|RGB|CMYK)$/

/**
 * `signed` is the content that may take its resources from here. Those of a form are a store, in which signers
 * also exchange what nothing signed uses: `mayExchange`.
 */
export function resourceChange(
  values: ValueComparison,
  before: PdfValue | undefined,
  after: PdfValue | undefined,
  signed: () => UsedNames[],
  mayExchange = false
): Change | null {
  const { old, now } = values
  const judged = old.dict(before)
  const isUsed = (category: string, name: string, value: PdfValue | undefined, isNew: boolean) =>
    DEFAULT_SPACE.test(decodeName(name)) ||
    signed().some(({ names, own, isBlank }) => {
      const defined = named(old.dict(own?.get(category)), `/${name}`)
      // Some readers go on to the page's resources from a definition that they can't use.
      const isDefined = mayExchange
        ? old.dict(defined).size > 0
        : (own !== judged && !!old.stream(defined)) || values.isSame(defined, value)
      return (!names || names.has(decodeName(name))) && !isDefined && !(isBlank && isNew)
    })
  let change: Change | null = null
  const [oldCategories, newCategories] = [judged, now.dict(after)]
  for (const category of keysOf(oldCategories, newCategories)) {
    // Obsolete, and without effect. PDFBox and iText write their own list of them.
    if (category === 'ProcSet') continue
    // Many programs leave the look of a signature in the form's store, from which no field draws.
    if (mayExchange && category === 'XObject') continue
    const was = old.dict(oldCategories.get(category))
    const is = now.dict(newCategories.get(category))
    for (const name of keysOf(was, is)) {
      const isNew = !was.has(name)
      if (values.isSame(was.get(name), is.get(name))) continue
      // LibreOffice has pages share the form's store, where PDFBox and iText give all signatures' looks one name.
      const mayDiffer = isNew || mayExchange || (category === 'XObject' && is.has(name))
      const isHarmless = mayDiffer && !isUsed(category, name, is.get(name), isNew)
      if (!isNew && !isHarmless) return 'pages'
      if (!isHarmless) change = 'resources'
    }
  }
  return change
}

/** The operators that take a name from each category, wherever a reader might see them. */
const TAKERS = byName<RegExp>({
  ColorSpace: /cs|CS|BI/,
  ExtGState: /gs/,
  Font: /Tf/,
  Pattern: /scn|SCN/,
  Properties: /BDC|DP/,
  Shading: /sh/,
  XObject: /Do/
})

/**
 * Whether a stream comes to find other things under its names, because its own resources begin or cease to hide
 * those of the page: for some readers by an entry for their category, for others by being there at all.
 */
export function hidesOthers(
  { old, now }: ValueComparison,
  before: PdfValue | undefined,
  after: PdfValue | undefined,
  content: () => UsedNames[]
): boolean {
  const [was, is] = [old.resolve(before) instanceof Map, now.resolve(after) instanceof Map]
  const isHidden = (file: EditedFile, resources: PdfValue | undefined, category: string) =>
    file.resolve(named(file.dict(resources), `/${category}`)) instanceof Map
  const changed = [...TAKERS.keys()].filter(
    it => was !== is || isHidden(old, before, it) !== isHidden(now, after, it)
  )
  return (
    changed.length > 0 &&
    content().some(
      ({ names, text }) =>
        !names || (text !== undefined && changed.some(category => TAKERS.get(category)!.test(text)))
    )
  )
}

/** The names in a piece of content, with the resources of its own that it takes them from first. */
export interface UsedNames {
  /** Missing for content that can't be read to its end: it may use any name. */
  names?: Set<string>
  own?: PdfDict
  text?: string
  /** Nothing shows yet: another program may define what it lacks, but not change what it has. */
  isBlank?: boolean
}

/** Of longer names, and of what follows a zero byte, some readers see only the beginning. */
const LONGEST_NAME = 127
const ODD_NAME = /#(?:00|(?![0-9a-f]{2}))/i

/** Wherever a reader might see a name, also in a string or in the data of an inline image. */
function namesIn(text: string): Set<string> | undefined {
  const names = new Set(
    Array.from(text.matchAll(/\/([^\0\t\n\f\r ()<>[\]{}/%]*)/g), ([, name]) => name)
  )
  const isOdd = [...names].some(name => name.length > LONGEST_NAME || ODD_NAME.test(name))
  return isOdd ? undefined : new Set([...names].map(decodeName))
}

/** All that may stand in data of these text encodings, up to its end. */
const TEXT_FILTERS = byName<RegExp>({
  '/ASCIIHexDecode': /^[\0\t\n\f\r 0-9a-f]*(?:>|$)/i,
  '/ASCII85Decode': /^[\0\t\n\f\r !-uz]*(?:~|$)/
})

/**
 * What decides beside /Filter how data is decoded. Some readers take the short forms, which are for inline images,
 * for the long ones (ISO 32000-1, table 93).
 */
const DECODING = ['DecodeParms', 'DP', 'F', 'FFilter', 'FDecodeParms']

export const hasDecodingParameters = (file: EditedFile, { value }: SavedObject): boolean =>
  DECODING.flatMap(key => file.items(file.dict(value).get(key)))
    .map(item => file.resolve(item) ?? 'null')
    .some(item => (item instanceof Map ? item.size > 0 : item !== 'null'))

/** A content stream; undefined if some readers might see more of it than others. */
export function contentOf(file: EditedFile, { value, data = new Uint8Array() }: SavedObject) {
  const dict = file.dict(value)
  if (hasDecodingParameters(file, { value })) return undefined
  let content = data
  for (const item of file.items(dict.get('Filter'))) {
    const filter = String(file.resolve(item))
    const isReadable =
      filter === '/FlateDecode' ? isWhole(content) : TEXT_FILTERS.get(filter)?.test(toText(content))
    if (!isReadable) return undefined
    content = file.decoded({ value: new Map([['Filter', filter]]), data: content })
  }
  return toText(content)
}

/** Of broken data, some readers show more than others. Where it only ends early, there is no more to show. */
function isWhole(data: Uint8Array): boolean {
  try {
    inflate(data)
    return true
  } catch (error) {
    return (error as FlateError).code === FlateErrorCode.UnexpectedEOF
  }
}

/** What these entries of fonts and of streams lead to paints nothing. */
const [FONT_DATA, STREAM_DATA] = [
  ['FontDescriptor', 'ToUnicode', 'Encoding'],
  ['Metadata', 'PieceInfo']
]

/** The names in content streams, and in all that these may paint. */
export function namesUsedBy(file: EditedFile, content: (PdfValue | undefined)[]): UsedNames[] {
  const found: UsedNames[] = []
  // An image may name its colour space instead of holding it.
  const stated = new Set<string>()
  const met = new Set<PdfValue>()
  const pending: [PdfValue | undefined, own?: PdfDict][] = content.map(item => [item])
  for (let next = pending.pop(); next; next = pending.pop()) {
    const [item, own] = next
    const value = file.resolve(item)
    if (typeof value === 'string' && value.startsWith('/')) stated.add(decodeName(value.slice(1)))
    if (!(value instanceof Map || Array.isArray(value)) || met.has(value)) continue
    met.add(value)
    if (Array.isArray(value)) {
      pending.push(...value.map((part): [PdfValue, PdfDict?] => [part, own]))
      // Some readers put the parts of a page's content together without a blank.
      const parts = value.flatMap(part => file.stream(part) ?? [])
      if (parts.length > 1)
        found.push({ names: namesIn(parts.map(part => contentOf(file, part)).join('')), own })
      continue
    }
    const stream = item instanceof Ref && file.stream(item)
    if (stream && file.resolve(value.get('Subtype')) !== '/Image') {
      const resources = value.has('Resources') ? file.dict(value.get('Resources')) : own
      const text = contentOf(file, stream)
      const names = text === undefined ? undefined : namesIn(text)
      found.push({ names, own: resources, text })
    }
    const isFont = file.resolve(value.get('Type')) === '/Font'
    const glyphs = isFont ? file.dict(value.get('Resources')) : undefined
    const unpainted = isFont ? FONT_DATA : stream ? STREAM_DATA : []
    for (const [key, part] of value)
      if (!unpainted.includes(key) && !(isFont && typeof part === 'string'))
        pending.push([part, key === 'CharProcs' ? glyphs : stream ? undefined : own])
  }
  return [...found, { names: stated }]
}

/** Those in its appearance streams, and in the default appearance that stands in for a missing one. */
export const namesInAnnot = (file: EditedFile, annot: PdfDict, isBlank?: boolean): UsedNames[] => [
  {
    names: namesIn(textOf(file, file.inherited(annot, 'DA') ?? acroForm(file).get('DA'))),
    isBlank
  },
  ...namesUsedBy(file, [annot.get('AP')])
]
