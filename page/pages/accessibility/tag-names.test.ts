/*
 * Builds bare structure trees and compares the whole result of flattenTags with the tree expected
 * once the wrappers are gone.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { StructNode } from '../../../engine/types'
import { flattenTags } from './tag-names'

const tag = (type: string, ...children: StructNode[]): StructNode => {
  return { type, alt: '', title: '', lang: '', mcid: -1, children }
}

test('the contents of wrappers take the place of the wrappers at every depth', () => {
  const tree = [
    tag('NonStruct', tag('H1'), tag('Private', tag('P'), tag('P'))),
    tag('Sect', tag('NonStruct', tag('Figure')))
  ]
  // Private lies inside NonStruct, so its two P nodes rise two levels to the root, while Sect
  // stays and loses just its inner wrapper.
  assert.deepEqual(flattenTags(tree), [tag('H1'), tag('P'), tag('P'), tag('Sect', tag('Figure'))])
})
