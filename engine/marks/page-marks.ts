// Writes pagination artifacts (ISO 32000-1, 14.8.2.2) on many pages at once. Each page gets one more
// content stream; its own streams stay byte for byte.
import { multiply } from '../../common/matrix'
import { parseHexColor } from '../colour/hex-color'
import type { ArtifactMark } from '../content/content-types'
import { transform } from '../content/graphics-state'
import { ObjectImport } from '../content/objects/object-import'
import { frameMatrix, textMatrix, turn } from '../content/placing'
import { isolateState } from '../content/state-isolation'
import { putChanges, readableFile } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import {
  decimal,
  type PdfDict,
  type PdfValue,
  Ref,
  textString,
  toBytes,
  writeValue
} from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { contentToForm } from '../pages/page-xobjects'
import type { PdfEngine } from '../pdf-engine'
import type { PageGeometry } from '../types'
import {
  type EncodedLine,
  encodeLines,
  type ImportedPicture,
  importPicture
} from './mark-resources'
import type { MarkItem, MarkLine, PageMarks } from './mark-types'
import { type ResourceChanges, resourceChanger } from './shared-resources'

/** The document changes only at the very end, so stopping half way leaves no trace. */
export async function addPageMarks(
  doc: OpenDocument,
  marks: PageMarks,
  progress?: number
): Promise<void> {
  const pace = pacer(doc, progress)
  const file = readableFile(doc)
  const pages = [...marks.pages]
    .filter(([, items]) => items.length)
    .map(([page, items]) => ({ page, items, ref: new Ref(doc.page(page).objectNumber) }))
  if (!pages.length) return
  const existing: PdfDict[] = []
  for (const { ref } of pages) {
    await pace(0, pages.length)
    existing.push(file.dict(file.inherited(file.dict(ref), 'Resources')))
  }
  const painter = new MarkPainter(doc.engine, file, marks, existing)
  const resourcesOf = resourceChanger(file, painter.resources)
  for (const [done, { page, items, ref }] of pages.entries()) {
    await pace(done, pages.length)
    const stream = painter.streamOf(items, doc.geo(page))
    const dict = pageWith(file, file.dict(ref), stream, marks.behind)
    file.set(ref.num, dict.set('Resources', resourcesOf(dict)))
  }
  putChanges(doc, file)
}

/** Farther than any page reaches (ISO 32000-1, C.2). */
const ANYWHERE = ['-30000', '-30000', '30000', '30000']

/** In bytes. Compressing less than this takes far more time than it saves room. */
const SHORT_STREAM = 1000

function addStream(file: EditedFile, content: string): Ref {
  if (content.length >= SHORT_STREAM) return file.addCompressed(new Map(), content)
  return file.add(dictionary({ Length: String(content.length) }), toBytes(content))
}

/** The page with one more content stream, over its own or behind them. */
export function pageWith(file: EditedFile, page: PdfDict, stream: Ref, behind = false): PdfDict {
  const own = file.items(page.get('Contents')).filter(part => file.stream(part))
  if (behind)
    return new Map(page).set('Contents', own.toSpliced(backgroundCount(file, own), 0, stream))
  if (!own.length) return new Map(page).set('Contents', [stream])
  const { before, after, isGarbled } = isolateState(file.joined(own))
  if (isGarbled) return withGarbledContent(file, page, own, stream)
  const contents = [file.addShared(before), ...own, file.addShared(after), stream]
  return new Map(page).set('Contents', contents)
}

/** Readers that give up on a form XObject go on behind it. */
function withGarbledContent(
  file: EditedFile,
  page: PdfDict,
  own: PdfValue[],
  stream: Ref
): PdfDict {
  const resources = file.inherited(page, 'Resources') ?? new Map()
  const form = dictionary({ Type: '/XObject', Subtype: '/Form', BBox: ANYWHERE })
  const ref = contentToForm(file, file, own, form.set('Resources', resources))
  const name = `VelmContent${ref.num}`
  const xobjects = new Map(file.dict(file.dict(resources).get('XObject'))).set(name, ref)
  return new Map(page)
    .set('Resources', new Map(file.dict(resources)).set('XObject', xobjects))
    .set('Contents', [file.addShared(`q /${name} Do Q\n`), stream])
}

/** How many of the first streams are backgrounds, under which a new mark would not be seen. */
function backgroundCount(file: EditedFile, streams: PdfValue[]): number {
  let count = 0
  for (const [i, stream] of streams.entries()) {
    // Ours are short, so the page's real content needn't be decoded.
    const text = file.stream(stream)!.data!.length < SHORT_STREAM ? file.joined(stream) : ''
    if (text.startsWith(beginArtifact({ sub: 'Background' })) && text.endsWith('EMC\n'))
      count = i + 1
    else if (!/^(q\n)+$/.test(text)) break
  }
  return count
}

class MarkPainter {
  /** What the streams need, under the same names on every page. */
  readonly resources: ResourceChanges = new Map()
  private readonly names = new Map<PdfValue, string>()
  private readonly streams = new Map<MarkItem[], Map<string, Ref>>()
  private readonly lines: Map<string, EncodedLine>
  private readonly picture?: ImportedPicture
  /** Sets the colour and the opacity. */
  private readonly paint: string

  /** `existing` are the resource dictionaries of the pages. */
  constructor(
    engine: PdfEngine,
    private readonly file: EditedFile,
    private readonly marks: PageMarks,
    private readonly existing: PdfDict[]
  ) {
    const imports = new ObjectImport(engine, file)
    imports.reuseFonts(file.dict(existing[0].get('Font')))
    const texts = [...new Set(marks.pages.values())]
      .flat()
      .flatMap(item => ('lines' in item ? item.lines.map(({ text }) => text) : []))
    this.lines = encodeLines(engine, imports, new Set(texts), marks)
    for (const { runs } of this.lines.values()) for (const { font } of runs) this.name('Font', font)
    if (marks.picture) {
      this.picture = importPicture(engine, file, imports, marks.picture)
      this.name('XObject', this.picture.xobject)
    }
    // A placed page takes the fill colour for what it draws without setting one.
    const rgb = parseHexColor(marks.picture ? null : marks.color)
    this.paint = `${rgb.map(part => decimal(part / 255)).join(' ')} rg`
    const { opacity = 1 } = marks
    if (opacity < 1) {
      const state = file.add(dictionary({ ca: decimal(opacity), CA: decimal(opacity) }))
      this.paint += ` ${this.name('ExtGState', state)} gs`
    }
  }

  /** A resource's name operand, which none of the pages uses yet. */
  private name(kind: string, resource: PdfValue): string {
    const known = this.names.get(resource)
    if (known) return known
    const entries = this.resources.get(kind) ?? new Map()
    const isTaken = (name: string) =>
      entries.has(name) || this.existing.some(all => this.file.dict(all.get(kind)).has(name))
    let number = 0
    while (isTaken(`VelmMark${number}`)) number++
    this.resources.set(kind, entries.set(`VelmMark${number}`, resource))
    this.names.set(resource, `/VelmMark${number}`)
    return `/VelmMark${number}`
  }

  streamOf(items: MarkItem[], geo: PageGeometry): Ref {
    const byGeometry = this.streams.get(items) ?? new Map<string, Ref>()
    this.streams.set(items, byGeometry)
    const key = String([geo.w, geo.h, geo.ox, geo.oy, geo.rot])
    if (!byGeometry.has(key)) {
      const artifacts = items.map(
        item => `${beginArtifact(item.mark)}\nq ${this.paint}\n${this.draw(item, geo)}\nQ\nEMC\n`
      )
      byGeometry.set(key, addStream(this.file, artifacts.join('')))
    }
    return byGeometry.get(key)!
  }

  private draw(item: MarkItem, geo: PageGeometry): string {
    if ('lines' in item) return item.lines.map(line => this.text(line, item.size, geo)).join('\n')
    const { picture, marks } = this
    if (!picture) return `${transform(frameMatrix(geo, item.rect))} 0 0 1 1 re f`
    const matrix = multiply(picture.matrix, frameMatrix(geo, item.rect, marks.angle))
    return `${transform(matrix)} ${this.name('XObject', picture.xobject)} Do`
  }

  private text(line: MarkLine, size: number, geo: PageGeometry): string {
    const { angle = 0 } = this.marks
    const { width, runs } = this.lines.get(line.text)!
    const origin = turn({ x: line.x - line.align * width * size, y: line.y }, line, angle)
    const shown = runs.map(
      ({ font, show }) => `${this.name('Font', font)} ${decimal(size)} Tf ${show}`
    )
    return `BT ${textMatrix(geo, origin, angle).map(decimal).join(' ')} Tm ${shown.join(' ')} ET`
  }
}

export function beginArtifact({ sub, tag = sub, spec }: ArtifactMark): string {
  const properties = dictionary({
    Type: '(Pagination)',
    Subtype: literal(sub),
    TCVellumora: literal(tag)
  })
  if (spec) properties.set('TCSpec', literal(spec))
  return `/Artifact ${writeValue(properties)} BDC`
}

/** A text string; ASCII stays readable, and half as long as in hexadecimal. */
function literal(text: string): string {
  return /^[ -~]*$/.test(text) ? `(${text.replace(/[()\\]/g, '\\$&')})` : textString(text)
}
