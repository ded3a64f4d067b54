// The operations on annotations.
import {
  getAnnotString,
  setAnnotFlags,
  setAnnotString,
  setAppearanceFromPdf
} from './annot-entries'
import {
  allComments,
  annots,
  createAnnot,
  flattenAnnots,
  flattenPage,
  removeAnnot,
  removeAnnots,
  updateAnnot
} from './annotations'
import { createFileAttachment, fileAttachmentData } from './file-attachment-annots'
import type { OpTable } from './table'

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
  updateAnnot
} satisfies OpTable
