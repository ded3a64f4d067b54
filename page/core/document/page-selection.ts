// The pages that page commands act on.
import type { PageInfo } from '../../../engine/types'
import { app } from '../app'
import type { Doc } from './doc'

/**
 * The selected pages in ascending order; none when something else is selected. A click on a thumbnail
 * selects its page, though most only want to go there. So a single page stays selected only until the
 * reader goes on to another one: else "Delete pages" would delete a page that is long out of sight.
 */
export function selectedPages({ sel, count, view }: Doc): number[] {
  if (sel?.kind !== 'pages') return []
  const { pages, reading = view.page } = sel
  const isLeft = pages.length === 1 && reading !== view.page && !app.ui.organize
  return isLeft ? [] : pages.filter(page => page < count)
}

/** The selected pages, or else the current page alone. */
export function selPages(doc: Doc): number[] {
  const pages = selectedPages(doc)
  return pages.length ? pages : [doc.view.page]
}

export function allPages(doc: Doc): number[] {
  return doc.pages.map((_, page) => page)
}

/** Makes these the selection; an empty list clears it. */
export function setPageSelection(doc: Doc, pages: number[], reading = doc.view.page): void {
  const sorted = [...new Set(pages)].sort((a, b) => a - b)
  doc.sel = sorted.length ? { kind: 'pages', pages: sorted, reading } : null
  doc.touch()
}

const PAGE_SETS = {
  all: () => true,
  odd: (_, page) => page % 2 === 0,
  even: (_, page) => page % 2 === 1,
  landscape: ({ w, h }) => w > h,
  portrait: ({ w, h }) => h >= w,
  none: () => false
} satisfies Record<string, (info: PageInfo, page: number) => boolean>

export type PageSet = keyof typeof PAGE_SETS

export function selectPages(doc: Doc, set: PageSet): number[] {
  const pages = doc.pages.flatMap((info, page) => (PAGE_SETS[set](info, page) ? page : []))
  setPageSelection(doc, pages)
  return pages
}

/** For undo labels and notices: "Delete page", "Delete 3 pages". */
export function pagesText(count: number): string {
  return count === 1 ? 'page' : `${count} pages`
}
