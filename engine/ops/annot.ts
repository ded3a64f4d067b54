// The operations on annotations.
import { updateAnnot } from '../annots/annot-changes'
import { createAnnot } from '../annots/annot-creation'
import { removeAnnot, removeAnnots } from '../annots/annot-removal'
import { allComments, annots } from '../annots/annotations'
import { createFileAttachment } from '../annots/file-attachment-annots'
import { flattenAnnots } from '../annots/flattening'
import { textBoxExtent } from '../annots/looks/text-box'
import { fileAttachmentData } from '../document/attachments'
import { apart, atOnce } from './table'

/**
 * Each function's own name becomes the operation's name, so renaming a function changes what a
 * page has to call. `annots` stands in a group of its own because the facts after a group hold for
 * every row in it.
 */
export const engineAnnotOps = {
  ...atOnce({ annots }, 'endsSoon', 'early'),
  ...atOnce({
    allComments,
    fileAttachmentData,
    createAnnot,
    createFileAttachment,
    flattenAnnots,
    removeAnnot,
    removeAnnots,
    updateAnnot
  }),
  ...apart({ textBoxExtent })
}
