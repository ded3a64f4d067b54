// Removes what lies in the redacted areas from a content stream: glyphs, images, paths and the
// content of form XObjects. All other operators stay as they are written.

import { byName } from '../../common/by-name'
import { IDENTITY, invert, type Matrix, multiply } from '../../common/matrix'
import { MarkedContentStack } from '../content/alternate-text'
import { ContentResources } from '../content/content-resources'
import { ContentScanner } from '../content/content-scanner'
import { hasEmptyString } from '../content/empty-strings'
import { INHERITED_FONT, positionedTexts, type TextState } from '../content/glyph-positions'
import { inlineImage } from '../content/inline-images'
import { CLIPPING } from '../content/page-content'
import { decimal, type PdfDict, Ref } from '../file/pdf-syntax'
import type { SavedObject } from '../file/saved-file'
import {
  type Bounds,
  boundsOf,
  coveredPart,
  grown,
  include,
  mapped,
  meet,
  type Polygon,
  rectangle
} from '../polygons'
import { withoutIdleFonts } from './idle-fonts'
import { blankImage } from './image-blanking'
import {
  cutFills,
  cutStrokes,
  isRectangle,
  readPath,
  type Subpath,
  withoutUnseen,
  writePath
} from './path-cutting'
import type { ContentRedactor } from './redactor'
import { TextCutter } from './text-cutting'

export interface Content {
  text: string
  resources: PdfDict
}

/** What loses its content, in the user space in which a content stream begins. */
export interface Redacted {
  areas: Polygon[]
  /** For each area, whether it lies over words that were marked as such. */
  overWords?: boolean[]
  /** The same for images, which keep the words beside the marked ones whole. */
  inPictures: Polygon[]
  /** Letters and patterns of which a part can be seen beside the areas stay whole. */
  onlyUnseen?: boolean
}

export interface RedactTask extends Content, Redacted {
  state: TextState
  /** The stream's StructParents key in the parent tree. */
  structParents?: number
  /** How deeply the stream is nested in form XObjects and patterns. */
  depth: number
}

/** Content without what lies in the areas; null when nothing does. */
export function redactContent(redactor: ContentRedactor, task: RedactTask): Content | null {
  return new Pass(redactor, task).run()
}

export const allMappedBack = (
  { areas, overWords, inPictures, onlyUnseen }: Redacted,
  matrix: Matrix
): Redacted => ({
  overWords,
  onlyUnseen,
  areas: mappedBack(areas, matrix),
  inPictures: mappedBack(inPictures, matrix)
})

/** The areas mapped through the inverse of a matrix; none when it is singular. */
export function mappedBack(areas: Polygon[], matrix: Matrix): Polygon[] {
  const back = invert(matrix)
  return back.every(Number.isFinite) ? areas.map(area => mapped(area, back)) : []
}

const UNIT_BOUNDS: Bounds = { left: 0, bottom: 0, right: 1, top: 1 }
/** Image space: the unit square. */
const UNIT = rectangle(UNIT_BOUNDS)
/** Coverage from which an image counts as wholly covered. */
const ALL = 0.9999
/** An empty clipping path. */
const CLIP_ALL = '0 0 0 0 re W n'

interface GraphicsState {
  matrix: Matrix
  text: TextState
  /**
   * The `scn` operation that set a fill pattern. It is only written where something is painted with
   * it.
   */
  pattern: string
  /** The pattern operation that was written last. */
  written: string
  /** The dash array and phase. */
  dashes: [pattern: string, phase: number]
  lineWidth: number
}

const FILLING = /^([fF]|[bB])\*?$/
const STROKING = /^([sS]|[bB]\*?)$/
const CLOSING = /^(s|b\*?)$/
/** The painting operators that don't close the last subpath, for those that do. */
const OPEN_PAINTING = byName<string>({ s: 'S', b: 'B', 'b*': 'B*' })
const FILL_COLOR = /^(g|rg|k|cs|scn?)$/
/** Path construction operators, and how many coordinates each takes. */
const PATH_OPERANDS = byName<number>({ m: 2, l: 2, c: 6, v: 4, y: 4, re: 4 })
const TEXT_STATE = new Set(['Tc', 'Tw', 'Tz', 'TL', 'Tr', 'Ts'])

/** One pass over one content stream. */
class Pass {
  private readonly scan: ContentScanner
  private readonly resources: ContentResources
  private readonly marks: MarkedContentStack
  private readonly cutter: TextCutter
  private readonly out: string[] = []
  private copied = 0
  private changed = false
  private state: GraphicsState
  private readonly saved: GraphicsState[] = []
  private path: { start: number; bounds: Bounds } | undefined
  private clip = ''
  /** For a text object that clips: whether glyphs were removed, and whether some are left. */
  private clipping = { taken: false, left: false }
  private here: ({ matrix: Matrix } & Redacted) | undefined

  constructor(
    private readonly redactor: ContentRedactor,
    private readonly task: RedactTask
  ) {
    const { engine, file } = redactor
    const { text, resources, state, structParents } = task
    this.scan = new ContentScanner(text)
    this.resources = new ContentResources(file, resources)
    this.marks = new MarkedContentStack(
      file,
      properties => this.resources.add('Properties', properties),
      number => structParents !== undefined && redactor.noteTag(structParents, number)
    )
    const textsAt = (areMisplaced: boolean) =>
      positionedTexts(engine, file, text, resources, state, areMisplaced)
    // PDFium shows some of that elsewhere than other programs, and the marks lie where the window shows the words.
    const shown = hasEmptyString(text) ? textsAt(true) : undefined
    this.cutter = TextCutter.under(textsAt(false), task, shown)
    this.state = {
      matrix: IDENTITY,
      text: state,
      pattern: '',
      written: '',
      dashes: ['[]', 0],
      lineWidth: 1
    }
  }

  run(): Content | null {
    while (this.scan.next()) this.step()
    this.marks.endAll()
    if (!this.changed) return null
    this.out.push(this.task.text.slice(this.copied))
    const { fonts } = this.redactor
    const hasLostGlyphs = (name: string) => {
      const font = this.resources.find('Font', name)
      return font instanceof Ref && fonts.has(font.num)
    }
    const rest = this.out.join('')
    const text = fonts.size && !this.task.onlyUnseen ? withoutIdleFonts(rest, hasLostGlyphs) : rest
    return { text, resources: this.resources.usedBy(text) }
  }

  /** The areas in the current user space. */
  private get areas(): Polygon[] {
    return this.redacted.areas
  }

  private get redacted(): Redacted {
    const { matrix } = this.state
    if (this.here?.matrix !== matrix) this.here = { matrix, ...allMappedBack(this.task, matrix) }
    return this.here
  }

  /** Writes something else in the place of the operation, or of all since `from`. */
  private replace(text: string, from = this.scan.start): void {
    this.out.push(this.task.text.slice(this.copied, from), text)
    this.copied = this.scan.end
    this.changed = true
    this.marks.touch()
  }

  private step(): void {
    const { scan, state } = this
    const { op } = scan
    const operands = PATH_OPERANDS.get(op)
    if (operands) this.extendPath(operands)
    else if (op === 'q') this.saved.push({ ...state })
    else if (op === 'Q') this.state = this.saved.pop() ?? state
    else if (op === 'cm') state.matrix = multiply(scan.numbers(6) as Matrix, state.matrix)
    else if (op === 'd') state.dashes = [scan.operand(1), scan.numbers(1)[0]]
    else if (op === 'w') state.lineWidth = scan.numbers(1)[0]
    else if (op === 'W' || op === 'W*') this.clip = op
    else if (op === 'n' || FILLING.test(op) || STROKING.test(op)) this.paint()
    else if (FILL_COLOR.test(op)) this.chooseColor()
    else if (op === 'Do') this.drawXObject()
    else if (op === 'BI') this.drawInlineImage()
    else if (op === 'gs') this.setExtGState()
    else if (op === 'BMC' || op === 'BDC') this.beginMarkedContent()
    else if (op === 'EMC') this.marks.end()
    else this.stepText()
  }

  /** The operation as it is written. */
  private get operation(): string {
    return this.task.text.slice(this.scan.start, this.scan.end)
  }

  private chooseColor(): void {
    const { scan, state, out, task } = this
    const isPattern = scan.op === 'scn' && scan.operand().startsWith('/')
    state.pattern = isPattern ? this.operation : ''
    state.written = ''
    if (!isPattern) return
    out.push(task.text.slice(this.copied, scan.start))
    this.copied = scan.end
  }

  /** Writes which pattern is used from here on, if it isn't chosen yet. */
  private usePattern(pattern = this.state.pattern, from = this.scan.start): void {
    const { state, out, task } = this
    if (!pattern || pattern === state.written) return
    out.push(task.text.slice(this.copied, from), `\n${pattern}\n`)
    this.copied = from
    state.written = pattern
  }

  private stepText(): void {
    const { scan, state } = this
    const { op } = scan
    if (TEXT_STATE.has(op)) this.setText(op, scan.operand())
    else if (op === 'Tf') {
      this.setText(op, `/${INHERITED_FONT} ${scan.operand()}`)
      state.text.font = this.resources.find('Font', scan.operand(1))
    } else if (op === 'BT') this.clipping = { taken: false, left: false }
    const shows = /^(T[jJ]|['"])$/.test(op)
    if (shows) this.usePattern()
    const cut = this.cutter.cut(scan)
    const clips = Number(state.text.settings.Tr) >= CLIPPING
    if (clips && shows) {
      this.clipping.taken ||= !!cut?.taken.length
      this.clipping.left ||= !cut || cut.left
    }
    if (cut) {
      this.redactor.noteGlyphs(cut.taken)
      this.replace(cut.rest)
    } else if (op === 'ET' && this.clipping.taken && !this.clipping.left)
      this.replace(`ET ${CLIP_ALL}`)
  }

  private setText(op: string, operands: string): void {
    const { text } = this.state
    this.state.text = { ...text, settings: { ...text.settings, [op]: operands } }
  }

  private extendPath(count: number): void {
    const { scan } = this
    const numbers = scan.numbers(count)
    if (scan.op === 're') {
      numbers[2] += numbers[0]
      numbers[3] += numbers[1]
    }
    this.path ??= { start: scan.start, bounds: boundsOf([]) }
    const { bounds } = this.path
    for (let i = 0; i < count; i += 2) include(bounds, numbers[i], numbers[i + 1])
  }

  private paint(): void {
    const { scan, path, clip, areas, state } = this
    const { op } = scan
    this.path = undefined
    this.clip = ''
    if (!path) return
    const isNear = areas.some(area => meet(grown(path.bounds), boundsOf(area)))
    const fills = FILLING.test(op)
    if (fills && state.pattern) {
      const pattern = isNear && this.patternWithout(path.bounds)
      this.usePattern(pattern || state.pattern, path.start)
      if (pattern) this.changed = true
    }
    if (!isNear) return
    const { subpaths, others } = readPath(this.task.text.slice(path.start, scan.start))
    const last = subpaths.at(-1)
    if (last && CLOSING.test(op)) last.closed = true
    if (this.task.onlyUnseen) {
      const left = withoutUnseen(subpaths, areas, STROKING.test(op) ? state.lineWidth : 0)
      if (clip || left.length === subpaths.length) return
      const painted = left.length ? [writePath(left), OPEN_PAINTING.get(op) ?? op] : []
      this.replace([others, ...painted].filter(part => part).join('\n'), path.start)
      return
    }
    const filled = cutFills(subpaths, areas)
    const strokes = STROKING.test(op) ? cutStrokes(subpaths, areas, this.isDashed) : subpaths
    if (filled === subpaths && strokes === subpaths) return
    if (op === 'n' && isRectangle(subpaths)) return
    const parts = [others]
    // The halves of a cut rectangle are filled one by one; as one path they would be anti-aliased.
    const groups = subpaths.length === 1 ? filled.map(subpath => [subpath]) : [filled]
    if (fills && filled.length)
      parts.push(...groups.map(group => `${writePath(group)} ${op.endsWith('*') ? 'f*' : 'f'}`))
    if (STROKING.test(op)) parts.push(...this.strokes(strokes))
    const clips = isRectangle(subpaths) ? subpaths : filled
    if (clip) parts.push(clips.length ? `${writePath(clips)}\n${clip} n` : CLIP_ALL)
    this.replace(parts.filter(part => part).join('\n'), path.start)
  }

  private get isDashed(): boolean {
    return /\d/.test(this.state.dashes[0])
  }

  /** Strokes subpaths with a dash phase that keeps their dashes where they were. */
  private strokes(subpaths: Subpath[]): string[] {
    const [pattern, phase] = this.state.dashes
    if (!subpaths.length) return []
    if (!this.isDashed) return [writePath(subpaths), 'S']
    const dashed = subpaths.map(subpath => {
      const start = decimal(phase + (subpath.dashOffset ?? 0))
      return `${pattern} ${start} d\n${writePath([subpath])}\nS`
    })
    return [...dashed, `${pattern} ${phase} d`]
  }

  private drawXObject(): void {
    const { scan, redactor } = this
    const { file } = redactor
    this.usePattern()
    const ref = this.resources.find('XObject', scan.operand())
    const object = file.stream(ref)
    if (!object || !(ref instanceof Ref)) return
    const kind = file.resolve(file.dict(object.value).get('Subtype'))
    if (kind === '/Image') this.drawImage(object, ref)
    if (kind !== '/Form') return
    const rest = redactor.redactForm(ref, this.redacted, this.task, this.state.text)
    if (rest) this.replace(`${this.resources.add('XObject', rest)} Do`)
  }

  private drawInlineImage(): void {
    const { file } = this.redactor
    this.usePattern()
    this.drawImage(inlineImage(file, this.scan.inlineImage, this.resources.kind('ColorSpace')))
  }

  private drawImage(image: SavedObject, ref?: Ref): void {
    const { redactor } = this
    const { engine, file, replaced } = redactor
    const areas = this.redacted.inPictures.filter(area => meet(boundsOf(area), UNIT_BOUNDS))
    if (!areas.length) return
    const isCovered = areas.some(area => coveredPart(UNIT, [area]) > ALL)
    const rest = isCovered ? null : blankImage(engine, file, image, areas)
    if (!isCovered && !rest) return
    const entries = file.dict(image.value)
    if (ref) redactor.noteReplaced(ref, entries)
    for (const key of ['SMask', 'Mask']) {
      const mask = entries.get(key)
      if (mask instanceof Ref) replaced.add(mask.num)
    }
    this.replace(rest ? `${this.resources.add('XObject', rest)} Do` : '')
  }

  /** A soft mask is a transparency group, positioned by the CTM at the `gs` operator. */
  private setExtGState(): void {
    const { scan, redactor, state } = this
    const { file } = redactor
    const value = this.resources.find('ExtGState', scan.operand())
    const entries = file.dict(value)
    const [font, size] = file.list(entries.get('Font'))
    if (font) {
      this.setText('Tf', `/${INHERITED_FONT} ${file.resolve(size)}`)
      this.state.text.font = font
    }
    const mask = file.dict(entries.get('SMask'))
    const group = mask.get('G')
    if (!(group instanceof Ref)) return
    const rest = redactor.redactForm(group, this.redacted, this.task, state.text)
    if (!rest) return
    if (value instanceof Ref) redactor.replaced.add(value.num)
    const changed = new Map(entries).set('SMask', new Map(mask).set('G', rest))
    this.replace(`${this.resources.add('ExtGState', changed)} gs`)
  }

  private beginMarkedContent(): void {
    const { scan, out, task } = this
    const isPlain = scan.op === 'BMC'
    const tag = scan.operand(isPlain ? 0 : 1)
    this.marks.begin(tag, isPlain ? '' : scan.operand(), this.resources.kind('Properties'), () => {
      const at = out.push(task.text.slice(this.copied, scan.start), this.operation) - 1
      this.copied = scan.end
      return text => {
        out[at] = text
      }
    })
  }

  /** The operation that chooses the current pattern without what lies in the areas; '' if it can stay. */
  private patternWithout(painted: Bounds): string {
    const { redactor, state, task } = this
    const name = /\/\S+(?=\s*scn$)/.exec(state.pattern)?.[0] ?? ''
    const ref = this.resources.find('Pattern', name)
    const shape = mapped(rectangle(painted), state.matrix)
    const rest = ref instanceof Ref && redactor.redactPattern(ref, task.areas, shape, task)
    return rest ? state.pattern.replace(name, this.resources.add('Pattern', rest)) : ''
  }
}
