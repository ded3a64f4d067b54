// A page's words in a form that is cheap to hand from worker to worker. As records, a long document's
// words cost the window more time on their way than reading them takes.
import type { PackedSource, PageSource } from './source-types'

export function pack({ phrases, ...rest }: PageSource): PackedSource {
  const words = phrases.flatMap(phrase => phrase.words)
  const looks = [...new Set(words.map(({ look }) => look))]
  const hrefs = [...new Set(words.map(({ href }) => href))]
  const numbers: number[] = []
  for (const { x, y, w, h, size, base, angle, vertical, words } of phrases) {
    numbers.push(x, y, w, h, size, base, angle, vertical ? 1 : 0, words.length)
    for (const { x, w, advance, base, order, look, href, spaced, underlined } of words)
      numbers.push(
        x,
        w,
        advance,
        base,
        order,
        looks.indexOf(look),
        hrefs.indexOf(href),
        +spaced,
        underlined ? 1 : 0
      )
  }
  const texts = words.map(({ text }) => text).join('\n')
  return { ...rest, texts, looks, hrefs, numbers: Float64Array.from(numbers) }
}
