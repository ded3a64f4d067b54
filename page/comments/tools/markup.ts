// Text markup and redaction marks: the comments that cover pieces of lines.
import {
  HIGHLIGHT,
  REDACTION,
  SQUIGGLY,
  STRIKEOUT,
  UNDERLINE
} from '../../../common/annot-subtypes'
import type { Annot, Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { selRects, type TextPiece, textOf } from '../../core/document/text-geometry'
import { unionRects } from '../../core/util'
import { annotBase, MULTIPLY, type NewComment, props, segmentsOf } from '../records'

/** The subtype that each markup tool makes. */
export const MARKUP_SUBTYPES: Record<string, number> = {
  highlight: HIGHLIGHT,
  underline: UNDERLINE,
  strikeout: STRIKEOUT,
  squiggly: SQUIGGLY,
  redact: REDACTION
}

const LONGEST_QUOTE = 2000
const LONGEST_REDACTED_TEXT = 300
const REDACTION_RED = '#c00000'

/** A markup of the rectangles in the look of a tool; `quote` is the text that they cover. */
export function markupRecord(
  tool: string,
  subtype: number,
  rects: TextPiece[],
  quote = ''
): NewComment {
  const { color, opacity = 1, fill } = props(tool)
  const look: Partial<Annot> =
    subtype === REDACTION
      ? {
          color: REDACTION_RED,
          strokeColor: REDACTION_RED,
          overlayColor: fill ?? '#000000',
          opacity: 1,
          contents: quote.slice(0, LONGEST_REDACTED_TEXT),
          subject: 'Redact'
        }
      : {
          color,
          strokeColor: color,
          opacity,
          contents: '',
          ...(quote && { custom: { quote: quote.slice(0, LONGEST_QUOTE) } }),
          ...(subtype === HIGHLIGHT && { blendMode: MULTIPLY })
        }
  return annotBase(subtype, unionRects(rects), { ...segmentsOf(rects), ...look })
}

/** The box of a caret that points from below the line into the gap before or behind a piece of it. */
export function caretRect({ x, y, w, h, corners }: TextPiece, isBehind: boolean): Rect {
  const side = x + (isBehind ? w : 0)
  const [top, foot] = corners
    ? [corners[isBehind ? 1 : 0]!, corners[isBehind ? 2 : 3]!]
    : [
        { x: side, y },
        { x: side, y: y + h }
      ]
  const height = Math.hypot(foot.x - top.x, foot.y - top.y)
  const size = Math.max(6, 0.6 * height)
  const middle = (from: number, to: number) => to + ((to - from) / height) * 0.2 * size
  return {
    x: middle(top.x, foot.x) - size / 2,
    y: middle(top.y, foot.y) - size / 2,
    w: size,
    h: size
  }
}

export function addMarkup(
  doc: Doc,
  page: number,
  tool: string,
  subtype: number,
  rects: TextPiece[],
  quote = ''
): Promise<Annot> {
  return doc.addAnnot(page, markupRecord(tool, subtype, rects, quote), null, `Add ${tool}`)
}

/** Marks the text selected within one page with a markup tool; null when there is none. */
export async function markSelection(doc: Doc, tool: string): Promise<Annot | null> {
  const { sel } = doc
  if (sel?.kind !== 'text' || (sel.page2 ?? sel.page) !== sel.page) return null
  const text = doc.cachedText(sel.page)
  const rects = text ? selRects(text, sel.start, sel.end) : []
  if (!text || !rects.length) return null
  doc.sel = null
  doc.touch()
  const quote = textOf(text, sel.start, sel.end)
  const subtype = MARKUP_SUBTYPES[tool]!
  const marked =
    subtype === REDACTION ? await doc.engine.call('withinLines', doc.id, sel.page, rects) : rects
  return addMarkup(doc, sel.page, tool, subtype, marked, quote)
}
