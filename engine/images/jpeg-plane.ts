// The samples of one component of a JPEG image. Only the blocks in which samples are changed are
// encoded anew: all others keep their coefficients.
import type { JpegComponent } from './jpeg'
import { forwardDct, inverseDct } from './jpeg-dct'

const LEVEL_SHIFT = 128

export class JpegPlane {
  readonly w: number
  readonly h: number
  private readonly blocks = new Map<number, Float64Array>()
  private readonly changed = new Set<number>()

  /** `w` and `h` are the component's size in samples, without padding. */
  constructor(
    private readonly component: JpegComponent,
    w: number,
    h: number
  ) {
    this.w = w
    this.h = h
  }

  private blockAt(x: number, y: number): number {
    return ((y >> 3) * this.component.columns + (x >> 3)) * 64
  }

  get(x: number, y: number): number {
    const at = this.blockAt(x, y)
    let block = this.blocks.get(at)
    if (!block) {
      block = inverseDct(this.component, at)
      this.blocks.set(at, block)
    }
    return block[(y & 7) * 8 + (x & 7)] + LEVEL_SHIFT
  }

  set(x: number, y: number, value: number): void {
    this.get(x, y)
    const at = this.blockAt(x, y)
    this.blocks.get(at)![(y & 7) * 8 + (x & 7)] = value - LEVEL_SHIFT
    this.changed.add(at)
  }

  /** Writes the changed blocks back into the component. */
  store(): void {
    for (const at of this.changed) forwardDct(this.component, at, this.blocks.get(at)!)
    this.changed.clear()
  }
}
