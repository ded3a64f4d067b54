// Converts the operations of a content stream that set a colour or hold an inline image.
import { zlibSync } from 'fflate'
import { unit } from '../../common/icc/curves'
import { operands } from '../../common/operands'
import { storedAs } from '../content/content-edits'
import type { ContentScanner } from '../content/content-scanner'
import { type Content, remappedSpace, type WalkState } from '../content/content-walker'
import { hexInlineOperation, inlineImage, inlineOperation } from '../content/inline-images'
import type { PdfEngine } from '../pdf-engine'
import type { SpaceConverter } from './color-spaces'
import type { Image } from './image-samples'
import { convertSmallImage, spaceOfImage } from './images'

export const COLOR_OPERATORS = new Set('g G rg RG k K cs CS sc SC scn SCN'.split(' '))

const components = (color: number[]) => operands(...color.map(unit))

/** What takes the place of one of the `COLOR_OPERATORS`; null when it stays. */
export function convertOperation(
  spaces: SpaceConverter,
  scanner: ContentScanner,
  state: WalkState,
  content: Content
): string | null {
  const { file, device, target } = spaces
  const { op } = scanner
  const strokes = op < 'a'
  const cased = (operator: string) => (strokes ? operator.toUpperCase() : operator)
  const { color, space: stated } = strokes ? state.stroke : state.fill
  const space = remappedSpace(file, content, stated)
  const [family, underlying] = file.items(space)
  if (op === cased('cs')) {
    // A palette changes among the resources; written anew, the drawing counts as changed.
    if (family === '/Indexed' && spaces.changes(space)) return `${scanner.operand()} ${op}`
    if (!spaces.conversionOf(space)) return null
    const initial = target.plate ? ` ${components(target.plate.black)} ${cased('sc')}` : ''
    return `${device.name} ${op}${initial}`
  }
  // An uncoloured pattern is painted in a colour of its space's underlying space.
  const isPattern = family === '/Pattern'
  const conversion = spaces.conversionOf(isPattern ? underlying : space)
  if (!conversion || scanner.count < conversion.channels + Number(isPattern)) return null
  const converted = components(conversion.solid(color.slice(-conversion.channels)))
  if (isPattern) return `${converted} ${scanner.operand()} ${op}`
  return `${converted} ${op.startsWith(cased('sc')) ? op : cased(device.operator)}`
}

/** The operators that make the initial black a plate's own, for content that begins with it. */
export function initialColors({ target, device }: SpaceConverter, content: Content): string | null {
  const isColoured = content.kind === 'pattern' && content.owner.get('PaintType') !== '2'
  const begins = isColoured || content.kind === 'page' || content.kind === 'appearance'
  if (!target.plate || !begins) return null
  const black = components(target.plate.black)
  return `${black} ${device.operator} ${black} ${device.operator.toUpperCase()}\n`
}

/** The new operation; null when the image stays, false when it should change but can't be read. */
export function convertInlineImage(
  engine: PdfEngine,
  spaces: SpaceConverter,
  scanner: ContentScanner,
  content: Content
): string | null | false {
  const { file } = spaces
  const named = file.dict(content.resources.get('ColorSpace'))
  const image = inlineImage(file, scanner.inlineImage, named) as Image
  const stated = spaceOfImage(file, image)
  const space = stated && remappedSpace(file, content, stated)
  const conversion = spaces.conversionOf(space)
  if (!conversion) {
    // A space among the resources is converted there.
    if (!space || [...named.values()].includes(space) || !spaces.changes(space)) return null
    const value = new Map(image.value).set('ColorSpace', spaces.special(file.list(space)))
    return inlineOperation(value, scanner.inlineImage.data)
  }
  const made = convertSmallImage(engine, spaces, conversion, image)
  if (!made) return false
  if (made.data === image.data) return inlineOperation(made.value, scanner.inlineImage.data)
  const data = zlibSync(made.data)
  return hexInlineOperation(storedAs(made.value, data).set('Filter', ['/FlateDecode']), data)
}
