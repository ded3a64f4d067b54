// An archival copy, made to the rules of PDF/A-2b (ISO 19005-2).

import { cmykToRgb, keptPages } from '../colour/conversion'
import { type ColorOptions, colorConv } from '../colour/converter'
import { addOutputIntent, ownProfile } from '../colour/output-intents'
import { srgb } from '../colour/srgb'
import { wasDamaged } from '../file/saving'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { mediaBoxOf } from './boxes'
import { drawChecks } from './check-boxes'
import { cleanUp, findObstacles, removeSignatures } from './clean-up'
import { describeColorants } from './colorants'
import { type Copy, type CopyResult, noteCount, stage, writeCopy } from './copy'
import { completeAppearances, keepForArchive, openCopy } from './copy-annots'
import { type CopyNames, writeMetadata } from './copy-metadata'
import { embedFonts, type InstalledFaces } from './font-embedding'
import { findWrongWidths, trimSymbolicCmaps } from './font-programs'
import { replaceLzw } from './lzw'
import { repair } from './repairs'

interface ArchivalOptions extends CopyNames {
  installed: InstalledFaces
  /** Null when the chosen profile can't be read: the plain formulas then turn CMYK into RGB. */
  colors: ColorOptions | null
}

/** The limits for the sides of a page, in its own units (ISO 19005-2, 6.1.13). */
const [LEAST_SIDE, LARGEST_SIDE] = [3, 14_400]

/** The document is a scratch one: it may be changed on the way. */
export async function makeArchival(
  doc: OpenDocument,
  options: ArchivalOptions,
  progress?: number
): Promise<CopyResult> {
  const pace = pacer(doc, progress)
  const isDamaged = wasDamaged(doc)
  const copy = openCopy(doc)
  const { file, report } = copy
  await repair(copy, !isDamaged, stage(pace, 0, 4))
  cleanUp(copy, 'View')
  removeSignatures(copy)
  keepForArchive(copy)
  completeAppearances(copy)
  noteCount(
    copy,
    drawChecks(copy),
    'Drew # check box(es) and round button(s) with lines instead of a font that cannot be embedded'
  )
  findWrongWidths(copy, await embedFonts(doc.engine, copy, options.installed, stage(pace, 1, 4)))
  trimSymbolicCmaps(copy)

  const conv = options.colors && colorConv(options.colors, ownProfile(file))
  const { changed, problems, kept } = await cmykToRgb(doc.engine, file, conv, stage(pace, 2, 4))
  report.changes.push(...changed, ...keptPages(kept, 'rgb'))
  report.problems.push(...problems)
  addOutputIntent(file, srgb(), 'GTS_PDFA1', 'sRGB IEC61966-2.1')
  describeColorants(copy)
  await replaceLzw(copy, stage(pace, 3, 4))
  findObstacles(copy, 'archival')
  findOddSizes(copy)
  return writeCopy(copy, '1.7', writeMetadata(file, options))
}

function findOddSizes({ file, pages, report }: Copy): void {
  for (const [index, page] of pages.entries()) {
    const { left, bottom, right, top } = mediaBoxOf(file, file.dict(page))
    if ([right - left, top - bottom].some(side => side < LEAST_SIDE || side > LARGEST_SIDE))
      report.problems.push(`Page ${index + 1} is larger or smaller than archival files allow.`)
  }
}
