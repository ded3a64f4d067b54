// What a document holds besides what its pages show: counting it, and removing it for good. Counting
// runs the removals on a copy that is thrown away, so the two can't disagree.
import { byName } from '../../common/by-name'
import { removeFromPages } from '../annots/annot-removal'
import { flattenFields } from '../annots/flattening'
import { bookmarks } from '../document/bookmarks'
import { hiddenByLayers } from '../document/layer-visibility'
import { changeCatalog, editDocument, putChanges, readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { compacted } from '../file/loaded-file'
import { pageRefs } from '../file/page-tree'
import { type PdfDict, toText } from '../file/pdf-syntax'
import { openSaved } from '../file/saved-file'
import { pageToPdf } from '../geometry'
import { blendedText } from '../layout/unseen-text'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { pageNumbers } from '../pages/page-order'
import type { PdfEngine } from '../pdf-engine'
import { type Bounds, boundsOf } from '../polygons'
import type { BookmarkNode } from '../types'
import { removeScripts } from './actions'
import { removeContentMentions } from './content-mentions'
import { removeEmbeddedFiles } from './embedded-files'
import { removeMentions } from './mentions'
import { countLayers, removeLayers } from './optional-content'
import { removeProperties } from './properties'
import { UnseenContent } from './unseen-content'

export interface SanitizeOptions {
  meta: boolean
  attachments: boolean
  comments: boolean
  links: boolean
  /** Fields become page content. */
  forms: boolean
  scripts: boolean
  bookmarks: boolean
  hiddenText: boolean
  layers: boolean
}

export type HiddenKind = keyof SanitizeOptions
/** `mentions` is a global expression for words that were redacted. */
export type Cleaning = Partial<SanitizeOptions> & { mentions?: RegExp }
export type HiddenCounts = Record<HiddenKind, number>

const noneFound = (): HiddenCounts => ({
  ...{ meta: 0, attachments: 0, comments: 0, links: 0, forms: 0 },
  ...{ scripts: 0, bookmarks: 0, hiddenText: 0, layers: 0 }
})

/** Every other annotation is a comment. */
const KIND_OF_SUBTYPE = byName<HiddenKind>({
  '/Link': 'links',
  '/Widget': 'forms',
  '/FileAttachment': 'attachments'
})

const kindOf = (annot: PdfDict) => KIND_OF_SUBTYPE.get(String(annot.get('Subtype'))) ?? 'comments'

/** Pop-ups and replies are parts of another comment. */
const isCounted = (annot: PdfDict) =>
  annot.size > 0 && annot.get('Subtype') !== '/Popup' && !annot.has('IRT')

/** The removals that need only the file's objects. Each answers how much it has removed. */
const REMOVALS: [HiddenKind, (file: EditedFile) => number][] = [
  ['attachments', removeEmbeddedFiles],
  ['scripts', removeScripts],
  ['meta', removeProperties]
]

const countAll = (nodes: BookmarkNode[]): number =>
  nodes.reduce((sum, { children = [] }) => sum + 1 + countAll(children), 0)

export async function examine(doc: OpenDocument, progress?: number) {
  const pace = pacer(doc, progress)
  const file = readableFile(doc)
  const counts = noneFound()
  counts.bookmarks = countAll(bookmarks(doc))
  counts.layers = countLayers(file)
  const pages = pageRefs(file, pageNumbers(doc))
  const content = new UnseenContent(doc.engine, file, { text: true }, true)
  for (const [index, page] of pages.entries()) {
    await pace(index, pages.length)
    for (const annot of file.list(file.dict(page).get('Annots')).map(one => file.dict(one)))
      if (isCounted(annot)) counts[kindOf(annot)]++
    content.cleanPage(page, () => blendedBounds(doc, index))
  }
  counts.hiddenText = content.invisibleTexts
  for (const [kind, remove] of REMOVALS) {
    await pace(pages.length, pages.length)
    counts[kind] += remove(file)
  }
  return counts
}

/** Removes the chosen kinds and writes the file anew. Answers how much of each there was. */
export async function sanitize(
  doc: OpenDocument,
  chosen: Cleaning,
  progress?: number
): Promise<HiddenCounts & { mentions: number }> {
  const pace = pacer(doc, progress)
  const counts = noneFound()
  removeAnnotations(doc, chosen, counts)
  if (chosen.forms) flattenForm(doc, counts)
  if (chosen.bookmarks) counts.bookmarks = countAll(bookmarks(doc))

  const file = readableFile(doc)
  const pages = pageRefs(file, pageNumbers(doc))
  const isHidden = chosen.layers && file.catalog.has('OCProperties') && hiddenByLayers(file)
  if (chosen.hiddenText || isHidden) {
    const unseen = { text: !!chosen.hiddenText, isHidden: isHidden || undefined }
    const content = new UnseenContent(doc.engine, file, unseen)
    for (const [index, page] of pages.entries()) {
      await pace(index, pages.length)
      content.cleanPage(page, () => blendedBounds(doc, index))
    }
    content.finish(pages)
    counts.hiddenText = content.invisibleTexts
  }
  if (isHidden) {
    counts.layers = countLayers(file)
    removeLayers(file)
  }
  if (chosen.bookmarks) removeOutline(file)
  if (chosen.bookmarks && chosen.links) removeNamedDestinations(file)
  for (const [kind, remove] of REMOVALS.filter(([kind]) => chosen[kind])) {
    await pace(pages.length, pages.length)
    counts[kind] += remove(file)
  }
  const words = chosen.mentions
  const mentions = words
    ? removeMentions(file, words) +
      (await removeContentMentions(doc.engine, file, pages, words, pace))
    : 0
  putChanges(doc, file)
  if (chosen.meta) compactWithoutInfo(doc)
  else doc.compact()
  return { ...counts, mentions }
}

/** Where a page has text in the colour of what lies behind it, in its user space. */
function blendedBounds(doc: OpenDocument, page: number): Bounds[] {
  const boxes = doc.forReading().pageCache.borrow(page, ctx => blendedText(doc, page, ctx))
  return boxes.map(({ x, y, w, h }) => {
    const [x1, y1] = pageToPdf(doc.geo(page), x, y)
    const [x2, y2] = pageToPdf(doc.geo(page), x + w, y + h)
    return boundsOf([
      [x1, y1],
      [x2, y2]
    ])
  })
}

/** The information dictionary may lie in the trailer itself, where no change of objects reaches it. */
function compactWithoutInfo(doc: OpenDocument): void {
  const { password } = doc
  const file = openSaved(doc.version(), password)
  const left = file.updatedWith(new Map(), new Map([['Info', 'null']]))
  doc.reload(compacted(doc.engine, left, password), true)
}

/** Those of the chosen kinds, and those in hidden layers that are about to go. */
function removeAnnotations(
  doc: OpenDocument,
  chosen: Partial<SanitizeOptions>,
  counts: HiddenCounts
): void {
  let isHidden: ReturnType<typeof hiddenByLayers> | undefined
  removeFromPages(doc, doc.pages.keys(), (file, { annots }) =>
    annots.filter(value => {
      const annot = file.dict(value)
      const kind = kindOf(annot)
      isHidden ??= hiddenByLayers(file)
      // A file that is pinned to a page is a comment too.
      const isChosen = chosen[kind] || (kind === 'attachments' && chosen.comments)
      if (!isChosen || kind === 'forms') return chosen.layers && isHidden(annot.get('OC'))
      if (isCounted(annot)) counts[kind]++
      return true
    })
  )
}

function flattenForm(doc: OpenDocument, counts: HiddenCounts): void {
  const before = readableFile(doc)
  const form = before.dict(before.catalog.get('AcroForm'))
  const widgets = pageRefs(before, pageNumbers(doc))
    .flatMap(page => before.list(before.dict(page).get('Annots')))
    .filter(annot => kindOf(before.dict(annot)) === 'forms')
  counts.forms = widgets.length || before.list(form.get('Fields')).length || Number(form.has('XFA'))
  flattenFields(doc)
  // Fields without a widget would keep their values.
  const removeForm = (catalog: PdfDict) => {
    for (const key of ['AcroForm', 'NeedsRendering', 'Perms']) catalog.delete(key)
  }
  editDocument(doc, file => changeCatalog(file, [], removeForm), true)
}

/** Removes all bookmarks. */
export function removeOutline(file: EditedFile): void {
  changeCatalog(file, [], catalog => {
    catalog.delete('Outlines')
    if (catalog.get('PageMode') === '/UseOutlines') catalog.delete('PageMode')
  })
}

/** Nothing leads to them any more, and their names often repeat the headings. */
function removeNamedDestinations(file: EditedFile): void {
  changeCatalog(file, [], catalog => catalog.delete('Dests'))
  if (file.catalog.has('Names')) changeCatalog(file, ['Names'], names => names.delete('Dests'))
}

const END_OF_FILE = '%%EOF'

/** How many earlier versions of itself a file keeps under its incremental updates. */
export function earlierVersions(_engine: PdfEngine, bytes: Uint8Array): number {
  const textAt = (from: number, length: number) =>
    toText(bytes.subarray(Math.max(0, from), from + length))
  const percent = END_OF_FILE.charCodeAt(0)
  let ends = 0
  for (let at = bytes.indexOf(percent); at >= 0; at = bytes.indexOf(percent, at + 1))
    if (bytes[at + 1] === percent && textAt(at, END_OF_FILE.length) === END_OF_FILE)
      // PostScript and font programs end with the same marker.
      ends += Number(textAt(at - 64, 64).includes('startxref'))
  // A linearized file has one more, behind the cross-reference section of its first page.
  const isLinearized = textAt(0, 1024).includes('/Linearized')
  return Math.max(0, ends - (isLinearized ? 2 : 1))
}
