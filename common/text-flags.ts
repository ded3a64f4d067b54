// The bits of a `PageText`'s flags.

/** Not drawn on the page: spaces between words, and line breaks, which come as pairs. */
export const GENERATED = 1
/** A hyphen at a line end; its character is a blank. */
export const HYPHEN = 2
export const HAS_BOX = 4
/** A clipping path cuts a part of it off, along its line. */
export const CUT = 8
/** A digit that stands raised behind a word or a figure, as the number of a footnote does. */
export const RAISED = 16

/** The characters of a page as they are read, with their boxes. */
export interface BoxedText {
  chars: string[]
  /** x, y, w, h of each. */
  boxes: Float32Array
  /** The bits above. */
  flags: Uint8Array
  /** The direction of each character's line, clockwise in radians. */
  angles?: Float32Array
}

export const isBoxed = ({ flags }: BoxedText, i: number) => ((flags[i] ?? 0) & HAS_BOX) !== 0

export const isGenerated = ({ flags }: BoxedText, i: number) => ((flags[i] ?? 0) & GENERATED) !== 0
