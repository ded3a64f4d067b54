// What stands on a page, as boxes: its objects and annotations. Their places are those on the page as it shows,
// from its upper edge down.
import { apply, type Matrix, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { clusters, type Rect } from '../../common/rects'
import { type TurnedText, watermarksAmong } from '../../common/turned-text'
import { clipBoxOf, isClipped } from '../content/objects/object-clips'
import { fontSizeOf, matrixOf, objectBounds } from '../content/objects/object-reading'
import { openMarks } from '../content/page-content'
import { type Bounds, boundsOf, rectangle } from '../polygons'
import type { Area, Thing } from './making-room'
import type { PageGlyphs } from './page-glyphs'

/** Page objects, by their indices, or an annotation, by its place among the page's. */
export type PageThing = Thing & { ks?: number[]; annot?: number; turned?: TurnedText }

/** How far a line of text reaches above and below its baseline, in ems. */
export const [ASCENT, DESCENT] = [0.75, 0.22]

/** Letters and rules at the edge of the page's content reach so many points out of its clip, at most. */
const CLIP_SLACK = 0.5
/** In sizes of the text: the letters and words of turned text are no further apart. */
const LETTER_GAP = 0.5
const UNSEEN = 3
const HIDDEN = 2
/** Other annotations lie on what they belong to. */
const SOLID = new Set(['/Widget', '/FreeText', '/Stamp'])
/** In points: what a letter has printed so near to the paper's edge belongs to the paper. */
const SIDE = 36
/** Words tell a footer. They are read in this part of the page's height. */
const FOOT = 0.25

export class PageThings {
  readonly page: Area
  /** From PDF space to the page's upper left corner, with y upwards. */
  readonly frame: Matrix
  /** The lines and texts of the page's objects. */
  private readonly places = new Map<number, Pick<Thing, 'line' | 'flow'>>()

  /** `upright` turns PDF space so that the page stands as it shows. */
  constructor(
    private readonly glyphs: PageGlyphs,
    private readonly upright: Matrix,
    texts: number[][][] = []
  ) {
    let line = 0
    for (const [flow, lines] of texts.entries())
      for (const ks of lines) {
        line++
        for (const k of ks) this.places.set(k, { line, flow })
      }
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
    return objectBounds(this.glyphs.engine, this.glyphs.handles[k])
  }

  /** What the objects up to `end` show, without watermarks. */
  things(end: number): PageThing[] {
    const { objects } = this.glyphs.stream.content
    const all = objects
      .slice(0, end)
      .flatMap(({ type }, k) => (type === OBJECT.text ? this.textAt(k) : (this.drawingAt(k) ?? [])))
    const letters = all
      .filter(({ kind, left, right }) => kind === 'text' && right > left)
      .map(({ left, right, baseline, size }) => ({
        x: left,
        y: baseline! - 0.5 * size!,
        w: right - left,
        h: 0.5 * size!
      }))
    const isWatermark = watermarksAmong(
      all.flatMap(({ turned }) => turned ?? []),
      letters
    )
    return [
      ...all.filter(({ turned }) => !turned),
      ...joined(all.filter(({ turned }) => turned && !isWatermark(turned)))
    ]
  }

  private drawingAt(k: number): PageThing | undefined {
    const { type, state } = this.glyphs.stream.content.objects[k]
    const shown = common(this.boundsAt(k), clipBoxOf(state))
    if (shown.right < shown.left || shown.top < shown.bottom || !state.alphas[0]) return undefined
    const kind = type === OBJECT.path ? 'path' : 'picture'
    const area = this.areaOf(shown)
    const isRunning = this.isRunning(k) || (kind === 'path' && this.isFoldMark(area))
    return { ...area, ks: [k], kind, isRunning }
  }

  private textAt(k: number): PageThing {
    const { engine, handles, stream } = this.glyphs
    const box = this.areaOf(this.boundsAt(k))
    const matrix = matrixOf(engine, handles[k])
    const [a, b, c, d, left, up] = multiply(matrix, this.frame)
    const size = fontSizeOf(engine, handles[k], 0) * Math.hypot(c, d)
    const isRunning = this.isRunning(k)
    const isStuck = stream.content.objects[k].state.textMode === UNSEEN
    if (Math.abs(b) > 0.05 * Math.abs(a)) {
      const angle = (-Math.atan2(b, a) * 180) / Math.PI
      return {
        ...box,
        ks: [k],
        kind: 'picture',
        isRunning,
        isStuck,
        turned: { box: rectOf(box), angle, size }
      }
    }
    const baseline = -up
    return {
      kind: 'text',
      ks: [k],
      // A blank has no ink, but moves with its line.
      left: box.right > box.left ? box.left : left,
      right: box.right > box.left ? box.right : left,
      top: baseline - ASCENT * size,
      bottom: baseline + DESCENT * size,
      baseline,
      size,
      text: baseline > (1 - FOOT) * this.page.bottom ? this.wordsOf(k) : '',
      isRunning,
      isStuck,
      ...this.places.get(k)
    }
  }

  /** Whether it is a short line at the paper's side, which tells where to fold or punch a letter. */
  private isFoldMark({ left, top, right, bottom }: Area): boolean {
    const isAtSide = right < SIDE || left > this.page.right - SIDE
    return isAtSide && right - left < SIDE / 2 && bottom - top < 2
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
      return [
        { ...this.areaOf(file.box(dict.get('Rect'))), annot, kind, isField: subtype === '/Widget' }
      ]
    })
  }
}

const rectOf = ({ left, top, right, bottom }: Area): Rect => ({
  x: left,
  y: top,
  w: right - left,
  h: bottom - top
})

/** Many programs draw turned text letter by letter; what stands together moves together. */
function joined(texts: PageThing[]): PageThing[] {
  const gap = LETTER_GAP * Math.max(0, ...texts.map(({ turned }) => turned!.size))
  const rects = texts.map(text => ({ ...text.turned!.box, text }))
  return clusters(rects, gap).map(({ box: { x, y, w, h }, members }) => ({
    kind: 'picture',
    ks: members.flatMap(({ text }) => text.ks!),
    isRunning: members.some(({ text }) => text.isRunning),
    isStuck: members.some(({ text }) => text.isStuck),
    left: x,
    top: y,
    right: x + w,
    bottom: y + h
  }))
}

const common = (a: Bounds, b: Bounds): Bounds => ({
  left: Math.max(a.left, b.left),
  bottom: Math.max(a.bottom, b.bottom),
  right: Math.min(a.right, b.right),
  top: Math.min(a.top, b.top)
})
