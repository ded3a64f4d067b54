// Page labels ("i, ii, 1, 2") are counted from the page that a section begins with.
import type { EditedFile } from './edited-file'
import { type PdfDict, type PdfValue, Ref } from './pdf-syntax'

/**
 * Lets sections stay with their pages: `move` says where the page is now that a section began with, or
 * the next one that is left. `count` is the new number of pages.
 */
export function moveLabels(file: EditedFile, count: number, move: (page: number) => number): void {
  const root = file.trailer.get('Root') as Ref
  const catalog = file.dict(root)
  const tree = catalog.get('PageLabels')
  if (!tree) return
  const sections = sectionsOf(file, tree).map(({ start, label }) => ({
    // The first section also holds what is put in front of it.
    start: start && move(start),
    label
  }))
  // Of sections that begin with the same page, all but the last have lost theirs.
  const left = sections.filter(({ start }, i) => start < count && start !== sections[i + 1]?.start)
  const labels: PdfDict = new Map([
    ['Nums', left.flatMap(({ start, label }) => [String(start), label])]
  ])
  if (tree instanceof Ref) file.set(tree.num, labels)
  else file.set(root.num, new Map(catalog).set('PageLabels', labels))
}

function sectionsOf(
  file: EditedFile,
  node: PdfValue,
  depth = 0
): { start: number; label: PdfValue }[] {
  const dict = file.dict(node)
  const numbers = file.list(dict.get('Nums'))
  const own = Array.from({ length: Math.floor(numbers.length / 2) }, (_, i) => ({
    start: Number(file.resolve(numbers[i * 2])),
    label: numbers[i * 2 + 1]
  }))
  if (depth > 20) return own
  return [...own, ...file.list(dict.get('Kids')).flatMap(kid => sectionsOf(file, kid, depth + 1))]
}
