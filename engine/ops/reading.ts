// The operations that draw pages and read their text.

import { annotBitmaps, renderAnnots } from '../annots/annot-rendering'
import { pageSource, textWithAnswers } from '../layout/page-source'
import { bitmap, encodePage, render, renderInto } from '../reading/rendering'
import {
  extractText,
  fileTexts,
  packedPageText,
  pageText,
  search,
  textRange,
  textRects,
  webLinks
} from '../reading/text-reading'
import { textTurns } from '../reading/text-turns'
import { registerFont } from '../text/fonts'
import { apart, opens, reads } from './table'

export const engineReadingOps = {
  ...reads(
    { render, renderInto, renderAnnots, bitmap, annotBitmaps, encodePage },
    'endsSoon',
    'draws',
    'early'
  ),
  ...reads({ pageText, webLinks }, 'endsSoon', 'early'),
  ...reads({ extractText, search, textRects, textRange, pageSource, textWithAnswers }, 'endsSoon'),
  ...reads({ packedPageText, textTurns }),
  ...apart({ registerFont }),
  ...opens({ fileTexts }, 'endsSoon')
}
