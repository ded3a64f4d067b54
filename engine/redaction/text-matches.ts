// Runs search expressions off the page's thread: one that a user has written may never come back, and
// only a worker can be ended.
import { nearWords, type UnsureRange } from '../../common/near-words'
import { type PersonalKind, personalDataIn } from '../../common/personal-data'
import type { PdfEngine } from '../pdf-engine'

/** For each text, where the global expressions match: the start and end of each match that isn't empty. */
export function matchTexts(_engine: PdfEngine, texts: string[], expressions: RegExp[]) {
  return texts.map(text =>
    expressions
      .flatMap(expression => [...text.matchAll(expression)])
      .filter(match => match[0])
      .map((match): [start: number, end: number] => [match.index, match.index + match[0].length])
  )
}

/** For each text, where it has such information. */
export function matchPersonalData(_engine: PdfEngine, texts: string[], kinds: PersonalKind[]) {
  return texts.map(text => personalDataIn(text, kinds))
}

/** For each text, where it may have these words though recognition has read others. */
export function matchNearWords(
  _engine: PdfEngine,
  texts: { text: string; unsure: UnsureRange[] }[],
  typed: string[]
) {
  return texts.map(({ text, unsure }) => nearWords(text, unsure, typed))
}
