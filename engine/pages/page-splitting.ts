// One page becomes several: tiles of a large sheet, or the two halves of a scanned spread.
import { twinOf } from '../fields/field-names'
import { type FileForm, formIn } from '../fields/open-form'
import { putChanges, readableFile } from '../file/document-edit'
import { pagesOf, setPages } from '../file/page-tree'
import type { Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { ContentRedactor } from '../redaction/redactor'
import type { Rect } from '../types'
import { boxEntry, pageRectToPdf } from './page-boxes'
import { moveLabelRanges } from './page-labels'
import { grayAt, renderSmall } from './page-measures'
import { pageNumbers } from './page-order'
import { dropUnseen, partOfContent } from './part-content'
import { splitAnnots } from './split-annots'
import { type PagePart, redirectDestinations } from './transformed-destinations'

/** Cuts pages into equal tiles, a page each; answers how many pages they became. */
export async function splitPages(
  doc: OpenDocument,
  pages: number[],
  columns: number,
  rows: number,
  rightToLeft = false,
  progress?: number
): Promise<number> {
  const tiles = columns * rows
  if (tiles < 2) return 0
  const cut = (page: number) => {
    const { w, h } = doc.geo(page)
    const [tileW, tileH] = [w / columns, h / rows]
    return Array.from({ length: tiles }, (_, tile) => {
      const column = tile % columns
      const x = (rightToLeft ? columns - 1 - column : column) * tileW
      return { x, y: Math.floor(tile / columns) * tileH, w: tileW, h: tileH }
    })
  }
  return split(doc, pages, cut, progress)
}

/** Cuts scanned spreads at their folds, found now unless `known`; answers them in page order. */
export async function splitAtFold(
  doc: OpenDocument,
  pages: number[],
  swap = false,
  known?: Map<number, number>,
  progress?: number
): Promise<number[]> {
  const folds: number[] = []
  const cut = (page: number) => {
    const fold = Math.round(known?.get(page) ?? foldOf(doc, page))
    const { w, h } = doc.geo(page)
    const halves = [
      { x: 0, y: 0, w: fold, h },
      { x: fold, y: 0, w: w - fold, h }
    ]
    folds.push(fold)
    return swap ? halves.reverse() : halves
  }
  await split(doc, pages, cut, progress)
  return folds
}

/** Page entries that stay with the first part only. */
const FIRST_PART_ONLY = ['Annots', 'StructParents', 'B', 'DPart', 'ID', 'LastModified']
/** Those that may show or tell of the whole page. */
const OF_WHOLE_PAGE = ['PieceInfo', 'Thumb', 'Metadata']

/** Replaces each page by one page for each rectangle of `cut`, which keeps only what lies there. */
async function split(
  doc: OpenDocument,
  pages: number[],
  cut: (page: number) => Rect[],
  progress?: number
): Promise<number> {
  const pace = pacer(doc, progress)
  const listed = [...new Set(pages)].sort((a, b) => a - b)
  for (const page of listed) doc.page(page)
  const cuts = new Map(listed.map(page => [page, cut(page)]))
  const { geometries: geo } = doc
  const file = readableFile(doc)
  const before = pagesOf(file, pageNumbers(doc))
  const redactor = new ContentRedactor(doc.engine, file)
  let form: FileForm | undefined
  const widgetLike = (widget: Ref) => {
    form ??= formIn(doc.engine, file, pageNumbers(doc), doc.origin)
    return twinOf(form, widget)
  }
  const after = before.map(page => [page])
  const partsOf = new Map<number, PagePart[]>()
  let done = 0
  for (const [index, rects] of cuts) {
    const page = before[index]
    const dict = new Map(file.dict(page))
    for (const key of OF_WHOLE_PAGE) dict.delete(key)
    const shared = new Map(dict)
    for (const key of FIRST_PART_ONLY) shared.delete(key)
    const parts = rects.map((rect, i) => ({
      page: i ? file.add(shared) : page,
      box: pageRectToPdf(geo[index], rect)
    }))
    const whole = pageRectToPdf(geo[index], { x: 0, y: 0, w: geo[index].w, h: geo[index].h })
    const annots = splitAnnots(file, file.list(dict.get('Annots')), parts, widgetLike)
    for (const [i, part] of parts.entries()) {
      const own = new Map(i ? shared : dict).set('CropBox', boxEntry(part.box))
      if (dict.has('Annots')) own.set('Annots', annots[i])
      file.set(part.page.num, partOfContent(redactor, own, part.box, whole))
      await pace(done++, listed.length * rects.length)
    }
    redactor.noteContents(dict.get('Contents'), true)
    after[index] = parts.map(({ page }) => page)
    partsOf.set(page.num, parts)
  }
  const all = after.flat()
  setPages(file, all)
  moveLabelRanges(file, before, all)
  redirectDestinations(file, all, partsOf)
  dropUnseen(redactor, all)
  putChanges(doc, file, false)
  return done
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
