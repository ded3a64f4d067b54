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
  // Most words have what the one before them has.
  let [look, href, tag]: [Look?, string?, TextTag?] = []
  let [lookAt, hrefAt, tagAt] = [-1, -1, -1]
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
      if (lookAt < 0 || word.look !== look) lookAt = placeIn(looks, (look = word.look))
      if (hrefAt < 0 || word.href !== href) hrefAt = placeIn(hrefs, (href = word.href))
      if (tagAt < 0 || word.tag !== tag) tagAt = placeIn(tags, (tag = word.tag))
      numbers[at++] = word.x
      numbers[at++] = word.w
      numbers[at++] = word.advance
      numbers[at++] = word.base
      numbers[at++] = word.order
      numbers[at++] = lookAt
      numbers[at++] = hrefAt
      numbers[at++] = word.typed ? 2 : word.spaced ? 1 : 0
      numbers[at++] = word.underlined ? 1 : 0
      numbers[at++] = tagAt
    }
  }
  return { ...rest, texts: texts.join('\n'), looks, hrefs, tags, numbers }
}
