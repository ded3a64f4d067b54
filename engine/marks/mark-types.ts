// What a page asks for when it puts headers, page numbers, watermarks or backgrounds on many pages.
import type { ArtifactMark, TextFonts } from '../content/content-types'
import type { Rect } from '../types'

export interface MarkLine {
  text: string
  /** A point of the baseline. */
  x: number
  y: number
  /** Which part of the line's width lies before that point: 0, 0.5 or 1. */
  align: number
}

/** One artifact: lines of text, or a rectangle that the picture fills, else the colour. */
export type MarkItem = { mark: ArtifactMark } & (
  | { lines: MarkLine[]; size: number }
  | { rect: Rect }
)

/** A PNG or JPEG file, or a page of a PDF. */
export interface MarkPicture {
  data: Uint8Array
  mime: string
  page?: number
  password?: string
}

export interface PageMarks extends TextFonts {
  /** Pages of the same geometry that are given the very same list share one content stream. */
  pages: Map<number, MarkItem[]>
  font: string
  color: string
  picture?: MarkPicture
  opacity?: number
  /** Degrees, counter-clockwise: text turns about its point, a picture about its centre. */
  angle?: number
  behind?: boolean
}
