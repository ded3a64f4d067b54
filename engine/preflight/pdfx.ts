// A print-shop copy, made to the rules of PDF/X-4, PDF/X-1a or PDF/X-3 (ISO 15930-7, -4 and -6).
import { isOpaqueOnly, PDFX_NAMES, type PdfxStandard } from '../../common/print-standards'
import { keptPages, rgbToCmyk } from '../colour/conversion'
import { type ColorOptions, colorConv } from '../colour/converter'
import { addOutputIntent, notedProfile } from '../colour/output-intents'
import type { PdfValue } from '../file/pdf-syntax'
import { wasDamaged } from '../file/saving'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { nestBoxes } from './boxes'
import { drawChecks } from './check-boxes'
import { cleanUp, findObstacles } from './clean-up'
import {
  allDicts,
  type Copy,
  type CopyResult,
  nameOf,
  noteCount,
  type Pace,
  stage,
  writeCopy
} from './copy'
import { completeAppearances, flattenForPrint, openCopy } from './copy-annots'
import { type CopyNames, writeMetadata } from './copy-metadata'
import { embedFonts, type InstalledFaces } from './font-embedding'
import { replaceLzw } from './lzw'
import { replaceNewerCodecs } from './newer-codecs'
import { scanPages } from './page-scan'
import { rasterizePages } from './raster-pages'
import { repair } from './repairs'

interface PrintShopOptions extends CopyNames {
  std: PdfxStandard
  installed: InstalledFaces
  colors: ColorOptions
}

const MAX_SPACE_DEPTH = 6
const NEWER_FILTERS = new Set(['JPXDecode', 'JBIG2Decode'])

/** The document is a scratch one: it may be changed on the way. */
export async function makePdfx(
  doc: OpenDocument,
  options: PrintShopOptions,
  progress?: number
): Promise<CopyResult> {
  const { engine } = doc
  const { std } = options
  const pace = pacer(doc, progress)
  const conv = colorConv(options.colors)
  const isDamaged = wasDamaged(doc)
  const copy = openCopy(doc)
  const { file, pages, report } = copy
  await repair(copy, !isDamaged, stage(pace, 0, 7))
  completeAppearances(copy)
  drawChecks(copy)
  cleanUp(copy, 'Print')
  flattenForPrint(copy)
  if (isOpaqueOnly(std)) await rasterizePages(engine, copy, std, conv, stage(pace, 1, 7))
  await embedFonts(engine, copy, options.installed, stage(pace, 2, 7))

  const { changed, problems, kept } = await rgbToCmyk(
    engine,
    file,
    conv,
    stage(pace, 3, 7),
    std === 'X-1a'
  )
  report.changes.push(...changed, ...keptPages(kept, 'cmyk'))
  report.problems.push(...problems)
  if (std === 'X-1a') removeProfiles(copy)
  if (isOpaqueOnly(std)) removeGroups(copy)
  if (isOpaqueOnly(std)) await replaceNewerCodecs(engine, copy, stage(pace, 4, 7))
  await replaceLzw(copy, stage(pace, 5, 7))
  await findLeftovers(copy, std, stage(pace, 6, 7))
  findObstacles(copy, 'print-shop')

  addOutputIntent(file, conv.profile)
  report.changes.push(notedProfile(conv.profile))
  const trimmed = pages.filter(page => nestBoxes(file, file.dict(page)))
  noteCount(copy, trimmed.length, 'Set the trim box (where the paper is cut) on # page(s)')
  const info = writeMetadata(file, options, PDFX_NAMES[std])
  report.changes.push(`Marked the copy as ${PDFX_NAMES[std]}`)
  return writeCopy(copy, std === 'X-4' ? '1.6' : '1.4', info)
}

const DEVICE_SPACES: Record<string, string> = { 1: '/DeviceGray', 4: '/DeviceCMYK' }

/** Turns calibrated grey and CMYK into the device's, also where another colour space is built on them. */
function removeProfiles(copy: Copy): void {
  const { file } = copy
  let count = 0
  const plain = (space: PdfValue, depth = 0): PdfValue => {
    const items = file.list(space)
    const family = nameOf(file, items[0])
    const channels = family === 'CalGray' ? '1' : String(file.resolve(file.dict(items[1]).get('N')))
    const device = /^(ICCBased|CalGray)$/.test(family) && DEVICE_SPACES[channels]
    if (device) count++
    else if (depth < MAX_SPACE_DEPTH)
      for (const [i, item] of items.entries()) items[i] = plain(item, depth + 1)
    return device || space
  }
  for (const dict of allDicts(file)) {
    const value = dict.get('ColorSpace')
    if (!value) continue
    dict.set('ColorSpace', plain(value))
    const resources = file.dict(value)
    for (const [name, space] of resources)
      if (/^Default(Gray|RGB|CMYK)$/.test(name)) resources.delete(name)
      else resources.set(name, plain(space))
  }
  noteCount(copy, count, 'Changed # color profile(s) to plain print colors, as PDF/X-1a asks')
}

/** The pages that still have transparency groups are opaque, so the groups make no difference. */
function removeGroups(copy: Copy): void {
  const { file, pages } = copy
  const grouped = allDicts(file).filter(
    dict => nameOf(file, file.dict(dict.get('Group')).get('S')) === 'Transparency'
  )
  const removed = [...grouped, ...pages.map(page => file.dict(page))].filter(dict =>
    dict.delete('Group')
  )
  noteCount(copy, removed.length, 'Took out # empty see-through setting(s)')
}

async function findLeftovers(
  { file, pages, report }: Copy,
  std: PdfxStandard,
  pace: Pace
): Promise<void> {
  const filters = allDicts(file).flatMap(dict => file.items(dict.get('Filter')))
  if (isOpaqueOnly(std) && filters.some(filter => NEWER_FILTERS.has(nameOf(file, filter))))
    report.problems.push(
      `A picture is compressed as JPEG 2000 or JBIG2, which ${PDFX_NAMES[std]} does not allow. Choose PDF/X-4.`
    )
  for (const [page, scan] of (await scanPages(file, pages, pace)).entries()) {
    const note = (fault: string) => report.problems.push(`Page ${page + 1} ${fault}.`)
    if (scan.rgb) note('still uses screen colors (RGB) that could not be changed')
    if (scan.effects && isOpaqueOnly(std)) note('still has see-through parts')
    if ((scan.iccRgb || scan.lab) && std === 'X-1a') note('uses colors PDF/X-1a does not allow')
  }
}
