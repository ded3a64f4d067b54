// The operations on pages.

import { combineAdd, combineFinish } from '../pages/copying/combining'
import {
  duplicatePages,
  extractedSize,
  extractPages,
  extractParts,
  importPages,
  replacePages,
  sourceInfo,
  sourcePageCount
} from '../pages/copying/page-copies'
import { booklet, nUp, stepRepeat } from '../pages/imposition'
import {
  addMargins,
  cropEach,
  cropPages,
  rotatePages,
  setPageBox,
  uncropPages
} from '../pages/page-boxes'
import { contentBounds, pageStats } from '../pages/page-measures'
import { deletePages, insertBlank, pageNumbers, reorderPages } from '../pages/page-order'
import { resizePages } from '../pages/page-resizing'
import { foldOf, splitAtFold, splitPages } from '../pages/page-splitting'
import { userUnits } from '../pages/user-units'
import { apart, changes, reads } from './table'

export const enginePageOps = {
  ...reads({ pageStats }, 'endsSoon'),
  ...reads({
    pageNumbers,
    extractPages,
    extractParts,
    extractedSize,
    userUnits,
    contentBounds,
    foldOf
  }),
  ...changes({
    rotatePages,
    deletePages,
    reorderPages,
    insertBlank,
    importPages,
    replacePages,
    duplicatePages,
    cropPages,
    cropEach,
    uncropPages,
    resizePages,
    addMargins,
    setPageBox,
    nUp,
    booklet,
    stepRepeat,
    splitPages,
    splitAtFold
  }),
  ...apart({ sourcePageCount, sourceInfo, combineAdd, combineFinish })
}
