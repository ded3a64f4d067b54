// Pages that keep their device colours while those of the rest of their file are converted. These colours
// and the page's transparency groups get a profile, so that they look and blend everywhere as they did.
import type { IccProfile } from '../../common/icc/profile'
import { ContentEdits } from '../content/content-edits'
import type { ContentScanner } from '../content/content-scanner'
import {
  type Content,
  ContentWalker,
  remappedSpace,
  type WalkState
} from '../content/content-walker'
import { inlineImage, inlineOperation } from '../content/inline-images'
import { dictionary, type EditedFile } from '../file/edited-file'
import { reachable } from '../file/full-save'
import { mapValue, type PdfDict, type PdfValue, Ref, writeValue } from '../file/pdf-syntax'

/** A device space, and the ICCBased one that takes its place. */
interface Replacement {
  device: string
  operator: string
  space: Ref
  /** How often it took that place. */
  uses: number
}

/** The entries with what a page paints; the others lead to comments and to other pages. */
const PAINTED = ['Contents', 'Resources', 'Group']

/**
 * Afterwards no other page leads to the objects that these paint, except those without colours. Answers
 * whether any colour lacked a profile.
 */
export function keepColors(file: EditedFile, pages: Ref[], profile: IccProfile): boolean {
  const [device, operator] = profile.channels === 4 ? ['/DeviceCMYK', 'k'] : ['/DeviceRGB', 'rg']
  const entries = dictionary({ N: String(profile.channels), Alternate: device })
  const space = file.add(['/ICCBased', file.addCompressed(entries, profile.bytes)])
  const replacement = { device, operator, space, uses: 0 }
  const own = separated(file, pages, replacement)
  for (const { num } of pages) {
    const page = new Map(file.dict(new Ref(num)))
    const group = new Map(file.dict(page.get('Group'))).set('S', '/Transparency')
    if (!group.has('CS')) group.set('CS', device)
    const resources = file.inherited(page, 'Resources') ?? new Map()
    page.set('Group', own(group)).set('Resources', own(resources))
    page.set('Contents', own(page.get('Contents') ?? []))
    file.set(num, page)
  }
  const edits = new ContentEdits(file)
  const walker = new ContentWalker(file, {
    operation(scanner, state, content) {
      const text = withProfile(file, scanner, state, content, replacement)
      if (text) edits.put(content, scanner, text)
    },
    done: content => edits.done(content)
  })
  for (const page of pages) walker.page(page)
  return edits.write() + replacement.uses > 0
}

/**
 * Answers a function that gives what these pages paint objects of its own, wherever others use them too,
 * and that replaces the device space in them.
 */
function separated(
  file: EditedFile,
  pages: Ref[],
  replacement: Replacement
): (value: PdfValue) => PdfValue {
  const { device, space } = replacement
  const kept = new Set(pages.map(({ num }) => num))
  const without = (value: PdfValue, keys: string[]) =>
    new Map([...file.dict(value)].filter(([key]) => !keys.includes(key)))
  const root = file.trailer.get('Root')!
  const shared = reachable(num => {
    const object = file.object(num)
    // The structure tree refers to forms in the content that it describes.
    if (root instanceof Ref && num === root.num) return { value: without(root, ['StructTreeRoot']) }
    return object && kept.has(num) ? { value: without(object.value, PAINTED) } : object
  }, root)
  const places = new Map<number, Ref>()
  const own = (value: PdfValue): PdfValue => {
    if (value === device) {
      replacement.uses++
      return space
    }
    if (value instanceof Ref) return place(value)
    if (Array.isArray(value)) return value[0] === '/ICCBased' ? value : value.map(own)
    if (!(value instanceof Map)) return value
    const dict = new Map(Array.from(value, ([key, item]) => [key, own(item)]))
    // Nonzero overprint mode isn't for ICCBased spaces (ISO 19005-2, 6.2.4.2).
    return dict.has('OPM') && device === '/DeviceCMYK' ? dict.set('OPM', '0') : dict
  }
  const place = (ref: Ref): PdfValue => {
    const object = file.object(ref.num)
    const known = places.get(ref.num)
    if (known || !object || ref.num === space.num || hasNoColors(file, object.value))
      return known ?? ref
    // An object can't be a mere reference to another.
    if (object.value === device) return own(device)
    const target = shared.has(ref.num) ? file.add('null') : ref
    places.set(ref.num, target)
    file.set(target.num, own(object.value), object.data)
    return target
  }
  return own
}

/** Fonts, masks and layers serve pages of both kinds. */
function hasNoColors(file: EditedFile, value: PdfValue): boolean {
  const dict = file.dict(value)
  const is = (key: string, ...names: string[]) =>
    names.includes(String(file.resolve(dict.get(key))))
  if (is('Type', '/Font')) return !is('Subtype', '/Type3')
  return (
    is('Type', '/OCG', '/OCMD', '/Page') ||
    is('ImageMask', 'true') ||
    is('ColorSpace', '/DeviceGray')
  )
}

/** The operation with the device space replaced; null when it doesn't name that. */
function withProfile(
  file: EditedFile,
  scanner: ContentScanner,
  state: Readonly<WalkState>,
  content: Content,
  { device, operator, space }: Replacement
): string | null {
  const { op } = scanner
  const { resources, text } = content
  const remapped = remappedSpace(file, content, device)
  const own = remapped === device ? space : remapped
  const strokes = op < 'a'
  const cased = (other: string) => (strokes ? other.toUpperCase() : other)
  const operation = text.slice(scanner.start, scanner.end - op.length)
  if (op === cased(operator))
    return `${nameFor(file, resources, own)} ${cased('cs')} ${operation}${cased('scn')}`
  if (op === cased('cs') && scanner.operand() === device)
    return `${nameFor(file, resources, own)} ${op}`
  // "sc" isn't defined for ICCBased spaces (ISO 32000-1, table 74).
  const [family] = file.items((strokes ? state.stroke : state.fill).space)
  if (op === cased('sc') && [device, '/ICCBased'].includes(String(family)))
    return operation + cased('scn')
  if (op !== 'BI') return null
  const spaces = file.dict(resources.get('ColorSpace'))
  const image = file.dict(inlineImage(file, scanner.inlineImage, spaces).value)
  const old = image.get('ColorSpace') ?? 'null'
  const replaced = mapValue(old, part => (part === device ? own : part))
  if (writeValue(replaced) === writeValue(old)) return null
  image.set('ColorSpace', nameFor(file, resources, replaced))
  return inlineOperation(image, scanner.inlineImage.data)
}

/** The name of a colour space among the resources, where it is put if it isn't there. */
function nameFor(file: EditedFile, resources: PdfDict, space: PdfValue): string {
  const spaces = file.dict(resources.get('ColorSpace'))
  if (!spaces.size) resources.set('ColorSpace', spaces)
  const written = writeValue(space)
  for (let i = 1; ; i++) {
    const name = `Kept${i}`
    if (!spaces.has(name)) spaces.set(name, space)
    if (writeValue(spaces.get(name)!) === written) return `/${name}`
  }
}
