// The operations on open documents as such: opening and closing, saving, snapshots.

import type { FilePlace } from '../../common/file-place'
import { type DocumentState, documentState } from '../file/document-state'
import type { SaveOptions } from '../file/saving'
import { pageToPdf } from '../geometry'
import type { OpenDocument } from '../open-document'
import type { OpenDocuments } from '../open-documents'
import { atOnce, opens } from './table'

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
  ...opens({
    resume: (
      docs: OpenDocuments,
      id: string,
      state: DocumentState,
      parts: Map<number, Uint8Array>
    ) => docs.resume(id, state, parts),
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
    saveInParts: (doc: OpenDocument, options: SaveOptions) => doc.saveInParts(options),
    savedPart: (doc: OpenDocument, save: number, from: number, to: number) =>
      doc.saved.get(save)!.subarray(from, to).slice(),
    dropSaved: (doc: OpenDocument, save: number) => doc.saved.delete(save),
    hasSnapshot: (doc: OpenDocument, snap: number) => doc.snapshots.has(snap),
    checkNextObjects: (doc: OpenDocument) => doc.loaded.checkNext(),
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
