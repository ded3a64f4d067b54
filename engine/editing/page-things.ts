// What stands on a page, as boxes: its objects and annotations. Their places are those on the page as it shows,
// from its upper edge down.
import { apply, type Matrix, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { clipBoxOf, isClipped } from '../content/objects/object-clips'
import { fontSizeOf, matrixOf } from '../content/objects/object-reading'
import { openMarks } from '../content/page-content'
import { type Bounds, boundsOf, rectangle } from '../polygons'
import type { Area, Thing } from './making-room'
import type { PageGlyphs } from './page-glyphs'

/** A page object, by its index, or an annotation, by its place among the page's. */
export type PageThing = Thing & { k?: number; annot?: number }

/** How far a line of text reaches above and below its baseline, in ems. */
export const [ASCENT, DESCENT] = [0.75, 0.22]

/** Letters and rules at the edge of the page's content reach so many points out of its clip, at most. */
const CLIP_SLACK = 0.5
const UNSEEN = 3
const HIDDEN = 2
/** Other annotations lie on what they belong to. */
const SOLID = new Set(['/Widget', '/FreeText', '/Stamp'])
/** Words tell a footer. They are read in this part of the page's height. */
const FOOT = 0.25

export class PageThings {
  readonly page: Area
  /** From PDF space to the page's upper left corner, with y upwards. */
  readonly frame: Matrix

  /** `upright` turns PDF space so that the page stands as it shows. */
  constructor(
    private readonly glyphs: PageGlyphs,
    private readonly upright: Matrix
  ) {
    const { stream } = glyphs
    const media = stream.file.box(stream.entry('MediaBox'))
    const crop = stream.entry('CropBox') ? stream.file.box(stream.entry('CropBox')) : media
    const shown = common(media, crop)
    const { left, top } = boundsOf(rectangle(shown).map(([x, y]) => apply(upright, x, y)))
    this.frame = multiply(upright, [1, 0, 0, 1, -left, -top])
    this.page = this.areaOf(shown)
  }

  private areaOf(bounds: Bounds): Area {
    const corners = rectangle(bounds).map(([x, y]) => apply(this.frame, x, y))
    const { left, bottom, right, top } = boundsOf(corners)
    return { left, top: -top, right, bottom: -bottom }
  }

  private boundsAt(k: number): Bounds {
    const { m, mem } = this.glyphs.engine
    const ptr = mem.scratch
    m.FPDFPageObj_GetBounds(this.glyphs.handles[k], ptr, ptr + 4, ptr + 8, ptr + 12)
    const [left, bottom, right, top] = [0, 1, 2, 3].map(i => mem.f32(ptr, i))
    return { left, bottom, right, top }
  }

  /** The object `k`; undefined when nothing of it shows, and for a watermark across the page. */
  objectAt(k: number): PageThing | undefined {
    const { type, state } = this.glyphs.stream.content.objects[k]
    if (type === OBJECT.text) return this.textAt(k)
    const shown = common(this.boundsAt(k), clipBoxOf(state))
    if (shown.right < shown.left || shown.top < shown.bottom || !state.alphas[0]) return undefined
    const kind = type === OBJECT.path ? 'path' : 'picture'
    return { ...this.areaOf(shown), k, kind, isRunning: this.isRunning(k) }
  }

  private textAt(k: number): PageThing | undefined {
    const { engine, handles, stream } = this.glyphs
    const box = this.areaOf(this.boundsAt(k))
    const matrix = matrixOf(engine, handles[k])
    const [a, b, c, d, left, up] = multiply(matrix, this.frame)
    const size = fontSizeOf(engine, handles[k], 0) * Math.hypot(c, d)
    const isRunning = this.isRunning(k)
    if (Math.abs(b) > 0.05 * Math.abs(a))
      return Math.abs(a) > 0.05 * Math.abs(b)
        ? undefined
        : { ...box, k, kind: 'picture', isRunning }
    const baseline = -up
    return {
      kind: 'text',
      k,
      // A blank has no ink, but moves with its line.
      left: box.right > box.left ? box.left : left,
      right: box.right > box.left ? box.right : left,
      top: baseline - ASCENT * size,
      bottom: baseline + DESCENT * size,
      baseline,
      size,
      text: baseline > (1 - FOOT) * this.page.bottom ? this.wordsOf(k) : '',
      isRunning,
      isStuck: stream.content.objects[k].state.textMode === UNSEEN
    }
  }

  private wordsOf(k: number): string {
    const { glyphs, upright } = this
    if (!glyphs.font(glyphs.fontNameOf(k))) return ''
    const all = glyphs.glyphsOf(k, upright)
    return all.map(({ text }) => text).join('')
  }

  /** Whether the file marks it as a running header or footer, a watermark or a background. */
  private isRunning(k: number): boolean {
    const { stream } = this.glyphs
    return openMarks(stream.content.objects[k].mark).some(mark => {
      const { tag, properties } = this.glyphs.propertiesOf(mark)
      const type = stream.file.resolve(properties.get('Type'))
      return tag === '/Artifact' && (type === '/Pagination' || type === '/Background')
    })
  }

  /** Whether the clipping paths around an object cut something off it after this move in PDF space. */
  isCutBy(k: number, [, , , , x, y]: Matrix): boolean {
    const { engine, handles, stream } = this.glyphs
    // A shading fills its whole clip.
    const isShading = stream.content.objects[k].type === OBJECT.shading
    return isShading || !this.fitsClip(k, x, y) || isClipped(engine, handles[k])
  }

  /** The same for a path of which a part moves, unless it has always been cut. */
  isCutWhenStretched(k: number, [, , , , x, y]: Matrix): boolean {
    return this.fitsClip(k, 0, 0) && !this.fitsClip(k, x, y)
  }

  private fitsClip(k: number, x: number, y: number): boolean {
    const { left, bottom, right, top } = this.boundsAt(k)
    const clip = clipBoxOf(this.glyphs.stream.content.objects[k].state)
    return (
      left + x > clip.left - CLIP_SLACK &&
      right + x < clip.right + CLIP_SLACK &&
      bottom + y > clip.bottom - CLIP_SLACK &&
      top + y < clip.top + CLIP_SLACK
    )
  }

  annots(): PageThing[] {
    const { stream } = this.glyphs
    const { file } = stream
    return file.list(stream.entry('Annots')).flatMap((value, annot): PageThing[] => {
      const dict = file.dict(value)
      const subtype = String(file.resolve(dict.get('Subtype')))
      if (subtype === '/Popup' || !dict.has('Rect')) return []
      const isHidden = Number(file.resolve(dict.get('F')) ?? 0) & HIDDEN
      const kind = SOLID.has(subtype) && !isHidden ? 'picture' : 'mark'
      return [{ ...this.areaOf(file.box(dict.get('Rect'))), annot, kind }]
    })
  }
}

const common = (a: Bounds, b: Bounds): Bounds => ({
  left: Math.max(a.left, b.left),
  bottom: Math.max(a.bottom, b.bottom),
  right: Math.min(a.right, b.right),
  top: Math.min(a.top, b.top)
})
