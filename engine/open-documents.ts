// The documents that are open in one engine, by the ids that a page gives them.
import type { FilePlace } from '../common/file-place'
import { ArrivingFile } from './file/arriving-file'
import { type DocumentState, fromState, noteOpened } from './file/document-state'
import { type OpenedFile, openFile, openOrRepair } from './file/file-opening'
import type { FileVersion } from './file/file-version'
import { OpenDocument } from './open-document'
import type { PdfEngine } from './pdf-engine'
import type { DocInfo } from './types'

export class OpenDocuments {
  private readonly all = new Map<string, OpenDocument>()
  /** The ids of copies, whose files lie in the memory of others. */
  private readonly copies = new Set<string>()

  constructor(readonly engine: PdfEngine) {}

  get(id: string): OpenDocument {
    const doc = this.all.get(id)
    if (!doc) throw new Error('This document is not open.')
    return doc
  }

  /** The answer tells of `firstPages` at most; the others are read when something needs them. */
  open(
    id: string,
    file: Uint8Array | ArrayBuffer | FilePlace,
    password = '',
    firstPages = Number.POSITIVE_INFINITY
  ): DocInfo {
    const { engine } = this
    const content =
      'address' in file ? new ArrivingFile(file.size, engine.sourceAt(file.address)) : file
    noteOpened(content instanceof ArrivingFile ? content.bytes : (content as Uint8Array))
    const opened = openOrRepair(engine, content, password, firstPages)
    const lacksPages = opened.read.pages.length < Math.min(opened.count, firstPages)
    try {
      return this.add(id, opened).info(lacksPages)
    } catch (error) {
      this.close(id)
      throw error
    }
  }

  /** Goes on with a document that was open in an engine which has ended. */
  resume(id: string, state: DocumentState, parts: Map<number, Uint8Array>): DocInfo {
    const { now, snapshots } = fromState(state, parts)
    const { file, password, origin } = now
    const doc = this.add(id, { ...openFile(this.engine, file, password), origin })
    doc.snapshots.takeOver(snapshots)
    doc.size = state.size
    return doc.info()
  }

  /** Opens a file whose pages are only to be read. The answer is their number. */
  openPages(id: string, bytes: Uint8Array): number {
    return this.add(id, openOrRepair(this.engine, bytes, '', 1)).pages.length
  }

  /** What changes in the copy leaves the document as it is. */
  copy(from: string, id: string): void {
    this.add(id, this.get(from).asOpened())
    this.copies.add(id)
  }

  private add(id: string, opened: OpenedFile): OpenDocument {
    this.close(id)
    const doc = new OpenDocument(this.engine, id, opened)
    this.all.set(id, doc)
    return doc
  }

  close(id: string): void {
    this.all.get(id)?.dropNext()
    this.all.get(id)?.close()
    this.all.delete(id)
    this.copies.delete(id)
  }

  /** A document that has closed meanwhile has none. */
  dropSnapshot(id: string, snap: number): void {
    this.all.get(id)?.snapshots.drop(snap)
  }

  /** The versions of a document's file that are kept for it alone. */
  filesOf(id: string): FileVersion[] {
    return (!this.copies.has(id) && this.all.get(id)?.files) || []
  }

  closeAll(): void {
    for (const id of this.all.keys()) this.close(id)
  }
}
