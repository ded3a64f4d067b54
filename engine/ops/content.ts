// The operations on a page's own content, as rows of the operation table.
import { artifactSpec, removeArtifacts, storedSpecs } from '../content/artifacts'
import { duplicateObjects } from '../content/objects/object-copies'
import {
  arrangeObjects,
  deleteObjects,
  setObjectsActive,
  setObjectsAlpha,
  setObjectsColor,
  setPathStyle,
  transformObjects
} from '../content/objects/object-edits'
import { objects, objectsFrom } from '../content/objects/objects'
import { textToOutlines } from '../content/objects/text-outlines'
import { pageFonts } from '../content/page-fonts'
import { removePieceInfo } from '../document/piece-info'
import {
  lineBreaks,
  missingText,
  readBlock,
  readBlocks,
  rewriteBlock,
  rewriteBlocks,
  screenText
} from '../editing/block-editing'
import { compress } from '../images/compression'
import { adjustImage, cropImage, imageLie, imagePng } from '../images/image-edits'
import { addImage, imagePixels, replaceImage } from '../images/images'
import { addPdfPage } from '../images/placed-pages'
import { addRect } from '../images/rectangles'
import { overlayPdf } from '../marks/overlay'
import { addPageMarks } from '../marks/page-marks'
import { takenAreas } from '../marks/taken-areas'
import { stopWork } from '../pacing'
import { charactersWithoutFont } from '../text/appearance-fonts'
import { missingCharacters } from '../text/font-choice'
import { addText, measureText } from '../text/text'
import { addOcrText, hasTextLayer, needsOcr } from '../text/text-layer'
import { typeset } from '../text/typeset'
import { replaceWord } from '../text/word-correction'
import { apart, atOnce, inSteps } from './table'

/**
 * The helper around a group makes its rows, and the spreads join them into one flat table. Facts
 * belong to a whole group: `objects`, `objectsFrom`, `needsOcr` and `hasTextLayer` share
 * 'endsSoon', and another operation gets it only by moving into that group. A name must stand in
 * one group only, as a later spread silently replaces an earlier row. The same holds across
 * subjects, because `ROWS` spreads this table after those for annotations, colours and comments.
 * `OPS` and the type of a page's calls both come from these rows, so a function that is imported
 * but not listed cannot be called.
 */
export const engineContentOps = {
  ...atOnce({ objects, objectsFrom, needsOcr, hasTextLayer }, 'endsSoon'),
  ...atOnce({
    pageFonts,
    setObjectsActive,
    readBlock,
    readBlocks,
    screenText,
    lineBreaks,
    missingText,
    measureText,
    stopWork,
    artifactSpec,
    storedSpecs,
    takenAreas,
    imageLie,
    imagePixels,
    deleteObjects,
    transformObjects,
    setObjectsAlpha,
    setObjectsColor,
    setPathStyle,
    arrangeObjects,
    duplicateObjects,
    textToOutlines,
    rewriteBlock,
    rewriteBlocks,
    addText,
    typeset,
    addImage,
    addRect,
    addPdfPage,
    replaceImage,
    removePieceInfo,
    addOcrText,
    replaceWord
  }),
  ...inSteps({
    addPageMarks,
    removeArtifacts,
    overlayPdf,
    adjustImage,
    cropImage,
    imagePng,
    compress
  }),
  ...apart({ charactersWithoutFont, missingCharacters })
}
