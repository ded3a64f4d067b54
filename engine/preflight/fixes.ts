// The changes to the open document that preflight offers: thicker hairlines and trim boxes.
import { meanScale } from '../../common/matrix'
import { ContentEdits } from '../content/content-edits'
import { type Content, ContentWalker } from '../content/content-walker'
import { editDocument, putChanges } from '../file/document-edit'
import { pageRefs } from '../file/page-tree'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { ownSource } from '../pages/copying/page-copies'
import { boxEntry } from '../pages/page-boxes'
import { pageNumbers } from '../pages/page-order'
import { cropBoxOf, lacksTrimBox } from './boxes'
import { HAIRLINE, isHairline } from './page-scan'
import { follower } from './saved-values'

/** A "w" operation, and the largest scale at which it drew a hairline. */
interface WidthSetting {
  start: number
  end: number
  width: number
  scale?: number
}

/**
 * Raises the line widths below 0.25 that draw hairlines, so that they come to 0.25 pt on the page. Answers
 * how many were changed.
 */
export async function thickenLines(doc: OpenDocument, progress?: number): Promise<number> {
  const pace = pacer(doc, progress)
  const { file, pages } = ownSource(doc)
  const edits = new ContentEdits(file)
  const follow = follower<WidthSetting>()
  const settings = new Map<Content, WidthSetting[]>()
  const seen = new Set<number>()
  let count = 0
  const walker = new ContentWalker(file, {
    operation(scanner, state, content) {
      const { op, start, end } = scanner
      const set = op === 'w' ? { start, end, width: state.lineWidth } : undefined
      if (set && set.width < HAIRLINE) {
        if (!settings.has(content)) settings.set(content, [])
        settings.get(content)!.push(set)
      }
      const setting = follow(scanner, content, set)
      // A graphics state dictionary may have set another width since.
      if (setting?.width === state.lineWidth && isHairline(op, state, content))
        setting.scale = Math.max(setting.scale ?? 0, meanScale(state.ctm) || 1)
    },
    done(content) {
      const isNew = content.parts.some(({ ref }) => !seen.has(ref.num))
      for (const { ref } of content.parts) seen.add(ref.num)
      for (const { scale, ...span } of settings.get(content) ?? []) {
        if (!scale) continue
        edits.put(content, span, `${Math.ceil((1e6 * HAIRLINE) / scale) / 1e6} w`)
        if (isNew) count++
      }
      settings.delete(content)
      edits.done(content)
    }
  })
  for (const [i, page] of pages.entries()) {
    walker.page(page)
    await pace(i + 1, pages.length)
  }
  if (edits.write()) putChanges(doc, file)
  return count
}

/** Gives the pages without a trim or art box their crop box as one. Answers how many there were. */
export function setTrimBoxes(doc: OpenDocument): number {
  const numbers = pageNumbers(doc)
  return editDocument(doc, file => {
    const bare = pageRefs(file, numbers).filter(ref => lacksTrimBox(file.dict(ref)))
    for (const ref of bare) {
      const page = file.dict(ref)
      file.set(ref.num, new Map(page).set('TrimBox', boxEntry(cropBoxOf(file, page))))
    }
    return bare.length
  })
}
