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
}

/** The operation that opens a line's marked content. */
export const OPENS_LINE = /^\/Span\s*<<\s*\/TCVellumora\s*\(line /

export const writeLineMark = (mark: LineMark): string => {
  const { block, line, align, rtl, soft, joined, compound } = mark
  const flags = [rtl && 'r', soft && 's', joined && 'j', compound && 'c'].filter(Boolean)
  return `line ${block} ${line} ${align}${flags.join('')}`
}

export function readLineMark(text = ''): LineMark | undefined {
  const [, block, line, align, rtl, soft, joined, compound] =
    /^line (\w+) (\d+) ([0-3])(r?)(s?)(j?)(c?)$/.exec(text) ?? []
  if (!block) return undefined
  return {
    block,
    line: Number(line),
    align: Number(align),
    rtl: !!rtl,
    soft: !!soft,
    joined: !!joined,
    compound: !!compound
  }
}
