// PDFium's numbers for annotation subtypes and field types, as their records carry them.

export const NOTE = 1
export const LINK = 2
export const FREE_TEXT = 3
export const LINE = 4
export const SQUARE = 5
export const CIRCLE = 6
export const POLYGON = 7
export const POLYLINE = 8
export const HIGHLIGHT = 9
export const UNDERLINE = 10
export const SQUIGGLY = 11
export const STRIKEOUT = 12
export const STAMP = 13
export const CARET = 14
export const INK = 15
export const POPUP = 16
export const FILE_ATTACHMENT = 17
export const SOUND = 18
const MOVIE = 19
export const WIDGET = 20
const SCREEN = 21
export const PRINTER_MARK = 22
export const TRAP_NET = 23
export const WATERMARK = 24
export const THREE_D = 25
const RICH_MEDIA = 26
export const REDACTION = 28

export const TEXT_MARKUP: ReadonlySet<number> = new Set([HIGHLIGHT, UNDERLINE, SQUIGGLY, STRIKEOUT])

/** The subtypes that carry clips. */
export const MEDIA_TYPES: ReadonlySet<number> = new Set([MOVIE, SCREEN, RICH_MEDIA])

/** An annotation's `strokeStyle`. */
export const BORDER = { SOLID: 1, DASHED: 2, CLOUDY: 6 }

/** Line ending styles (ISO 32000-1, table 176). */
export const ENDING = {
  NONE: 0,
  SQUARE: 1,
  CIRCLE: 2,
  DIAMOND: 3,
  OPEN_ARROW: 4,
  CLOSED_ARROW: 5,
  BUTT: 6,
  REVERSED_OPEN_ARROW: 7,
  REVERSED_CLOSED_ARROW: 8,
  SLASH: 9
}

/** The kinds of fields that widgets show. */
export const FIELD = { BUTTON: 1, CHECKBOX: 2, RADIO: 3, COMBO: 4, LIST: 5, TEXT: 6, SIGNATURE: 7 }

/** The annotation flag NoRotate: it stays upright on a rotated page, as notes do. */
export const NO_ROTATE = 16
