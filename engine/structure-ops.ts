// The operations on the structure tree of tagged documents.
import { readability } from './structure/readability'
import { changeStructure, contentBox, figures, pageParts } from './structure/structure-items'
import { tagDocument } from './structure/tagging'
import type { OpTable } from './table'

export const engineStructureOps = {
  changeStructure,
  contentBox,
  figures,
  pageParts,
  readability,
  tagDocument
} satisfies OpTable
