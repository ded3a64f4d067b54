// Deletes text that nobody sees and the content of hidden layers from pages and from all that they paint.
// Every other operation stays as it is written.
import { IDENTITY, type Matrix, multiply } from '../../common/matrix'
import { MarkedContentStack } from '../content/alternate-text'
import { ContentResources } from '../content/content-resources'
import { ContentScanner } from '../content/content-scanner'
import { positionedTexts, readTexts } from '../content/glyph-positions'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, toText } from '../file/pdf-syntax'
import type { PdfEngine } from '../pdf-engine'
import { type Bounds, boundsOf, mapped } from '../polygons'
import type { Content } from '../redaction/redact-content'
import { removeAlternateText } from '../redaction/redact-traces'
import { removeUnpainted } from '../redaction/superseded-objects'
import { TextCutter } from '../redaction/text-cutting'
import type { FillColors } from './fill-colors'
import {
  FAINT,
  type Findings,
  findUnseen,
  type Ink,
  isInvisible,
  PLAIN_INK,
  type Unseen
} from './unseen-operations'

/** So many times a page's forms are looked at in their places; after that, just as they are. */
const MOST_PLACES = 1000

/** In points: a drawing that is no larger lies behind no text but its own. */
const LARGEST_ICON = 36

const hasArea = ({ left, bottom, right, top }: Bounds) => right > left && top > bottom

export class UnseenContent {
  /** The pieces of invisible text met so far. */
  invisibleTexts = 0
  /** The stream that stands for each one that was looked through, by object number and ink. */
  private readonly done = new Map<string, Ref>()
  /** Objects that may no longer be painted anywhere. */
  private readonly dropped = new Set<number>()
  /** The MCIDs that have lost content, by their stream's StructParents key. */
  private readonly tags = new Map<number, Set<number>>()
  private blended = { boxes: [] as Bounds[], page: 0, placesLeft: 0 }
  /** The colors in each form, by its object number. */
  private readonly colors = new Map<number, FillColors | undefined>()
  /** The forms that are being cleaned. */
  private readonly open = new Set<number>()

  constructor(
    private readonly engine: PdfEngine,
    private readonly file: EditedFile,
    private readonly unseen: Unseen,
    private readonly onlyCounts = false
  ) {}

  /**
   * `findBlended` answers the boxes, in the page's user space, of text in the colour of what lies behind it.
   * It draws the page, so it is only asked where there may be some.
   */
  cleanPage(ref: Ref, findBlended: () => Bounds[]): void {
    const { file } = this
    const page = file.dict(ref)
    const resources = file.dict(file.inherited(page, 'Resources'))
    const text = file.joined(page.get('Contents'))
    const found = findUnseen(file, text, resources, PLAIN_INK, this.unseen)
    const mayBlend = this.unseen.text && this.withForms(found).mayBlend()
    const boxes = mayBlend ? findBlended() : []
    this.blended = { boxes, page: ref.num, placesLeft: MOST_PLACES }
    const rest = this.clean({ text, resources }, page, PLAIN_INK, IDENTITY, found)
    for (const annot of file.list(page.get('Annots')))
      for (const appearance of file.dict(file.dict(annot).get('AP')).values())
        for (const form of file.stream(appearance) ? [appearance] : file.dict(appearance).values())
          this.cleanStream(form, new Map())
    if (!rest) return
    for (const part of file.items(page.get('Contents'))) this.drop(part)
    const changed = new Map(page)
      .set('Contents', file.addCompressed(new Map(), rest.text))
      .set('Resources', rest.resources)
    // It may show a layer that was switched on when it was made.
    changed.delete('Thumb')
    file.set(ref.num, changed)
  }

  /** Removes what still tells of the deleted content, once all these pages are cleaned. */
  finish(pages: Ref[]): void {
    removeAlternateText(this.file, this.tags)
    removeUnpainted(this.file, pages, this.dropped)
  }

  /** Cleans a form XObject or tiling pattern, and returns what is to be painted in its place. */
  private cleanStream(
    value: PdfValue | undefined,
    outer: PdfDict,
    outerInk = PLAIN_INK,
    outerMatrix?: Matrix
  ) {
    const { file } = this
    const dict = file.dict(value)
    if (!(value instanceof Ref) || !dict.has('BBox')) return value
    const stream = file.stream(value)
    if (!stream) return value
    const ink = inkInside(dict, outerInk)
    // In one place its white words may lie on paper, in another on a dark band.
    const matrix = outerMatrix && this.placeOf(value, outerMatrix)
    const isShared = ink === PLAIN_INK && !matrix
    const place = matrix ? [this.blended.page, ...matrix] : []
    const key = `${value.num} ${isShared ? '' : [...Object.values(ink), ...place]}`
    const known = this.done.get(key)
    if (known) return known
    // A form may paint itself.
    this.done.set(key, value)
    const resources = dict.has('Resources') ? file.dict(dict.get('Resources')) : outer
    this.open.add(value.num)
    const rest = this.clean({ text: toText(file.decoded(stream)), resources }, dict, ink, matrix)
    this.open.delete(value.num)
    if (!rest) return value
    const entries = new Map(dict).set('Resources', rest.resources)
    if (isShared) file.setCompressed(value.num, entries, rest.text)
    // Its text can't be seen only here: elsewhere the same form may be painted plainly.
    else this.done.set(key, file.addCompressed(entries, rest.text))
    return this.done.get(key)
  }

  /** From a form's own space to the page's; undefined where that doesn't matter. */
  private placeOf(form: Ref, outer: Matrix): Matrix | undefined {
    const { blended, open, file } = this
    // A form may paint itself, or be painted by others thousands of times.
    if (!blended.boxes.length || open.has(form.num) || !blended.placesLeft) return undefined
    blended.placesLeft--
    return multiply(file.matrix(file.dict(form).get('Matrix')), outer)
  }

  /** Null when there is nothing to delete. */
  private clean(
    content: Content,
    owner: PdfDict,
    ink: Ink,
    matrix?: Matrix,
    found = findUnseen(this.file, content.text, content.resources, ink, this.unseen)
  ): Content | null {
    const { file } = this
    const { text, resources } = content
    if (matrix && this.blended.boxes.length) this.findBlended(content, matrix, found)
    this.invisibleTexts += found.invisible.size
    const own = new ContentResources(file, resources)
    for (const [offset, { xobject, ...painted }] of found.painted) {
      const place = matrix && multiply(painted.matrix, matrix)
      const form = this.cleanStream(xobject, resources, painted.ink, place)
      if (form instanceof Ref && xobject instanceof Ref && form.num !== xobject.num)
        found.replacements.set(offset, `${own.add('XObject', form)} Do`)
    }
    for (const pattern of own.kind('Pattern').values()) this.cleanStream(pattern, resources)
    if (this.onlyCounts || !(found.texts.size || found.replacements.size)) return null
    const rest = this.rewritten(text, own, found, owner)
    return { text: rest, resources: own.usedBy(rest) }
  }

  /** The colors of a content stream and of the forms that it paints. */
  private withForms({ colors, painted }: Findings): FillColors {
    for (const [offset, { xobject, matrix }] of painted) {
      const inner = this.formColors(xobject)
      if (inner) colors.add(inner, offset, this.isSmall(xobject, matrix))
    }
    return colors
  }

  private isSmall(form: PdfValue | undefined, outer: Matrix): boolean {
    const { left, bottom, right, top } = this.file.box(this.file.dict(form).get('BBox'))
    const [a, b, c, d] = multiply(this.file.matrix(this.file.dict(form).get('Matrix')), outer)
    const sides = [(right - left) * Math.hypot(a, b), (top - bottom) * Math.hypot(c, d)]
    return Math.max(...sides) < LARGEST_ICON
  }

  private formColors(form: PdfValue | undefined): FillColors | undefined {
    const { file, colors } = this
    if (!(form instanceof Ref)) return undefined
    if (colors.has(form.num)) return colors.get(form.num)
    // A form may paint itself.
    colors.set(form.num, undefined)
    const dict = file.dict(form)
    const stream = dict.has('BBox') && file.stream(form)
    if (!stream) return undefined
    const text = toText(file.decoded(stream))
    const resources = file.dict(dict.get('Resources'))
    const own = this.withForms(findUnseen(file, text, resources, PLAIN_INK, this.unseen))
    colors.set(form.num, own)
    return own
  }

  /** Adds the text-showing operations of which every letter has the colour of what lies behind it. */
  private findBlended({ text, resources }: Content, matrix: Matrix, found: Findings): void {
    const texts = positionedTexts(this.engine, this.file, text, resources, { settings: {} })
    for (const [offset, items] of texts) {
      const places = items.flatMap(item => (typeof item !== 'number' && item.place) || [])
      const inks = places.map(({ ink }) => boundsOf(mapped(ink, matrix))).filter(hasArea)
      if (!inks.length || found.texts.has(offset) || !inks.every(ink => this.isBlended(ink)))
        continue
      found.texts.add(offset)
      found.invisible.add(offset)
      found.movesText = true
    }
  }

  private isBlended({ left, bottom, right, top }: Bounds): boolean {
    const [x, y] = [(left + right) / 2, (bottom + top) / 2]
    return this.blended.boxes.some(
      box => x > box.left && x < box.right && y > box.bottom && y < box.top
    )
  }

  private rewritten(text: string, own: ContentResources, found: Findings, owner: PdfDict): string {
    const { file } = this
    const cutter = this.cutterFor(text, own.all, found)
    const marks = new MarkedContentStack(
      file,
      properties => own.add('Properties', properties),
      mcid => this.noteTag(owner, mcid)
    )
    const out: string[] = []
    const scan = new ContentScanner(text)
    while (scan.next()) {
      const { op, start, end } = scan
      const replacement = cutter.cut(scan)?.rest ?? found.replacements.get(start)
      const at = out.push(replacement ?? text.slice(start, end)) - 1
      if (op === 'BMC') marks.begin(scan.operand(), '', undefined, () => () => {})
      else if (op === 'BDC')
        marks.begin(scan.operand(1), scan.operand(), own.kind('Properties'), () => operation => {
          out[at] &&= operation
        })
      else if (op === 'EMC') marks.end()
      else if (replacement !== undefined) marks.touch()
      if (op === 'Do' && replacement !== undefined) this.drop(own.find('XObject', scan.operand()))
    }
    marks.endAll()
    return out.filter(operation => operation).join('\n')
  }

  private cutterFor(text: string, resources: PdfDict, found: Findings): TextCutter {
    const { engine, file } = this
    const state = { settings: {} }
    if (!found.texts.size) return new TextCutter(new Map(), new Set())
    // Finding the glyphs' positions is slow, and a scan's text layer has no need of them.
    const texts = found.movesText
      ? positionedTexts(engine, file, text, resources, state)
      : readTexts(file, text, resources, state).texts
    const items = [...found.texts].flatMap(offset => texts.get(offset) ?? [])
    return new TextCutter(texts, new Set(items.filter(item => typeof item !== 'number')))
  }

  private noteTag(owner: PdfDict, mcid: number): void {
    if (!owner.has('StructParents')) return
    const key = Number(this.file.resolve(owner.get('StructParents')))
    this.tags.set(key, (this.tags.get(key) ?? new Set<number>()).add(mcid))
  }

  /** With the XObjects that it paints: shared resource dictionaries would keep them in the file. */
  private drop(value: PdfValue | undefined): void {
    if (!(value instanceof Ref) || this.dropped.has(value.num)) return
    const { file } = this
    this.dropped.add(value.num)
    const resources = file.dict(file.dict(value).get('Resources'))
    for (const inner of file.dict(resources.get('XObject')).values()) this.drop(inner)
  }
}

/** The ink that a form begins with; `PLAIN_INK` itself when it makes no text invisible. */
function inkInside(form: PdfDict, outer: Ink): Ink {
  // A transparency group takes the alpha as a whole (ISO 32000-1, 11.6.6).
  const inFaintGroup = outer.inFaintGroup || outer.fillAlpha < FAINT
  const ink = form.has('Group') ? { ...PLAIN_INK, mode: outer.mode, inFaintGroup } : outer
  return isInvisible(ink) ? ink : PLAIN_INK
}
