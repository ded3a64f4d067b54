// The bits of a `PageText`'s flags.

/** Not drawn on the page: spaces between words, and line breaks, which come as pairs. */
export const GENERATED = 1
/** A hyphen at a line end; its character is a blank. */
export const HYPHEN = 2
export const HAS_BOX = 4
/** A clipping path cuts a part of it off, along its line. */
export const CUT = 8
