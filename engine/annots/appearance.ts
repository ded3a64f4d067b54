// How an annotation looks. A subtype's `Draw` says it for an upright page; the writer puts it into the
// file, with the page's turn, the annotation's opacity and its /Rect.

import type { EditedFile } from '../file/edited-file'
import type { PdfDict } from '../file/pdf-syntax'
import type { PdfEngine } from '../pdf-engine'
import type { Annot, EngineRect } from '../types'
import type { Quad } from './stored-geometry'

export interface Appearance {
  /** Where it shows, as records have it: all that `content` paints lies within. */
  rect: EngineRect
  /** Operators for an upright box of the rectangle's size, whose lower left corner is (0, 0). */
  content: string
  /** What `content` names: fonts, images. Their objects go into the file that `Draw` gets. */
  resources?: PdfDict
  /** A blend mode's name, such as "Multiply". */
  blend?: string
}

/** A record with what only its drawing needs. */
export interface DrawnAnnot extends Annot {
  /** The corners of the marked pieces of text, which needn't be upright as `segmentRects` are. */
  quads?: Quad[]
  /** What it calls its icon or its stamp: /Name. */
  iconName?: string
}

export type Draw = (annot: DrawnAnnot, file: EditedFile, engine: PdfEngine) => Appearance
