// Page labels ("i, ii, 1, 2") are counted from the page that a section begins with.
import { dictionary, type EditedFile } from '../file/edited-file'
import { type PdfValue, Ref } from '../file/pdf-syntax'

/** Lets sections stay with the pages that they begin with, unless the pages are in another order now. */
export function moveLabels(file: EditedFile, before: Ref[], after: Ref[]): void {
  const root = file.trailer.get('Root') as Ref
  const catalog = file.dict(root)
  const tree = catalog.get('PageLabels')
  if (!tree) return
  const places = new Map(after.map(({ num }, place) => [num, place]))
  const left = before.flatMap(({ num }, page) => {
    const place = places.get(num)
    return place === undefined ? [] : [{ page, place }]
  })
  if (left.some(({ place }, i) => i && place < left[i - 1].place)) return
  const sections = sectionsOf(file, tree).flatMap(({ start, label }) => {
    // The first section also holds what is put in front of it.
    const place = start ? left.find(({ page }) => page >= start)?.place : 0
    return place === undefined ? [] : [{ place, label }]
  })
  // Of sections that begin with the same page, all but the last have lost theirs.
  const kept = sections.filter(({ place }, i) => place !== sections[i + 1]?.place)
  const Nums = kept.flatMap(({ place, label }) => [String(place), label])
  if (tree instanceof Ref) file.set(tree.num, dictionary({ Nums }))
  else file.set(root.num, new Map(catalog).set('PageLabels', dictionary({ Nums })))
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
