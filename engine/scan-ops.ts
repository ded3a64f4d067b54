// The operations on pages as pictures: scans, and pages that become pictures.
import { pictureFiles } from './images/picture-files'
import { picturesToPdf } from './pictures/pictures-pdf'
import { flateImages, imageAsG4, putG4Images } from './scans/bilevel'
import { cleanScan, findScans, putScans } from './scans/cleaning'
import { fineTones, hasWriting } from './scans/close-look'
import { pageWords } from './scans/page-words'
import { pictureToRead } from './scans/picture-to-read'
import { hideRedactionMarks, replaceWithPictures } from './scans/rasterizing'
import { pageWriting, putRecognized } from './scans/recognized-text'
import { retype } from './scans/retyping'
import { pageSkew } from './scans/skew'
import { levelAnnots, levelContent } from './scans/straightening'
import type { OpTable } from './table'

/**
 * Keys are the functions' own names, so renaming one here renames its operation for callers. Some
 * build on each other: what findScans returns goes through cleanScan one scan at a time and then
 * to putScans together, and the numbers from flateImages go to imageAsG4, whose streams
 * putG4Images writes. With satisfies, each entry keeps its exact signature.
 */
export const engineScanOps = {
  hasWriting,
  fineTones,
  pageSkew,
  levelContent,
  levelAnnots,
  findScans,
  cleanScan,
  putScans,
  flateImages,
  imageAsG4,
  putG4Images,
  pageWords,
  pageWriting,
  pictureToRead,
  retype,
  putRecognized,
  hideRedactionMarks,
  replaceWithPictures,
  pictureFiles,
  picturesToPdf
} satisfies OpTable
