// The names that copied fields get, and how the copies refer to each other by them.

import { sourceFields } from '../../fields/ended-totals'
import { type Renaming, renamingOf } from '../../fields/renaming'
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

/** New names for the copies of fields whose first part is among the `clashing` ones. */
export function copyRenaming(
  { from, sameDocument }: ObjectCopier,
  roots: Set<string>,
  clashing: Set<string>,
  taken: Set<string>,
  /** Asked only when something refers to a field by name. */
  copied: () => Iterable<string>
): Renaming & { renamed(name: string): string } {
  const suffix = freeSuffix(roots, taken)
  const renamed = (name: string) => (clashing.has(rootOf(name)) ? withSuffix(name, suffix) : name)
  const otherwise = (name: string) => {
    // Another document's field of that name is a stranger.
    if (sameDocument || !taken.has(rootOf(name))) return name
    return withSuffix(name, freeSuffix([rootOf(name)], taken))
  }
  let known: Renaming | undefined
  const read = () => {
    const moved = new Map<string, string>()
    // The names above a field count too.
    for (const field of copied())
      for (let end = field.length; end > 0; end = field.lastIndexOf('.', end - 1)) {
        const name = field.slice(0, end)
        if (moved.has(name)) break
        moved.set(name, renamed(name))
      }
    const all = sameDocument ? [...sourceFields(from).keys()] : []
    known = renamingOf(
      moved,
      all.filter(name => !moved.has(name)),
      otherwise
    )
    return known
  }
  const start = (text: string) => {
    const isMeant = (root: string) => `${root}.`.startsWith(text) || text.startsWith(`${root}.`)
    if (![...clashing].some(isMeant)) return { start: text, ending: '' }
    return text.includes('.')
      ? { start: withSuffix(text, suffix), ending: '' }
      : { start: text, ending: suffix }
  }
  return {
    one: name => (known ?? read()).one(name),
    listed: name => (known ?? read()).listed(name),
    start,
    renamed
  }
}
