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
import { apart, atOnce, inSteps } from './table'

/**
 * Sorts the page operations by what they work on and whether others may run meanwhile. The
 * imposing and splitting ones answer promises, which the worker hands to the document's `during`;
 * in an `atOnce` group they would not compile. `pageStats` has a group of its own because facts
 * hold for a whole group. The `apart` rows get the engine in place of a document, so they can be
 * called with no document open.
 */
export const enginePageOps = {
  ...atOnce({ pageStats }, 'endsSoon'),
  ...atOnce({
    pageNumbers,
    extractPages,
    extractParts,
    extractedSize,
    userUnits,
    contentBounds,
    foldOf,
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
    stepRepeat
  }),
  ...inSteps({ nUp, booklet, splitPages, splitAtFold }),
  ...apart({ sourcePageCount, sourceInfo, combineAdd, combineFinish })
}
