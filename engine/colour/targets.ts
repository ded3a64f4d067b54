// Where colours go: to CMYK, to RGB, or onto the plates of the ink preview.
import { type ColorMap, table3, table4 } from '../../common/icc/grids'
import { labToXyz } from '../../common/icc/lab'
import { chain } from '../../common/icc/lut-tags'
import { fromXyz, transform } from '../../common/icc/transform'
import type { Family, Maps, Plate, Source, Target } from './color-spaces'
import { type ColorConv, cmykOf, isGray, onDemand, rgbOf, withoutScum } from './converter'
import type { Targets } from './recoloring'
import { srgb } from './srgb'

const both = (map: ColorMap): Maps => ({ solid: map, tone: map })

/** ISO 32000-1, 11.5.3. */
const luminosity: ColorMap = ([r, g, b]) => [0.3 * r + 0.59 * g + 0.11 * b]

const LUMINOSITIES: Record<Family, ColorMap> = {
  gray: gray => gray,
  rgb: luminosity,
  cmyk: chain(rgbOf, luminosity),
  lab: ([lightness]) => [lightness / 100]
}

function maskTarget(families: Family[]): Target {
  return {
    family: 'gray',
    mapsFor: ({ family }) => (families.includes(family) ? both(LUMINOSITIES[family]) : null)
  }
}

/** An RGB space with a profile of its own, such as a camera's, is read through that. */
function rgbMaps(source: Source, conv: ColorConv | null): Maps {
  if (!conv) return both(cmykOf)
  const own = source.profile()
  if (!own || /sRGB/i.test(own.name)) return { solid: conv.rgbToCmyk, tone: conv.rgbToCmykPx }
  const grid = onDemand(() => table3(transform(own, conv.profile, conv.intent), 4, conv.points))
  const inSrgb = transform(own, srgb())
  const tone: ColorMap = rgb => withoutScum(grid(rgb))
  const solid: ColorMap = rgb => {
    if (!conv.keepBlack || !isGray(rgb)) return tone(rgb)
    const [, level] = inSrgb(rgb)
    return conv.rgbToCmyk([level, level, level])
  }
  return { solid, tone }
}

/** Straight through the profile: many spot colours are described in Lab, and lie outside sRGB. */
function labMaps(conv: ColorConv | null): Maps {
  if (!conv) return both(chain(labToXyz, fromXyz(srgb(), 1), cmykOf))
  const solid = chain(labToXyz, fromXyz(conv.profile, conv.intent), withoutScum)
  const grid = onDemand(() =>
    table3(
      ([lightness, a, b]) => solid([100 * lightness, 255 * a - 128, 255 * b - 128]),
      4,
      conv?.points
    )
  )
  const tone: ColorMap = ([lightness, a, b]) =>
    withoutScum(grid([lightness / 100, (a + 128) / 255, (b + 128) / 255]))
  return { solid, tone }
}

/** The least ink that presses with 8 bits a colour know from none. No dot comes of it on paper. */
const TRACE = 0.002

/** Paints over what lies below it also in overprint mode 1, as an RGB colour does. Black needn't. */
const covering: ColorMap = cmyk => (cmyk[3] > 0.99 ? cmyk : cmyk.map(ink => Math.max(ink, TRACE)))

/** With `withLab`, Lab colours change too, which print as they are wherever they are allowed. */
export function cmykTargets(conv: ColorConv | null, overprints = false, withLab = false): Targets {
  const mapsFor = (source: Source) => {
    const isLab = withLab && source.family === 'lab'
    if (source.family !== 'rgb' && !isLab) return null
    const maps = isLab ? labMaps(conv) : rgbMaps(source, conv)
    return overprints ? { ...maps, solid: chain(maps.solid, covering) } : maps
  }
  return { main: { family: 'cmyk', mapsFor }, mask: maskTarget(['rgb']) }
}

export function rgbTargets(conv: ColorConv | null): Targets {
  const mapsFor = ({ family, profile }: Source) => {
    if (family !== 'cmyk') return null
    const own = profile()
    if (own) return both(onDemand(() => table4(transform(own, srgb(), conv?.intent), 3)))
    return both(conv?.cmykToRgb ?? rgbOf)
  }
  return { main: { family: 'rgb', mapsFor }, mask: maskTarget(['cmyk']) }
}

/** The inks that a colour of this source prints with. */
function inksOf(source: Source, conv: ColorConv | null): ColorMap {
  if (source.family === 'cmyk') return cmyk => cmyk
  if (source.family === 'gray') return ([gray]) => [0, 0, 0, 1 - gray]
  return (source.family === 'lab' ? labMaps(conv) : rgbMaps(source, conv)).tone
}

/** The part of a `Plate` that all plates of a page have in common. */
type PlateImages = Pick<Plate, 'maxSidePx' | 'samples' | 'inks'>

/** For a page that is only rendered: `show` makes a screen colour of each colour's inks. */
function renderedTargets(conv: ColorConv | null, show: ColorMap, images: PlateImages): Targets {
  const mapsFor = (source: Source) => {
    const inks = inksOf(source, conv)
    return { ...both(chain(inks, show)), inks }
  }
  return {
    main: { family: 'rgb', mapsFor, plate: { black: show([0, 0, 0, 1]), show, ...images } },
    mask: { ...maskTarget(['gray', 'rgb', 'cmyk', 'lab']), plate: { black: [0], ...images } }
  }
}

/** Luma of Rec. 601, as black-and-white pictures are made of colour ones. */
export const luma: ColorMap = ([r, g, b]) => [0.299 * r + 0.587 * g + 0.114 * b]

/** `noteColor` hears of each colour that isn't grey. */
export function grayTargets(noteColor: () => void): Targets {
  let hasCome = false
  const noting =
    (map: ColorMap, isColored: (color: number[]) => boolean): ColorMap =>
    color => {
      if (isColored(color)) {
        hasCome = true
        noteColor()
      }
      return map(color)
    }
  const maps: Record<Family, ColorMap | null> = {
    gray: null,
    rgb: noting(luma, rgb => !isGray(rgb)),
    cmyk: noting(chain(rgbOf, luma), ([c, m, y]) => !isGray([c, m, y])),
    lab: noting(chain(labToXyz, fromXyz(srgb(), 1), luma), ([, a, b]) => Math.hypot(a, b) > 1)
  }
  const mapsFor = ({ family }: Source) => {
    const map = maps[family]
    return map && both(map)
  }
  const tookColor = () => {
    const had = hasCome
    hasCome = false
    return had
  }
  // The colours of a mask don't show, only its luminosity.
  return {
    main: { family: 'gray', mapsFor, tookColor, noteColor },
    mask: { family: 'gray', mapsFor: () => null }
  }
}

/**
 * Red, green and blue stand for three of the inks (0 is cyan, 3 black), as the paper that each leaves
 * bare. Rendered so, inks blend as they do in a CMYK group (ISO 32000-1, 11.3.4).
 */
export const plateTargets = (
  conv: ColorConv | null,
  inks: number[],
  images: PlateImages
): Targets => renderedTargets(conv, cmyk => inks.map(ink => 1 - cmyk[ink]), images)

/** The same colours as they look in print, which then blend as they do in an RGB group. */
export const printedTargets = (conv: ColorConv, images: PlateImages): Targets =>
  renderedTargets(conv, conv.cmykToRgb, images)
