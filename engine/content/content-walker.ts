// Walks everything that a page paints, with the graphics state: its content streams, form XObjects,
// tiling patterns, Type 3 glyphs, soft-mask groups and annotation appearances.
import { byName } from '../../common/by-name'
import { IDENTITY, type Matrix, multiply } from '../../common/matrix'
import { type EditedFile, named } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, toText } from '../file/pdf-syntax'
import type { SavedObject } from '../file/saved-file'
import { ContentScanner } from './content-scanner'

export interface Content {
  kind: 'page' | 'form' | 'pattern' | 'glyph' | 'mask' | 'appearance'
  /** The page, the stream or, for a glyph, its Type 3 font. */
  owner: PdfDict
  /** Its own, or else those of the content that paints it. */
  resources: PdfDict
  /** The decoded streams, joined by line feeds. Only a page has more than one. */
  text: string
  /** Where each stream lies in the text. Those that can't be decoded are left out. */
  parts: { ref: Ref; start: number; end: number }[]
  /** Whether it is, or lies within, a soft mask's group: its colours never reach the paper. */
  inMask: boolean
}

interface Paint {
  /** A family name or a colour space array; resource names and references are resolved. */
  space: PdfValue
  /** Empty for the space's initial colour. */
  color: number[]
}

export interface WalkState {
  /** To the page's default user space. */
  ctm: Matrix
  fill: Paint
  stroke: Paint
  lineWidth: number
}

interface Visitor {
  /** Each operation, with the state as it is after it, before what it paints is walked. */
  operation?(scanner: ContentScanner, state: Readonly<WalkState>, content: Content): void
  /** After the last operation of a content. */
  done?(content: Content): void
  /** A stream that can't be decoded; it counts as empty. */
  unreadable?(ref: Ref): void
  /** Which annotations' appearances are walked: all states of N, R and D. Without it, none. */
  annots?(annot: PdfDict): boolean
}

const MAX_DEPTH = 28
/** Forms that draw each other in ever new sizes would otherwise take for ever. */
const MAX_VISITS = 64

const BLACK: Paint = { space: '/DeviceGray', color: [] }
const INITIAL: WalkState = { ctm: IDENTITY, fill: BLACK, stroke: BLACK, lineWidth: 1 }

const DEVICE_COLORS = {
  g: ['/DeviceGray', 1],
  rg: ['/DeviceRGB', 3],
  k: ['/DeviceCMYK', 4]
} as const
const FAMILY_NAMES = byName<string>({
  '/DeviceGray': '/DeviceGray',
  '/DeviceRGB': '/DeviceRGB',
  '/DeviceCMYK': '/DeviceCMYK',
  '/Pattern': '/Pattern',
  '/G': '/DeviceGray',
  '/RGB': '/DeviceRGB',
  '/CMYK': '/DeviceCMYK'
})

/** The resource of a category ("XObject") that a name operand ("/Im1") stands for. */
export function resourceOf(file: EditedFile, content: Content, category: string, name: string) {
  return named(file.dict(content.resources.get(category)), name)
}

/** The colour space that a name operand stands for. */
export function colorSpaceOf(file: EditedFile, content: Content, name: string): PdfValue {
  if (FAMILY_NAMES.get(name) === name) return name
  return (
    file.resolve(resourceOf(file, content, 'ColorSpace', name)) ?? FAMILY_NAMES.get(name) ?? name
  )
}

/** The space that the resources put in the place of a device space (ISO 32000-1, 8.6.5.6). */
export function remappedSpace(file: EditedFile, content: Content, space: PdfValue): PdfValue {
  const found = file.resolve(space)
  const [, device] = /^\/Device(\w+)$/.exec(typeof found === 'string' ? found : '') ?? []
  return (device && file.dict(content.resources.get('ColorSpace')).get(`Default${device}`)) || space
}

/** Whether a content with these resources may lead to others. Most pages have plain fonts and images only. */
export function mayPaintOthers(file: EditedFile, resources: PdfDict): boolean {
  const some = (category: string, leadsOn: (resource: PdfDict) => boolean) =>
    [...file.dict(resources.get(category)).values()].some(value => leadsOn(file.dict(value)))
  return (
    some('XObject', xobject => xobject.get('Subtype') === '/Form') ||
    some('Pattern', () => true) ||
    some('Font', font => font.get('Subtype') === '/Type3') ||
    some('ExtGState', state => state.has('SMask') || state.has('Font'))
  )
}

/**
 * One walker visits a form, pattern or font once for each size, line width and pair of colour spaces
 * that it is painted with. Take a new walker for each page to learn what each page uses.
 */
export class ContentWalker {
  /** The states that each stream or font was walked in. */
  private readonly visits = new Map<PdfDict, Set<string>>()
  private readonly ids = new Map<PdfValue, number>()
  private readonly open: Content[] = []

  constructor(
    private readonly file: EditedFile,
    private readonly visitor: Visitor
  ) {}

  page(page: PdfValue): void {
    const { file } = this
    const owner = file.dict(page)
    const resources = file.dict(file.inherited(owner, 'Resources'))
    this.walk('page', owner, file.items(owner.get('Contents')), resources, INITIAL)
    for (const annot of file.list(owner.get('Annots')).map(item => file.dict(item)))
      if (this.visitor.annots?.(annot))
        for (const appearance of file.dict(annot.get('AP')).values()) {
          const states = file.stream(appearance) ? [appearance] : file.dict(appearance).values()
          for (const stream of states) this.stream('appearance', stream, resources)
        }
  }

  /** Walks a form XObject, tiling pattern or Type 3 font unless a page has led to it already. */
  unvisited(value: PdfValue): void {
    const dict = this.file.dict(value)
    if (this.visits.has(dict)) return
    if (dict.get('Subtype') === '/Form') this.stream('form', value, new Map())
    else if (dict.get('PatternType') === '1') this.stream('pattern', value, new Map())
    else this.glyphs(dict, new Map(), INITIAL)
  }

  private stream(kind: Content['kind'], ref: PdfValue | undefined, outer: PdfDict, at = INITIAL) {
    const { file } = this
    if (!ref || !file.stream(ref)) return
    const owner = file.dict(ref)
    const resources = owner.has('Resources') ? file.dict(owner.get('Resources')) : outer
    const state = { ...at, ctm: multiply(file.matrix(owner.get('Matrix')), at.ctm) }
    if (this.isNew(kind, owner, resources, state)) this.walk(kind, owner, [ref], resources, state)
  }

  private glyphs(font: PdfDict, outer: PdfDict, { fill, stroke }: WalkState): void {
    const { file } = this
    if (font.get('Subtype') !== '/Type3') return
    const resources = font.has('Resources') ? file.dict(font.get('Resources')) : outer
    // Glyphs are walked in glyph space: their size on the page depends on the text matrix.
    const state = { ...INITIAL, fill, stroke }
    if (!this.isNew('glyph', font, resources, state)) return
    for (const charProc of file.dict(font.get('CharProcs')).values())
      this.walk('glyph', font, [charProc], resources, state)
  }

  private isNew(kind: Content['kind'], owner: PdfDict, resources: PdfDict, state: WalkState) {
    if (this.open.length > MAX_DEPTH || this.open.some(one => one.owner === owner)) return false
    const idOf = (value: PdfValue) =>
      this.ids.get(value) ?? this.ids.set(value, this.ids.size).size - 1
    const [a, b, c, d] = state.ctm
    const key = [
      this.isInMask(kind),
      ...[resources, state.fill.space, state.stroke.space].map(idOf),
      ...[state.lineWidth, Math.hypot(a, b), Math.hypot(c, d)].map(size => size.toPrecision(3))
    ].join()
    const known = this.visits.get(owner) ?? new Set()
    if (known.has(key) || known.size >= MAX_VISITS) return false
    this.visits.set(owner, known.add(key))
    return true
  }

  private isInMask(kind: Content['kind']): boolean {
    return kind === 'mask' || !!this.open.at(-1)?.inMask
  }

  private walk(
    kind: Content['kind'],
    owner: PdfDict,
    streams: PdfValue[],
    resources: PdfDict,
    initial: WalkState
  ): void {
    const content = { kind, owner, resources, inMask: this.isInMask(kind), ...this.read(streams) }
    this.open.push(content)
    if (this.visitor.operation || mayPaintOthers(this.file, resources))
      this.operations(content, initial)
    this.open.pop()
    this.visitor.done?.(content)
  }

  private operations(content: Content, initial: WalkState): void {
    const scanner = new ContentScanner(content.text)
    const saved: WalkState[] = []
    let state = initial
    while (scanner.next()) {
      if (scanner.op === 'q') saved.push(state)
      else if (scanner.op === 'Q') state = saved.pop() ?? state
      else state = this.after(scanner, state, content)
      this.visitor.operation?.(scanner, state, content)
      this.descend(scanner, state, content, initial.ctm)
    }
  }

  private read(streams: PdfValue[]): Pick<Content, 'text' | 'parts'> {
    const parts: Content['parts'] = []
    let text = ''
    for (const ref of streams) {
      const stream = this.file.stream(ref)
      if (!stream || !(ref instanceof Ref)) continue
      const data = decodedOrNull(this.file, stream)
      if (!data) {
        this.visitor.unreadable?.(ref)
        continue
      }
      if (parts.length) text += '\n'
      parts.push({ ref, start: text.length, end: text.length + data.length })
      text += toText(data)
    }
    return { text, parts }
  }

  private after(scanner: ContentScanner, state: WalkState, content: Content): WalkState {
    const { file } = this
    const { op } = scanner
    const side = op < 'a' ? 'stroke' : 'fill'
    switch (op) {
      case 'cm':
        return { ...state, ctm: multiply(scanner.numbers(6) as Matrix, state.ctm) }
      case 'w':
        return { ...state, lineWidth: scanner.numbers(1)[0] }
      case 'gs': {
        const entries = file.dict(resourceOf(file, content, 'ExtGState', scanner.operand()))
        const width = file.resolve(entries.get('LW'))
        return width === undefined ? state : { ...state, lineWidth: Number(width) || 0 }
      }
      case 'g':
      case 'G':
      case 'rg':
      case 'RG':
      case 'k':
      case 'K': {
        const [space, count] = DEVICE_COLORS[op.toLowerCase() as 'g' | 'rg' | 'k']
        return { ...state, [side]: { space, color: scanner.numbers(count) } }
      }
      case 'cs':
      case 'CS': {
        const space = colorSpaceOf(file, content, scanner.operand())
        return { ...state, [side]: { space, color: [] } }
      }
      case 'sc':
      case 'SC':
      case 'scn':
      case 'SCN': {
        const color = scanner.numbers(scanner.count)
        if (scanner.operand().startsWith('/')) color.pop()
        return { ...state, [side]: { space: state[side].space, color } }
      }
    }
    return state
  }

  private descend(scanner: ContentScanner, state: WalkState, content: Content, base: Matrix): void {
    const { file } = this
    const { resources } = content
    const resource = (category: string, fromLast = 0) =>
      resourceOf(file, content, category, scanner.operand(fromLast))
    switch (scanner.op) {
      case 'Do': {
        const xobject = resource('XObject')
        if (file.dict(xobject).get('Subtype') === '/Form')
          this.stream('form', xobject, resources, state)
        break
      }
      case 'scn':
      case 'SCN':
        // A pattern's matrix leads to the space that its content began in (ISO 32000-1, 8.7.2).
        if (scanner.operand().startsWith('/'))
          this.stream('pattern', resource('Pattern'), resources, { ...INITIAL, ctm: base })
        break
      case 'Tf':
        this.glyphs(file.dict(resource('Font', 1)), resources, state)
        break
      case 'gs': {
        const entries = file.dict(resource('ExtGState'))
        const group = file.dict(entries.get('SMask')).get('G')
        this.stream('mask', group, resources, { ...INITIAL, ctm: state.ctm })
        this.glyphs(file.dict(file.list(entries.get('Font'))[0]), resources, state)
      }
    }
  }
}

/** A stream's decoded data; null when its filters can't be undone. */
export function decodedOrNull(file: EditedFile, stream: SavedObject): Uint8Array | null {
  const { data } = stream
  if (!data) return null
  const plain = file.decoded(stream)
  // PDFium hands back as it is what it can't decode.
  const isUntouched =
    plain !== data && plain.length === data.length && plain.every((byte, i) => byte === data[i])
  return isUntouched && data.length ? null : plain
}
