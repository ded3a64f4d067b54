// Puts a picture file on a page.
import type { Point } from '../../engine/types'
import type { Doc } from '../core/document/doc'

export async function dropImageAt(
  _doc: Doc,
  _page: number,
  _point: Point,
  _path: string
): Promise<void> {
  throw new Error('This version of Vellumora cannot put pictures on a page yet.')
}
