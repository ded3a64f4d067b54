// The operations on annotations.
import { setAppearanceFromPdf } from './annots/annot-appearance'
import { updateAnnot } from './annots/annot-changes'
import { getAnnotString, setAnnotFlags, setAnnotString } from './annots/annot-entries'
import { removeAnnot, removeAnnots } from './annots/annot-removal'
import { allComments, annots, createAnnot } from './annots/annotations'
import { createFileAttachment } from './annots/file-attachment-annots'
import { flattenAnnots, flattenPage } from './annots/flattening'
import { textBoxExtent } from './annots/unicode-appearance'
import { fileAttachmentData } from './document/attachments'
import type { OpTable } from './table'

/**
 * Shorthand keys make each operation's name the name of the function imported for it, so renaming
 * one of these functions renames the operation for its callers. Because of `satisfies`, the table
 * is checked against OpTable but keeps the exact parameter and return types of its functions.
 */
export const engineAnnotOps = {
  allComments,
  annots,
  createAnnot,
  createFileAttachment,
  fileAttachmentData,
  flattenAnnots,
  flattenPage,
  getAnnotString,
  removeAnnot,
  removeAnnots,
  setAnnotFlags,
  setAnnotString,
  setAppearanceFromPdf,
  textBoxExtent,
  updateAnnot
} satisfies OpTable
