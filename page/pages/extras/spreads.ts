// Scans of two facing pages, cut into single pages at their folds.
import { shareDoubts } from '../../convert/ocr/doubts'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { engineJob } from '../../core/document/engine-job'
import { runJob } from '../../core/job'
import { plural } from '../../core/util'

/** A page that is this much wider than it is tall counts as a spread. */
const SPREAD = 1.15

/** Splits these pages, else all wide ones; answers where the folds were, or null without spreads. */
export async function splitSpreads(doc: Doc, pages?: number[]): Promise<number[] | null> {
  const spreads = pages?.length
    ? pages
    : doc.pages.flatMap(({ w, h }, page) => (w > SPREAD * h ? [page] : []))
  if (!spreads.length) {
    app.toast('No wide pages to split. Select the spreads first, or use Split pages into parts.')
    return null
  }
  const folds = await doc.change('Split spreads at the fold', () =>
    runJob('Finding the folds', async job => {
      const found = new Map<number, number>()
      for (const page of spreads) {
        job.step(found.size, spreads.length)
        found.set(page, await doc.engine.call('foldOf', doc.id, page))
      }
      return engineJob(doc, job, 'splitAtFold', doc.id, spreads, !!doc.view.rtl, found)
    })
  )
  shareDoubts(doc, spreads, 2)
  doc.sel = null
  doc.touch()
  app.toast(`Split ${plural(spreads.length, 'spread')} into ${2 * spreads.length} pages.`, 'ok')
  return folds
}
