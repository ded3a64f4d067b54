// Facts about text that the editor on screen and the typesetting in the engine must agree on.

/** Line advance as a multiple of the font size. */
export const DEFAULT_LEAD = 1.2
/** The size of superscripts and subscripts, as a fraction of the size around them. */
export const SCRIPT_SIZE = 0.6
/** Text rise in ems: of a superscript (1), of ordinary text (0) and of a subscript (-1). */
export const SCRIPT_RISE: Record<number, number> = { 1: 0.33, 0: 0, [-1]: -0.14 }
