// Notes, carets, paper clips and the frames of links.

import { BORDER } from '../../../common/annot-subtypes'
import { operands } from '../../../common/operands'
import type { Annot } from '../../types'
import type { Appearance } from '../appearance'
import { isVisible, paintOf, setColor } from './drawing'

/** How far a note's tip hangs below its bubble. */
const TIP = 4
const NOTE_YELLOW = '#ffff00'
export const CLIP_COLOR = '#2f6fb3'
const LINK_BLUE = '#0000ff'
const UNDERLINE_STYLE = 5

/** A speech bubble with three lines of text. */
export function drawNote({ rect, strokeColor, color }: Annot): Appearance {
  const { width, height } = rect.size
  const [left, right, bottom, top] = [0.5, width - 0.5, TIP + 0.5, height - 0.5]
  const bubble = [
    [left, bottom],
    [left, top],
    [right, top],
    [right, bottom],
    [left + 2 * TIP, bottom],
    [left + 1.5 * TIP, 0.5],
    [left + TIP, bottom]
  ]
  // Filled, not stroked: PDFium draws no stroke thinner than a pixel, so small page pictures would show black notes.
  const lines = [1, 2, 3].map(line => {
    const y = top - (line * (top - bottom)) / 4
    return `${operands(left + 2, y - 0.5, right - left - 4, 1)} re`
  })
  const path = bubble.map((point, i) => `${operands(...point)} ${i ? 'l' : 'm'}`)
  const setup = `${setColor(strokeColor ?? color ?? NOTE_YELLOW, 'rg')} 0 G 1 w`
  return { rect, content: [setup, ...path, 'b 0 g', ...lines, 'f'].join('\n') }
}

export function drawCaret({ rect, strokeColor = '#000000' }: Annot): Appearance {
  const { width, height } = rect.size
  const at = (...points: number[]) =>
    operands(...points.map((part, i) => part * (i % 2 ? height : width)))
  const content = [
    `${setColor(strokeColor, 'RG')} ${setColor(strokeColor, 'rg')} 0.5 w`,
    `${at(0, 0)} m`,
    `${at(0.27, 0, 0.5, 0.44, 0.5, 1)} c`,
    `${at(0.5, 0.44, 0.73, 0, 1, 0)} c`,
    'b'
  ]
  return { rect, content: content.join('\n') }
}

export function drawPaperClip({ rect, color = CLIP_COLOR }: Annot): Appearance {
  const { width, height } = rect.size
  const at = (...points: number[]) =>
    operands(...points.map((part, i) => part * (i % 2 ? height : width)))
  const content = [
    `${setColor(color, 'RG')} 1.4 w 1 J 1 j`,
    `${at(0.62, 0.3)} m ${at(0.62, 0.78)} l`,
    `${at(0.62, 0.92, 0.38, 0.92, 0.38, 0.78)} c`,
    `${at(0.38, 0.22)} l`,
    `${at(0.38, 0.06, 0.72, 0.06, 0.72, 0.22)} c`,
    `${at(0.72, 0.7)} l S`
  ]
  return { rect, content: content.join('\n') }
}

/** A loudspeaker with two waves. */
export function drawSpeaker({ rect, color = CLIP_COLOR }: Annot): Appearance {
  const { width, height } = rect.size
  const at = (...points: number[]) =>
    operands(...points.map((part, i) => part * (i % 2 ? height : width)))
  const content = [
    `${setColor(color, 'RG')} ${setColor(color, 'rg')} 1.4 w 1 J`,
    `${at(0.1, 0.35)} m ${at(0.28, 0.35)} l ${at(0.5, 0.15)} l ${at(0.5, 0.85)} l`,
    `${at(0.28, 0.65)} l ${at(0.1, 0.65)} l f`,
    `${at(0.62, 0.35)} m ${at(0.72, 0.45, 0.72, 0.55, 0.62, 0.65)} c S`,
    `${at(0.76, 0.22)} m ${at(0.94, 0.4, 0.94, 0.6, 0.76, 0.78)} c S`
  ]
  return { rect, content: content.join('\n') }
}

export function drawLink(annot: Annot): Appearance {
  const { rect, strokeStyle, strokeColor = LINK_BLUE } = annot
  const { width, setup } = paintOf({ ...annot, color: undefined, strokeColor })
  if (!width || !isVisible(strokeColor)) return { rect, content: '' }
  const half = width / 2
  const [right, top] = [rect.size.width - half, rect.size.height - half]
  const path =
    strokeStyle === UNDERLINE_STYLE
      ? `${operands(half, half)} m ${operands(right, half)} l S`
      : `${operands(half, half, right - half, top - half)} re S`
  const dashes =
    strokeStyle === BORDER.DASHED && !annot.strokeDashArray ? `[${operands(3)}] 0 d` : ''
  return { rect, content: [setup, dashes, path].join('\n') }
}
