// What a page's content uses that matters in print: colour spaces, transparency, fonts, hairlines.
import { byName } from '../../common/by-name'
import { meanScale } from '../../common/matrix'
import {
  type Content,
  ContentWalker,
  colorSpaceOf,
  resourceOf,
  type WalkState
} from '../content/content-walker'
import { inlineImage } from '../content/inline-images'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { nameOf, type Pace } from './copy'
import { fontName, lacksProgram } from './font-embedding'

export interface PageScan {
  rgb: boolean
  iccRgb: boolean
  iccCmyk: boolean
  /** Lab, CalRGB or CalGray. */
  lab: boolean
  spots: Set<string>
  /** Transparency: a soft mask, an alpha below 1 or a blend mode. */
  effects: boolean
  /** How many components the colour spaces have in which its transparency groups blend. */
  blends: Set<number>
  /** An isolated knockout group, which PDFium draws as an ordinary one. */
  knockouts: boolean
  /** Overprint mode 1: an ink of which a CMYK colour has none stays as it is below. */
  overprints: boolean
  /** Optional content. */
  layers: boolean
  /** How many stroked paths are thinner than `HAIRLINE`. */
  hairlines: number
  fontsMissing: Set<string>
  /** A PostScript XObject is drawn. */
  ps: boolean
  /** The pixels per inch of each image that is large enough to matter, in content order. */
  resolutions: number[]
}

export const HAIRLINE = 0.25
/** Smaller images are rules, bullets and fills. */
const LEAST_IMAGE_SIDE = 18
const MAX_SPACE_DEPTH = 6

const STROKES = new Set(['S', 's', 'B', 'B*', 'b', 'b*'])
const NO_SPOTS = new Set(['Cyan', 'Magenta', 'Yellow', 'Black', 'All', 'None'])

export const isSpot = (colorant: string): boolean => !NO_SPOTS.has(colorant)

export function isHairline(op: string, { lineWidth, ctm }: WalkState, content: Content): boolean {
  if (!STROKES.has(op) || content.kind === 'glyph' || content.inMask) return false
  // A width that is meant to be the least one may come out a little less after scaling.
  return Math.abs(lineWidth) * (meanScale(ctm) || 1) < HAIRLINE - 1e-4
}

export async function scanPages(
  file: EditedFile,
  pages: PdfValue[],
  pace: Pace
): Promise<PageScan[]> {
  const scans: PageScan[] = []
  for (const page of pages) {
    scans.push(scanPage(file, page))
    await pace(scans.length, pages.length)
  }
  return scans
}

export function scanPage(file: EditedFile, page: PdfValue): PageScan {
  const scan: PageScan = {
    ...{ rgb: false, iccRgb: false, iccCmyk: false, lab: false, spots: new Set() },
    ...{
      effects: false,
      overprints: false,
      knockouts: false,
      layers: false,
      hairlines: 0,
      fontsMissing: new Set(),
      ps: false
    },
    blends: new Set([blendOf(file, file.dict(page))]),
    resolutions: []
  }
  const fontTables = new Set<PdfDict>()
  const noteShading = (shading: PdfValue | undefined) =>
    noteSpace(file, scan, file.dict(shading).get('ColorSpace'))
  new ContentWalker(file, {
    operation(scanner, state, content) {
      const resource = (category: string) =>
        file.dict(resourceOf(file, content, category, scanner.operand()))
      switch (scanner.op) {
        case 'rg':
        case 'RG':
          scan.rgb = true
          break
        case 'cs':
        case 'CS':
          noteSpace(file, scan, colorSpaceOf(file, content, scanner.operand()))
          break
        case 'scn':
        case 'SCN':
          if (scanner.operand().startsWith('/')) noteShading(resource('Pattern').get('Shading'))
          break
        case 'sh':
          noteShading(resource('Shading'))
          break
        case 'gs':
          scan.effects ||= isTransparent(file, resource('ExtGState'))
          scan.overprints ||= file.resolve(resource('ExtGState').get('OPM')) === '1'
          break
        case 'BDC':
          scan.layers ||= scanner.operand(1) === '/OC'
          break
        case 'Do':
          noteXObject(file, scan, resource('XObject'), state, content)
          break
        case 'BI': {
          const spaces = file.dict(content.resources.get('ColorSpace'))
          const { value } = inlineImage(file, { ...scanner.inlineImage, data: '' }, spaces)
          noteXObject(file, scan, file.dict(value), state, content)
          break
        }
        default:
          if (isHairline(scanner.op, state, content)) scan.hairlines++
      }
    },
    done: ({ resources }) => fontTables.add(file.dict(resources.get('Font')))
  }).page(page)
  for (const table of fontTables)
    for (const font of Array.from(table.values(), value => file.dict(value)))
      if (lacksProgram(file, font)) scan.fontsMissing.add(fontName(file, font))
  return scan
}

/**
 * Whether a page's resources have anything that is see-through or overprints. Reading them takes far less
 * time than scanning its content, and most pages have nothing of the kind.
 */
export function hasEffects(file: EditedFile, resources: PdfDict): boolean {
  // The loop also reaches what it adds.
  const values = new Set<PdfValue>([resources])
  const numbers = new Set<number>()
  for (const value of values) {
    if (value instanceof Ref) {
      if (numbers.has(value.num)) continue
      numbers.add(value.num)
      values.add(file.object(value.num)?.value ?? 'null')
    } else if (Array.isArray(value)) for (const item of value) values.add(item)
    else if (value instanceof Map) {
      if (value.get('Type') === '/Font' && value.get('Subtype') !== '/Type3') continue
      const number = (key: string) => Number(file.resolve(value.get(key)))
      if (isTransparent(file, value) || number('SMaskInData') > 0 || number('OPM') === 1)
        return true
      for (const [key, item] of value) if (key !== 'Parent') values.add(item)
    }
  }
  return false
}

function isTransparent(file: EditedFile, state: PdfDict): boolean {
  return (
    file.dict(state.get('SMask')).size > 0 ||
    ['ca', 'CA'].some(key => Number(file.resolve(state.get(key))) < 1) ||
    file.items(state.get('BM')).some(mode => !['Normal', 'Compatible'].includes(nameOf(file, mode)))
  )
}

const BLEND_COMPONENTS = byName<number>({
  DeviceGray: 1,
  CalGray: 1,
  DeviceRGB: 3,
  CalRGB: 3,
  DeviceCMYK: 4
})

/** 0 without a space of its own. */
export function blendOf(file: EditedFile, owner: PdfDict): number {
  const [family, profile] = file.items(file.dict(owner.get('Group')).get('CS'))
  const name = nameOf(file, family)
  if (name === 'ICCBased') return Number(file.resolve(file.dict(profile).get('N'))) || 0
  return BLEND_COMPONENTS.get(name) ?? 0
}

function noteXObject(
  file: EditedFile,
  scan: PageScan,
  xobject: PdfDict,
  { ctm: [a, b, c, d] }: WalkState,
  content: Content
): void {
  const entry = (key: string) => file.resolve(xobject.get(key))
  scan.layers ||= xobject.has('OC')
  scan.ps ||= entry('Subtype') === '/PS'
  if (entry('Subtype') === '/Form') {
    noteSpace(file, scan, file.dict(entry('Group')).get('CS'))
    scan.blends.add(blendOf(file, xobject))
    const group = file.dict(entry('Group'))
    scan.knockouts ||= ['I', 'K'].every(key => file.resolve(group.get(key)) === 'true')
  }
  if (entry('Subtype') !== '/Image') return
  if (entry('ImageMask') !== 'true') noteSpace(file, scan, entry('ColorSpace'))
  scan.effects ||= !!file.stream(xobject.get('SMask')) || Number(entry('SMaskInData')) > 0
  const [w, h] = [Math.hypot(a, b), Math.hypot(c, d)]
  if (Math.min(w, h) < LEAST_IMAGE_SIDE || content.kind === 'glyph' || content.inMask) return
  scan.resolutions.push(
    Math.round(72 * Math.min(Number(entry('Width')) / w, Number(entry('Height')) / h))
  )
}

function noteSpace(file: EditedFile, scan: PageScan, space: PdfValue | undefined, depth = 0): void {
  const [family, first, second] = file.items(space)
  const noteInner = (inner: PdfValue | undefined) => {
    if (depth < MAX_SPACE_DEPTH) noteSpace(file, scan, inner, depth + 1)
  }
  const name = nameOf(file, family)
  switch (name) {
    case 'DeviceRGB':
    case 'RGB':
      scan.rgb = true
      break
    case 'ICCBased': {
      const components = Number(file.resolve(file.dict(first).get('N')))
      scan.iccRgb ||= components === 3
      scan.iccCmyk ||= components === 4
      break
    }
    case 'Lab':
    case 'CalRGB':
    case 'CalGray':
      scan.lab = true
      break
    case 'Separation':
    case 'DeviceN':
      for (const colorant of file.items(first).map(item => nameOf(file, item)))
        if (isSpot(colorant)) scan.spots.add(colorant)
      noteInner(second)
      break
    case 'Indexed':
    case 'Pattern':
      noteInner(first)
  }
}
