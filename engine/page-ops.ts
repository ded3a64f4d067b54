// The operations on pages.

import { combineAdd, combineFinish } from './pages/copying/combining'
import {
  duplicatePages,
  extractedSize,
  extractPages,
  extractParts,
  importPages,
  replacePages,
  sourceInfo,
  sourcePageCount
} from './pages/copying/page-copies'
import { booklet, nUp, stepRepeat } from './pages/imposition'
import {
  addMargins,
  cropEach,
  cropPages,
  rotatePages,
  setPageBox,
  uncropPages
} from './pages/page-boxes'
import { contentBounds, pageStats } from './pages/page-measures'
import { deletePages, insertBlank, pageNumbers, reorderPages } from './pages/page-order'
import { resizePages } from './pages/page-resizing'
import { foldOf, splitAtFold, splitPages } from './pages/page-splitting'
import { userUnits } from './pages/user-units'
import type { OpTable } from './table'

export const enginePageOps = {
  rotatePages,
  deletePages,
  reorderPages,
  pageNumbers,
  insertBlank,
  importPages,
  replacePages,
  extractPages,
  extractParts,
  extractedSize,
  duplicatePages,
  sourcePageCount,
  sourceInfo,
  combineAdd,
  combineFinish,
  cropPages,
  cropEach,
  uncropPages,
  resizePages,
  addMargins,
  setPageBox,
  userUnits,
  contentBounds,
  pageStats,
  nUp,
  booklet,
  stepRepeat,
  splitPages,
  splitAtFold,
  foldOf
} satisfies OpTable
