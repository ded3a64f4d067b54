// The record of a text that is being edited in place or added.
import type { Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import type { ContentBlock } from '../blocks/grouping'

export interface TextStyle {
  /** "=" for the fonts of the PDF, a standard family, or the family of an installed face. */
  family: string
  bold: boolean
  italic: boolean
  size: number
  color: string
  /** 0 left, 1 centred, 2 right, 3 justified. */
  align: number
}

export interface TextEdit extends TextStyle {
  doc: Doc
  page: number
  block: ContentBlock | null
  box: Rect
}
