// The shortest edit script between two lists of strings (Myers, "An O(ND) Difference Algorithm").

export type DiffKind = 'insert' | 'delete' | 'replace'

/** Elements [a0, a1) of the first list go, and [b0, b1) of the second come. */
export type DiffEdit = [kind: DiffKind, a0: number, a1: number, b0: number, b1: number]

export function editOf(a0: number, a1: number, b0: number, b1: number): DiffEdit {
  return [a0 === a1 ? 'insert' : b0 === b1 ? 'delete' : 'replace', a0, a1, b0, b1]
}

/** Null when more than `limit` single edits would be needed. */
export function diff(
  first: readonly string[],
  second: readonly string[],
  limit = 4000
): DiffEdit[] | null {
  let start = 0
  let [endA, endB] = [first.length, second.length]
  while (start < endA && start < endB && first[start] === second[start]) start++
  while (endA > start && endB > start && first[endA - 1] === second[endB - 1]) {
    endA--
    endB--
  }
  if (start === endA && start === endB) return []
  if (start === endA || start === endB) return [editOf(start, endA, start, endB)]

  const trace = search(first.slice(start, endA), second.slice(start, endB), limit)
  if (!trace) return null
  const edits: DiffEdit[] = []
  for (const { x, y, inserts } of traceBack(trace, endA - start, endB - start)) {
    const [a, b] = [start + x, start + y]
    const last = edits.at(-1)
    const joined = last?.[2] === a && last[4] === b ? edits.pop() : undefined
    edits.push(editOf(joined?.[1] ?? a, inserts ? a : a + 1, joined?.[3] ?? b, inserts ? b + 1 : b))
  }
  return edits
}

/** For each round D, the furthest x on the diagonals -D - 1 to D + 1 before it. */
function search(a: string[], b: string[], limit: number): Int32Array[] | null {
  const middle = a.length + b.length + 1
  const furthest = new Int32Array(2 * middle + 1)
  const trace: Int32Array[] = []
  for (let d = 0; d <= Math.min(a.length + b.length, limit); d++) {
    trace.push(furthest.slice(middle - d - 1, middle + d + 2))
    for (let k = -d; k <= d; k += 2) {
      const at = middle + k
      let x = stepsDown(furthest, at, k, d) ? furthest[at + 1]! : furthest[at - 1]! + 1
      while (x < a.length && x - k < b.length && a[x] === b[x - k]) x++
      furthest[at] = x
      if (x >= a.length && x - k >= b.length) return trace
    }
  }
  return null
}

/** Whether diagonal k, kept at index `at`, is reached by an insertion. */
function stepsDown(furthest: Int32Array, at: number, k: number, d: number): boolean {
  return k === -d || (k !== d && furthest[at - 1]! < furthest[at + 1]!)
}

/** The single edits in forward order, each with the point at which it begins. */
function traceBack(trace: Int32Array[], x: number, y: number) {
  const steps: { x: number; y: number; inserts: boolean }[] = []
  for (let d = trace.length - 1; d > 0; d--) {
    const k = x - y
    const inserts = stepsDown(trace[d]!, k + d + 1, k, d)
    const from = inserts ? k + 1 : k - 1
    x = trace[d]![from + d + 1]!
    y = x - from
    steps.push({ x, y, inserts })
  }
  return steps.reverse()
}

/** The longest increasing subsequence: the items that can stay while the others move. */
export function longestIncreasing(list: number[]): number[] {
  /** By length: the index of the lowest number that ends a subsequence of that length. */
  const ends: number[] = []
  const before = list.map((number, place) => {
    let low = 0
    for (let high = ends.length; low < high; ) {
      const middle = (low + high) >> 1
      if (list[ends[middle]] < number) low = middle + 1
      else high = middle
    }
    ends[low] = place
    return low ? ends[low - 1] : -1
  })
  const rise: number[] = []
  for (let at = ends.at(-1) ?? -1; at >= 0; at = before[at]) rise.push(list[at])
  return rise.reverse()
}
