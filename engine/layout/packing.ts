// A page's words in a form that is cheap to hand from worker to worker. As records, a long document's
// words cost the window more time on their way than reading them takes.
import type { Look, PackedSource, PageSource, TextTag } from '../../common/layout/source-types'

const [OF_PHRASE, OF_WORD] = [9, 10]

/** Where the value is in the list, which gets it if need be. Mostly it is the one that was found last. */
function placeIn<Value>(list: Value[], value: Value, last: number): number {
  if (last >= 0 && list[last] === value) return last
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
  let [look, href, tag] = [-1, -1, -1]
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
      look = placeIn(looks, word.look, look)
      href = placeIn(hrefs, word.href, href)
      tag = placeIn(tags, word.tag, tag)
      numbers[at++] = word.x
      numbers[at++] = word.w
      numbers[at++] = word.advance
      numbers[at++] = word.base
      numbers[at++] = word.order
      numbers[at++] = look
      numbers[at++] = href
      numbers[at++] = word.isFilled ? 3 : word.typed ? 2 : word.spaced ? 1 : 0
      numbers[at++] = word.underlined ? 1 : 0
      numbers[at++] = tag
    }
  }
  return { ...rest, texts: texts.join('\n'), looks, hrefs, tags, numbers }
}
