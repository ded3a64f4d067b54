// How each subtype looks.

import {
  CARET,
  CIRCLE,
  FILE_ATTACHMENT,
  FREE_TEXT,
  HIGHLIGHT,
  INK,
  LINE,
  LINK,
  NOTE,
  POLYGON,
  POLYLINE,
  REDACTION,
  SOUND,
  SQUARE,
  SQUIGGLY,
  STAMP,
  STRIKEOUT,
  UNDERLINE
} from '../../../common/annot-subtypes'
import type { Draw } from '../appearance'
import { drawCaret, drawLink, drawNote, drawPaperClip, drawSpeaker } from './icons'
import { drawMarkup } from './markup'
import { drawBox, drawInk, drawLines, drawPolygon } from './shapes'
import { drawStamp } from './stamp'
import { drawTextBox } from './text-box'

export const LOOKS: Record<number, Draw | undefined> = {
  [NOTE]: drawNote,
  [LINK]: drawLink,
  [FREE_TEXT]: drawTextBox,
  [LINE]: drawLines,
  [SQUARE]: drawBox,
  [CIRCLE]: drawBox,
  [POLYGON]: drawPolygon,
  [POLYLINE]: drawLines,
  [HIGHLIGHT]: drawMarkup,
  [UNDERLINE]: drawMarkup,
  [SQUIGGLY]: drawMarkup,
  [STRIKEOUT]: drawMarkup,
  [CARET]: drawCaret,
  [INK]: drawInk,
  [FILE_ATTACHMENT]: drawPaperClip,
  [REDACTION]: drawMarkup
}

/** Of those that are only drawn when they came without an appearance stream. */
export const BARE_LOOKS: typeof LOOKS = { ...LOOKS, [STAMP]: drawStamp, [SOUND]: drawSpeaker }
