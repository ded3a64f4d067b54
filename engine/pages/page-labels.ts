// Keeps the page label ranges ("i, ii, 1, 2") right as pages come and go (ISO 32000-1, 12.4.2).
import { dictionary, type EditedFile } from '../file/edited-file'
import { type PdfValue, Ref } from '../file/pdf-syntax'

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

function labelRanges(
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
  return [...own, ...file.list(dict.get('Kids')).flatMap(kid => labelRanges(file, kid, depth + 1))]
}
