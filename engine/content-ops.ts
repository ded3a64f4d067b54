// The operations on a page's own content, as rows of the operation table.
import { artifactKinds, artifactSpec, removeArtifacts } from './artifacts'
import { compress } from './compression'
import { grayscale } from './grayscale'
import { addImage, imageFile, imageList, imagePixels, replaceImage } from './images'
import { duplicateObjects } from './object-copies'
import {
  arrangeObjects,
  deleteObjects,
  grayColors,
  setObjectsActive,
  setObjectsAlpha,
  setObjectsColor,
  setPathStyle,
  transformObjects
} from './object-edits'
import { charStyles, objects } from './objects'
import { addPdfPage, overlayPdf } from './placed-pages'
import { addRect } from './rectangles'
import type { OpTable } from './table'
import { mcidsOf, tagObjects, untagObjects } from './tagging'
import { addText, measureText, placeGlyphs } from './text'
import { addOcrText, dropHiddenText, needsOcr } from './text-layer'
import { textToOutlines } from './text-outlines'
import { typeset } from './typeset'
import { replaceWord } from './word-correction'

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
