// Turning scanned pages upright that lie on their side or upside down.
import type { OcrWord } from '../../convert/ocr/ocr-result'
import { recognize } from '../../convert/ocr/recognize'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { allPages } from '../../core/document/page-selection'
import { type Job, runJob } from '../../core/job'
import { plural } from '../../core/util'
import { assemble } from '../organize/page-ops'

interface UprightFinding {
  page: number
  /** Clockwise quarter turns that make it upright, 1 to 3. */
  turns: number
}

/** Pixels per point, and the most that a page's longer side gets. */
const SCALE = 150 / 72
const LONGEST_PX = 1400

/** The summed confidence of the words that a turn needs, and by how much it must beat the page as it is. */
const LEAST_SCORE = 300
const LEAST_LEAD = 1.5

/** Which way most of these words stand; 0 when too few tell. */
export function turnsOf(words: Pick<OcrWord, 'text' | 'conf' | 'angle'>[]): number {
  const scores = [0, 0, 0, 0]
  for (const { text, conf, angle } of words) if (/\p{L}{3}/u.test(text)) scores[angle / 90]! += conf
  const best = scores.indexOf(Math.max(...scores))
  const isSure = scores[best]! > Math.max(LEAST_SCORE, LEAST_LEAD * scores[0]!)
  return isSure ? best : 0
}

/** Turns the pages that need it, as one undo step. After a Cancel those are turned that were found. */
async function autoRotate(doc: Doc, pages: number[], job: Job): Promise<UprightFinding[]> {
  await doc.mustEdit('assemble')
  const found: UprightFinding[] = []
  try {
    for (const [i, page] of pages.entries()) {
      job.step(i, pages.length)
      const turns = await turnsFor(doc, page, job)
      if (turns) found.push({ page, turns })
    }
  } catch (failure) {
    if (!job.signal.aborted || !found.length) throw failure
  }
  if (!found.length) return found
  await assemble(doc, 'Turn pages upright', async () => {
    for (const turns of [1, 2, 3]) {
      const alike = found.filter(one => one.turns === turns).map(({ page }) => page)
      if (alike.length) await doc.engine.call('rotatePages', doc.id, alike, turns)
    }
  })
  return found
}

async function turnsFor(doc: Doc, page: number, { signal }: Job): Promise<number> {
  const letters = await doc.engine.call('textTurns', doc.id, page)
  if (letters) {
    const most = letters.indexOf(Math.max(...letters))
    return letters[most]! > LEAST_LEAD * letters[0]! ? (4 - most) % 4 : 0
  }
  const { w, h } = doc.pages[page]!
  const look = { scale: Math.min(SCALE, LONGEST_PX / Math.max(w, h)), annots: false, forms: false }
  const { data } = await doc.engine.call('encodePage', doc.id, page, look, 'image/png')
  signal.throwIfAborted()
  const langs = [app.settings.ocrLang || 'eng']
  const { words } = await recognize(data, langs, { anyWayUp: true, signal })
  return turnsOf(words)
}

export async function turnUpright(doc: Doc): Promise<void> {
  const found = await runJob('Looking at each page', job => autoRotate(doc, allPages(doc), job))
  if (!found.length) return app.toast('Every page with words is already upright.', 'ok')
  const names = found.map(({ page }) => page + 1).join(', ')
  app.toast(`Turned ${plural(found.length, 'page')} upright (pages ${names}).`, 'ok')
}
