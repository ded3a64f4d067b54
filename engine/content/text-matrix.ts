// Text is positioned relative to the text before it. When that is moved or removed, the text that
// follows needs a Tm of its own.

import type { Matrix } from '../../common/matrix'
import { decimal } from '../file/pdf-syntax'
import type { GraphicsObject, LineMove } from './page-content'

export const setTextMatrix = (matrix: Matrix): string => `${matrix.map(decimal).join(' ')} Tm`

/** Tracks the text matrix and the text line matrix through a stream that is being rewritten. */
export class TextMatrixTracker {
  /** Whether the text matrix differs from the original's. */
  textMatrixMoved = false
  /** Whether the text line matrix differs from the original's. */
  private lineMatrixMoved = false
  private at = 0
  private next = 0

  constructor(
    private readonly moves: LineMove[],
    private readonly insert: (at: number, operators: string) => void
  ) {}

  /** Advances to this offset of the original, restoring the line matrix before a relative move. */
  goTo(at: number): void {
    const { moves } = this
    while (this.next < moves.length && moves[this.next].at < this.at) this.next++
    const move = moves[this.next]
    if (move && move.at <= at) {
      if (move.relative && this.lineMatrixMoved) this.insert(move.at, setTextMatrix(move.line))
      this.lineMatrixMoved = this.textMatrixMoved = false
    }
    this.at = at
  }

  /** Passes unchanged text; `pen` gives its text matrix. */
  keep(object: GraphicsObject, textMatrix: () => Matrix): void {
    if (this.textMatrixMoved) {
      this.insert(object.at, setTextMatrix(textMatrix()))
      this.lineMatrixMoved = true
      this.textMatrixMoved = false
    }
    this.at = object.end
  }

  /** Passes rewritten text, and notes which of the two matrices it changed. */
  pass(to: number, moved: { textMatrix: boolean; line?: boolean }): void {
    this.at = to
    this.textMatrixMoved = moved.textMatrix
    this.lineMatrixMoved = moved.line ?? this.lineMatrixMoved
  }
}
