// Changes to the set and the order of a document's pages. Each is one undo step.
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { mustHaveFilePages } from '../../core/document/file-pages'
import { allPages, pagesText, setPageSelection } from '../../core/document/page-selection'
import { clamp, PAPER, rangesText } from '../../core/util'
import { goPage } from '../../viewer/navigate'

/** A change that a file's permission to assemble pages covers. */
export async function assemble<Result>(doc: Doc, label: string, work: () => Promise<Result>) {
  mustHaveFilePages(doc, 'edit')
  return doc.change(label, work, 'structure', 'assemble')
}

export async function rotate(doc: Doc, pages: number[], quarters: number): Promise<void> {
  mustHaveFilePages(doc, 'edit')
  const turn = ((quarters % 4) + 4) % 4
  const by = (turns: number) => () => doc.engine.call('rotatePages', doc.id, pages, turns)
  await doc.changeOp(`Rotate ${pagesText(pages.length)}`, by(turn), by((4 - turn) % 4), pages)
}

/** Deletes pages, and asks first when they are several. */
export async function deletePages(doc: Doc, pages: number[]): Promise<void> {
  if (pages.length >= doc.count) return app.toast('A PDF needs at least one page.', 'error')
  const question = `Delete ${pages.length} pages (${rangesText(pages)})? You can Undo this.`
  const agreed =
    pages.length === 1 ||
    (await app.confirm('Delete pages?', question, 'Delete', 'Cancel', true, 'delete-pages'))
  if (agreed) await removePages(doc, pages)
}

/** Deletes pages without a question. */
export async function removePages(doc: Doc, pages: number[], label?: string): Promise<void> {
  const gone = [...new Set(pages)]
  const remove = async () => {
    await doc.engine.call('deletePages', doc.id, gone)
    doc.sel = null
  }
  await assemble(doc, label ?? `Delete ${pagesText(gone.length)}`, remove)
}

/** Puts pages in front of the page that has the index `before` now. */
export async function movePagesTo(doc: Doc, pages: number[], before: number): Promise<void> {
  const moving = new Set(pages)
  const moved = allPages(doc).filter(page => moving.has(page))
  const others = allPages(doc).filter(page => !moving.has(page))
  const first = others.filter(page => page < before).length
  const order = others.toSpliced(first, 0, ...moved)
  if (order.every((page, index) => page === index)) return
  await reorder(doc, `Move ${pagesText(moved.length)}`, order)
  goPage(doc, first)
  setPageSelection(
    doc,
    moved.map((_, i) => first + i)
  )
}

function reorder(doc: Doc, label: string, order: number[]) {
  return assemble(doc, label, () => doc.engine.call('reorderPages', doc.id, order))
}

export async function askToMove(doc: Doc, pages: number[]): Promise<void> {
  const label = `Move ${rangesText(pages)} to before page (1 to ${doc.count + 1}):`
  const answer = await app.prompt('Move pages', label, '1', { type: 'number' })
  const number = Number.parseInt(answer ?? '', 10)
  if (!Number.isNaN(number)) await movePagesTo(doc, pages, clamp(number - 1, 0, doc.count))
}

/** Blank pages of the size of the page that they go in front of. */
export async function insertBlankAt(doc: Doc, at: number): Promise<void> {
  const [letterW, letterH] = PAPER.Letter
  const beside = doc.pages[Math.min(at, doc.count - 1)] ?? { w: letterW, h: letterH }
  const { w, h, unit } = beside
  await insertBlanks(doc, 'Insert blank page', { at, w, h, count: 1, unit })
}

export interface BlankPages {
  at: number
  w: number
  h: number
  count: number
  /** Points in one unit of the lengths. */
  unit?: number
}

export async function insertBlankDialog(doc: Doc): Promise<void> {
  const blanks = await app.dialog<BlankPages>('insert-blank', { doc })
  if (blanks) await insertBlanks(doc, 'Insert blank pages', blanks)
}

async function insertBlanks(doc: Doc, label: string, { at, w, h, count, unit }: BlankPages) {
  await assemble(doc, label, () => doc.engine.call('insertBlank', doc.id, at, w, h, count, unit))
  shiftSelection(doc, page => (page < at ? page : page + count))
  goPage(doc, at)
}

/** Keeps the same pages selected after their indices have changed. */
export function shiftSelection(doc: Doc, moved: (page: number) => number): void {
  if (doc.sel?.kind !== 'pages') return
  const { pages, reading = doc.view.page } = doc.sel
  setPageSelection(doc, pages.map(moved), moved(reading))
}

export async function duplicate(doc: Doc, pages: number[]): Promise<void> {
  const moved = (page: number) => page + pages.filter(other => other < page).length
  const copy = () => doc.engine.call('duplicatePages', doc.id, pages)
  await assemble(doc, `Duplicate ${pagesText(pages.length)}`, copy)
  shiftSelection(doc, moved)
}

export async function reversePages(doc: Doc): Promise<void> {
  if (doc.count < 2) return
  // The order is made in its turn: a change before it may have added pages.
  await assemble(doc, 'Reverse page order', () =>
    doc.engine.call('reorderPages', doc.id, allPages(doc).reverse())
  )
  shiftSelection(doc, page => doc.count - 1 - page)
}

/** Interleaves a scan of all the fronts of a stack with the scan of its backs that follows it. */
export async function collateScans(doc: Doc): Promise<void> {
  if (doc.count < 2) return
  const answer = await app.ask(
    'Collate scanned pages',
    `Use this when you scanned the fronts of the sheets, then turned the stack over and scanned the backs. The ${doc.count} pages will be put in reading order.`,
    ['Backs are in reverse order (usual)', 'Backs are in the same order', 'Cancel']
  )
  if (answer > 1) return
  const fronts = allPages(doc)
  const backs = fronts.splice(Math.ceil(doc.count / 2))
  if (answer === 0) backs.reverse()
  const order = fronts.flatMap((front, sheet) => [front, ...backs.slice(sheet, sheet + 1)])
  await reorder(doc, 'Collate pages', order)
  shiftSelection(doc, page => order.indexOf(page))
}
