// The operations on the structure tree of tagged documents.
import { readability } from '../structure/readability'
import { changeStructure, contentBox, figures, pageParts } from '../structure/structure-items'
import { tagDocument } from '../structure/tagging'
import { atOnce, inSteps } from './table'

export const engineStructureOps = {
  ...atOnce({ contentBox, figures, pageParts, changeStructure }),
  ...inSteps({ readability, tagDocument })
}
