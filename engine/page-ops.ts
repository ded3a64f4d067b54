// The operations on pages.
import {
  addMargins,
  cropPages,
  pageBoxes,
  rotatePages,
  setPageBox,
  uncropPages
} from './page-boxes'
import { duplicatePages, extractPages, importPages, sourcePageCount } from './page-copies'
import { contentBounds, pageStats } from './page-measures'
import { deletePages, insertBlank, movePages, reorderPages } from './page-order'
import { resizePages } from './page-resizing'
import { foldOf, splitAtFold, splitPages } from './page-splitting'
import { booklet, nUp } from './sheets'
import type { OpTable } from './table'

export const enginePageOps = {
  rotatePages,
  deletePages,
  movePages,
  reorderPages,
  insertBlank,
  importPages,
  extractPages,
  duplicatePages,
  sourcePageCount,
  cropPages,
  uncropPages,
  resizePages,
  addMargins,
  setPageBox,
  pageBoxes,
  contentBounds,
  pageStats,
  nUp,
  booklet,
  splitPages,
  splitAtFold,
  foldOf
} satisfies OpTable
