// Colour spaces (ISO 32000-1, 8.6) on their way to one device space, the target.
import { byName } from '../../common/by-name'
import { unit } from '../../common/icc/curves'
import type { ColorMap } from '../../common/icc/grids'
import type { IccProfile } from '../../common/icc/profile'
import type { EditedFile } from '../file/edited-file'
import {
  hexString,
  type PdfDict,
  type PdfValue,
  stringBytes,
  toBytes,
  toText,
  writeValue
} from '../file/pdf-syntax'
import { calibratedRgb } from './calibrated-rgb'
import { mappedFunction, newFunction } from './functions'
import type { Samples } from './image-samples'
import { embeddedProfile } from './output-intents'

export type Family = 'gray' | 'rgb' | 'cmyk' | 'lab'

const DEVICE = {
  gray: { name: '/DeviceGray', channels: 1, operator: 'g' },
  rgb: { name: '/DeviceRGB', channels: 3, operator: 'rg' },
  cmyk: { name: '/DeviceCMYK', channels: 4, operator: 'k' }
}

/** A space whose components are a colour themselves, unlike an index or a tint. */
export interface Source {
  family: Family
  /** The profile of an ICCBased or CalRGB space, made on demand; null for others and for damaged ones. */
  profile(): IccProfile | null
}

export interface Maps {
  /** For text, lines and fills. */
  solid: ColorMap
  /** For pixels and blends. */
  tone: ColorMap
  /** On a plate, the first half of `tone`: the inks, which `Plate.show` makes colours of. */
  inks?: ColorMap
}

export interface Target {
  family: keyof typeof DEVICE
  /** Null for a source that stays as it is. */
  mapsFor(source: Source): Maps | null
  /** Set for grey: whether a colour that isn't has come since this was last asked. An image without one stays. */
  tookColor?(): boolean
  /** Set for grey: to be told of a colour that wasn't converted here. */
  noteColor?(): void
  /** Set when the result is only rendered, to show ink amounts, and never saved. */
  plate?: Plate
}

export interface Plate {
  /** The target's colour for the initial black. */
  black: number[]
  /** The target's colour for these inks; masks have none. */
  show?: ColorMap
  /** Images are thinned out to this many pixels a side. */
  maxSidePx: number
  /** The thinned images, which the page's other plates need too, and their pixels as inks. */
  samples: Map<PdfDict, Samples>
  inks: Map<PdfDict, Samples>
}

export interface Conversion extends Maps {
  channels: number
  /** The least and greatest value of each component. */
  ranges: number[]
}

const FAMILIES = byName<Family>({
  '/DeviceGray': 'gray',
  '/CalGray': 'gray',
  '/DeviceRGB': 'rgb',
  '/CalRGB': 'rgb',
  '/DeviceCMYK': 'cmyk',
  '/Lab': 'lab'
})
const BY_COUNT = byName<Family>({ 1: 'gray', 3: 'rgb', 4: 'cmyk' })

/** The process inks that each colorant name stands for. */
const PROCESS_INKS = new Map<PdfValue | undefined, number[]>([
  ['/Cyan', [0]],
  ['/Magenta', [1]],
  ['/Yellow', [2]],
  ['/Black', [3]],
  ['/All', [0, 1, 2, 3]],
  ['/None', []]
])

export const unitRanges = (count: number) => Array.from({ length: count * 2 }, (_, i) => i % 2)

export const toByte = (component: number) => Math.round(unit(component) * 255)

export class SpaceConverter {
  readonly device: (typeof DEVICE)[Target['family']]
  /** How many Separation and DeviceN spaces got another alternate space. */
  spotCount = 0
  hasFailed = false
  private readonly conversions = new Map<PdfValue | undefined, Conversion | null>()
  private readonly functions = new Map<ColorMap, Map<unknown, PdfValue>>()
  private readonly specials = new Map<PdfValue[], PdfValue[]>()

  constructor(
    readonly file: EditedFile,
    readonly target: Target
  ) {
    this.device = DEVICE[target.family]
  }

  /** Null for a space that stays, and for the special ones, whose components keep their values. */
  conversionOf(space: PdfValue | undefined): Conversion | null {
    const [kind, parameters] = this.file.items(space).map(item => this.file.resolve(item))
    // Many spaces share one profile, whose grid is costly.
    let key = kind === '/ICCBased' || kind === '/Lab' ? parameters : kind
    // Older programs spell the same CalRGB space out for each picture.
    if (kind === '/CalRGB' && parameters) key = writeValue(parameters)
    if (!this.conversions.has(key)) this.conversions.set(key, this.newConversion(space))
    return this.conversions.get(key)!
  }

  private newConversion(space: PdfValue | undefined): Conversion | null {
    const { file } = this
    const [first, parameters] = file.items(space)
    const kind = String(file.resolve(first))
    const isIcc = kind === '/ICCBased'
    const entries = file.dict(parameters)
    const family = isIcc ? BY_COUNT.get(String(file.resolve(entries.get('N')))) : FAMILIES.get(kind)
    if (!family) return null
    const channels = family === 'lab' ? 3 : DEVICE[family].channels
    const profile = () => {
      if (kind === '/CalRGB') return calibratedRgb(file, entries)
      const found = isIcc ? embeddedProfile(file, parameters) : null
      return found?.space.trim().toLowerCase() === family ? found : null
    }
    const maps = this.target.mapsFor({ family, profile })
    const [aMin = -100, aMax = 100, bMin = -100, bMax = 100] = file.numbers(entries.get('Range'))
    const ranges = family === 'lab' ? [0, 100, aMin, aMax, bMin, bMax] : unitRanges(channels)
    return maps && { ...maps, channels, ranges }
  }

  /**
   * An Indexed, Pattern, Separation or DeviceN space on top of the target; the same array when it is
   * none of them or needs no change.
   */
  special(space: PdfValue[]): PdfValue[] {
    const known = this.specials.get(space)
    if (known) return known
    // A damaged space may be its own base.
    this.specials.set(space, space)
    try {
      this.specials.set(space, this.newSpecial(space))
    } catch {
      this.hasFailed = true
    }
    return this.specials.get(space)!
  }

  /** A function with the target's colours as results. Many shadings may share one. */
  functionFor(value: PdfValue | undefined, { tone }: Conversion): PdfValue {
    const made = this.functions.get(tone) ?? new Map()
    this.functions.set(tone, made)
    const key = this.file.resolve(value)
    if (!made.has(key)) made.set(key, mappedFunction(this.file, value, tone))
    return made.get(key)
  }

  /** Whether this is a special space that changes. */
  changes(space: PdfValue | undefined): boolean {
    const found = this.file.resolve(space)
    return Array.isArray(found) && this.special(found) !== found
  }

  private newSpecial(space: PdfValue[]): PdfValue[] {
    const { file, device } = this
    const [kind, base, highest, lookup] = space
    if (kind === '/Separation' || kind === '/DeviceN') return this.tinted(space)
    if (kind !== '/Indexed' && kind !== '/Pattern') return space
    if (this.changes(base)) return space.with(1, this.special(file.list(base)))
    const conversion = this.conversionOf(base)
    if (!conversion) return space
    if (kind === '/Pattern') return [kind, device.name]
    const { channels, ranges, tone } = conversion
    const stream = file.stream(lookup)
    const table = stream ? file.decoded(stream) : toBytes(stringBytes(String(file.resolve(lookup))))
    const colors = Array.from(
      { length: Math.min(255, Number(file.resolve(highest))) + 1 },
      (_, i) =>
        Array.from({ length: channels }, (_, k) => {
          const [low, high] = ranges.slice(k * 2)
          return low + ((table[i * channels + k] ?? 0) / 255) * (high - low)
        })
    )
    return this.indexed(colors.map(color => tone(color)))
  }

  /** An Indexed space of these target colours. */
  indexed(colors: number[][]): PdfValue[] {
    const table = toText(Uint8Array.from(colors.flat(), toByte))
    return ['/Indexed', this.device.name, String(colors.length - 1), hexString(table)]
  }

  /** The colorants stay; only what stands in for them on other devices changes. */
  private tinted(space: PdfValue[]): PdfValue[] {
    const { file, device } = this
    const [kind, names, alternate, tintTransform, attributes] = space
    const conversion = this.conversionOf(alternate)
    if (!conversion) return space
    const inks = file.items(names).map(name => PROCESS_INKS.get(file.resolve(name)))
    const isProcess = this.target.plate && inks.every(ink => ink)
    const inksOf: ColorMap = tints =>
      [0, 1, 2, 3].map(ink => Math.max(0, ...tints.filter((_, i) => inks[i]?.includes(ink))))
    const fromCmyk = isProcess && this.conversionOf('/DeviceCMYK')?.tone
    const transform = fromCmyk
      ? newFunction(file, unitRanges(inks.length), tints => fromCmyk(inksOf(tints)))
      : this.functionFor(tintTransform, conversion)
    this.spotCount++
    const result = [kind, names, device.name, transform]
    // The other attributes of a DeviceN space describe its process colours in the old space.
    const colorants = file.dict(attributes).get('Colorants')
    return colorants ? [...result, new Map([['Colorants', colorants]])] : result
  }
}
