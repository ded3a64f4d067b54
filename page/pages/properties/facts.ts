// A document's security and fonts, in words.
import { withoutSubsetTag } from '../../../common/font-names'
import { PERM } from '../../../common/permissions'
import type { DocInfo } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { allows } from '../../core/document/permissions'

export function securityText({ encrypted, securityRevision }: DocInfo): string {
  if (!encrypted) return 'None'
  // Only the standard security handler has revisions.
  if (securityRevision < 0) return 'Encrypted for certain people (certificates)'
  if (securityRevision >= 6) return 'Password protected (AES-256)'
  if (securityRevision >= 4) return 'Password protected (AES-128 or RC4-128)'
  return 'Password protected (older, weaker encryption)'
}

export function allowedUses(info: DocInfo): [use: string, allowed: boolean][] {
  // Revision 2 of the standard security handler has no bit for accessibility.
  const accessible = info.securityRevision > 2 && (info.permissions & PERM.accessibility) !== 0
  return [
    ['Printing', allows(info, 'print')],
    ['Changing', allows(info, 'modify')],
    ['Copying', allows(info, 'copy')],
    ['Commenting', allows(info, 'annotate')],
    ['Filling forms', allows(info, 'fill')],
    ['Pages in and out', allows(info, 'assemble')],
    ['Screen readers', accessible || allows(info, 'copy')]
  ]
}

/** Fonts are looked for on this many pages. */
export const FONT_PAGES = 60

export type FontRow = [name: string, embedding: string]

/** Page by page, so that other requests get their turn and the signal can end it. */
export async function readFonts(doc: Doc, signal: AbortSignal): Promise<FontRow[]> {
  const fonts = new Map<string, boolean>()
  for (let page = 0; page < Math.min(doc.count, FONT_PAGES) && !signal.aborted; page++)
    for (const [name, embedded] of await doc.engine.call('pageFonts', doc.id, page))
      if (!fonts.has(name)) fonts.set(name, embedded)
  const rows = Array.from(fonts, ([baseName, embedded]): FontRow => {
    const name = withoutSubsetTag(baseName)
    const embedding = name === baseName ? 'Embedded' : 'Embedded subset'
    return [name || 'Unnamed font', embedded ? embedding : 'Not embedded']
  })
  return rows.sort(([a], [b]) => a.localeCompare(b))
}
