// JSX makes several texts of "Page {page} of {count}". Joined into one, a sentence can be translated as a
// whole, with its values in the order that the other language needs. `scripts/words.mjs` does the same.
import { options } from 'preact'

const isText = (child: unknown) => typeof child === 'string' || typeof child === 'number'
const isNothing = (child: unknown) => child == null || typeof child === 'boolean'

/** Joins neighbouring texts in place, so that every other child keeps its position. */
export function joinTexts(children: unknown[]): void {
  let first = -1
  for (const [at, child] of children.entries()) {
    if (isText(child)) {
      if (first < 0) first = at
      else {
        children[first] = `${children[first]}${child}`
        children[at] = null
      }
    } else if (!isNothing(child)) first = -1
  }
}

const before = options.vnode
options.vnode = vnode => {
  const { children } = vnode.props as { children?: unknown }
  if (Array.isArray(children)) joinTexts(children)
  before?.(vnode)
}
