// The operations that draw pages and read their text.

import { objectParts } from '../grouping/object-parts'
import { textParts } from '../grouping/text-parts'
import { pageSource, textWithAnswers } from '../layout/page-source'
import { hasContent, keepContent, unlessHeavy } from '../reading/heavy-pages'
import { pagesWithPictureWords } from '../reading/picture-words'
import { bitmap, encodePage, render, renderInto } from '../reading/rendering'
import { search } from '../reading/search'
import { extractText, packedPageText, pageText, webLinks } from '../reading/text-reading'
import { textTurns } from '../reading/text-turns'
import { fileTexts, searchTexts, textlessPages, unclearPages } from '../reading/unread-pages'
import { registerFont } from '../text/fonts'
import { apart, atOnce, inSteps, opens } from './table'

/**
 * Gives each reading operation the facts by which the page treats it. The four that draw are
 * wrapped in `unlessHeavy` and marked `draws` and `early`; `pageText` and `webLinks` are `early`
 * too, so they don't wait for the rest of a large file. `fileTexts` gets all open documents, and
 * `registerFont` only the engine. The groups are spread into one object, so a name listed twice
 * would keep just its last row, with that row's facts.
 */
export const engineReadingOps = {
  ...atOnce(
    { render: unlessHeavy(render), renderInto: unlessHeavy(renderInto) },
    'endsSoon',
    'draws',
    'early'
  ),
  ...inSteps(
    { bitmap: unlessHeavy(bitmap), encodePage: unlessHeavy(encodePage) },
    'endsSoon',
    'draws',
    'early'
  ),
  ...atOnce({ pageText, webLinks }, 'endsSoon', 'early'),
  ...atOnce(
    {
      extractText,
      objectParts,
      search,
      searchTexts,
      textlessPages,
      textParts,
      textWithAnswers,
      unclearPages
    },
    'endsSoon'
  ),
  ...atOnce({ pagesWithPictureWords }, 'endsSoon'),
  ...inSteps({ pageSource }, 'endsSoon'),
  ...atOnce({ hasContent, keepContent, packedPageText, textTurns }),
  ...apart({ registerFont }),
  ...opens({ fileTexts }, 'endsSoon')
}
