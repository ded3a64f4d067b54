// The tasks of the worker that looks for what must go. An expression that a user has written may never come back, and
// only a worker can be ended.

import type { TextPart } from '../../../common/text-parts'
import { joinedRanges } from '../../../common/text-readings'
import type { WordOptions } from '../../../common/words-pattern'
import type { SearchedTexts } from '../../../engine/redaction/searched-texts'
import type { PageText } from '../../../engine/types'
import type { OcrDoubt } from '../../convert/ocr/doubts'
import type { TextRange } from '../../core/document/text-geometry'
import { matchPageBreak } from './page-breaks'
import { matchPage, type PageMatches } from './page-matches'
import { type RedactList, type RedactSearch, searchOf } from './patterns'

let search: RedactSearch
/** The page before. */
let last: { page: number; text: PageText | null; parts: TextPart[] }

export const TASKS = {
  start(list: RedactList, options: WordOptions): void {
    search = searchOf(list, options)!
    last = { page: -1, text: null, parts: [] }
  },
  /** The pages come in their order. `before` is what has begun on the page before. */
  match(
    page: number,
    text: PageText | null,
    texts: SearchedTexts,
    doubts: OcrDoubt[]
  ): PageMatches & { before: TextRange[] } {
    const matches = matchPage(search, text, texts, doubts)
    const { before, after } =
      text && last.text && last.page === page - 1
        ? matchPageBreak(search, { ...last, text: last.text }, { text, parts: texts.parts })
        : { before: [], after: [] }
    last = { page, text, parts: texts.parts }
    return { ...matches, ranges: joinedRanges([...matches.ranges, ...after]), before }
  }
}

export type Tasks = typeof TASKS
