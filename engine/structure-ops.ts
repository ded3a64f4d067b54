// The operations on the structure tree of tagged documents.
import { changeStructure, figures, pageParts } from './structure/structure-items'
import { tagDocument } from './structure/tagging'
import type { OpTable } from './table'

export const engineStructureOps = {
  changeStructure,
  figures,
  pageParts,
  tagDocument
} satisfies OpTable
