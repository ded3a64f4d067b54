// The names that copied fields get, and how the copies refer to each other by them.
import { type Renaming, renamingOf } from '../../../common/forms/renaming'
import { sourceFields } from '../../fields/ended-totals'
import type { ObjectCopier } from './object-copier'

/** A fully qualified name up to its first dot. Some programs write such a name into a single field. */
export const rootOf = (name: string) => name.split('.', 1)[0]

const withSuffix = (name: string, suffix: string) => name.replace(/^[^.]*/, root => root + suffix)

/** A suffix that makes all these names unique. They get the same one, as they belong together. */
function freeSuffix(roots: Iterable<string>, taken: Set<string>): string {
  const all = [...roots]
  for (let number = 2; ; number++)
    if (!all.some(root => taken.has(`${root}_${number}`))) return `_${number}`
}

/** New names for the copies of these fields whose first part is among the `clashing` ones. */
export function copyRenaming(
  { from, sameDocument }: ObjectCopier,
  copied: string[],
  clashing: Set<string>,
  taken: Set<string>
): Renaming {
  const suffix = freeSuffix(new Set(copied.map(rootOf)), taken)
  const moved = new Map<string, string>()
  // The names above a field count too.
  for (const field of copied)
    for (let end = field.length; end > 0; end = field.lastIndexOf('.', end - 1)) {
      const name = field.slice(0, end)
      if (moved.has(name)) break
      moved.set(name, clashing.has(rootOf(name)) ? withSuffix(name, suffix) : name)
    }
  const left = sameDocument ? [...sourceFields(from).keys()].filter(name => !moved.has(name)) : []
  const otherwise = (name: string) => {
    // Another document's field of that name is a stranger.
    if (sameDocument || !taken.has(rootOf(name))) return name
    return withSuffix(name, freeSuffix([rootOf(name)], taken))
  }
  const start = (text: string) => {
    const isMeant = (root: string) => `${root}.`.startsWith(text) || text.startsWith(`${root}.`)
    if (![...clashing].some(isMeant)) return { start: text, ending: '' }
    return text.includes('.')
      ? { start: withSuffix(text, suffix), ending: '' }
      : { start: text, ending: suffix }
  }
  return { ...renamingOf(moved, left, otherwise), start }
}
