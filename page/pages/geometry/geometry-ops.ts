// Changes to the size and the boxes of pages, and new PDFs with several pages on a sheet.
import { type RepeatSpec, repeatGrid } from '../../../common/repeat-grid'
import type { Margins, PageInfo, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { engineJob } from '../../core/document/engine-job'
import { cancelled } from '../../core/errors'
import { openUnsaved } from '../../core/files/results'
import { runJob } from '../../core/job'
import { type PaperName, stripExt } from '../../core/util'
import { paperSize } from './paper'

/** Points of white that stay around the content. */
const AROUND_CONTENT = 6

/** What can be cut off a page around its content. */
export function whiteMargins(page: PageInfo, { x, y, w, h }: Rect): Margins {
  const cut = (white: number) => Math.max(0, white - AROUND_CONTENT)
  return { l: cut(x), t: cut(y), r: cut(page.w - x - w), b: cut(page.h - y - h) }
}

/** Crops each page to its own content; pages without any stay as they are. */
export function cropToContent(doc: Doc, pages: number[]): Promise<void> {
  return doc.change('Crop margins', () =>
    runJob('Cropping the white margins', async job => {
      // All are measured first: every crop makes the engine load the document anew.
      const crops: [number, Margins][] = []
      for (const [done, page] of pages.entries()) {
        job.step(done, pages.length)
        const content = await doc.engine.call('contentBounds', doc.id, page)
        if (content) crops.push([page, whiteMargins(doc.pages[page]!, content)])
      }
      await doc.engine.call('cropEach', doc.id, crops)
    })
  )
}

export type BoxKind = 'crop' | 'trim' | 'bleed' | 'art' | 'media'

/** Sets a page box by margins from what each page shows now. */
export async function setBox(doc: Doc, pages: number[], box: BoxKind, margins: Margins) {
  const { engine, id } = doc
  if (box === 'crop')
    return doc.change('Crop pages', () => engine.call('cropPages', id, pages, null, margins))
  const label = box === 'media' ? 'Set the sheet size' : `Set the ${box} box`
  return doc.change(label, () => engine.call('setPageBox', id, pages, box, margins))
}

export async function addMargins(doc: Doc, pages: number[], margins: Margins): Promise<void> {
  await doc.change('Add margins', () => doc.engine.call('addMargins', doc.id, pages, margins))
}

export async function resize(doc: Doc, pages: number[], [w, h]: [number, number], fit: boolean) {
  await doc.change('Change page size', () =>
    app.working('Changing the page size', () =>
      doc.engine.call('resizePages', doc.id, pages, w, h, fit)
    )
  )
}

export interface NupChoice {
  cols: number
  rows: number
  paper: PaperName
  landscape: boolean
}

export async function pagesPerSheet(doc: Doc): Promise<void> {
  const choice = await app.dialog<NupChoice>('nup', { doc })
  if (!choice) return
  const { cols, rows, paper, landscape } = choice
  const bytes = await runJob('Laying out the sheets', job =>
    doc.inTurn(() => engineJob(doc, job, 'nUp', doc.id, ...paperSize(paper, landscape), cols, rows))
  )
  await openUnsaved(bytes, `${stripExt(doc.name)} (${cols * rows} per sheet).pdf`, doc)
}

/** Opens a sheet full of copies of one page; answers how many they are. */
export async function stepRepeat(doc: Doc, spec: RepeatSpec): Promise<number> {
  const bytes = await doc.inTurn(() => doc.engine.call('stepRepeat', doc.id, spec))
  const { w, h } = doc.pages[spec.page]!
  const copies = repeatGrid(w, h, spec).cells.length
  const name = `${stripExt(doc.name)} (sheet of ${copies}).pdf`
  // Opening has told the user what went wrong.
  if (!(await openUnsaved(bytes, name, doc))) throw cancelled()
  return copies
}
