// Text of a page stands relative to the text before it. When that is moved or taken out, what follows gets
// a place of its own.

import { decimal } from '../file/pdf-syntax'
import type { Matrix } from '../matrix'
import type { ContentPart, LineMove } from './page-content'

export const setLine = (matrix: Matrix): string => `${matrix.map(decimal).join(' ')} Tm`

/** Follows the text of rewritten content from object to object. */
export class TextLine {
  /** Whether the next text would stand elsewhere than before. */
  penMoved = false
  /** Whether the line begins elsewhere than before. */
  private lineMoved = false
  private at = 0
  private next = 0

  constructor(
    private readonly moves: LineMove[],
    private readonly insert: (at: number, words: string) => void
  ) {}

  /** Goes on to here in the original. A new line begins where it did. */
  goTo(at: number): void {
    const { moves } = this
    while (this.next < moves.length && moves[this.next].at < this.at) this.next++
    const move = moves[this.next]
    if (move && move.at <= at) {
      if (move.relative && this.lineMoved) this.insert(move.at, setLine(move.line))
      this.lineMoved = this.penMoved = false
    }
    this.at = at
  }

  /** Goes over a text that stays as it is; `pen` tells where it begins. */
  keep(part: ContentPart, pen: () => Matrix): void {
    if (this.penMoved) {
      this.insert(part.at, setLine(pen()))
      this.lineMoved = true
      this.penMoved = false
    }
    this.at = part.end
  }

  /** Goes over rewritten text, which moved what comes after it or didn't. */
  pass(to: number, moved: { pen: boolean; line?: boolean }): void {
    this.at = to
    this.penMoved = moved.pen
    this.lineMoved = moved.line ?? this.lineMoved
  }
}
