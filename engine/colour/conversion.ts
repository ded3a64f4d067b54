// Changes the colours of a whole file between RGB and CMYK, and says what was done.
import { putChanges, readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import type { PdfValue } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { pacer } from '../pacing'
import { type ColorConv, type ColorOptions, colorConv } from './converter'
import type { Pace } from './images'
import { addOutputIntent, ownProfile } from './output-intents'
import { Recoloring, type Tally, type Targets } from './recoloring'
import { cmykTargets, rgbTargets } from './targets'

export interface ColorReport {
  /** Sentences on what was changed. */
  changed: string[]
  /** Sentences on what stayed as it was, and why. */
  problems: string[]
}

const counted = (count: number, noun: string) => `${count} ${noun}${count === 1 ? '' : 's'}`

/** The sentences whose counts are above 0. */
const said = (...rows: [count: number, sentence: string][]) =>
  rows.filter(([count]) => count).map(([, sentence]) => sentence)

function otherChanges({ changed: { shading, spot, group } }: Tally, colors: string): string[] {
  return said(
    [shading, `Changed ${counted(shading, 'color blend')} to ${colors}`],
    [spot, `Described ${counted(spot, 'spot color')} in ${colors}`],
    [group, `Changed ${counted(group, 'see-through group')} to ${colors}`]
  )
}

/** Without a converter the colours change by the plain formula. */
export async function rgbToCmyk(
  host: EngineHost,
  file: EditedFile,
  conv: ColorConv | null,
  pace?: Pace
): Promise<ColorReport> {
  const tally = await recolorFile(host, file, cmykTargets(conv), pace)
  const { changed, failed } = tally
  const [drawings, pictures] = [
    counted(changed.drawing, 'drawing'),
    counted(changed.picture, 'picture')
  ]
  return {
    changed: said(
      [changed.drawing, `Changed screen colors (RGB) to print colors (CMYK) in ${drawings}`],
      [changed.picture, `Changed ${pictures} to print colors`]
    ).concat(otherChanges(tally, 'print colors')),
    problems: said(
      [failed.drawing, 'A drawing could not be read to change its colors'],
      [failed.picture, 'A picture could not be changed to print colors'],
      [failed.shading, 'A color blend (shading) still uses screen colors (RGB)'],
      [failed.spot, 'A spot color or palette still uses screen colors (RGB)']
    )
  }
}

export async function cmykToRgb(
  host: EngineHost,
  file: EditedFile,
  conv: ColorConv | null,
  pace?: Pace
): Promise<ColorReport> {
  const tally = await recolorFile(host, file, rgbTargets(conv), pace)
  const { changed, failed } = tally
  const [drawings, pictures] = [
    counted(changed.drawing, 'drawing'),
    counted(changed.picture, 'picture')
  ]
  const uses = 'uses print colors (CMYK)'
  return {
    changed: said(
      [changed.drawing, `Changed print colors (CMYK) to screen colors (RGB) in ${drawings}`],
      [changed.picture, `Changed ${pictures} from print colors to screen colors`]
    ).concat(otherChanges(tally, 'screen colors')),
    problems: [
      ...said([failed.drawing, 'A drawing could not be read to change its colors.']),
      ...new Array(failed.picture).fill(`A picture ${uses} in a way Vellumora cannot convert.`),
      ...said(
        [failed.shading, `A color blend (shading) ${uses} that Vellumora cannot convert yet.`],
        [failed.spot, `A spot color or palette ${uses} in a way Vellumora cannot convert.`]
      )
    ]
  }
}

function recolorFile(host: EngineHost, file: EditedFile, targets: Targets, pace?: Pace) {
  // The loop also reaches the kids that it adds, each node once.
  const nodes = new Set([file.dict(file.catalog.get('Pages'))])
  const pages: PdfValue[] = []
  for (const node of nodes)
    if (!node.has('Kids')) pages.push(node)
    else for (const kid of file.list(node.get('Kids'))) nodes.add(file.dict(kid))
  return new Recoloring(host, file, targets, pace).run(pages, file.trailer.get('Root')!)
}

export interface ConvertColorsSpec extends ColorOptions {
  to: 'cmyk' | 'rgb'
  /** To CMYK: note the profile in the file. */
  outputIntent: boolean
  /** To RGB: read the colours through the file's own output intent when it has one. */
  useOwn: boolean
}

/** Converts an open document, which stays as it is when this fails or is stopped. */
export async function convertColors(
  host: EngineHost,
  id: string,
  spec: ConvertColorsSpec,
  progress?: number
): Promise<ColorReport> {
  const pace = pacer(host, id, progress)
  const file = readableFile(host, id)
  const toCmyk = spec.to === 'cmyk'
  const conv = colorConv(spec, !toCmyk && spec.useOwn ? ownProfile(file) : null)
  const report = await (toCmyk ? rgbToCmyk : cmykToRgb)(host, file, conv, pace)
  if (toCmyk && spec.outputIntent) addOutputIntent(file, conv.profile)
  putChanges(host, id, file)
  return report
}
