// The operations on pages as pictures: scans, and pages that become pictures.
import { pictureFiles } from '../images/picture-files'
import { picturesToPdf } from '../picture-import/pictures-pdf'
import { flateImages, imageAsG4, putG4Images } from '../scans/bilevel'
import { cleanScan, findScans, putScans } from '../scans/cleaning'
import { fineTones, hasWriting } from '../scans/close-look'
import { checkFigures } from '../scans/figures'
import { fitLines } from '../scans/line-fit'
import { pageWords } from '../scans/page-words'
import { pictureToRead, turnPicture } from '../scans/picture-to-read'
import { flattenPages, replaceWithPictures } from '../scans/rasterizing'
import { pageWriting, putRecognized } from '../scans/recognized-text'
import { retype } from '../scans/retyping'
import { pageSkew } from '../scans/skew'
import { levelAnnots, levelContent } from '../scans/straightening'
import { figuresToReread } from '../scans/sums'
import { unreadInk } from '../scans/unread-ink'
import { apart, atOnce, inSteps } from './table'

/**
 * Sets apart three checks of a page that carry `endsSoon`: `hasWriting`, for instance, becomes a
 * row of kind `atOnce` with that one fact. The long `atOnce` group without facts holds the worker
 * until each call returns, so an operation that starts to answer a promise has to move to
 * `inSteps`, as the type of `atOnce` demands. `picturesToPdf` gets the engine and needs no open
 * document.
 */
export const engineScanOps = {
  ...atOnce({ hasWriting, fineTones, pageSkew }, 'endsSoon'),
  ...atOnce({
    findScans,
    fitLines,
    checkFigures,
    figuresToReread,
    pictureToRead,
    turnPicture,
    unreadInk,
    flateImages,
    imageAsG4,
    pageWords,
    pageWriting,
    levelContent,
    levelAnnots,
    putScans,
    putG4Images,
    putRecognized,
    flattenPages,
    replaceWithPictures
  }),
  ...inSteps({ cleanScan, retype, pictureFiles }),
  ...apart({ picturesToPdf })
}
