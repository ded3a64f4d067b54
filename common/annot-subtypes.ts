// PDFium's numbers for annotation subtypes and field types, as their records carry them.

export const NOTE = 1
export const LINK = 2
export const FREE_TEXT = 3
export const LINE = 4
export const STAMP = 13
export const CARET = 14
export const INK = 15
export const POPUP = 16
export const FILE_ATTACHMENT = 17
export const WIDGET = 20
export const REDACTION = 28

/** The kinds of fields that widgets show. */
export const FIELD = { BUTTON: 1, CHECKBOX: 2, RADIO: 3, COMBO: 4, LIST: 5, TEXT: 6, SIGNATURE: 7 }

/** The annotation flag NoRotate: it stays upright on a rotated page, as notes do. */
export const NO_ROTATE = 16
