// A page's words in a form that is cheap to hand from worker to worker. As records, a long document's
// words cost the window more time on their way than reading them takes.
import type { Look, PackedSource, PageSource, TextTag } from '../../common/layout/source-types'

const [OF_PHRASE, OF_WORD] = [9, 10]

/** Where the value is in the list, which gets it if need be. */
function placeIn<Value>(list: Value[], value: Value): number {
  const at = list.lastIndexOf(value)
  return at < 0 ? list.push(value) - 1 : at
}

export function pack({ phrases, ...rest }: PageSource): PackedSource {
  const count = phrases.reduce((sum, { words }) => sum + words.length, 0)
  const numbers = new Float64Array(OF_PHRASE * phrases.length + OF_WORD * count)
  const texts: string[] = []
  const looks: Look[] = []
  const hrefs: (string | undefined)[] = []
  const tags: (TextTag | undefined)[] = []
  let at = 0
  for (const phrase of phrases) {
    const { words } = phrase
    numbers[at++] = phrase.x
    numbers[at++] = phrase.y
    numbers[at++] = phrase.w
    numbers[at++] = phrase.h
    numbers[at++] = phrase.size
    numbers[at++] = phrase.base
    numbers[at++] = phrase.angle
    numbers[at++] = phrase.vertical ? 1 : 0
    numbers[at++] = words.length
    for (const word of words) {
      texts.push(word.text)
      numbers[at++] = word.x
      numbers[at++] = word.w
      numbers[at++] = word.advance
      numbers[at++] = word.base
      numbers[at++] = word.order
      numbers[at++] = placeIn(looks, word.look)
      numbers[at++] = placeIn(hrefs, word.href)
      numbers[at++] = word.typed ? 2 : word.spaced ? 1 : 0
      numbers[at++] = word.underlined ? 1 : 0
      numbers[at++] = placeIn(tags, word.tag)
    }
  }
  return { ...rest, texts: texts.join('\n'), looks, hrefs, tags, numbers }
}
