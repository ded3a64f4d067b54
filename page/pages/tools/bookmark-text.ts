// The bookmark tree as a flat list and as indented text, and such text as a tree again.
import type { BookmarkNode, Point } from '../../../engine/types'
import { parseCsv } from '../../core/tables/csv'
import { clamp } from '../../core/util'
import { targetAt } from '../../viewer/panes/bookmark-tree'

export interface FlatBookmark {
  title: string
  page: number | null
  /** 0 for the top level. */
  level: number
}

function pageOf({ target }: BookmarkNode): number | null {
  const goTo = target?.type === 'action' ? target.action : target
  const page = goTo && 'destination' in goTo ? goTo.destination.pageIndex : -1
  return page >= 0 ? page : null
}

/** The bookmarks of the first `levels` levels, each before its children. */
export function flatBookmarks(tree: BookmarkNode[], levels = 9): FlatBookmark[] {
  const flatten = (nodes: BookmarkNode[], level: number): FlatBookmark[] =>
    nodes.flatMap(node => [
      { title: node.title.replace(/[\s\p{Cc}]+/gu, ' ').trim(), page: pageOf(node), level },
      ...(level + 1 < levels ? flatten(node.children ?? [], level + 1) : [])
    ])
  return flatten(tree, 0)
}

/** A line for each bookmark: a tab for each level, the title, a tab and the page number. */
export function bookmarksToText(tree: BookmarkNode[], indent = ''): string {
  const lines = tree.map(node => {
    const page = pageOf(node)
    const title = node.title.replace(/[\t\r\n]+/g, ' ')
    const children = bookmarksToText(node.children ?? [], `${indent}\t`)
    return `${indent}${title}${page === null ? '' : `\t${page + 1}`}\n${children}`
  })
  return lines.join('')
}

/** A number at the end of a line, behind white space or a leader of dots. */
const PAGE_NUMBER = /(?<=\s|\.\.)\d+$/

const isPageRow = (row: string[]) =>
  row.length > 1 && /^\d+$/.test(row.findLast(cell => cell.trim())!.trim())

/** The lines of a text. Those of a spreadsheet's table have tabs between the cells, and no quotes. */
function linesOf(text: string): string[] {
  const lines = text.split(/\r\n?|\n/).filter(line => line.trim())
  const table = parseCsv(text).filter(row => row.some(cell => cell.trim()))
  // In typed text, a lone quotation mark would take the lines after it along.
  const isTable = table.length === lines.length && table.some(isPageRow)
  return isTable ? table.map(row => row.join('\t')) : lines
}

/** `topOf` gives a page's top-left corner as displayed, in PDF user space. */
export function textToBookmarks(
  text: string,
  pageCount: number,
  topOf: (page: number) => Point
): { list: BookmarkNode[]; n: number } {
  const list: BookmarkNode[] = []
  const open: { level: number; children: BookmarkNode[] }[] = []
  let [page, n] = [0, 0]
  for (const line of linesOf(text)) {
    const trimmed = line.trim()
    const number = PAGE_NUMBER.exec(trimmed)
    const title = trimmed.slice(0, number?.index).replace(/(?<![\s.])[\s.]+$/, '')
    if (!title) continue
    if (number) page = clamp(Number(number[0]) - 1, 0, pageCount - 1)
    const level = levelOf(line)
    while (open.length && open.at(-1)!.level >= level) open.pop()
    const siblings = open.at(-1)?.children ?? list
    const children: BookmarkNode[] = []
    siblings.push({ title, target: targetAt(page, topOf(page)), children })
    open.push({ level, children })
    n++
  }
  return { list, n }
}

/** A tab or two spaces make one level. */
function levelOf(line: string): number {
  const indent = [.../^\s*/.exec(line)![0]]
  const count = (char: string) => indent.filter(one => one === char).length
  return count('\t') + Math.floor(count(' ') / 2)
}
