// The differences between the version that a signature covers and the whole file, each named by the rule
// (`rule.ts`). Objects are compared by their values, by the part that they play.

import { textOf } from '../fields/field-tree'
import type { EditedFile } from '../file/edited-file'
import { nameTreeEntries } from '../file/name-tree'
import { INHERITED } from '../file/page-tree'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { keepsDescription } from './description'
import { formChanges } from './form-changes'
import { isUnseenSignature } from './later-signatures'
import { isComment, isPlainComment, isSubtype, isTrueOf } from './plain-annotations'
import { namesInAnnot, namesUsedBy, resourceChange, type UsedNames } from './resources'
import { fieldNames } from './restrictions'
import {
  CATALOG,
  type Change,
  COMMENT,
  type Entries,
  NEW_IN_ANNOTATION,
  NODE,
  PAGE,
  POPUP,
  TRAILER
} from './rule'
import { keepsTags } from './tag-changes'
import { ValueComparison } from './value-comparison'

export interface Difference {
  change: Change
  /** Where it is, in PDF user space. */
  page?: number
  rect?: number[]
  /** Of a field, fully qualified; of a comment and its popup, the object number. It counts once. */
  name?: string
  /** The byte range of a signature that was added, joined by commas. */
  signature?: string
  /** The annotation that it is about: its object number, or itself where it has none. */
  annot?: number | PdfDict
}

/** The names of those who signed later, by the byte ranges of their signatures. Only those that verify. */
export type LaterSignatures = Map<string, string>

/** The pages that each widget is on, by its object number. */
export type Widgets = Record<'before' | 'after', Map<number, number[]>>

/** `mayRefill`: the signature certifies the file, and lets answers change. */
export function compareRevisions(
  old: EditedFile,
  now: EditedFile,
  later: LaterSignatures,
  mayRefill: boolean
): Difference[] {
  const [oldTree, newTree] = [pageTree(old), pageTree(now)]
  if (shapeOf(oldTree) !== shapeOf(newTree)) return [{ change: 'pages' }]
  const apart = [
    old.trailer.get('Root'),
    ...oldTree.flatMap(node => [node.ref, ...(node.isPage ? annotsOf(old, node) : [])])
  ]
  // Both walks add a missing /Parent, so they come before all comparing.
  const [names] = [old, now].map(fieldNames)
  const numbers = new Set([...apart.map(numberOf), ...names.keys()])
  // What else a stream is used for depends on its data, too, and a string or an array has no entries to judge.
  const isDict = (file: EditedFile, num: number) =>
    file.object(num)?.value instanceof Map && !file.stream(new Ref(num))
  const isApart = (num: number) => numbers.has(num) && isDict(old, num) && isDict(now, num)
  const values = new ValueComparison(old, now, isApart)
  const widgets: Widgets = { before: new Map(), after: new Map() }
  const pages = oldTree.filter(({ isPage }) => isPage)
  const annots = pages.flatMap(page => annotsOf(old, page).map(annot => old.dict(annot)))
  const changes = oldTree.flatMap((node, i) =>
    nodeChanges(values, node.dict, newTree[i].dict, node.isPage ? [node] : pages)
  )
  changes.push(...entryChanges(values, old.catalog, now.catalog, CATALOG, 'other'))
  changes.push(...entryChanges(values, old.trailer, now.trailer, TRAILER, 'other'))
  if (!keepsDescription(values) || !keepsLooks(values)) changes.push('other')
  if (!keepsTags(old, now, isApart, newAnnots(now, newTree, numbers))) changes.push('tags')
  return [
    ...changes.map(change => ({ change })),
    ...oldTree.flatMap((node, i) =>
      node.isPage ? annotChanges(values, node, newTree[i], widgets) : []
    ),
    ...formChanges(values, widgets, annots, later, mayRefill)
  ]
}

/** Whether the named looks are as they were, which signed scripts may put on buttons. Others may come. */
function keepsLooks({ old, now, drawn }: ValueComparison): boolean {
  const [before, after] = [old, now].map(
    file =>
      new Map(
        nameTreeEntries(file, file.dict(file.catalog.get('Names')).get('AP')).map(([key, look]) => [
          textOf(file, key),
          look
        ])
      )
  )
  return [...before].every(([name, look]) => drawn.isSame(look, after.get(name)))
}

/** The annotations that came to the pages, by number, and whether anybody sees them. */
const newAnnots = (now: EditedFile, tree: TreeNode[], signed: Set<number>): Map<number, boolean> =>
  new Map(
    tree
      .flatMap(node => (node.isPage ? annotsOf(now, node) : []))
      .filter(annot => !signed.has(numberOf(annot)))
      .map(annot => [numberOf(annot), !isUnseenSignature(now, now.dict(annot))])
  )

/** What each entry that differs is by these rows; `otherwise` if none has it. */
function entryChanges(
  values: ValueComparison,
  before: PdfDict,
  after: PdfDict,
  rows: Entries,
  otherwise: Change
): Change[] {
  const apart = Object.keys(rows).filter(key => rows[key] === null)
  return values.changedKeys(before, after, apart).flatMap(key => {
    const row = Object.hasOwn(rows, key) ? rows[key]! : otherwise
    if (typeof row === 'string') return row
    const [was, is] = [values.old.resolve(before.get(key)), values.now.resolve(after.get(key))]
    if (was instanceof Map || is instanceof Map)
      return entryChanges(values, values.old.dict(was), values.now.dict(is), row, otherwise)
    const named = typeof is === 'string' && Object.hasOwn(row, is) && row[is]
    return typeof named === 'string' ? named : otherwise
  })
}

export interface TreeNode {
  ref: PdfValue | undefined
  dict: PdfDict
  depth: number
  /** Counts pages only. */
  page: number
  isPage: boolean
}

const MAX_TREE_DEPTH = 1024

/** Every node of the page tree, depth first. */
export function pageTree(file: EditedFile): TreeNode[] {
  const nodes: TreeNode[] = []
  const branches = new Set<PdfDict>()
  let page = 0
  const visit = (ref: PdfValue | undefined, depth: number): void => {
    const dict = file.dict(ref)
    const isPage = !dict.has('Kids')
    nodes.push({ ref, dict, depth, page, isPage })
    if (isPage) {
      page++
      return
    }
    if (branches.has(dict) || depth > MAX_TREE_DEPTH) throw new Error('The page tree has a circle.')
    branches.add(dict)
    for (const kid of file.list(dict.get('Kids'))) visit(kid, depth + 1)
  }
  visit(file.catalog.get('Pages'), 0)
  return nodes
}

/** Links and bookmarks lead to pages by their object numbers. */
const shapeOf = (tree: TreeNode[]) =>
  tree.map(({ ref, depth, isPage }) => `${numberOf(ref)} ${depth} ${isPage}`).join()

/** 0 for a direct object. */
const numberOf = (value: PdfValue | undefined) => (value instanceof Ref ? value.num : 0)

export const annotsOf = (file: EditedFile, { dict }: TreeNode) => file.list(dict.get('Annots'))

/** What has become of a page, or of a node of the page tree, from which these pages may inherit. */
function nodeChanges(
  values: ValueComparison,
  before: PdfDict,
  after: PdfDict,
  pages: TreeNode[]
): Change[] {
  const { old, now } = values
  const [was, is] = [withInherited(old, before), withInherited(now, after)]
  const usedNames = () => pages.flatMap(page => namesOn(old, page))
  const [a, b] = [was.get('Resources'), is.get('Resources')]
  const resources = resourceChange(values.drawn, a, b, usedNames)
  const entries = entryChanges(values, was, is, before.has('Kids') ? NODE : PAGE, 'pages')
  return resources ? [...entries, resources] : entries
}

function withInherited(file: EditedFile, page: PdfDict): PdfDict {
  const whole = new Map(page)
  for (const key of INHERITED) {
    const value = file.inherited(page, key)
    if (value !== undefined) whole.set(key, value)
  }
  return whole
}

/** Annotations may take what they lack from the page, too. */
export const namesOn = (file: EditedFile, page: TreeNode): UsedNames[] => [
  ...namesUsedBy(file, [page.dict.get('Contents'), file.inherited(page.dict, 'Resources')]),
  ...annotsOf(file, page).flatMap(annot => namesInAnnot(file, file.dict(annot)))
]

/** The changes among one page's annotations. Its widgets are only noted, for `formChanges`. */
function annotChanges(
  values: ValueComparison,
  signed: TreeNode,
  current: TreeNode,
  widgets: Widgets
): Difference[] {
  const { old, now } = values
  const { page } = signed
  const isWidget = (file: EditedFile, annot: PdfValue) =>
    annot instanceof Ref && isSubtype(file, file.dict(annot), 'Widget')
  const note = (file: EditedFile, annots: PdfValue[], places: Map<number, number[]>) => {
    for (const annot of annots.filter(annot => isWidget(file, annot)))
      places.set(numberOf(annot), [...(places.get(numberOf(annot)) ?? []), page])
  }
  const [before, after] = [annotsOf(old, signed), annotsOf(now, current)]
  note(old, before, widgets.before)
  note(now, after, widgets.after)

  const signedNames = before.flatMap(annot => textOf(old, old.dict(annot).get('NM')) || [])
  const isTrue = (annot: PdfValue) => (key: string) =>
    annot instanceof Ref &&
    isTrueOf(now, annot, key, current.dict) &&
    !(key === 'NM' && signedNames.includes(textOf(now, now.dict(annot).get(key))))
  const found: Difference[] = []
  const add = (change: Change, annot: PdfDict, name?: string, num?: number) =>
    found.push({ change, page, rect: now.numbers(annot.get('Rect')), name, annot: num || annot })
  const added = new Set(after.filter(annot => now.dict(annot).size))
  let lastPlace = -1
  for (const annot of before.filter(annot => old.dict(annot).size)) {
    const isIt = (other: PdfValue) =>
      annot instanceof Ref ? numberOf(other) === annot.num : values.isSame(annot, other)
    const place = after.findIndex(other => added.has(other) && isIt(other))
    added.delete(after[place])
    // What lies on top hides what lies below it.
    const isInOrder = place > lastPlace
    lastPlace = Math.max(place, lastPlace)
    const [was, is] = [old.dict(annot), now.dict(after[place])]
    const isField = isWidget(old, annot)
    const otherwise = isField ? 'form' : isComment(old, was) ? 'signedComments' : 'other'
    if (!isInOrder) add(otherwise, was)
    else if (!isField)
      for (const change of signedAnnotChanges(values, was, is, otherwise, isTrue(after[place])))
        add(change, is)
  }
  // An annotation that takes a signed one's name, or its window, may stand in its place.
  const isStandIn = (annot: PdfDict) =>
    signedNames.includes(textOf(now, annot.get('NM'))) ||
    before.some(other => {
      const num = numberOf(other)
      const hasWindow = old.dict(other).has('Popup')
      return (
        num &&
        (num === numberOf(annot.get('Popup')) ||
          (hasWindow && num === numberOf(annot.get('Parent'))))
      )
    })
  for (const annot of added) {
    const is = now.dict(annot)
    if (isWidget(now, annot)) continue
    // A note and its window count as one comment.
    const parent = isSubtype(now, is, 'Popup') && numberOf(is.get('Parent'))
    const owner = (parent && after.find(other => numberOf(other) === parent)) || annot
    const number = numberOf(owner)
    // A signed one that is listed again comes to lie on top of what covered it.
    const isAgain = before.some(other => numberOf(other) && numberOf(other) === numberOf(annot))
    add(
      isAgain ? 'signedComments' : isPlainComment(now, is) && !isStandIn(is) ? 'comments' : 'other',
      is,
      number ? `comment ${number}` : `direct comment ${found.length}`,
      numberOf(annot)
    )
  }
  return found
}

function signedAnnotChanges(
  values: ValueComparison,
  was: PdfDict,
  is: PdfDict,
  otherwise: Change,
  isTrue: (key: string) => boolean
): Change[] {
  const { old, now } = values
  // One with an appearance of its own is a drawing for some readers.
  const isWindow = isSubtype(old, was, 'Popup') && !was.has('AP')
  const mayCome = Object.entries(NEW_IN_ANNOTATION).filter(([key]) => !was.has(key) && isTrue(key))
  const rows = { ...(isWindow ? POPUP : COMMENT), ...Object.fromEntries(mayCome) }
  // One whose parent is a field shows the look that is named like the answer.
  const isLed =
    !isWindow &&
    FROM_PARENT.some(key => !values.isSame(old.inherited(was, key), now.inherited(is, key)))
  return [...entryChanges(values, was, is, rows, otherwise), ...(isLed ? [otherwise] : [])]
}

/** What readers may take from the parent of any annotation. */
const FROM_PARENT = ['V', 'DA']
