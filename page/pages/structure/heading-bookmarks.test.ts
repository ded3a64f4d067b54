/*
 * Checks how headings nest by level, without a document: each level doubles as its node's title,
 * and the tree is written as text with children in brackets.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { BookmarkNode } from '../../../engine/types'
import { startPage } from '../../../tests/page'

startPage()
const { nested } = await import('./heading-bookmarks')

/**
 * A smaller number is a larger heading. The second case shows that sizes going up never nest.
 */
const CASES: [levels: number[], expected: string][] = [
  [[2, 2, 3, 1, 3, 2, 3], '2 2(3) 1(3 2(3))'],
  [[3, 2, 1, 1], '3 2 1 1']
]

for (const [levels, expected] of CASES)
  test(`headings of sizes ${levels.join(', ')} nest as ${expected}`, () => {
    const text = (nodes: BookmarkNode[]): string =>
      nodes
        .map(({ title, children }) => title + (children?.length ? `(${text(children)})` : ''))
        .join(' ')
    const nodes = levels.map((level): [BookmarkNode, number] => [
      { title: String(level), children: [] },
      level
    ])
    assert.equal(text(nested(nodes)), expected)
  })
