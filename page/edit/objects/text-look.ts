// Copying the look of one text onto others.
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import type { ContentBlock } from '../blocks/blocks'
import { STD_FAMS } from '../blocks/standard-fonts'
import { facesNow } from '../fonts/fonts'
import { matchPdfFont } from '../fonts/matching'
import { applyStyle } from '../text/formatting'
import type { TextStyle } from '../text/text-edit'

/**
 * One look for the whole module, so it can be pasted into another document than it came from.
 * Alignment is left out, so pasting passes none on.
 */
let copied: Omit<TextStyle, 'align'> | null = null

export const hasCopiedLook = (): boolean => !!copied

export function copyLook({ pdfFont, font, bold, italic, color, ...block }: ContentBlock): void {
  // The first that is found wins: a matching face, then a standard family whose name starts the
  // block's font name, then Helvetica.
  const family =
    matchPdfFont(facesNow(), pdfFont, '', bold, italic)?.family ??
    STD_FAMS.find(standard => font.startsWith(standard)) ??
    'Helvetica'
  // Rounded to tenths: 11.96 becomes 12.
  const size = Math.round(block.size * 10) / 10
  copied = { family, bold, italic, size, color }
  const look = [family, `${size} pt`, bold && 'bold', italic && 'italic'].filter(Boolean).join(', ')
  const next = 'Select other text, right-click and choose “Give it the copied look”.'
  app.toast(`Copied the look: ${look}. ${next}`, 'info', undefined, 6000)
}

export async function pasteLook(doc: Doc): Promise<void> {
  // Does nothing until a look has been copied.
  if (copied) await applyStyle(doc, copied)
}
