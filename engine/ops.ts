// Every operation of the engine worker, joined from the tables of its subjects.
import { engineAnnotOps } from './annot-ops'
import { engineColourOps } from './colour-ops'
import { engineCommentOps } from './comment-ops'
import { engineContentOps } from './content-ops'
import { engineDocOps } from './doc-ops'
import { engineFormOps } from './form-ops'
import type { EngineHost } from './host'
import { engineHostOps } from './host-ops'
import { engineMediaOps } from './media-ops'
import { enginePageOps } from './page-ops'
import { enginePreflightOps } from './preflight-ops'
import { enginePrintingOps } from './printing-ops'
import { engineProtectionOps } from './protection-ops'
import { engineScanOps } from './scan-ops'
import { engineSignatureOps } from './signature-ops'
import { engineStructureOps } from './structure-ops'
import type { PageCalls } from './table'

const ALL = {
  ...engineHostOps,
  ...engineAnnotOps,
  ...engineColourOps,
  ...engineCommentOps,
  ...engineMediaOps,
  ...enginePageOps,
  ...engineProtectionOps,
  ...engineScanOps,
  ...enginePreflightOps,
  ...enginePrintingOps,
  ...engineContentOps,
  ...engineFormOps,
  ...engineSignatureOps,
  ...engineStructureOps,
  ...engineDocOps
}

/** Operations that leave the document's file as it is, so that the next change is quick. */
const READING: (keyof typeof ALL)[] = [
  'info',
  'save',
  'hasSnapshot',
  'checkNextObjects',
  'render',
  'renderInto',
  'renderAnnots',
  'bitmap',
  'annotBitmaps',
  'encodePage',
  'inkPlates',
  'workingFile',
  'sheetPixels',
  'sheetPng',
  'pageText',
  'packedPageText',
  'extractText',
  'search',
  'textRects',
  'textRange',
  'textTurns',
  'webLinks',
  'pageSource',
  'textWithAnswers',
  'allComments',
  'copyComment',
  'exportXfdf',
  'annots',
  'fileAttachmentData',
  'clipOf',
  'soundOf',
  'extractPages',
  'extractParts',
  'extractedSize',
  'userUnits',
  'pageNumbers',
  'contentBounds',
  'pageStats',
  'foldOf',
  'hasWriting',
  'fineTones',
  'pageSkew',
  'pageWords',
  'pageWriting',
  'pictureToRead',
  'retype',
  'findScans',
  'preflight',
  'fontsToFind',
  'cleanScan',
  'flateImages',
  'imageAsG4',
  'pictureFiles',
  'objects',
  'objectsFrom',
  'pageFonts',
  'readBlock',
  'readBlocks',
  'screenText',
  'lineBreaks',
  'missingText',
  // Hidden objects are no part of the file.
  'setObjectsActive',
  'measureText',
  'charactersWithoutFont',
  'missingCharacters',
  'stopWork',
  'artifactSpec',
  'takenAreas',
  'imagePixels',
  'imageLie',
  'needsOcr',
  'fields',
  'pageFields',
  'fieldAnswers',
  'formLogic',
  'findBlanks',
  'fdfValues',
  'unboundXfaAnswers',
  'xfaChoices',
  'extras',
  'bookmarks',
  'layers',
  'repairedCopy',
  'spaceReport',
  'attachments',
  'attachmentData',
  'redactionPages',
  'annotTexts',
  'glyphTexts',
  'glyphRects',
  'remainingMentions',
  'examine',
  'signatures',
  'keptSignatures',
  'prepareSignature',
  'structTree',
  'pageParts',
  'figures',
  'contentBox',
  'readability',
  'namedDests',
  'pageLabels',
  'openingFacts',
  'openingView'
]

type Op = (host: EngineHost, ...args: unknown[]) => unknown

export const OPS = { ...ALL }
for (const name of READING) {
  const read = ALL[name] as Op
  const quick: Op = (host, ...args) => host.reading(() => read(host, ...args))
  Object.assign(OPS, { [name]: quick })
}

/** The operations as a page calls them. */
export type EngineOps = PageCalls<typeof OPS> & {
  /** Starts the engine; the first request of every worker. The bases are addresses ending in "/". */
  init(wasm: WebAssembly.Module, bundleBase: string, dataBase: string): Promise<true>
}
