import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isText, type PageModel } from '../../../common/layout/model'
import type { PageSource } from '../../../common/layout/source-types'
import { type Placed, sourcesOf, stacked } from '../../../tests/laid-out'
import { EarlyModels } from './early-models'
import { richModel } from './running-lines'

const textsOf = ({ blocks }: PageModel) => blocks.filter(isText).map(({ text }) => text)

test('pages are analysed early, and again where later ones tell more of them', async () => {
  const sources = await sourcesOf(
    Array.from({ length: 15 }, (_, i): Placed[] => [
      // The last of the early pages has the header of those behind it.
      [i < 11 ? `Only here ${'abcdefghijk'[i]}` : 'A late chapter', 72, 40],
      ...stacked(
        i === 2
          ? [
              'The keeper of the lighthouse was a well-',
              'known painter of the sea and of its birds.'
            ]
          : [
              'The keeper of the lighthouse painted the sea',
              'and its birds, and was content with it.'
            ],
        72,
        200
      ),
      [i === 13 ? 'He is well-known.' : 'Nobody knows him.', 72, 400],
      ...stacked(
        [...'abcdefghijklmnopqr'].map(letter => `Picture ${letter}${'abcdefghijklmno'[i]}`),
        72,
        500
      )
    ])
  )
  const expected = richModel(structuredClone(sources)).pages
  assert.match(textsOf(expected[2]).join(), /a well-known painter/)

  const early = new EarlyModels(false)
  for (const source of sources) early.add(() => structuredClone(source))
  const kept: number[] = []
  const modelOf = (source: PageSource, body: number) => {
    const phrases = new Set(source.phrases)
    const model = early.modelOf(source, body)
    const own = model.blocks.filter(isText).flatMap(({ lines }) => lines[0].phrases)
    if (!own.some(phrase => phrases.has(phrase))) kept.push(source.i)
    return model
  }
  const { pages } = richModel(sources.map(source => ({ ...source, modelOf })))
  assert.deepEqual(pages.map(textsOf), expected.map(textsOf))
  assert.deepEqual(kept, [0, 1, 3, 4, 5, 6, 7, 8, 9, 10])
})
