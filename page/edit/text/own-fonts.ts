// Reads a block for the editor, which shows it in the PDF's own fonts.
import { noteFault } from '../../../common/faults'
import type { ScreenText } from '../../../engine/editing/editing-types'
import type { Point } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import type { ContentBlock } from '../blocks/blocks'
import { mergeRuns, type RichRun } from './rich-runs'
import { sourceOf } from './set-text'
import type { OwnFonts } from './text-edit'

/** Fails when the block can't be changed faithfully. */
export async function readForEditor(
  doc: Doc,
  page: number,
  block: ContentBlock,
  point?: Point
): Promise<{
  runs: RichRun[]
  breaks: number[]
  align: number
  caret?: number
  ownFonts?: OwnFonts
}> {
  const source = await sourceOf(doc, page, block)
  const text = await doc.engine.call('screenText', doc.id, page, source, point)
  return {
    runs: mergeRuns(text.runs),
    breaks: text.breaks,
    align: text.align,
    caret: text.caret,
    ownFonts: await loadFonts(text)
  }
}

let shown: FontFace[] = []
let count = 0

/** Loads the fonts in place of those of the last block. */
async function loadFonts({ fonts, tracking }: ScreenText): Promise<OwnFonts | undefined> {
  const family = `page-text-${++count}`
  try {
    const faces = fonts.map(({ bold, italic, data }) => {
      const look = { weight: bold ? 'bold' : 'normal', style: italic ? 'italic' : 'normal' }
      return new FontFace(family, data as Uint8Array<ArrayBuffer>, look)
    })
    await Promise.all(faces.map(face => face.load()))
    for (const face of shown) document.fonts.delete(face)
    for (const face of faces) document.fonts.add(face)
    shown = faces
    return faces.length ? { family, tracking } : undefined
  } catch (failure) {
    noteFault(failure)
    // A similar font of this computer does as well.
    return undefined
  }
}
