// The reverse of engine/layout/packing.ts.

import type { PackedSource, PageSource, Phrase, Word } from '../../../common/layout/source-types'
import { withPlainBullets } from '../../../common/list-markers'

export function unpack({ texts, looks, hrefs, tags, numbers, ...rest }: PackedSource): PageSource {
  const pieces = withPlainBullets(texts).split('\n')
  let [at, piece] = [0, 0]
  const next = () => numbers[at++]
  const word = (): Word => {
    const text = pieces[piece++]
    const [x, w, advance, base, order] = [next(), next(), next(), next(), next()]
    const [look, href, space] = [looks[next()], hrefs[next()], next()]
    const [spaced, typed, underlined] = [space > 0, space === 2, next() === 1]
    const tag = tags[next()]
    return { text, x, w, advance, base, order, look, href, spaced, typed, underlined, tag }
  }
  // Several times quicker than Array.from with a length.
  const words = (count: number) => {
    const list: Word[] = []
    while (list.length < count) list.push(word())
    return list
  }
  const phrases: Phrase[] = []
  while (at < numbers.length)
    phrases.push({
      x: next(),
      y: next(),
      w: next(),
      h: next(),
      size: next(),
      base: next(),
      angle: next(),
      vertical: next() === 1,
      words: words(next())
    })
  return { ...rest, phrases }
}
