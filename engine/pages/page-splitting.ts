// One page becomes several: tiles of a large sheet, or the two halves of a scanned spread.
import type { OpenDocument } from '../open-document'
import type { Rect } from '../types'
import { boxEntry, pageRectToPdf } from './page-boxes'
import { grayAt, renderSmall } from './page-measures'
import { editPages } from './page-order'
import { splitAnnots } from './split-annots'

/** Cuts pages into equal tiles, a page each; answers how many pages they became. */
export function splitPages(
  doc: OpenDocument,
  pages: number[],
  columns: number,
  rows: number,
  rightToLeft = false
): number {
  const tiles = columns * rows
  if (tiles < 2) return 0
  return split(doc, pages, page => {
    const { w, h } = doc.geo(page)
    const [tileW, tileH] = [w / columns, h / rows]
    return Array.from({ length: tiles }, (_, tile) => {
      const column = tile % columns
      const x = (rightToLeft ? columns - 1 - column : column) * tileW
      return { x, y: Math.floor(tile / columns) * tileH, w: tileW, h: tileH }
    })
  })
}

/** Cuts scanned spreads at their folds, found now unless `known`; answers them in page order. */
export function splitAtFold(
  doc: OpenDocument,
  pages: number[],
  swap = false,
  known?: Map<number, number>
): number[] {
  const folds: number[] = []
  split(doc, pages, page => {
    const fold = Math.round(known?.get(page) ?? foldOf(doc, page))
    const { w, h } = doc.geo(page)
    const halves = [
      { x: 0, y: 0, w: fold, h },
      { x: fold, y: 0, w: w - fold, h }
    ]
    folds.push(fold)
    return swap ? halves.reverse() : halves
  })
  return folds
}

/** Page entries that stay with the first part only. */
const FIRST_PART_ONLY = [
  'Annots',
  'StructParents',
  'B',
  'DPart',
  'ID',
  'LastModified',
  'PieceInfo',
  'Thumb'
]

/** Replaces each page by one page for each rectangle of `cut`; they differ in their crop boxes. */
function split(doc: OpenDocument, pages: number[], cut: (page: number) => Rect[]): number {
  const listed = [...new Set(pages)].sort((a, b) => a - b)
  for (const page of listed) doc.page(page)
  const cuts = new Map(listed.map(page => [page, cut(page)]))
  const { geometries: geo } = doc
  let count = 0
  editPages(doc, (all, file) => {
    const lists = all.map((page, index) => {
      const rects = cuts.get(index)
      if (!rects) return [page]
      const dict = file.dict(page)
      const shared = new Map(dict)
      for (const key of FIRST_PART_ONLY) shared.delete(key)
      const parts = rects.map((rect, i) => ({
        page: i ? file.add(shared) : page,
        box: pageRectToPdf(geo[index], rect)
      }))
      const annots = splitAnnots(file, file.list(dict.get('Annots')), parts)
      parts.forEach((part, i) => {
        const own = new Map(i ? shared : dict).set('CropBox', boxEntry(part.box))
        if (dict.has('Annots')) own.set('Annots', annots[i])
        file.set(part.page.num, own)
      })
      count += parts.length
      return parts.map(part => part.page)
    })
    return lists.flat()
  })
  return count
}

/** How far from the middle a fold may lie, as a share of the width. */
const REACH = 0.15
/** How much darker than the paper beside it a fold's shadow is. */
const SHADOW = 6
const INK = 140

/** Where the fold of a scanned spread lies: its shadow, or else the widest gap between the texts. */
export function foldOf(doc: OpenDocument, page: number): number {
  const { w, h, data, scale } = renderSmall(doc, page, 600)
  const from = Math.floor(w * (0.5 - REACH))
  const to = Math.ceil(w * (0.5 + REACH))
  // The shade of a column's paper: text makes only some of its pixels dark.
  const papers = Array.from({ length: w }, (_, x) => {
    const grays = Array.from({ length: h }, (_, y) => grayAt(data, y * w + x)).sort((a, b) => a - b)
    return { shade: grays[Math.floor(h * 0.6)], inked: grays[Math.floor(h * 0.01)] < INK }
  })
  const near = Math.max(3, Math.round(w * 0.04))
  let fold = w / 2
  let darkest = SHADOW
  for (let x = from; x < to; x++) {
    const beside = Math.min(papers[x - near]?.shade ?? 0, papers[x + near]?.shade ?? 0)
    if (beside - papers[x].shade <= darkest) continue
    darkest = beside - papers[x].shade
    fold = x + 0.5
  }
  if (darkest === SHADOW)
    fold =
      widestGap(
        papers.map(paper => paper.inked),
        from,
        to
      ) ?? fold
  return Math.min(doc.geo(page).w, fold / scale)
}

/** The middle of the widest run of empty columns. */
function widestGap(inked: boolean[], from: number, to: number): number | null {
  let best: [number, number] | null = null
  for (let x = from; x < to; x++) {
    if (inked[x]) continue
    const start = x
    while (x < to && !inked[x]) x++
    if (!best || x - start > best[1] - best[0]) best = [start, x]
  }
  return best && (best[0] + best[1]) / 2
}
