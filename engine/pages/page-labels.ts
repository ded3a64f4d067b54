// The ranges of page labels ("i, ii, 1, 2"): reading them, writing them, and keeping them right as pages
// come and go (ISO 32000-1, 12.4.2).
import { changeCatalog, editDocument, readableFile } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { numberTreeEntries } from '../file/name-tree'
import { type PdfDict, type PdfValue, Ref, textIfString, textString } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'

/** Decimal, Roman, letters ("a" to "z", then "aa"), or nothing but the prefix. */
export type LabelStyle = 'D' | 'r' | 'R' | 'a' | 'A' | ''

export interface LabelRange {
  /** The index of its first page. */
  start: number
  style: LabelStyle
  prefix: string
  /** The number of its first page. */
  first: number
}

/** Those that label a page, in order. None for a document whose pages are simply counted. */
export function pageLabels(doc: OpenDocument): LabelRange[] {
  const file = readableFile(doc)
  const tree = file.catalog.get('PageLabels')
  if (!tree) return []
  const { length } = doc.pages
  const ranges = labelRanges(file, tree).map(range => rangeOf(file, range))
  return ranges
    .filter(({ start }) => start >= 0 && start < length)
    .sort((a, b) => a.start - b.start)
}

function rangeOf(file: EditedFile, { start, label }: { start: number; label: PdfValue }) {
  const dict = file.dict(label)
  const [style] = /^[DrRaA]$/.exec(String(file.resolve(dict.get('S'))).slice(1)) ?? ['']
  const first = Math.floor(Number(file.resolve(dict.get('St'))))
  return {
    start,
    style: style as LabelStyle,
    prefix: textIfString(file.resolve(dict.get('P'))),
    first: Math.max(first || 1, 1)
  }
}

/** Puts these ranges in the place of all labels; without any, the pages are simply counted. */
export function setPageLabels(doc: OpenDocument, ranges: LabelRange[]): void {
  const Nums = ranges
    .toSorted((a, b) => a.start - b.start)
    .flatMap(({ start, style, prefix, first }) => {
      const label: PdfDict = new Map()
      if (style) label.set('S', `/${style}`)
      if (prefix) label.set('P', textString(prefix))
      if (first > 1) label.set('St', String(first))
      return [String(start), label]
    })
  editDocument(doc, file =>
    changeCatalog(file, [], catalog => {
      if (ranges.length) catalog.set('PageLabels', dictionary({ Nums }))
      else catalog.delete('PageLabels')
    })
  )
}

/** Keeps each range starting at its first page. After a reordering, labels stay by position. */
export function moveLabelRanges(file: EditedFile, before: Ref[], after: Ref[]): void {
  const root = file.trailer.get('Root') as Ref
  const catalog = file.dict(root)
  const tree = catalog.get('PageLabels')
  if (!tree) return
  const indices = new Map(after.map(({ num }, index) => [num, index]))
  const left = before.flatMap(({ num }, page) => {
    const index = indices.get(num)
    return index === undefined ? [] : [{ page, index }]
  })
  if (left.some(({ index }, i) => i && index < left[i - 1].index)) return
  const ranges = labelRanges(file, tree).flatMap(({ start, label }) => {
    // The first range must start at index 0, so it takes in pages inserted before it.
    const index = start ? left.find(({ page }) => page >= start)?.index : 0
    return index === undefined ? [] : [{ index, label }]
  })
  // Where ranges now start at the same page, all but the last have lost their pages.
  const kept = ranges.filter(({ index }, i) => index !== ranges[i + 1]?.index)
  const Nums = kept.flatMap(({ index, label }) => [String(index), label])
  if (tree instanceof Ref) file.set(tree.num, dictionary({ Nums }))
  else file.set(root.num, new Map(catalog).set('PageLabels', dictionary({ Nums })))
}

function labelRanges(file: EditedFile, tree: PdfValue): { start: number; label: PdfValue }[] {
  return numberTreeEntries(file, tree).map(([start, label]) => ({ start, label }))
}
