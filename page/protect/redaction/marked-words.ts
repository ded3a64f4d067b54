// The texts that were redacted, as an expression that finds them elsewhere.
import { noteFault } from '../../../common/faults'
import { anySource, UNSPACED, withPlainForms } from '../../../common/words-pattern'
import type { Annot, PageText } from '../../../engine/types'
import { piecesOf } from '../../comments/records'
import type { Doc } from '../../core/document/doc'
import { box, hasBox, textOf } from '../../core/document/text-geometry'

/** What the mark of a whole page says in place of its text. */
export const WHOLE_PAGE = 'Whole page'

/** Texts that tell even from inside another word, such as a file name. */
const TELLING = new RegExp(`.{6}|${UNSPACED}{2}`, 'su')

/** Shorter texts, such as "a" or "12", stand everywhere and give nothing away. */
const SHORTEST_WORD = 3

const LETTER = `(?!${UNSPACED})\\p{L}`

/** Not between two digits: "ann1" mentions Ann, but "51234" doesn't mention 123. */
const NUMBER_EDGE = '(?!(?<=\\p{Nd})\\p{Nd})'

/** A global expression; none when the marks cover only areas. */
export function markedWords(marks: { annot: { contents?: string } }[]): RegExp | undefined {
  const marked = marks.map(({ annot }) => withPlainForms(annot.contents ?? '').trim())
  // What a line's end has broken may stand elsewhere in one piece.
  const whole = marked.map(text => text.replace(/\s*[\r\n]\s*/g, ''))
  const texts = [...new Set([...marked, ...whole])].filter(text => text !== WHOLE_PAGE)
  const short = anySource(texts.filter(text => !TELLING.test(text) && text.length >= SHORTEST_WORD))
  // One pair of boundaries for all: each takes milliseconds to compile, and marks come by the thousand.
  const source = [
    anySource(texts.filter(text => TELLING.test(text))),
    // "Quists" is a name in the genitive in German, Dutch and Swedish.
    short && `(?<!${LETTER})${NUMBER_EDGE}(?:${short})s?${NUMBER_EDGE}(?!${LETTER})`
  ].filter(Boolean)
  return source.length ? new RegExp(source.join('|'), 'giu') : undefined
}

/** A name or an address, of which other places may tell. Larger areas hold too many common words. */
const MOST_LINES = 4

/** Marks with their texts, also where somebody has drawn a box over a few words. Ask before they are applied. */
export async function withOwnTexts(
  doc: Doc,
  marks: { page: number; annot: Annot }[]
): Promise<{ annot: { contents?: string } }[]> {
  const all: { annot: { contents?: string } }[] = []
  for (const { page, annot } of marks) {
    const text = annot.contents ? null : await doc.text(page).catch(noteFault)
    const lines = text ? linesUnder(text, annot) : []
    if (lines.length > 0 && lines.length <= MOST_LINES)
      all.push(...lines.map(contents => ({ annot: { contents } })))
    else all.push({ annot })
  }
  return all
}

function linesUnder(text: PageText, annot: Annot): string[] {
  const pieces = piecesOf(annot)
  const isUnder = (i: number) => {
    const { x, y, w, h } = box(text, i)
    const [right, down] = [x + w / 2, y + h / 2]
    return pieces.some(
      area => right > area.x && right < area.x + area.w && down > area.y && down < area.y + area.h
    )
  }
  const lines: string[] = []
  for (let i = 0, start = -1; i <= text.n; i++) {
    const goesOn = i < text.n && (hasBox(text, i) ? isUnder(i) : text.chars[i] === ' ')
    if (goesOn && start < 0) start = i
    else if (!goesOn && start >= 0) {
      const line = textOf(text, start, i).trim()
      if (line) lines.push(line)
      start = -1
    }
  }
  return lines
}
