// A document's bookmarks while its pane shows them: read from the engine, changed here at once, and written
// behind as undo steps.
import type { BookmarkNode } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { cancelled, sentenceOf } from '../../core/errors'
import { findAgain, shownRows } from './bookmark-tree'

export class Outline {
  /** Null until they are read; no change is made before. */
  tree: BookmarkNode[] | null = null
  /** Why they can't be read. */
  failure = ''
  /** The unfolded ones. */
  open = new Set<BookmarkNode>()
  selected: BookmarkNode | null = null
  scrollTop = 0
  redraw: () => void = () => {}
  #saving = 0
  #read: unknown

  constructor(private readonly doc: Doc) {}

  get rows() {
    return shownRows(this.tree ?? [], this.open)
  }

  /** Another one after every change of the document. */
  get #state(): unknown {
    return this.doc.undoStack.at(-1) ?? this.doc.engine
  }

  /** Reads the bookmarks again if the document has changed since. */
  async refresh(): Promise<void> {
    const { doc } = this
    const state = this.#state
    // What is being written is newer than what the document has.
    if (this.#saving || this.#read === state) return
    this.#read = state
    try {
      // An undo that is under way has left its step, but not yet changed the document.
      const tree = await doc.inTurn(() => doc.engine.call('bookmarks', doc.id))
      if (this.#saving || this.#read !== state) return
      const before = this.tree ?? []
      this.open = findAgain(before, tree, this.open)
      const [selected = null] = findAgain(before, tree, new Set([this.selected!]))
      this.selected = selected
      this.tree = tree
      this.failure = ''
    } catch (failure) {
      this.tree = null
      this.failure = sentenceOf(failure)
    }
    this.redraw()
  }

  /** Changes the tree in place and writes it. The next click already meets the changed one. */
  async change(label: string, edit: (tree: BookmarkNode[]) => unknown): Promise<boolean> {
    try {
      return await this.#write(label, edit)
    } catch (failure) {
      app.error(failure)
      this.#read = undefined
      await this.refresh()
      return false
    }
  }

  async #write(label: string, edit: (tree: BookmarkNode[]) => unknown): Promise<boolean> {
    const { doc, tree } = this
    if (!tree || edit(tree) === false) return false
    const wanted = structuredClone(tree)
    this.#saving++
    this.redraw()
    try {
      const write = () => doc.engine.call('setBookmarks', doc.id, wanted)
      await doc.change(label, write, [], 'assemble')
    } finally {
      this.#saving--
    }
    // The document has this very tree now.
    this.#read = this.#state
    return true
  }

  /** In the document, or in a copy of it, which nobody sees. */
  async rename(node: BookmarkNode, title: string, into: Doc): Promise<void> {
    const { title: before } = node
    if (into !== this.doc) {
      node.title = title
      const wanted = structuredClone(this.tree!)
      node.title = before
      await into.engine.call('setBookmarks', into.id, wanted)
      return
    }
    try {
      const isWritten = await this.#write('Rename bookmark', () => void (node.title = title))
      if (!isWritten) throw cancelled()
    } catch (failure) {
      node.title = before
      throw failure
    }
  }
}

const outlines = new WeakMap<Doc, Outline>()

export function outlineOf(doc: Doc): Outline {
  const outline = outlines.get(doc) ?? new Outline(doc)
  outlines.set(doc, outline)
  return outline
}
