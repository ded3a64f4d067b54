// Writing the document outline (ISO 32000-1, 12.3.3). Existing outline items keep their style and their
// destination or action, even one that this program can't write itself.

import { ACTION } from '../../common/actions'
import { changeCatalog, editDocument } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import {
  decimal,
  hexString,
  type PdfDict,
  type PdfValue,
  Ref,
  textString,
  toText
} from '../file/pdf-syntax'

import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import type { BookmarkNode, Destination, LinkTarget } from '../types'
import { bookmarks, outlineItems, outlineOf } from './bookmarks'

/** A bookmark that the document has, and its object. */
interface Present {
  node: BookmarkNode
  ref: Ref
}

/** Puts this tree in the place of all bookmarks. */
export function setBookmarks(doc: OpenDocument, tree: BookmarkNode[]): true {
  const nodes = inOrder(bookmarks(doc))
  const pages = pageNumbers(doc)
  const write = (file: EditedFile) => {
    const refs = outlineItems(file)
    const present =
      refs.length === nodes.length ? refs.map((ref, i) => ({ node: nodes[i], ref })) : []
    const writer = new BookmarkWriter(file, pages, pairUp(inOrder(tree), present))
    writer.writeAll(tree)
    for (const { num } of refs) if (!writer.used.has(num)) file.set(num, 'null')
  }
  editDocument(doc, write, true)
  return true
}

function inOrder(nodes: BookmarkNode[] = []): BookmarkNode[] {
  return nodes.flatMap(node => [node, ...inOrder(node.children)])
}

/** Finds which of the present bookmarks is which: one that has changed has the same title or target. */
function pairUp(nodes: BookmarkNode[], present: Present[]): Map<BookmarkNode, Present> {
  const pairs = new Map<BookmarkNode, Present>()
  const left = new Set(present)
  const sameness: ((node: BookmarkNode) => string | undefined)[] = [
    ({ title, target }) => JSON.stringify([title, target]),
    ({ target }) => JSON.stringify(target),
    ({ title }) => title
  ]
  for (const keyOf of sameness) {
    const free = new Map<string | undefined, Present[]>()
    for (const one of left) {
      const key = keyOf(one.node)
      const same = free.get(key)
      if (same) same.push(one)
      else free.set(key, [one])
    }
    for (const node of nodes) {
      const key = keyOf(node)
      const pair = pairs.has(node) || key === undefined ? undefined : free.get(key)?.shift()
      if (!pair) continue
      pairs.set(node, pair)
      left.delete(pair)
    }
  }
  // A heading that leads nowhere is known by its place when it gets another title.
  if (nodes.length === present.length)
    for (const [i, node] of nodes.entries())
      if (!pairs.has(node) && left.has(present[i]) && !node.target && !present[i].node.target)
        pairs.set(node, present[i])
  return pairs
}

/** The entries that are written anew; a bookmark keeps all others, such as its colour and its structure element. */
const LINKS = ['Parent', 'Prev', 'Next', 'First', 'Last', 'Count']
const TARGET = ['A', 'Dest']

class BookmarkWriter {
  readonly used = new Set<number>()

  constructor(
    private readonly file: EditedFile,
    private readonly pages: number[],
    private readonly pairs: Map<BookmarkNode, Present>
  ) {}

  writeAll(tree: BookmarkNode[]): void {
    const { file } = this
    const present = outlineOf(file)
    if (!tree.length) {
      if (present) changeCatalog(file, [], catalog => catalog.delete('Outlines'))
      return
    }
    const outline = present instanceof Ref ? present : file.add('null')
    const { entries, count } = this.write(tree, outline)
    file.set(outline.num, entries.set('Type', '/Outlines').set('Count', String(count)))
    changeCatalog(file, [], catalog => catalog.set('Outlines', outline))
  }

  /** Writes bookmarks of one parent; answers its entries for them, and how many show when it is open. */
  private write(nodes: BookmarkNode[], parent: Ref): { entries: PdfDict; count: number } {
    const { file, pairs } = this
    const refs = nodes.map(node => pairs.get(node)?.ref ?? file.add('null'))
    let shown = nodes.length
    nodes.forEach((node, i) => {
      const { num } = refs[i]
      this.used.add(num)
      const dict = this.entriesOf(node).set('Parent', parent)
      if (i) dict.set('Prev', refs[i - 1])
      if (i + 1 < refs.length) dict.set('Next', refs[i + 1])
      if (node.children?.length) {
        const isClosed = Number(file.resolve(file.dict(refs[i]).get('Count'))) < 0
        const { entries, count } = this.write(node.children, refs[i])
        for (const [key, value] of entries) dict.set(key, value)
        dict.set('Count', String(isClosed ? -count : count))
        if (!isClosed) shown += count
      }
      file.set(num, dict)
    })
    const entries: PdfDict = new Map()
    if (refs.length) entries.set('First', refs[0]).set('Last', refs[refs.length - 1])
    return { entries, count: shown }
  }

  private entriesOf(node: BookmarkNode): PdfDict {
    const { file } = this
    const pair = this.pairs.get(node)
    const old = pair ? file.dict(pair.ref) : new Map<string, PdfValue>()
    const isSame = pair && JSON.stringify(pair.node.target) === JSON.stringify(node.target)
    const dict: PdfDict = new Map(old)
    for (const key of isSame ? LINKS : [...LINKS, ...TARGET]) dict.delete(key)
    const isNamed = pair?.node.title === node.title && old.has('Title')
    dict.set('Title', isNamed ? old.get('Title')! : textString(node.title ?? ''))
    if (isSame || !node.target) return dict
    const [key, value] = this.targetOf(node.target)
    return dict.set(key, value)
  }

  private targetOf(target: LinkTarget): [string, PdfValue] {
    if (target.type === 'destination') return ['Dest', this.destinationArray(target.destination)]
    const { action } = target
    if (action.type === ACTION.web)
      return [
        'A',
        dictionary({
          S: '/URI',
          URI: hexString(toText(new TextEncoder().encode(action.uri)))
        })
      ]
    if (action.type === ACTION.launch)
      return ['A', dictionary({ S: '/Launch', F: this.fileAt(action.path) })]
    throw refusal()
  }

  /** A path that isn't ASCII needs a file specification dictionary with /UF. */
  private fileAt(path: string): PdfValue {
    const name = textString(path)
    return /^[ -~]*$/.test(path) ? name : dictionary({ Type: '/Filespec', F: name, UF: name })
  }

  private destinationArray({ pageIndex, zoom: { mode, params }, view }: Destination): PdfValue {
    const num = this.pages[pageIndex]
    const name = VIEWS[mode]
    if (num === undefined || !name) throw refusal()
    const { x = 0, y = 0, zoom = 0 } = params ?? {}
    const [kind, count] = name
    const numbers =
      mode === 1 ? [x, y, zoom] : Array.from({ length: count }, (_, i) => view?.[i] ?? 0)
    return [new Ref(num, this.file.object(num)?.gen), kind, ...numbers.map(decimal)]
  }
}

/** By PDFium's numbers: the destination's fit type and its count of parameters. */
const VIEWS: Record<number, [string, number] | undefined> = {
  1: ['/XYZ', 3],
  2: ['/Fit', 0],
  3: ['/FitH', 1],
  4: ['/FitV', 1],
  5: ['/FitR', 4]
}

const refusal = () => new Error('Vellumora could not write the bookmarks.')
