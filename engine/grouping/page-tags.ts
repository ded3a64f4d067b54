// Which element of the structure tree each text object of a page belongs to (ISO 32000-1, 14.7.4.4).
import type { TextTag } from '../../common/layout/source-types'
import { OBJECT } from '../../common/page-objects'
import { type LoadedPage, objectsOf } from '../content/loaded-page'
import { marksOf, mcidOf } from '../content/marks'
import { lookInto } from '../file/document-edit'
import { decodeName, type EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { StructureTree } from '../file/structure-tree'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import type { PdfEngine } from '../pdf-engine'

/** Pieces of a line, which belong to the part of the page that they stand in. */
const INLINE =
  /^(Span|Link|Em|Strong|Sub|Quote|Code|Reference|BibEntry|Annot|Ruby|RB|RT|RP|Warichu|WT|WP)$/
/** What has sentences: a formula in it stands in one of them, and any other by itself. */
const TEXT = /^(P|H\d*|LI|LBody|TD|TH|Caption|Note|FENote|Quote|Span|Em|Strong)$/
/** Damaged trees go deeper, or in circles. */
const MAX_DEPTH = 60

/** What is known of a document's structure, for as long as PDFium has the same file of it. */
interface Known {
  tree: StructureTree
  roles: PdfDict
  tags: Map<number, TextTag | null>
}

const known = new WeakMap<object, Known | null>()

/** The page's elements by the MCIDs of its content; null where the page has no tags. */
export function tagsByMcid(doc: OpenDocument, page: number): (TextTag | null)[] | null {
  const { file: loaded } = doc.soFar
  if (known.get(loaded) === null) return null
  return lookInto(
    doc,
    file => {
      const structure = known.get(loaded) ?? knownOf(file)
      known.set(loaded, structure)
      const number = pageNumbers(doc)[page]
      if (!structure || !number) return null
      const owner = file.dict(new Ref(number, 0))
      const elements = structure.tree.elementsOf(owner)
      return elements.length ? elements.map(element => tagOf(file, structure, element)) : null
    },
    true
  )
}

function knownOf(file: EditedFile): Known | null {
  const tree = new StructureTree(file)
  if (!tree.root.has('ParentTree')) return null
  return { tree, roles: file.dict(tree.root.get('RoleMap')), tags: new Map() }
}

/** The block around a piece of marked content, and the cell, row and table or list item around that. */
function tagOf(file: EditedFile, { roles, tags }: Known, content: PdfValue): TextTag | null {
  if (!(content instanceof Ref)) return null
  const earlier = tags.get(content.num)
  if (earlier !== undefined) return earlier
  const typeOf = (element: PdfDict) => {
    let type = String(file.resolve(element.get('S')) ?? '').slice(1)
    // A role may be mapped to another role.
    for (let steps = 0; roles.has(type) && steps < 10; steps++)
      type = String(file.resolve(roles.get(type))).slice(1)
    return decodeName(type)
  }
  let tag: TextTag | null = null
  let unnamed: number | undefined
  let at: PdfValue | undefined = content
  for (let depth = 0; at instanceof Ref && depth < MAX_DEPTH; depth++) {
    const element: PdfDict = file.dict(at)
    const type = typeOf(element)
    const { num } = at
    at = element.get('P')
    if (!type || type === 'Document') break
    if (!tag) {
      const isInText = type === 'Formula' && at instanceof Ref && TEXT.test(typeOf(file.dict(at)))
      if (INLINE.test(type) || isInText) continue
      // Browsers write any element so, also a bold word within a paragraph.
      if (type === 'NonStruct') {
        unnamed ??= num
        continue
      }
      // Pieces of one paragraph share its tag.
      const block = tags.get(num)
      if (block) {
        tag = block
        break
      }
      tag = { block: num, type }
      tags.set(num, tag)
    }
    if (type === 'LI') tag.item ??= num
    else if (/^T[DH]$/.test(type) && tag.cell === undefined) {
      tag.cell = num
      tag.isHead = type === 'TH'
      Object.assign(tag, spansOf(file, element))
    } else if (type === 'TR') tag.row ??= num
    else if (type === 'Table') {
      if (tag.table === undefined) tag.table = num
      else tag.isNested = true
    }
  }
  if (!tag && unnamed !== undefined) {
    tag = tags.get(unnamed) ?? { block: unnamed, type: 'NonStruct' }
    tags.set(unnamed, tag)
  }
  tags.set(content.num, tag)
  return tag
}

/** How many columns and rows a cell takes, where that is more than one. */
function spansOf(file: EditedFile, cell: PdfDict): Pick<TextTag, 'colSpan' | 'rowSpan'> {
  const spans: Pick<TextTag, 'colSpan' | 'rowSpan'> = {}
  for (const attributes of file.items(cell.get('A'))) {
    const dict = file.dict(attributes)
    const [across, down] = ['ColSpan', 'RowSpan'].map(key => Number(file.resolve(dict.get(key))))
    if (across! > 1) spans.colSpan = across
    if (down! > 1) spans.rowSpan = down
  }
  return spans
}

/** By the handles of the page's own text objects. The content of a form XObject has MCIDs of its own. */
export function tagsOfObjects(
  engine: PdfEngine,
  page: Pick<LoadedPage, 'pagePtr'>,
  tags: (TextTag | null)[] | null
): Map<number, TextTag> {
  const byObject = new Map<number, TextTag>()
  if (!tags) return byObject
  for (const object of objectsOf(engine, page)) {
    // A drawing may have a hundred thousand paths.
    if (engine.m.FPDFPageObj_GetType(object) !== OBJECT.text) continue
    const mcid = marksOf(engine, object).reduce<number | undefined>(
      (outer, mark) => mcidOf(engine, mark) ?? outer,
      undefined
    )
    const tag = mcid === undefined ? null : tags[mcid]
    if (tag) byObject.set(object, tag)
  }
  return byObject
}
