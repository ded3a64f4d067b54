// Pages cut into parts, folded into a booklet, or combined with the pages of another PDF.
import { shareDoubts } from '../../convert/ocr/doubts'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { engineJob } from '../../core/document/engine-job'
import { mustAllow } from '../../core/document/permissions'
import { openUnsaved } from '../../core/files/results'
import { type Job, runJob } from '../../core/job'
import { basename, fileBytes, PAPER, type PaperName, plural, stripExt } from '../../core/util'
import { assemble } from '../organize/page-ops'
import { openPages } from '../organize/source-file'

export async function splitTiles(
  doc: Doc,
  pages: number[],
  columns: number,
  rows: number,
  rightFirst: boolean
): Promise<void> {
  const parts = columns * rows
  const split = async (job: Job) => {
    await engineJob(doc, job, 'splitPages', doc.id, pages, columns, rows, rightFirst)
    doc.sel = null
  }
  await runJob('Splitting the pages', job =>
    assemble(doc, 'Split pages into parts', () => split(job))
  )
  shareDoubts(doc, pages, parts)
  const made = plural(pages.length * parts, 'page')
  app.toast(`Made ${made} from ${plural(pages.length, 'page')}.`, 'ok')
}

/** Opens the booklet as a new document; null when that fails. */
export async function makeBooklet(doc: Doc, paper: PaperName, rightToLeft: boolean) {
  mustAllow(doc, 'copy')
  const [short, long] = PAPER[paper] ?? PAPER.Letter
  const bytes = await runJob('Laying out the booklet', job =>
    doc.inTurn(() => engineJob(doc, job, 'booklet', doc.id, long, short, rightToLeft))
  )
  return openUnsaved(bytes, `${stripExt(doc.name)} (booklet).pdf`, doc)
}

export interface OverlayOptions {
  /** The other PDF. */
  path: string
  /** Its first page everywhere, page for page, or its pages over and over. */
  pick: 'first' | 'match' | 'repeat'
  behind: boolean
  fit: 'fit' | 'stretch' | 'actual'
  /** In ascending order. */
  pages: number[]
  opacity: number
}

/** Answers how many pages received a page of the other PDF. */
export async function overlay(doc: Doc, { path, pages, ...look }: OverlayOptions): Promise<number> {
  const name = basename(path)
  const { bytes, password } = await openPages(doc.engine, await fileBytes(path), name)
  const where = look.behind ? 'behind' : 'over'
  const spec = { ...look, data: bytes, password, mark: { sub: 'Overlay' } }
  const count = await runJob(`Adding ${name}`, job => {
    const place = () => engineJob(doc, job, 'overlayPdf', doc.id, pages, spec)
    return doc.change(`Put a PDF ${where} the pages`, place, pages)
  })
  app.toast(`${name} is now ${where} ${plural(count, 'page')}.`, 'ok')
  return count
}
