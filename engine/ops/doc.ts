// The operations on the document as a whole.

import { removeAllComments, removeLinks } from '../annots/annot-removal'
import {
  addAttachment,
  attachmentData,
  attachments,
  removeAttachment
} from '../document/attachments'
import { setBookmarks } from '../document/bookmark-writing'
import { bookmarks } from '../document/bookmarks'
import { extras, setExtras } from '../document/extras'
import { changeLayer, layers, mergeLayers, setLayers } from '../document/layers'
import { setMetadata } from '../document/metadata'
import {
  addNamedDest,
  namedDests,
  removeNamedDest,
  renameNamedDest
} from '../document/named-destinations'
import { openingFacts } from '../document/opening-facts'
import { openingView, setOpeningView } from '../document/opening-view'
import { repairedCopy } from '../document/repaired-copy'
import { signatures } from '../document/signatures'
import { spaceReport } from '../document/space-report'
import { structTree } from '../document/structure'
import { keptSignatures } from '../file/saving'
import { pageLabels, setPageLabels } from '../pages/page-labels'
import { slimDown } from '../sanitizing/slimming'
import { atOnce, inSteps } from './table'

/**
 * Readers and writers of one subject can stand in different groups: `bookmarks` carries
 * 'endsSoon', while `setBookmarks` is in the group without facts. `OP_FACTS` is built from the
 * rows and is what `init` answers, so a page learns of a changed fact without a second list to
 * keep in step. Names have to differ from those of the other subjects too; in `ROWS` this table
 * comes after the one for page content and would replace a row of the same name there.
 */
export const engineDocOps = {
  ...atOnce({ bookmarks, structTree }, 'endsSoon'),
  ...atOnce({
    attachments,
    attachmentData,
    extras,
    layers,
    signatures,
    keptSignatures,
    namedDests,
    pageLabels,
    openingFacts,
    openingView,
    setBookmarks,
    addAttachment,
    removeAttachment,
    setMetadata,
    setExtras,
    setLayers,
    changeLayer,
    mergeLayers,
    removeAllComments,
    removeLinks,
    addNamedDest,
    renameNamedDest,
    removeNamedDest,
    setPageLabels,
    setOpeningView
  }),
  ...inSteps({ repairedCopy, spaceReport, slimDown })
}
