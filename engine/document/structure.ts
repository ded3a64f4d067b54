// The structure tree of tagged documents: what each part of a page is.
import { lookInto } from '../file/document-edit'
import { nodesWithoutCircles } from '../file/number-tree-repair'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import type { StructNode } from '../types'

const MAX_CHILDREN = 2000
const MAX_DEPTH = 40

export function structTree(doc: OpenDocument, page: number): StructNode[] {
  const { m, mem } = doc.engine
  doc.page(page)
  // Checked before PDFium is asked for the tree, as a parent tree that leads back into itself has
  // no end.
  const isEndless = lookInto(doc, file => {
    const root = file.dict(file.catalog.get('StructTreeRoot'))
    return nodesWithoutCircles(file, root.get('ParentTree')).size > 0
  })
  // Without this tree, nothing tells which elements are on the page.
  if (isEndless) return []
  // Calls `read`, which calls this again one level deeper. A negative count gives an empty list,
  // and a very large one is cut at MAX_CHILDREN.
  const children = (count: number, get: (index: number) => number, depth: number) =>
    Array.from({ length: Math.min(MAX_CHILDREN, Math.max(0, count)) }, (_, index) => get(index))
      // Kids that aren't structure elements are marked content.
      .filter(element => element !== 0)
      .map(element => read(element, depth))
  // Elements right below the root have depth 0. One at depth 40 is still read but gets no
  // children, so the result has at most 41 levels.
  const read = (element: number, depth: number): StructNode => {
    const text = (call: (element: number, buffer: number, size: number) => number) =>
      mem.readUtf16((ptr, size) => call(element, ptr, size))
    return {
      type: text(m.FPDF_StructElement_GetType),
      alt: text(m.FPDF_StructElement_GetAltText),
      title: text(m.FPDF_StructElement_GetTitle),
      lang: text(m.FPDF_StructElement_GetLang),
      mcid: mcidOf(doc.engine, element),
      children:
        depth < MAX_DEPTH
          ? children(
              m.FPDF_StructElement_CountChildren(element),
              index => m.FPDF_StructElement_GetChildAtIndex(element, index),
              depth + 1
            )
          : []
    }
  }
  // All strings and children are read while the page is borrowed and the tree is open, since the
  // element handles belong to that tree. It is closed also when reading throws.
  return doc.forReading().pageCache.borrow(page, ({ pagePtr }) => {
    const tree = m.FPDF_StructTree_GetForPage(pagePtr)
    if (!tree) return []
    try {
      return children(
        m.FPDF_StructTree_CountChildren(tree),
        index => m.FPDF_StructTree_GetChildAtIndex(tree, index),
        0
      )
    } finally {
      m.FPDF_StructTree_Close(tree)
    }
  })
}

/**
 * An element may hold one marked content ID or a list of them. Without a single one, the first of
 * the list stands for the element: for the IDs 4 and 5 the answer is 4. With no list either, the
 * negative answer is passed on.
 */
function mcidOf({ m }: PdfEngine, element: number): number {
  const mcid = m.FPDF_StructElement_GetMarkedContentID(element)
  if (mcid >= 0 || m.FPDF_StructElement_GetMarkedContentIdCount(element) < 1) return mcid
  return m.FPDF_StructElement_GetMarkedContentIdAtIndex(element, 0)
}
