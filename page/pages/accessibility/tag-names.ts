// How the elements of a tagged document's structure are shown to people.
import { byName } from '../../../common/by-name'
import type { StructNode } from '../../../engine/types'

/** Names of structure roles; a role without one is shown as it is. */
export const ROLE_NAMES = byName({
  Document: 'Document',
  Part: 'Part',
  Sect: 'Section',
  Div: 'Block',
  H: 'Heading',
  H1: 'Heading 1',
  H2: 'Heading 2',
  H3: 'Heading 3',
  H4: 'Heading 4',
  H5: 'Heading 5',
  H6: 'Heading 6',
  P: 'Paragraph',
  L: 'List',
  LI: 'List item',
  Lbl: 'Label',
  LBody: 'List text',
  Table: 'Table',
  TR: 'Table row',
  TH: 'Table heading',
  TD: 'Table cell',
  THead: 'Table head',
  TBody: 'Table body',
  Figure: 'Picture',
  Caption: 'Caption',
  Link: 'Link',
  Span: 'Span',
  Note: 'Note',
  Reference: 'Reference',
  TOC: 'Contents',
  TOCI: 'Contents item',
  Form: 'Form field',
  Quote: 'Quote',
  BlockQuote: 'Block quote',
  Formula: 'Formula',
  Artifact: 'Artifact'
})

/** The tree without elements that only wrap others: their children take their place. */
export function flattenTags(nodes: StructNode[]): StructNode[] {
  return nodes.flatMap(node => {
    const children = flattenTags(node.children)
    return node.type === 'NonStruct' || node.type === 'Private' ? children : { ...node, children }
  })
}

/** The kinds that a part of a page can be made, with their names. */
export const ORDER_KINDS: readonly (readonly [type: string, name: string])[] = [
  ['P', 'Paragraph'],
  ['H1', 'Heading 1'],
  ['H2', 'Heading 2'],
  ['H3', 'Heading 3'],
  ['H4', 'Heading 4'],
  ['Figure', 'Picture'],
  ['Caption', 'Caption'],
  ['LBody', 'List item'],
  ['Quote', 'Quote'],
  ['Note', 'Note'],
  ['Table', 'Table'],
  ['TH', 'Table heading'],
  ['TD', 'Table cell'],
  ['Span', 'Part of a line']
]
