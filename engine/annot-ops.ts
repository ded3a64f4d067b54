// The operations on annotations.
import type { EngineHost } from './host'
import type { OpTable } from './table'
import type { Annot, EngineRect, StampSource } from './types'

export interface FileAttachmentSpec {
  id: string
  rect: EngineRect
  author?: string
  contents?: string
  /** The file's name. */
  name: string
  color?: string
  data: Uint8Array
}

const later = (): never => {
  throw new Error('The engine cannot do this yet.')
}

export const engineAnnotOps = {
  annots: (host: EngineHost, id: string, page: number): Annot[] => later(),
  allComments: (host: EngineHost, id: string): Annot[] => later(),
  createAnnot: (
    host: EngineHost,
    id: string,
    page: number,
    annot: Omit<Annot, 'id' | 'pageIndex'> & { id?: string },
    source?: StampSource | null
  ): string => later(),
  updateAnnot: (host: EngineHost, id: string, page: number, annot: Annot): true => later(),
  removeAnnot: (host: EngineHost, id: string, page: number, annot: { id: string }): boolean =>
    later(),
  removeAnnots: (host: EngineHost, id: string, page: number, annots: { id: string }[]): true =>
    later(),
  flattenAnnots: (host: EngineHost, id: string, page: number, annots: { id: string }[]): true =>
    later(),
  flattenPage: (host: EngineHost, id: string, page: number, forPrinting = false): number => later(),
  createFileAttachment: (
    host: EngineHost,
    id: string,
    page: number,
    spec: FileAttachmentSpec
  ): true => later(),
  fileAttachmentData: (
    host: EngineHost,
    id: string,
    page: number,
    annot: string
  ): { name: string; data: Uint8Array } | null => later(),
  setAppearanceFromPdf: (
    host: EngineHost,
    id: string,
    page: number,
    annot: string,
    pdf: Uint8Array | ArrayBuffer
  ): boolean => later(),
  setAnnotFlags: (
    host: EngineHost,
    id: string,
    page: number,
    annot: string,
    flags: number
  ): boolean => later(),
  setAnnotString: (
    host: EngineHost,
    id: string,
    page: number,
    annot: string,
    key: string,
    text: string
  ): boolean => later(),
  getAnnotString: (
    host: EngineHost,
    id: string,
    page: number,
    annot: string,
    key: string
  ): string => later()
} satisfies OpTable
