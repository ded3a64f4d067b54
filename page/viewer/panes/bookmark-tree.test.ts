/*
 * Checks moving bookmarks, and finding them again in a tree that was read anew. Trees are compared
 * as short texts, with children in brackets after their parent.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { BookmarkNode } from '../../../engine/types'
import { type DropMode, findAgain, move, shownRows } from './bookmark-tree'

const tree = (): BookmarkNode[] => [
  { title: 'A', children: [{ title: 'a1' }] },
  { title: 'B' },
  { title: 'C' }
]
const text = (nodes: BookmarkNode[] = []): string =>
  nodes
    .map(({ title, children }) => title + (children?.length ? `(${text(children)})` : ''))
    .join(' ')
/**
 * Only the top level is unfolded, which is enough to reach `a1`. An unknown title gives null,
 * which `move` takes as the end.
 */
const find = (nodes: BookmarkNode[], title: string) =>
  shownRows(nodes, new Set(nodes)).find(({ node }) => node.title === title)?.node ?? null

/**
 * A bookmark can't go into its own child, so the third row leaves the tree unchanged.
 */
const MOVES: [node: string, to: string, mode: DropMode, expected: string][] = [
  ['A', 'C', 'before', 'B A(a1) C'],
  ['A', 'B', 'in', 'B(A(a1)) C'],
  ['A', 'a1', 'in', 'A(a1) B C'],
  ['C', 'a1', 'before', 'A(C a1) B'],
  ['a1', 'A', 'before', 'a1 A B C'],
  ['B', '', 'in', 'A(a1) C B']
]

for (const [node, to, mode, expected] of MOVES)
  test(`${node} goes ${mode} ${to || 'the end'}`, () => {
    // `move` changes the tree in place, so each case needs a new one.
    const nodes = tree()
    move(nodes, find(nodes, node)!, find(nodes, to), mode)
    assert.equal(text(nodes), expected)
  })

test('unfolded bookmarks are found again after others came before them', () => {
  const before = tree()
  // A now stands at index 1, so its place no longer matches and its title has to find it.
  const now = [{ title: 'New' }, ...tree()]
  assert.deepEqual([...findAgain(before, now, new Set([before[0]!]))], [now[1]])
})
