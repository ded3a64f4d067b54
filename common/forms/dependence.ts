// Which calculated fields use which, and so the order in which to work them out.
import type { Calculation } from './form-types'
import { sourcesOf } from './formulas'

type CalcOf = (name: string) => Calculation | undefined

/**
 * The given fields, and the calculated ones that they use, each after all that it uses. Otherwise they stay
 * in their order, and so do those that use each other in a circle.
 */
export function inOrderOfDependence(
  order: Iterable<string>,
  calcOf: CalcOf,
  names: Set<string>
): string[] {
  const sorted = new Set<string>()
  const begun = new Set<string>()
  // Long chains come from files, and would overflow the stack of a recursive function.
  const waiting = [...order].reverse()
  while (waiting.length) {
    const name = waiting.at(-1)!
    const calc = calcOf(name)
    const isNew = !begun.has(name)
    begun.add(name)
    const sources = calc && isNew ? sourcesOf(calc, names) : []
    const earlier = sources.filter(source => !begun.has(source) && calcOf(source))
    if (earlier.length) waiting.push(...earlier.reverse())
    else {
      waiting.pop()
      sorted.add(name)
    }
  }
  return [...sorted]
}

/** The fields by which this one uses itself, from it on; empty when it doesn't. */
export function circleThrough(start: string, calcOf: CalcOf, names: Set<string>): string[] {
  const reachedFrom = new Map<string, string>()
  const next = [start]
  for (const name of next) {
    const calc = calcOf(name)
    for (const source of calc ? sourcesOf(calc, names) : []) {
      if (source === start) {
        const circle = [name]
        while (circle[0] !== start) circle.unshift(reachedFrom.get(circle[0])!)
        return circle
      }
      if (reachedFrom.has(source)) continue
      reachedFrom.set(source, name)
      next.push(source)
    }
  }
  return []
}
