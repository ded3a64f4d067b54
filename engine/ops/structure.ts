// The operations on the structure tree of tagged documents.
import { readability } from '../structure/readability'
import { changeStructure, contentBox, figures, pageParts } from '../structure/structure-items'
import { tagDocument } from '../structure/tagging'
import { changes, reads } from './table'

export const engineStructureOps = {
  ...reads({ contentBox, figures, pageParts, readability }),
  ...changes({ changeStructure, tagDocument })
}
