// The reverse of engine/layout/packing.ts.

import type { PackedSource, PageSource, Phrase, Word } from '../../../common/layout/source-types'
import { withPlainBullets } from '../../../common/list-markers'

export function unpack({ texts, looks, hrefs, tags, numbers, ...rest }: PackedSource): PageSource {
  const pieces = withPlainBullets(texts).split('\n')
  let [at, piece] = [0, 0]
  const next = () => numbers[at++]
  // Without lists to take apart, which a long document would make by the million.
  const word = (): Word => {
    const text = pieces[piece++]
    const from = at
    at += 10
    const space = numbers[from + 7]
    return {
      text,
      x: numbers[from],
      w: numbers[from + 1],
      advance: numbers[from + 2],
      base: numbers[from + 3],
      order: numbers[from + 4],
      look: looks[numbers[from + 5]],
      href: hrefs[numbers[from + 6]],
      spaced: space > 0,
      typed: space > 1,
      isFilled: space === 3,
      underlined: numbers[from + 8] === 1,
      tag: tags[numbers[from + 9]],
      // Words of one shape are read several times as fast.
      isStretched: false
    }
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
