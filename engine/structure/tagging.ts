// Gives a document the reading structure that screen readers follow: marked content on its pages, and the
// structure tree (ISO 32000-1, 14.7).
import { type LoadedPage, objectsOf } from '../content/loaded-page'
import { matches } from '../content/objects/object-changes'
import { boxOf, textOf } from '../content/objects/object-reading'
import type { PageContent } from '../content/page-content'
import { withPage } from '../content/page-edit'
import { PageStream } from '../content/page-stream'
import { isolateState } from '../content/state-isolation'
import { changeCatalog, putChanges, readableFile } from '../file/document-edit'
import { type AddObject, dictionary, type EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import { type PdfDict, type PdfValue, Ref, toBytes } from '../file/pdf-syntax'
import { pdfRectToPage } from '../geometry'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { pageNumbers } from '../pages/page-order'
import type { PdfEngine } from '../pdf-engine'
import { type Element, writeElement } from './elements'
import { PageMarks, splitAtGaps } from './marked-content'
import { ARTIFACT, type Owner, PageElements, type PlacedAnnot } from './page-elements'
import type { TagBlock, TagCounts } from './structure-types'

/** The annotation flag of what neither shows nor prints. */
const HIDDEN = 2

/** Tags all pages anew, after what the layout analysis found on each in reading order. */
export async function tagDocument(
  doc: OpenDocument,
  plan: TagBlock[][],
  progress?: number
): Promise<TagCounts> {
  const pace = pacer(doc, progress)
  // All changes gather in this one file and reach the document with the single putChanges call
  // after finish(), so an error on any page skips that call.
  const file = readableFile(doc)
  const pages = pageRefs(file, pageNumbers(doc))
  const tree = new TreeWriter(file, plan.length)
  for (const [page, blocks] of plan.entries()) {
    await pace(page, plan.length)
    tree.addPage(doc, page, pages[page], blocks)
  }
  tree.finish()
  putChanges(doc, file)
  return tree.counts
}

/**
 * Writes the structure tree while the pages go by: addPage for each page in ascending order from
 * 0, then finish once. The order matters because a page's index in `pageParents` is also its
 * StructParents key.
 */
class TreeWriter {
  readonly counts: TagCounts = { parts: 0, figures: 0 }
  private readonly root: Ref
  private readonly top: Ref
  private readonly kids: Ref[] = []
  /** The parent tree's entries: of the pages, then of the annotations. */
  private readonly pageParents: PdfValue[][] = []
  /**
   * Entry i has the key pageCount + i and names the element that holds the annotation.
   */
  private readonly annotParents: Ref[] = []
  private readonly seen = new Set<number>()
  private readonly forms = new Set<number>()

  constructor(
    private readonly file: EditedFile,
    private readonly pageCount: number
  ) {
    // Elements name `top` as their parent before its kids are known, so both objects get their
    // numbers now and their dictionaries in finish().
    this.root = file.add('null')
    this.top = file.add('null')
  }

  addPage(doc: OpenDocument, page: number, ref: Ref, blocks: TagBlock[]): void {
    const { file } = this
    const owners: Element[] = []
    // Some files show one page twice.
    if (!this.seen.has(ref.num)) {
      this.seen.add(ref.num)
      // Takes the old keys off the annotations, so it has to come before addElements, which gives
      // out the new ones.
      const annots = this.annotsOf(doc, page, ref)
      const elements = new PageElements(blocks, annots)
      const dict = new Map(file.dict(ref))
      this.dropOldKeys(file.inherited(dict, 'Resources'))
      // Fills `owners` and hands the elements their MCIDs, so it has to run before placeAnnots and
      // addElements. Null leaves Contents as it was, and the page still gets its key.
      const text = markedText(doc, page, file, ref, elements, owners)
      if (text !== null) dict.set('Contents', file.addCompressed(new Map(), text))
      // /S has the Tab key go through links and fields in structure order.
      file.set(ref.num, dict.set('StructParents', String(page)).set('Tabs', '/S'))
      elements.placeAnnots()
      this.addElements(elements, ref, owners)
    }
    // A page shown a second time has added no entry above, so it gets an empty one; without it the
    // entries of all later pages would slip to a lower key.
    if (this.pageParents.length === page) this.pageParents.push([])
  }

  private addElements(elements: PageElements, page: Ref, owners: Element[]): void {
    const { file, counts } = this
    const refs = new Map<Element, Ref>()
    for (const element of elements.elements()) {
      // A list counts by its items: one with three kids adds 3, while a table adds 1.
      counts.parts += element.type === 'L' ? element.kids.length : 1
      if (element.type === 'Figure') counts.figures++
      this.kids.push(writeElement(file, element, this.top, page, refs))
    }
    // The index in this array is the MCID. An owner that was not written leaves null in its slot,
    // so that those after it keep theirs.
    this.pageParents.push(owners.map(owner => refs.get(owner) ?? 'null'))
    for (const [element, ref] of refs)
      for (const kid of element.kids)
        if (kid instanceof Ref) {
          // push returns the new length, hence the - 1: in a document of one page the first
          // annotation gets 1 + 1 - 1 = 1 and the next one 2.
          const key = this.pageCount + this.annotParents.push(ref) - 1
          file.set(kid.num, new Map(file.dict(kid)).set('StructParent', String(key)))
        }
  }

  /** The page's links and fields. Every annotation loses its place in the old tree. */
  private annotsOf(doc: OpenDocument, page: number, ref: Ref): PlacedAnnot[] {
    const { file } = this
    const geo = doc.geo(page)
    return file.list(file.dict(ref).get('Annots')).flatMap((annot): PlacedAnnot[] => {
      if (!(annot instanceof Ref)) return []
      const dict = file.dict(annot)
      // Done before the kind is looked at, so that annotations that get no element lose their key
      // too.
      if (dict.has('StructParent')) {
        const rest = new Map(dict)
        rest.delete('StructParent')
        file.set(annot.num, rest)
      }
      const kind = file.resolve(dict.get('Subtype'))
      // The flags are bits: 6 contains the 2 and is hidden, 4 does not. Where there is no number,
      // NaN & 2 gives 0 and the annotation counts as shown.
      const isHidden = (Number(file.resolve(dict.get('F'))) & HIDDEN) !== 0
      if (isHidden || (kind !== '/Link' && kind !== '/Widget')) return []
      const { left, bottom, right, top } = file.box(dict.get('Rect'))
      const box = pdfRectToPage(geo, left, bottom, right, top)
      return [{ type: kind === '/Link' ? 'Link' : 'Form', box, ref: annot }]
    })
  }

  /** Form XObjects that were tagged would point into the new parent tree. */
  private dropOldKeys(resources: PdfValue | undefined): void {
    const { file, forms } = this
    for (const xobject of file.dict(file.dict(resources).get('XObject')).values()) {
      // Each form is handled once, however many pages use it. Noting its number before going into
      // its own resources also ends the recursion when forms refer to each other in a circle.
      if (!(xobject instanceof Ref) || forms.has(xobject.num)) continue
      forms.add(xobject.num)
      const dict = file.dict(xobject)
      if (dict.get('Subtype') !== '/Form') continue
      this.dropOldKeys(dict.get('Resources'))
      if (!dict.has('StructParents') && !dict.has('StructParent')) continue
      const rest: PdfDict = new Map(dict)
      rest.delete('StructParents')
      rest.delete('StructParent')
      // The form's drawing is in the stream's data, which has to go along with the new dictionary.
      file.set(xobject.num, rest, file.object(xobject.num)?.data)
    }
  }

  finish(): void {
    const { file, root, top, pageParents, annotParents, pageCount } = this
    // A number tree needs ascending keys, so the pages come first and the annotations follow from
    // pageCount. One page with two annotations gives the keys 0, 1 and 2, and 3 as the next free
    // one.
    const numbers = [
      ...pageParents.flatMap((owners, page): PdfValue[] => [String(page), owners]),
      ...annotParents.flatMap((owner, i): PdfValue[] => [String(pageCount + i), owner])
    ]
    file.set(top.num, dictionary({ Type: '/StructElem', S: '/Document', P: root, K: this.kids }))
    file.set(
      root.num,
      dictionary({
        Type: '/StructTreeRoot',
        K: [top],
        ParentTree: file.add(dictionary({ Nums: numbers })),
        ParentTreeNextKey: String(pageCount + annotParents.length)
      })
    )
    changeCatalog(file, [], catalog => {
      catalog.set('StructTreeRoot', root).set('MarkInfo', dictionary({ Marked: 'true' }))
    })
    // Has viewers show the document's title in their title bar instead of the file name.
    changeCatalog(file, ['ViewerPreferences'], dict => dict.set('DisplayDocTitle', 'true'))
  }
}

/** The page's content with its marks; null when it has none. Fills `owners` with the element of each MCID. */
function markedText(
  doc: OpenDocument,
  page: number,
  file: EditedFile,
  ref: Ref,
  elements: PageElements,
  owners: Element[]
): string | null {
  const { engine } = doc
  const stream = new PageStream(file, ref)
  if (!stream.content.objects.length) return null
  // The MCID is the owner's index in `owners`, so each call for an element uses up a number;
  // artifacts get none.
  const open = (owner: Owner) => {
    if (owner === ARTIFACT) return '/Artifact <</Type /Layout>> BDC'
    const mcid = owners.push(owner) - 1
    elements.take(owner, mcid)
    return `/${owner.type} <</MCID ${mcid}>> BDC`
  }
  const geo = doc.geo(page)
  /** Gives each object its owner; null when PDFium finds other objects than our parser, or one needs splitting. */
  const assign = (content: PageContent, mustFit: boolean) => (ctx: LoadedPage) => {
    // Owners are assigned by index k, which only works while PDFium's list and the parser's agree
    // object by object.
    if (!matches(engine, ctx, content.objects)) return null
    const objects = objectsOf(engine, ctx).map((object, k) => ({
      type: content.objects[k].type,
      box: boxOf(engine, geo, object) ?? { x: 0, y: 0, w: 0, h: 0 },
      // A function, so that text is read only when asked for. It needs the page open, which is why
      // ownerOf runs inside this callback and not later.
      isBlank: () => !textOf(engine, ctx, object).trim()
    }))
    if (mustFit && objects.some(object => elements.isAcross(object))) return null
    const marks = new PageMarks(stream, content)
    const found = objects.map((object, k) =>
      marks.isArtifact(k) ? undefined : elements.ownerOf(object)
    )
    // Only the attempt that is chosen in the end may write, because open() hands out MCIDs and
    // would number them twice.
    return () => marks.write(found, open)
  }
  const { content } = stream
  const split = () => {
    const apart = stream.read(splitAtGaps(content.text))
    const isNew = apart.objects.length > content.objects.length
    return isNew ? onScratchPage(engine, stream, apart.text, assign(apart, false)) : null
  }
  // Each attempt is made when the one before gave null: the content as it is, if no object reaches
  // across; then split at its gaps; then as it is after all, each object going whole to one owner.
  // A table row drawn by one TJ fails the first and is split into a piece for each cell.
  const write =
    withPage(doc, page, assign(content, true)) ??
    split() ??
    withPage(doc, page, assign(content, false))
  if (write) return write()
  // The whole page becomes one element.
  const { before, after } = isolateState(content.text)
  const text = new PageMarks(stream, content).write([], open)
  return [before, open(elements.asOne()), text, 'EMC', after].join('\n')
}

/** Has PDFium read another content stream with the page's resources. */
function onScratchPage<T>(
  engine: PdfEngine,
  { file, resources }: PageStream,
  text: string,
  use: (page: LoadedPage) => T
): T {
  // The page is open only while `use` runs, so nothing it returns may need the page's pointers.
  // Its size does not matter to markedText, which converts boxes with the real page's geometry.
  const { m } = engine
  const page = (add: AddObject) => {
    const contents = add(dictionary({ Length: String(text.length) }), toBytes(text))
    const box = ['0', '0', '612', '792']
    return new Map<string, PdfValue>([
      ['Resources', new Map(resources)],
      ['MediaBox', box],
      ['Contents', contents]
    ])
  }
  return file.asPdf(
    add => ({ page: page(add) }),
    docPtr => {
      const pagePtr = m.FPDF_LoadPage(docPtr, 0)
      let textPagePtr = 0
      try {
        return use({
          docPtr,
          pageIdx: 0,
          pagePtr,
          getTextPage: () => (textPagePtr ||= m.FPDFText_LoadPage(pagePtr))
        })
      } finally {
        // Loaded on the first request only, so there may be none to close; it has to go before the
        // page it was made from.
        if (textPagePtr) m.FPDFText_ClosePage(textPagePtr)
        m.FPDF_ClosePage(pagePtr)
      }
    }
  )
}
