// Text that doesn't run along the page: a note set at a slant, a label up the margin, a watermark.
import { overlaps, type Rect } from './rects'

export interface TurnedText {
  box: Rect
  /** Of its baseline, in degrees, clockwise as displayed. */
  angle?: number
  size: number
}

/** In sizes of the text. */
const HEIGHT = 0.7

/** Boxes along the text that hold its letters. The one around all of it may be mostly empty. */
export function lettersAlong({ box, angle = 0, size }: TurnedText): Rect[] {
  const [cos, sin] = [Math.cos, Math.sin].map(of => of((angle * Math.PI) / 180))
  const [across, down] = [Math.abs(cos), Math.abs(sin)]
  const height = HEIGHT * size
  const length = across > down ? (box.w - height * down) / across : (box.h - height * across) / down
  const count = Math.max(1, Math.ceil(length / size))
  const step = Math.max(0, length) / count
  const [w, h] = [step * across + height * down, step * down + height * across]
  return Array.from({ length: count }, (_, i) => {
    const from = (i + 0.5 - count / 2) * step
    return {
      x: box.x + box.w / 2 + from * cos - w / 2,
      y: box.y + box.h / 2 + from * sin - h / 2,
      w,
      h
    }
  })
}

/**
 * Tells which of the turned texts are watermarks: those that are printed across other text, and their like.
 * `letters` has the boxes of the other text.
 */
export function watermarksAmong(
  turned: TurnedText[],
  letters: Rect[]
): (text: TurnedText) => boolean {
  // Some are drawn letter by letter, or all over the page.
  const lookOf = ({ angle = 0, size }: TurnedText) => `${Math.round(angle)} ${Math.round(size)}`
  const looks = new Set<string>()
  for (const text of turned) {
    if (looks.has(lookOf(text))) continue
    const near = letters.filter(other => overlaps(text.box, other))
    if (near.length && lettersAlong(text).some(part => near.some(other => overlaps(part, other))))
      looks.add(lookOf(text))
  }
  return text => looks.has(lookOf(text))
}
