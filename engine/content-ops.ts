// The operations on a page's own content.
import type {
  AddImageSpec,
  AddPdfPageSpec,
  AddRectSpec,
  AddTextSpec,
  CharStyles,
  ImageInfo,
  ImagePixels,
  Matrix,
  McidItem,
  ObjectTag,
  OcrWord,
  OverlaySpec,
  PageObject,
  PathStyle,
  PlaceGlyphsSpec,
  TypesetResult,
  TypesetSpec
} from './content-types'
import type { EngineHost } from './host'
import type { OpTable } from './table'
import type { Rect } from './types'

type Host = EngineHost
const later = (): never => {
  throw new Error('The engine cannot do this yet.')
}

export const engineContentOps = {
  objects: (host: Host, id: string, page: number, withSegments = false): PageObject[] => later(),
  charStyles: (host: Host, id: string, page: number): CharStyles => later(),
  mcidsOf: (host: Host, id: string, page: number): McidItem[] => later(),
  tagObjects: (
    host: Host,
    id: string,
    page: number,
    tags: ObjectTag[],
    artifacts: number[]
  ): number => later(),
  untagObjects: (host: Host, id: string, page: number): number => later(),
  setObjectsActive: (host: Host, id: string, page: number, ks: number[], active: boolean): true =>
    later(),
  deleteObjects: (host: Host, id: string, page: number, ks: number[]): true => later(),
  transformObjects: (host: Host, id: string, page: number, ks: number[], matrix: Matrix): true =>
    later(),
  setObjectsAlpha: (host: Host, id: string, page: number, ks: number[], alpha: number): true =>
    later(),
  setObjectsColor: (
    host: Host,
    id: string,
    page: number,
    ks: number[],
    color: string,
    stroke = false
  ): true => later(),
  setPathStyle: (host: Host, id: string, page: number, ks: number[], style: PathStyle): true =>
    later(),
  arrangeObjects: (host: Host, id: string, page: number, ks: number[], how: string): number[] =>
    later(),
  duplicateObjects: (
    host: Host,
    id: string,
    source: number,
    ks: number[],
    target: number,
    dx: number,
    dy: number
  ): { made: number[]; skipped: number } => later(),
  textToOutlines: (host: Host, id: string, page: number, ks: number[]): number => later(),
  grayColors: (host: Host, id: string, page: number): number => later(),
  addText: (host: Host, id: string, page: number, spec: AddTextSpec): number => later(),
  typeset: (host: Host, id: string, page: number, spec: TypesetSpec): TypesetResult => later(),
  placeGlyphs: (host: Host, id: string, page: number, spec: PlaceGlyphsSpec): number => later(),
  measureText: (host: Host, id: string, font: string, size: number, text: string): number =>
    later(),
  removeArtifacts: (host: Host, id: string, pages: number[], subtypes: string[]): number => later(),
  artifactSpec: (host: Host, id: string, subtypes: string[]): string | null => later(),
  artifactKinds: (host: Host, id: string): string[] => later(),
  addImage: (host: Host, id: string, page: number, spec: AddImageSpec): true => later(),
  addRect: (host: Host, id: string, page: number, spec: AddRectSpec): true => later(),
  addPdfPage: (host: Host, id: string, page: number, spec: AddPdfPageSpec): true => later(),
  overlayPdf: (host: Host, id: string, pages: number[], spec: OverlaySpec): number => later(),
  replaceImage: (
    host: Host,
    id: string,
    page: number,
    k: number,
    bytes: Uint8Array | ArrayBuffer,
    mime: string
  ): true => later(),
  imagePixels: (host: Host, id: string, page: number, k: number): ImagePixels | null => later(),
  imageFile: (
    host: Host,
    id: string,
    page: number,
    k: number
  ): { jpeg: Uint8Array } | ImagePixels | null => later(),
  imageList: (host: Host, id: string): ImageInfo[] => later(),
  addOcrText: (host: Host, id: string, page: number, words: OcrWord[]): number => later(),
  replaceWord: (
    host: Host,
    id: string,
    page: number,
    rect: Rect,
    oldText: string,
    newText: string
  ): number => later(),
  dropHiddenText: (host: Host, id: string, page: number): number => later(),
  needsOcr: (host: Host, id: string, page: number): { chars: number; images: number } => later()
} satisfies OpTable
