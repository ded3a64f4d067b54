// The geometry that the editor of a text box shares with what is drawn.

interface Frame {
  strokeWidth?: number
  strokeColor?: string
  calloutLine?: unknown[]
}

/** Between a text box's border and its text. */
const PADDING = 2

/** From the edge of the text area to the text: typewriter text has no border to keep away from. */
export function textInset({ strokeWidth = 0, strokeColor, calloutLine }: Frame): number {
  return strokeWidth + (strokeColor || calloutLine ? PADDING : 0)
}
