// Measures on which a field's appearance stream and its editor on screen must agree.

/** Between the border and the text. */
export const FIELD_PADDING = 2
/** From baseline to baseline, in ems. */
export const FIELD_LEADING = 1.169
export const SMALLEST_FIELD_SIZE = 4

/** The font size of a field that states none, unless its text is too long for that. */
export const autoFontSize = (height: number): number =>
  Math.max(SMALLEST_FIELD_SIZE, Math.min(12, 0.7 * height))

/** A stated font size, unless the field is too low to show capitals of that size. */
export const statedFontSize = (size: number, height: number): number =>
  Math.min(size, Math.max(SMALLEST_FIELD_SIZE, 1.25 * height))

/** The symbols of check boxes: ZapfDingbats characters, with advances in thousandths of an em. */
export const CHECK_STYLES = [
  { char: '4', label: '✔ Check', advance: 846 },
  { char: '8', label: '✘ Cross', advance: 677 },
  { char: 'l', label: '● Circle', advance: 791 },
  { char: 'u', label: '◆ Diamond', advance: 788 },
  { char: 'n', label: '■ Square', advance: 761 },
  { char: 'H', label: '★ Star', advance: 816 }
]
