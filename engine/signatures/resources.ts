// What has become of the resources of signed content. Names that nothing signed uses may come: other programs
// put the fonts of their additions there. But whoever defines a name that signed content uses changes that.
import { type FlateError, FlateErrorCode } from 'fflate'
import { textOf } from '../fields/field-tree'
import { decodeName, type EditedFile, named } from '../file/edited-file'
import { inflate } from '../file/inflate'
import { type PdfDict, type PdfValue, Ref, toText } from '../file/pdf-syntax'
import type { SavedObject } from '../file/saved-file'
import type { Change } from './rule'
import type { ValueComparison } from './value-comparison'

export const keysOf = (a: PdfDict, b: PdfDict): string[] => [...new Set([...a.keys(), ...b.keys()])]

/** These replace the device colour spaces, without being named (ISO 32000-1, 8.6.5.6). */
const DEFAULT_SPACE = /^Default(Gray|RGB|CMYK)$/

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
  const isUsed = (category: string, name: string, isNew: boolean) =>
    DEFAULT_SPACE.test(decodeName(name)) ||
    signed().some(({ names, own, isBlank }) => {
      const isDefined = named(old.dict(own?.get(category)), `/${name}`) !== undefined
      return (!names || names.has(decodeName(name))) && !isDefined && !(isBlank && isNew)
    })
  let change: Change | null = null
  const [oldCategories, newCategories] = [old.dict(before), now.dict(after)]
  for (const category of keysOf(oldCategories, newCategories)) {
    // Obsolete, and without effect.
    if (category === 'ProcSet') continue
    const was = old.dict(oldCategories.get(category))
    const is = now.dict(newCategories.get(category))
    for (const name of keysOf(was, is)) {
      const isNew = !was.has(name)
      if (values.isSame(was.get(name), is.get(name))) continue
      const isHarmless = (isNew || mayExchange) && !isUsed(category, name, isNew)
      if (!isNew && !isHarmless) return 'pages'
      if (!isHarmless) change = 'resources'
    }
  }
  return change
}

/** The names in a piece of content, with the resources of its own that it takes them from first. */
export interface UsedNames {
  /** Missing for content that can't be read to its end: it may use any name. */
  names?: Set<string>
  own?: PdfDict
  /** Nothing shows yet: another program may define what it lacks, but not change what it has. */
  isBlank?: boolean
}

/** Wherever a reader might see a name, also in a string or in the data of an inline image. */
const namesIn = (text: string): Set<string> =>
  new Set(Array.from(text.matchAll(/\/([^\0\s()<>[\]{}/%]+)/g), ([, name]) => decodeName(name)))

const FILTERS = ['FlateDecode', 'LZWDecode', 'ASCIIHexDecode', 'ASCII85Decode', 'RunLengthDecode']

/** Of broken data, some readers show more than others. Where it only ends early, there is no more to show. */
function isReadable(file: EditedFile, { value, data }: SavedObject): boolean {
  const filters = file.items(file.dict(value).get('Filter')).map(it => file.resolve(it))
  if (!filters.every(filter => FILTERS.includes(String(filter).slice(1)))) return false
  if (filters[0] !== '/FlateDecode') return true
  try {
    inflate(data!)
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
      continue
    }
    const stream = item instanceof Ref && file.stream(item)
    if (stream && file.resolve(value.get('Subtype')) !== '/Image') {
      const resources = value.has('Resources') ? file.dict(value.get('Resources')) : own
      const names = isReadable(file, stream) ? namesIn(toText(file.decoded(stream))) : undefined
      found.push({ names, own: resources })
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
  { names: namesIn(textOf(file, file.inherited(annot, 'DA'))), isBlank },
  ...namesUsedBy(file, [annot.get('AP')])
]
