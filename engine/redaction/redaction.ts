// Applying redaction marks: what lies under them leaves the file for good, and boxes take its place.

import { REDACTION } from '../../common/annot-subtypes'
import { annots } from '../annots/annotations'
import { ContentResources } from '../content/content-resources'
import { transform } from '../content/graphics-state'
import { isolateState } from '../content/state-isolation'
import { putChanges, readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import type { PdfDict, Ref } from '../file/pdf-syntax'
import { parseHexColor } from '../geometry'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { pageNumbers } from '../pages/page-order'
import { hull, isInside, type Polygon, rectangle, type Spot } from '../polygons'
import { type RedactedPage, verifyRedaction } from './read-back'
import { removeCovered } from './redact-annots'
import { removeAlternateText, removePrivateData, removeXfa, withoutComments } from './redact-traces'
import { ContentRedactor } from './redactor'
import { removeUnpainted, strayContents } from './superseded-objects'
import { removeUnusedCharProcs } from './type3-glyphs'

/**
 * Applies all redaction marks of these pages, or fails and leaves the document as it was. It can be
 * called off between two pages.
 */
export async function redact(doc: OpenDocument, pages: number[], progress?: number) {
  const pace = pacer(doc, progress)
  let done = 0
  for (const _ of redactionSteps(doc, pages)) await pace(done++, 2 * pages.length)
}

/** The pages that have redaction marks. No page has to be loaded to find them. */
export function redactionPages(doc: OpenDocument): number[] {
  const file = readableFile(doc)
  return pageRefs(file, pageNumbers(doc)).flatMap((ref, page) =>
    marksOf(file, file.dict(ref)).length ? [page] : []
  )
}

const marksOf = (file: EditedFile, page: PdfDict) =>
  file
    .list(page.get('Annots'))
    .map(annot => file.dict(annot))
    .filter(annot => annot.get('Subtype') === '/Redact')

/** Pauses twice for each page: after reading its marks, and after redacting it. */
function* redactionSteps(doc: OpenDocument, pages: number[]): Generator<void> {
  const marked: { page: number; colors: string[] }[] = []
  for (const page of new Set(pages)) {
    // Otherwise each page with layers would have the whole file written anew.
    const colors = doc.read(() => boxColors(doc, page))
    if (colors.length) marked.push({ page, colors })
    yield
  }
  if (!marked.length) return
  const file = readableFile(doc)
  const redactor = new ContentRedactor(doc.engine, file)
  const refs = pageRefs(file, pageNumbers(doc))
  const redacted: RedactedPage[] = []
  for (const { page, colors } of marked) {
    const areas = redactPage(redactor, refs[page], colors, doc.page(page).rotation)
    redacted.push({ page, areas })
    yield
  }
  removePrivateData(file)
  removeXfa(file)
  removeAlternateText(file, redactor.tags)
  removeUnpainted(file, refs, redactor.replaced)
  for (const num of strayContents(file, refs, redactor.oldContents)) file.set(num, 'null')
  removeUnusedCharProcs(file, redactor.glyphs)
  const before = doc.version()
  try {
    putChanges(doc, file)
    // A full rewrite drops unreferenced objects and earlier revisions.
    doc.compact()
    doc.read(() => verifyRedaction(doc, redacted, redactor.oldContents))
  } catch (error) {
    doc.reload(before, true)
    throw error
  }
}

/** The colour that each mark of a page leaves behind. */
function boxColors(doc: OpenDocument, page: number): string[] {
  return annots(doc, page)
    .filter(({ type }) => type === REDACTION)
    .map(({ overlayColor }) =>
      !overlayColor || overlayColor === 'transparent' ? '#000000' : overlayColor
    )
}

/** Returns the areas that were redacted. */
function redactPage(
  redactor: ContentRedactor,
  ref: Ref,
  colors: string[],
  turns: number
): Polygon[] {
  const { file } = redactor
  const page = file.dict(ref)
  const marks = marksOf(file, page)
  const boxes = marks.map((mark, i) => ({ areas: areasOf(file, mark), color: colors[i] }))
  const areas = withCroppedAway(
    file,
    page,
    boxes.flatMap(box => box.areas)
  )
  const { left, tags, drawings } = removeCovered(file, page, areas, turns)
  for (const tag of tags) redactor.noteTag(tag, 0)
  const resources = new ContentResources(file, file.dict(file.inherited(page, 'Resources')))
  const drawn = drawings.map(
    ({ form, matrix }) => `q ${transform(matrix)} ${resources.add('XObject', form)} Do Q`
  )
  const content = file.joined(page.get('Contents'))
  const { before, after } = isolateState(content)
  const whole = { text: [before, content, after, ...drawn].join('\n'), resources: resources.all }
  const structParents = page.has('StructParents') ? Number(page.get('StructParents')) : undefined
  const state = { settings: {} }
  const rest = redactor.redact({ ...whole, areas, state, structParents, depth: 0 }) ?? whole
  redactor.noteContents(page.get('Contents'), rest !== whole)
  const painted = boxes.map(({ areas, color }) => paint(areas, color))
  const changed = new Map(page)
    .set('Annots', left)
    .set(
      'Contents',
      file.addCompressed(new Map(), [withoutComments(rest.text), ...painted].join('\n'))
    )
    .set('Resources', rest.resources)
  for (const key of ['Thumb', 'PieceInfo', 'Metadata']) changed.delete(key)
  file.set(ref.num, changed)
  return areas
}

/** The longest side that a page may have (ISO 32000-1, C.2). */
const PAGE_LIMIT = 14_400

/** Whoever covers all of a page also means what its crop box hides, where no mark can be drawn. */
function withCroppedAway(file: EditedFile, page: PdfDict, areas: Polygon[]): Polygon[] {
  const media = file.inherited(page, 'MediaBox')
  const [sheet, crop] = [media, file.inherited(page, 'CropBox') ?? media].map(box => file.box(box))
  const [left, bottom] = [Math.max(sheet.left, crop.left), Math.max(sheet.bottom, crop.bottom)]
  const [right, top] = [Math.min(sheet.right, crop.right), Math.min(sheet.top, crop.top)]
  if (right <= left || top <= bottom) return areas
  const grown = (by: number) =>
    rectangle({ left: left - by, bottom: bottom - by, right: right + by, top: top + by })
  const isWhole = areas.some(area => grown(-1).every(corner => isInside(area, corner)))
  return isWhole ? [hull(grown(PAGE_LIMIT))] : areas
}

/** The areas of a Redact annotation: its QuadPoints, or else its Rect. */
function areasOf(file: EditedFile, mark: PdfDict): Polygon[] {
  const numbers = file.numbers(mark.get('QuadPoints'))
  const quads = Array.from({ length: Math.floor(numbers.length / 8) }, (_, quad) =>
    hull([0, 2, 4, 6].map((i): Spot => [numbers[quad * 8 + i], numbers[quad * 8 + i + 1]]))
  ).filter(({ length }) => length)
  const whole = hull(rectangle(file.box(mark.get('Rect'))))
  return quads.length ? quads : [whole].filter(({ length }) => length)
}

function paint(areas: Polygon[], color: string): string {
  const rgb = parseHexColor(color).map(part => (part / 255).toFixed(3))
  const outlines = areas.map(area => {
    const [first, ...others] = area.map(([x, y]) => `${x.toFixed(3)} ${y.toFixed(3)}`)
    return [`${first} m`, ...others.map(corner => `${corner} l`), 'h f'].join(' ')
  })
  return `/Artifact BMC q ${rgb.join(' ')} rg\n${outlines.join('\n')}\nQ EMC`
}
