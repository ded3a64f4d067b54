// What was changed between the revision that a signature covers and the whole file. Objects are compared
// by their values and judged by the part that they play; whatever has no known part must stay the same.

import { walkFields } from '../fields/field-tree'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { formChanges, isPlainAnnotation, isSignatureField } from './form-changes'
import { keepsTags } from './tag-changes'
import { ValueComparison } from './value-comparison'

export type Change =
  | 'validationData'
  | 'timeStamps'
  | 'signatures'
  | 'answers'
  | 'calculated'
  | 'comments'
  | 'emptySignatureFields'
  | 'signedAnswers'
  | 'signedComments'
  | 'form'
  | 'other'
  | 'obscured'
  | 'unreadable'
  | 'copiedSignature'
  | 'lockedAnswers'
  | 'pages'
  | 'tags'

interface RevisionDifference {
  changes: Set<Change>
  /** By page: the annotations that differ, and so might hide or reveal content. */
  overlays: Map<number, PageOverlays>
  /** Pages that are drawn with new resources or defaults. Only drawing them tells whether that matters. */
  doubtful: Set<number>
}

/** Annotations that were added, changed or removed, by their places in the page's /Annots. */
export interface PageOverlays {
  /** In the signed revision. */
  before: number[]
  after: number[]
  /** Those of `after` that fill in a field, which was there to be filled in. */
  answers: number[]
  /** Those that tick a box. */
  ticks: number[]
  /** The later signatures in boxes of their own, and the signatures that were there. */
  signatures: number[]
  signed: number[]
}

/** Entries that signers and editors keep up, and that change nothing of what the document shows or does. */
const CATALOG_UPKEEP = ['Metadata', 'Version', 'Extensions', 'PieceInfo', 'Type']
const PAGE_UPKEEP = ['Metadata', 'LastModified', 'PieceInfo', 'Tabs', 'Thumb']
const ANNOT_UPKEEP = ['M', 'P', 'NM', 'Popup', 'Open', 'StructParent', 'Type']

const REMARKS = 'Text Popup Highlight Underline Squiggly StrikeOut Caret FileAttachment Sound'
const DRAWINGS = 'FreeText Stamp Ink Line Square Circle Polygon PolyLine Redact'
/** Without an appearance stream, other readers draw more of these than PDFium does. */
const DRAWN_BY_OTHERS = 'FreeText Stamp Ink Line Polygon PolyLine'
const isOf = (subtypes: string, file: EditedFile, annot: PdfDict) =>
  subtypes.split(' ').includes(String(file.resolve(annot.get('Subtype'))).slice(1))

/** `intact` has the byte ranges, joined by commas, of the later signatures that verify. */
export function compareRevisions(
  old: EditedFile,
  now: EditedFile,
  intact: Set<string>
): RevisionDifference {
  const found: RevisionDifference = { changes: new Set(), overlays: new Map(), doubtful: new Set() }
  const { changes } = found
  const [oldTree, newTree] = [pageTree(old), pageTree(now)]
  if (shapeOf(oldTree) !== shapeOf(newTree)) {
    changes.add('pages')
    return found
  }
  const annotsIn = (file: EditedFile, { dict }: TreeNode) => file.list(dict.get('Annots'))
  const apart = [
    old.trailer.get('Root'),
    ...oldTree.flatMap(node => [node.ref, ...(node.isPage ? annotsIn(old, node) : [])])
  ]
  const numbers = new Set([...apart.map(numberOf), ...walkFields(old, []).names.keys()])
  const values = new ValueComparison(old, now, num => numbers.has(num))
  const nodes = new Set(oldTree.map(({ dict }) => dict))
  const pages = oldTree.filter(({ isPage }) => isPage)
  const widgets: Widgets = { before: new Map(), after: new Map() }
  const differing = new Set<PdfDict>()

  let page = 0
  oldTree.forEach((before, i) => {
    const after = newTree[i]
    const compare = (key: string, mayGrow = false) =>
      values.drawn.compare(before.dict.get(key), after.dict.get(key), mayGrow)
    const resources = compare('Resources', true)
    if (resources === 'grown')
      for (const index of before.isPage ? [page] : pages.keys()) found.doubtful.add(index)
    // A page inherits from its /Parent, even from one that isn't in the tree.
    const hasStrangeParent = !nodes.has(old.dict(before.dict.get('Parent')))
    const ignored = [...PAGE_UPKEEP, 'Resources', 'Annots', 'Kids']
    // It leads from the page's content to its tags, of which a page may get its first ones.
    if (!before.dict.has('StructParents')) ignored.push('StructParents')
    if (
      resources === 'different' ||
      (hasStrangeParent && compare('Parent') !== 'same') ||
      values.changedKeys(before.dict, after.dict, ignored).length
    )
      changes.add('pages')
    if (!before.isPage) return
    const lists = { before: annotsIn(old, before), after: annotsIn(now, after) }
    for (const { change, was, is } of annotChanges(old, now, values, lists, page, widgets)) {
      changes.add(change)
      if (was) differing.add(was)
      if (is) differing.add(is)
      if (is && isLeftToReaders(now, is)) changes.add('unreadable')
    }
    page++
  })

  const form = formChanges(old, now, values, widgets, intact)
  for (const change of form.changes) changes.add(change)
  for (const page of form.doubtful) found.doubtful.add(page)
  for (const widget of form.differing) differing.add(widget)
  const newPages = newTree.filter(({ isPage }) => isPage)
  for (const page of pages.keys()) {
    const places = (file: EditedFile, annots: PdfValue[]) =>
      [...annots.keys()].filter(at => differing.has(file.dict(annots[at])))
    const annots = annotsIn(now, newPages[page])
    const [before, after] = [places(old, annotsIn(old, pages[page])), places(now, annots)]
    const answers = after.filter(at => widgets.before.has(numberOf(annots[at])))
    const ticks = answers.filter(
      at => now.resolve(now.inherited(now.dict(annots[at]), 'FT')) === '/Btn'
    )
    const isWidget = (file: EditedFile, annot: PdfValue) => isOf('Widget', file, file.dict(annot))
    const signatures = after.filter(at => !answers.includes(at) && isWidget(now, annots[at]))
    const oldAnnots = annotsIn(old, pages[page])
    const signed = [...oldAnnots.keys()].filter(
      at => isWidget(old, oldAnnots[at]) && isSignatureField(old, old.dict(oldAnnots[at]))
    )
    if (before.length || after.length)
      found.overlays.set(page, { before, after, answers, ticks, signatures, signed })
  }
  for (const change of catalogChanges(old, now, values)) changes.add(change)
  if (!keepsTags(old, now, num => numbers.has(num))) changes.add('tags')
  return found
}

interface TreeNode {
  ref: PdfValue | undefined
  dict: PdfDict
  isPage: boolean
  depth: number
}

const MAX_TREE_DEPTH = 1024

/** Every node of the page tree, depth first. */
function pageTree(file: EditedFile): TreeNode[] {
  const nodes: TreeNode[] = []
  const branches = new Set<PdfDict>()
  const visit = (ref: PdfValue | undefined, depth: number): void => {
    const dict = file.dict(ref)
    const isPage = !dict.has('Kids')
    nodes.push({ ref, dict, isPage, depth })
    if (isPage) return
    if (branches.has(dict) || depth > MAX_TREE_DEPTH) throw new Error('The page tree has a circle.')
    branches.add(dict)
    for (const kid of file.list(dict.get('Kids'))) visit(kid, depth + 1)
  }
  visit(file.catalog.get('Pages'), 0)
  return nodes
}

const shapeOf = (tree: TreeNode[]) => tree.map(({ depth, isPage }) => `${depth} ${isPage}`).join()

/** 0 for a direct object. */
const numberOf = (value: PdfValue | undefined) => (value instanceof Ref ? value.num : 0)

/** The pages that each widget is on, by its object number. */
export type Widgets = Record<'before' | 'after', Map<number, number[]>>

interface AnnotChange {
  change: Change
  was?: PdfDict
  is?: PdfDict
}

/** The changes among one page's annotations. Its widgets are only noted, for `formChanges`. */
function annotChanges(
  old: EditedFile,
  now: EditedFile,
  values: ValueComparison,
  { before, after }: Record<'before' | 'after', PdfValue[]>,
  page: number,
  widgets: Widgets
): AnnotChange[] {
  const isWidget = (file: EditedFile, annot: PdfValue) =>
    annot instanceof Ref && isOf('Widget', file, file.dict(annot))
  const note = (file: EditedFile, annots: PdfValue[], places: Map<number, number[]>) => {
    for (const annot of annots.filter(annot => isWidget(file, annot)))
      places.set(numberOf(annot), [...(places.get(numberOf(annot)) ?? []), page])
  }
  note(old, before, widgets.before)
  note(now, after, widgets.after)

  const changes: AnnotChange[] = []
  const added = new Set(after.filter(annot => now.dict(annot).size))
  let lastPlace = -1
  for (const annot of before.filter(annot => old.dict(annot).size)) {
    const dict = old.dict(annot)
    const isIt = (other: PdfValue) =>
      annot instanceof Ref ? numberOf(other) === annot.num : values.isSame(annot, other)
    const place = after.findIndex(other => added.has(other) && isIt(other))
    added.delete(after[place])
    // What lies on top hides what lies below it.
    const isInOrder = place > lastPlace
    lastPlace = Math.max(place, lastPlace)
    const kept = now.dict(after[place])
    if (isWidget(old, annot)) {
      if (!isInOrder) changes.push({ change: 'form' })
    } else if (!isInOrder || values.changedKeys(dict, kept, ANNOT_UPKEEP).length) {
      // Any comment may be a part of what was agreed: a clause struck out, or text under another name.
      const isWindow = isOf('Popup', old, dict) && (place < 0 || isOf('Popup', now, kept))
      const isOnlyMoved = isWindow && isPlainAnnotation(now, kept)
      const change = isOnlyMoved ? 'comments' : isComment(old, dict) ? 'signedComments' : 'other'
      changes.push({ change, was: dict, is: place < 0 ? undefined : kept })
    }
  }
  for (const annot of added) {
    const is = now.dict(annot)
    if (!isWidget(now, annot))
      changes.push({ change: isComment(now, is) ? 'comments' : 'other', is })
  }
  return changes
}

const isComment = (file: EditedFile, annot: PdfDict) =>
  isOf(`${REMARKS} ${DRAWINGS}`, file, annot) && isPlainAnnotation(file, annot)

/** Whether each reader decides by itself what the annotation looks like. */
const isLeftToReaders = (file: EditedFile, annot: PdfDict) =>
  isOf('Popup', file, annot)
    ? annot.has('AP')
    : isOf(DRAWN_BY_OTHERS, file, annot) && !file.stream(file.dict(annot.get('AP')).get('N'))

function catalogChanges(old: EditedFile, now: EditedFile, values: ValueComparison): Change[] {
  const [before, after] = [old.catalog, now.catalog]
  const ignored = [...CATALOG_UPKEEP, 'Pages', 'AcroForm', 'StructTreeRoot']
  return values.changedKeys(before, after, ignored).flatMap((key): Change[] => {
    const [a, b] = [before.get(key), after.get(key)]
    if (key === 'DSS') return ['validationData']
    // Layers decide what a page shows.
    if (key === 'OCProperties') return ['pages']
    // The name tree of appearances is a store from which signers take theirs.
    if (key === 'Names' && !values.changedKeys(old.dict(a), now.dict(b), ['AP']).length) return []
    return ['other']
  })
}
