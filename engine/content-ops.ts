// The operations on a page's own content, as rows of the operation table.
import { artifactKinds, artifactSpec, removeArtifacts } from './content/artifacts'
import { duplicateObjects } from './content/object-copies'
import {
  arrangeObjects,
  deleteObjects,
  grayColors,
  setObjectsActive,
  setObjectsAlpha,
  setObjectsColor,
  setPathStyle,
  transformObjects
} from './content/object-edits'
import { charStyles, objects } from './content/objects'
import { mcidsOf, tagObjects, untagObjects } from './content/tagging'
import { textToOutlines } from './content/text-outlines'
import { compress } from './pictures/compression'
import { grayscale } from './pictures/grayscale'
import { addImage, imageFile, imageList, imagePixels, replaceImage } from './pictures/images'
import { addPdfPage, overlayPdf } from './pictures/placed-pages'
import { addRect } from './pictures/rectangles'
import type { OpTable } from './table'
import { addText, measureText, placeGlyphs } from './text/text'
import { addOcrText, dropHiddenText, needsOcr } from './text/text-layer'
import { typeset } from './text/typeset'
import { replaceWord } from './text/word-correction'

/**
 * Gathers functions for page objects, tagging, pictures and text into one table without running
 * any of them. Each property takes the name of its imported function, so renaming a function also
 * renames its operation for whoever looks it up here. `satisfies` checks the table against OpTable
 * yet keeps the exact signature of each entry, which a type annotation would widen. Unlike the
 * table of comment operations, this one lists its functions directly and doesn't pass them through
 * `reads` or `changes`.
 */
export const engineContentOps = {
  objects,
  charStyles,
  mcidsOf,
  tagObjects,
  untagObjects,
  setObjectsActive,
  deleteObjects,
  transformObjects,
  setObjectsAlpha,
  setObjectsColor,
  setPathStyle,
  arrangeObjects,
  duplicateObjects,
  textToOutlines,
  grayColors,
  addText,
  typeset,
  placeGlyphs,
  measureText,
  removeArtifacts,
  artifactSpec,
  artifactKinds,
  addImage,
  addRect,
  addPdfPage,
  overlayPdf,
  replaceImage,
  imagePixels,
  imageFile,
  imageList,
  compress,
  grayscale,
  addOcrText,
  replaceWord,
  dropHiddenText,
  needsOcr
} satisfies OpTable
