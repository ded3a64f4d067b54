// Breaking a document into files where its content says that a new part begins.
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { allPages } from '../../core/document/page-selection'
import { unprotectedNote } from '../../core/files/results'
import { type Job, runJob } from '../../core/job'
import { basename, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { showFolder, writeParts } from '../organize/splitting'
import { blankOf, pageStats } from '../tools/page-sets'

/** Parts begin after each blank page, or at each page that contains certain words. */
type SplitMode = 'blank' | 'text'

interface SplitPlan {
  /** Page indices in ascending order; none is empty. */
  parts: number[][]
}

export async function splitPoints(
  doc: Doc,
  mode: SplitMode,
  words = '',
  job?: Job
): Promise<SplitPlan> {
  const pages = allPages(doc)
  if (mode === 'blank') {
    const stats = await pageStats(doc, pages, job?.step)
    const blank = new Set(blankOf(pages, stats, false))
    return { parts: partsOf(pages, page => blank.has(page - 1), blank) }
  }
  const wanted = plain(words)
  if (!wanted) return { parts: [] }
  const starts = new Set<number>()
  for (const page of pages.slice(1)) {
    job?.step(page, pages.length)
    const [text = ''] = await doc.engine.call('extractText', doc.id, [page])
    if (plain(text).includes(wanted)) starts.add(page)
  }
  return { parts: partsOf(pages, page => starts.has(page)) }
}

/** A line may break between any two words. */
const plain = (text: string) => text.replace(/\s+/g, ' ').trim().toLowerCase()

function partsOf(
  pages: number[],
  isStart: (page: number) => boolean,
  leftOut = new Set<number>()
): number[][] {
  const parts: number[][] = []
  for (const page of pages) {
    if (!parts.length || isStart(page)) parts.push([])
    if (!leftOut.has(page)) parts.at(-1)!.push(page)
  }
  return parts.filter(part => part.length)
}

/** Writes the parts into the folder, with numbers of one length. */
async function splitByContent(
  doc: Doc,
  parts: number[][],
  folder: string,
  job: Job
): Promise<void> {
  const digits = String(parts.length).length
  const named = parts.map((pages, i) => ({
    pages,
    name: `${stripExt(doc.name)} part ${String(i + 1).padStart(digits, '0')}.pdf`
  }))
  await writeParts(doc, named, folder, job)
}

export async function askToSplit(doc: Doc): Promise<void> {
  const title = 'Split by content'
  const choice = await app.ask(title, 'Where should each new file start?', [
    'After each blank page (blank pages are left out)',
    'At each page that contains certain words',
    'Cancel'
  ])
  if (choice > 1) return
  const label = 'Start a new file at each page containing:'
  const words = choice ? (await app.prompt(title, label, 'Invoice'))?.trim() : ''
  if (choice && !words) return
  const { parts } = await runJob('Finding where to split', job =>
    splitPoints(doc, choice ? 'text' : 'blank', words, job)
  )
  const count = parts.length
  if (count < 2)
    return app.toast(words ? `No other page contains “${words}”.` : 'No blank pages to split at.')
  const [folder] = await velm.openDialog({ title: 'Save the parts in', folder: true })
  if (!folder) return
  await runJob('Splitting', job => splitByContent(doc, parts, folder, job))
  const note = unprotectedNote(doc, count)
  app.toast(`Saved ${count} files in ${basename(folder)}.${note}`, 'ok', showFolder(folder))
}
