// The marked content by which edited text says which lines form its block. Where they stand doesn't always
// tell: a sentence in the cell of a table soon looks like a part of the next one.

export interface LineMark {
  /** Shared by the lines of one block. */
  block: string
  /** Counted from the top of the block. */
  line: number
  /** 0 left, 1 centred, 2 right, 3 justified. */
  align: number
  /** Whether the block reads from the right. */
  rtl: boolean
  /** Whether it flows on from the line before. */
  soft: boolean
  /** Whether no space parts it from the line before that flows on. */
  joined: boolean
  /** Whether the hyphen at its end stays when the line breaks elsewhere. */
  compound: boolean
  /** What the block has pushed down the page, from first to last; its first line says so. */
  pushed: Push[]
  /**
   * How wide the block's lines may become, as a multiple of the widest; none for a block that has never wrapped.
   * Its first line says so.
   */
  measure?: number
}

/** What made room for a block that had grown, in points from the upper edge of the page as it shows. */
export interface Push {
  by: number
  /** The top of what stayed where it was; 0 when nothing has moved. */
  end: number
  /** The space that was left above it. */
  rest: number
}

/** The operation that opens a line's marked content. */
export const OPENS_LINE = /^\/Span\s*<<\s*\/TCVellumora\s*\((line [^)]*)\)/

export const writeLineMark = (mark: LineMark): string => {
  const { block, line, align, rtl, soft, joined, compound, pushed, measure } = mark
  const flags = [rtl && 'r', soft && 's', joined && 'j', compound && 'c'].filter(Boolean)
  const pushes = pushed.map(({ by, end, rest }) => ` ${[by, end, rest].map(short).join('/')}`)
  const width = measure ? ` w${measure.toFixed(5)}` : ''
  return `line ${block} ${line} ${align}${flags.join('')}${width}${pushes.join('')}`
}

const short = (value: number) => String(Math.round(value * 1000) / 1000)

export function readLineMark(text = ''): LineMark | undefined {
  const [, block, line, align, rtl, soft, joined, compound, measure, pushes = ''] =
    /^line (\w+) (\d+) ([0-3])(r?)(s?)(j?)(c?)(?: w([\d.]+))?((?: [-\d./]+)*)$/.exec(text) ?? []
  if (!block) return undefined
  return {
    block,
    line: Number(line),
    align: Number(align),
    rtl: !!rtl,
    soft: !!soft,
    joined: !!joined,
    compound: !!compound,
    measure: Number(measure) || undefined,
    pushed: pushes.split(' ').flatMap(push => {
      const [by, end, rest] = push.split('/').map(Number)
      return push ? { by, end, rest } : []
    })
  }
}

/**
 * The marks of all text objects in one tagged sequence, of which some may have none. Each is written once for
 * the objects in a row that share it, after their number.
 */
export function writeLineList(marks: (string | undefined)[]): string {
  const runs: { mark?: string; count: number }[] = []
  for (const mark of marks) {
    const last = runs.at(-1)
    if (last && last.mark === mark) last.count++
    else runs.push({ mark, count: 1 })
  }
  return `lines ${runs.map(({ mark, count }) => (mark ? `${count} ${mark}` : count)).join(', ')}`
}

/**
 * The marks of the `count` text objects whose tags have this list. Tags with the same one take turns. There are
 * none when objects were added or removed since.
 */
export function readLineList(text: string, count: number): (string | undefined)[] {
  const runs = text
    .replace(/^lines /, '')
    .split(', ')
    .map(run => /^(\d+)(?: (.+))?$/.exec(run) ?? [])
    .map(([, length = '0', mark]) => ({ length: Number(length), mark }))
  const listed = runs.reduce((sum, { length }) => sum + length, 0)
  if (!listed || count % listed) return []
  const marks = runs.flatMap(({ length, mark }) => new Array<typeof mark>(length).fill(mark))
  return Array.from({ length: count }, (_, i) => marks[i % listed])
}
