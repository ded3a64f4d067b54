// Changes the colours of a whole file between RGB and CMYK, and says what was done.

import { putChanges, readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { dropUnusedResources } from '../file/page-tree'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import type { PdfEngine } from '../pdf-engine'
import { pagesPhrase, where } from '../preflight/check'
import { stage } from '../preflight/copy'
import { hasEffects, type PageScan, scanPage } from '../preflight/page-scan'
import { findBlends } from './blending'
import { type ColorConv, type ColorOptions, colorConv } from './converter'
import type { Pace } from './images'
import { keepColors } from './kept-pages'
import { addOutputIntent, hasOutputIntent, notedProfile, ownProfile } from './output-intents'
import { Recoloring, type Tally } from './recoloring'
import { srgb } from './srgb'
import { cmykTargets, rgbTargets } from './targets'

export interface ColorReport {
  /** Sentences on what was changed. */
  changed: string[]
  /** Sentences on what stayed as it was, and why. */
  problems: string[]
  /** The pages that keep their colours, with a profile, because their see-through parts need them. */
  kept: number[]
  /** Whether the file differs from what it was. */
  isChanged: boolean
}

/** The pace of one of the three parts of the work: looking, comparing, changing. */
const part = (pace: Pace, index: number) => stage(pace, index, 3)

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
  engine: PdfEngine,
  file: EditedFile,
  conv: ColorConv | null,
  pace: Pace = async () => {},
  withLab = false
): Promise<ColorReport> {
  const { tally, kept, isChanged } = await recolorFile(engine, file, 'cmyk', conv, pace, withLab)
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
    ),
    kept,
    isChanged
  }
}

export async function cmykToRgb(
  engine: PdfEngine,
  file: EditedFile,
  conv: ColorConv | null,
  pace: Pace = async () => {}
): Promise<ColorReport> {
  const { tally, kept, isChanged } = await recolorFile(engine, file, 'rgb', conv, pace)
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
    ],
    kept,
    isChanged
  }
}

export function pagesIn(file: EditedFile): PdfValue[] {
  // The loop also reaches the kids that it adds, each node once.
  const nodes = new Map<PdfDict, PdfValue>()
  const add = (node: PdfValue) => nodes.set(file.dict(node), nodes.get(file.dict(node)) ?? node)
  add(file.catalog.get('Pages') ?? [])
  for (const node of nodes.keys()) file.list(node.get('Kids')).forEach(add)
  return [...nodes].flatMap(([node, value]) => (node.has('Kids') ? [] : [value]))
}

/** Only of the pages that may be see-through or overprint. */
async function scanEffects(
  file: EditedFile,
  pages: Ref[],
  pace: Pace
): Promise<Map<Ref, PageScan>> {
  const scans = new Map<Ref, PageScan>()
  // Many pages share their resources.
  const known = new Map<PdfDict, boolean>()
  for (const [i, page] of pages.entries()) {
    const resources = file.dict(file.inherited(file.dict(page), 'Resources'))
    const mayMatter = known.get(resources) ?? hasEffects(file, resources)
    known.set(resources, mayMatter)
    if (mayMatter) scans.set(page, scanPage(file, page))
    await pace(i + 1, pages.length)
  }
  return scans
}

async function recolorFile(
  engine: PdfEngine,
  file: EditedFile,
  to: 'cmyk' | 'rgb',
  conv: ColorConv | null,
  pace: Pace,
  withLab = false
): Promise<Pick<ColorReport, 'kept' | 'isChanged'> & { tally: Tally }> {
  const pages = pagesIn(file)
  const refs = pages.filter(page => page instanceof Ref)
  const scans = await scanEffects(file, refs, part(pace, 0))
  const keeping = conv ? await findBlends(engine, file, scans, to, conv, part(pace, 1)) : []
  const profile = to === 'cmyk' ? srgb() : conv?.profile
  const lackedProfile = keeping.length > 0 && !!profile && keepColors(file, keeping, profile)
  dropUnusedResources(file)
  const overprints = [...scans.values()].some(scan => scan.overprints)
  const targets = to === 'cmyk' ? cmykTargets(conv, overprints, withLab) : rgbTargets(conv)
  const staying = new Set(keeping.map(({ num }) => num))
  const recoloring = new Recoloring(engine, file, targets, part(pace, 2), staying)
  const tally = await recoloring.run(pages, file.trailer.get('Root')!)
  return {
    tally,
    kept: where(pages, page => page instanceof Ref && staying.has(page.num)),
    isChanged: lackedProfile || Object.values(tally.changed).some(count => count > 0)
  }
}

/** The sentence on the pages that keep their colours, if there are any. */
export function keptPages(kept: number[], to: 'cmyk' | 'rgb'): string[] {
  const [old, other] = to === 'cmyk' ? ['screen', 'print'] : ['print', 'screen']
  const black = to === 'cmyk' ? '; black there prints with all four inks' : ''
  return said([
    kept.length,
    `Kept ${old} colors on ${pagesPhrase(kept)}, where see-through parts would look different in ${other} colors${black}`
  ])
}

interface ConvertColorsSpec extends ColorOptions {
  to: 'cmyk' | 'rgb'
  /** To CMYK: note the profile in the file. */
  outputIntent: boolean
  /** To RGB: read the colours through the file's own output intent when it has one. */
  useOwn: boolean
}

/** Converts an open document, which stays as it is when this fails or is stopped. */
export async function convertColors(
  doc: OpenDocument,
  spec: ConvertColorsSpec,
  progress?: number
): Promise<ColorReport> {
  const pace = pacer(doc, progress)
  const file = readableFile(doc)
  const toCmyk = spec.to === 'cmyk'
  const conv = colorConv(spec, !toCmyk && spec.useOwn ? ownProfile(file) : null)
  const report = await (toCmyk ? rgbToCmyk : cmykToRgb)(doc.engine, file, conv, pace)
  const { changed, problems, kept } = report
  if (toCmyk && spec.outputIntent && !hasOutputIntent(file, conv.profile)) {
    addOutputIntent(file, conv.profile)
    changed.push(notedProfile(conv.profile))
    report.isChanged = true
  }
  problems.push(...keptPages(kept, spec.to))
  putChanges(doc, file)
  return report
}
