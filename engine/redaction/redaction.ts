// Applying redaction marks: what lies under them leaves the file for good, and boxes take its place.

import { REDACTION } from '../../common/annot-subtypes'
import { operands } from '../../common/operands'
import { annots } from '../annots/annotations'
import { parseHexColor } from '../colour/hex-color'
import { ContentResources } from '../content/content-resources'
import { transform } from '../content/graphics-state'
import { isolateState } from '../content/state-isolation'
import { putChanges, readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import type { PdfDict, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { pageNumbers } from '../pages/page-order'
import { hull, isInside, type Polygon, rectangle, type Spot } from '../polygons'
import { drawsUnderBoxes } from './left-ink'
import { countUnmarked, countWords } from './left-words'
import { areasOnPictures, type CoveredArea, coverAll, showsMarkedInk } from './picture-areas'
import { type RedactedPage, verifyRedaction } from './read-back'
import { removeCovered } from './redact-annots'
import {
  mendUnicodeTables,
  removeAlternateText,
  removePrivateData,
  removeXfa,
  withoutComments
} from './redact-traces'
import { ContentRedactor } from './redactor'
import { removeUnpainted, strayContents } from './superseded-objects'
import { removeUnusedCharProcs } from './type3-glyphs'
import { removeUnshownLetters } from './unshown-letters'

/**
 * Applies all redaction marks of these pages, or fails and leaves the document as it was. It can be
 * called off between two pages.
 * Answers the pages whose pictures still show ink of the marked words, or whose text still has more of what the page's
 * global expression in `words` finds than what wasn't marked.
 */
export async function redact(
  doc: OpenDocument,
  pages: number[],
  words: ReadonlyMap<number, RegExp> = new Map(),
  progress?: number
): Promise<number[]> {
  const pace = pacer(doc, progress)
  const showing: number[] = []
  let done = 0
  const steps = 3 * pages.length
  for (const _ of redactionSteps(doc, pages, words, showing))
    await pace(Math.min(done++, steps), steps)
  return showing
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

/**
 * Pauses three times for each page: after reading its marks, redacting it, and looking at it again. Looking for the
 * letters of the redacted text elsewhere may take more.
 */
function* redactionSteps(
  doc: OpenDocument,
  pages: number[],
  words: ReadonlyMap<number, RegExp>,
  showing: number[]
): Generator<void> {
  const read = doc.version()
  const marked: { page: number; boxes: Box[]; unmarked: number }[] = []
  for (const page of new Set(pages)) {
    const boxes = boxesOn(doc, page)
    const areas = boxes.flatMap(box => box.areas)
    const own = words.get(page)
    const unmarked = areas.length && own ? countUnmarked(doc, page, own, areas) : 0
    if (boxes.length) marked.push({ page, boxes, unmarked })
    yield
  }
  if (!marked.length) return
  const file = readableFile(doc)
  const redactor = new ContentRedactor(doc.engine, file)
  const refs = pageRefs(file, pageNumbers(doc))
  const redacted: RedactedPage[] = []
  for (const { page, boxes } of marked) {
    const areas = redactPage(redactor, refs[page], boxes, doc.page(page).rot)
    redacted.push({ page, areas })
    yield
  }
  removePrivateData(file)
  removeXfa(file)
  removeAlternateText(file, redactor.tags)
  removeUnpainted(file, refs, redactor.replaced)
  for (const num of strayContents(file, refs, redactor.oldContents)) file.set(num, 'null')
  removeUnusedCharProcs(file, redactor.glyphs)
  mendUnicodeTables(file, redactor.fonts.keys())
  yield* removeUnshownLetters(file, redactor.fonts)
  // What somebody has added during a pause, such as a comment, would be lost with the pages that were read.
  if (doc.version() !== read) {
    yield* redactionSteps(doc, pages, words, showing)
    return
  }
  const before = doc.version()
  try {
    putChanges(doc, file)
    // A full rewrite drops unreferenced objects and earlier revisions.
    doc.compact()
    verifyRedaction(doc, redacted, redactor.oldContents)
  } catch (error) {
    doc.reload(before, true)
    throw error
  }
  for (const { page, boxes, unmarked } of marked) {
    const covered = boxes.flatMap(box => box.covered)
    const own = words.get(page)
    const isReadable = !!own && countWords(doc, page, own) > unmarked
    const painted = covered.flatMap(({ parts }) => parts)
    if (
      isReadable ||
      showsMarkedInk(doc, page, covered) ||
      drawsUnderBoxes(doc, page, painted, covered.length)
    )
      showing.push(page)
    yield
  }
}

/** What a mark leaves behind. */
interface Box {
  /** As they were marked. */
  areas: Polygon[]
  /** For each, what is painted over and taken out of pictures: there, the whole ink of its words. */
  covered: CoveredArea[]
  /** Whether words were marked, not an area. */
  isOverWords: boolean
  color: string
}

/** The boxes of a page's marks. */
function boxesOn(doc: OpenDocument, page: number): Box[] {
  const records = annots(doc, page).filter(({ type }) => type === REDACTION)
  const colors = records.map(({ overlayColor }) =>
    !overlayColor || overlayColor === 'transparent' ? '#000000' : overlayColor
  )
  if (!colors.length) return []
  const file = readableFile(doc)
  const dict = file.dict(pageRefs(file, pageNumbers(doc))[page])
  const marks = marksOf(file, dict).map(mark => areasOf(file, mark))
  const all = marks.flat()
  // Marked text is quoted in its mark.
  const areQuoted = marks.map((_, i) => !!records[i]?.contents)
  const isQuoted = marks.flatMap((areas, i) => areas.map(() => areQuoted[i]))
  const grown = coversPage(file, dict, all)
    ? all.map(coverAll)
    : areasOnPictures(doc, page, all, isQuoted)
  return marks.map((areas, i) => ({
    areas,
    covered: areas.map(() => grown.shift()!),
    isOverWords: areQuoted[i],
    color: colors[i]
  }))
}

/** Returns the areas that were redacted. */
function redactPage(redactor: ContentRedactor, ref: Ref, boxes: Box[], turns: number): Polygon[] {
  const { file } = redactor
  const page = file.dict(ref)
  const marked = boxes.flatMap(({ areas }) => areas)
  const covered = boxes.flatMap(box => box.covered.flatMap(({ parts }) => parts))
  const isWhole = coversPage(file, page, marked)
  const sheet = isWhole ? [EVERYTHING] : null
  const elsewhere = boxes.flatMap(box => box.covered.flatMap(({ elsewhere }) => elsewhere))
  const areas = sheet ?? [...new Set([...marked, ...covered, ...elsewhere])]
  const words = new Set(
    boxes
      .filter(({ isOverWords }) => isOverWords)
      .flatMap(({ areas, covered }) => [
        ...areas,
        ...covered.flatMap(({ parts, elsewhere }) => [...parts, ...elsewhere])
      ])
  )
  const overWords = areas.map(area => words.has(area))
  const { left, tags, drawings } = removeCovered(file, page, sheet ?? marked, turns)
  for (const tag of tags) redactor.noteTag(tag, 0)
  const resources = new ContentResources(file, file.dict(file.inherited(page, 'Resources')))
  const drawn = drawings.map(
    ({ form, matrix }) => `q ${transform(matrix)} ${resources.add('XObject', form)} Do Q`
  )
  const content = file.joined(page.get('Contents'))
  const { before, after } = isolateState(content)
  const whole = { text: [before, content, after, ...drawn].join('\n'), resources: resources.all }
  const under = { areas, overWords, inPictures: sheet ?? covered }
  const structParents = page.has('StructParents') ? Number(page.get('StructParents')) : undefined
  const state = { settings: {} }
  const cut = redactor.redact({ ...whole, ...under, state, structParents, depth: 0 }) ?? whole
  // Meshes, which can't be cut, go as well.
  const rest = sheet ? { text: '', resources: new Map() } : cut
  redactor.noteContents(page.get('Contents'), rest !== whole)
  const painted = boxes.map(({ covered, color }) =>
    paint(
      covered.map(({ parts }) => parts),
      color
    )
  )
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

/** Pages have no sides longer than 14,400 units (ISO 32000-1, C.2). */
const EVERYTHING = hull(rectangle({ left: -30_000, bottom: -30_000, right: 30_000, top: 30_000 }))

/** Whoever covers all of a page also means what its crop box hides, where no mark can be drawn. */
function coversPage(file: EditedFile, page: PdfDict, areas: Polygon[]): boolean {
  const media = file.inherited(page, 'MediaBox')
  const [sheet, crop] = [media, file.inherited(page, 'CropBox') ?? media].map(box => file.box(box))
  const [left, bottom] = [Math.max(sheet.left, crop.left), Math.max(sheet.bottom, crop.bottom)]
  const [right, top] = [Math.min(sheet.right, crop.right), Math.min(sheet.top, crop.top)]
  if (right <= left || top <= bottom) return false
  const inner = { left: left + 1, bottom: bottom + 1, right: right - 1, top: top - 1 }
  return areas.some(area => rectangle(inner).every(corner => isInside(area, corner)))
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

/** Each area may have several parts, which are filled together so that no seams show between them. */
function paint(areas: Polygon[][], color: string): string {
  const rgb = operands(...parseHexColor(color).map(part => part / 255))
  const outlineOf = ([first, ...others]: string[]) =>
    [`${first} m`, ...others.map(corner => `${corner} l`), 'h'].join(' ')
  const outlines = areas.map(parts =>
    [...parts.map(part => outlineOf(part.map(point => operands(...point)))), 'f'].join(' ')
  )
  return `/Artifact BMC q ${rgb} rg\n${outlines.join('\n')}\nQ EMC`
}
