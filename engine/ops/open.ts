// The operations on open documents as such: opening and closing, saving, snapshots.

import type { FilePlace } from '../../common/file-place'
import { type DocumentState, documentState } from '../file/document-state'
import { FileVersion } from '../file/file-version'
import { type SaveOptions, savedFile } from '../file/saving'
import { pageToPdf } from '../geometry'
import type { OpenDocument } from '../open-document'
import type { OpenDocuments } from '../open-documents'
import type { PdfEngine } from '../pdf-engine'
import { apart, atOnce, opens } from './table'

/**
 * Builds the table rows for whole documents, and the helper that builds a row decides what the
 * operation receives first. Rows from `opens` get all open documents, those from `apart` only the
 * engine, and those from `atOnce` one document that the worker has looked up by id, after calling
 * its `beginAnew`. Large files travel in pieces through the engine's `largeArrays`, which the
 * `apart` rows reach by number, with no document id.
 */
type Bytes = Uint8Array | ArrayBuffer

export const engineOpenOps = {
  ...opens(
    {
      open: (
        docs: OpenDocuments,
        id: string,
        file: Bytes | FilePlace,
        password?: string,
        first?: number
      ) => docs.open(id, file, password, first)
    },
    'endsSoon',
    'keepsFile',
    'early'
  ),
  ...opens({ takeMore: (docs: OpenDocuments, id: string) => docs.get(id).takeMore() }, 'early'),
  ...apart(
    {
      takePart: (
        { largeArrays }: PdfEngine,
        number: number,
        size: number,
        from: number,
        part: Uint8Array
      ) => largeArrays.take(number, size, from, part),
      fetchMore: ({ largeArrays, sourceAt }: PdfEngine, number: number, place: FilePlace) =>
        largeArrays.fetchMore(number, place, sourceAt(place.address)),
      // Reads back pieces of what `saveInParts` has kept. It takes a number and no document id, so
      // it still works once the document is closed.
      keptPart: ({ largeArrays }: PdfEngine, number: number, from: number, to: number) =>
        largeArrays.part(number, from, to),
      dropKept: ({ largeArrays }: PdfEngine, number: number) => largeArrays.drop(number)
    },
    'early'
  ),
  ...opens({
    resume: (
      docs: OpenDocuments,
      id: string,
      state: DocumentState,
      parts: Map<number, Uint8Array>
    ) => docs.resume(id, state, parts),
    // As an `opens` row this gets the id itself. An `atOnce` row would look the document up and
    // call `beginAnew` on it first.
    close: (docs: OpenDocuments, id: string) => docs.close(id),
    copy: (docs: OpenDocuments, from: string, id: string) => docs.copy(from, id),
    dropSnapshot: (docs: OpenDocuments, id: string, snap: number) => docs.dropSnapshot(id, snap)
  }),
  ...atOnce(
    {
      info: (doc: OpenDocument) => doc.info(),
      readNextPages: (doc: OpenDocument) => doc.readNextPages()
    },
    'endsSoon'
  ),
  ...atOnce({
    documentState,
    save: (doc: OpenDocument, options?: SaveOptions) => doc.save(options),
    /** The file as it is now waits until it has been taken part by part, also when the document is closed. */
    saveInParts: (doc: OpenDocument, options: SaveOptions) =>
      doc.engine.largeArrays.keep(FileVersion.of(savedFile(doc, options))),
    hasSnapshot: (doc: OpenDocument, snap: number) => doc.snapshots.has(snap),
    checkNextObjects: (doc: OpenDocument) => doc.loaded.checkNext(),
    // The first argument also goes to `beginAnew`: for the arguments 3, 10, 20 the worker calls
    // `beginAnew(3)`, then `pageToPdf(doc.geo(3), 10, 20)`. Reordering the parameters would change
    // both.
    toPdf: (doc: OpenDocument, page: number, x: number, y: number) =>
      pageToPdf(doc.geo(page), x, y),
    dropNext: (doc: OpenDocument) => doc.dropNext(),
    snapshot: (doc: OpenDocument) => doc.snapshot(),
    restore: (doc: OpenDocument, snap: number) => doc.restore(snap),
    goOn: (doc: OpenDocument) => doc.goOn()
  }),
  ...atOnce(
    {
      openNext: (doc: OpenDocument, bytes: Bytes, password?: string) =>
        doc.openNext(bytes, password),
      replace: (doc: OpenDocument, bytes: Bytes, password?: string) => doc.replace(bytes, password)
    },
    'keepsFile'
  )
}
