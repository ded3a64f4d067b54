// The operations on annotations.
import { setAppearanceFromPdf } from './annot-appearance'
import { updateAnnot } from './annot-changes'
import { getAnnotString, setAnnotFlags, setAnnotString } from './annot-entries'
import { removeAnnot, removeAnnots } from './annot-removal'
import { allComments, annots, createAnnot, flattenPage } from './annotations'
import { createFileAttachment, fileAttachmentData } from './file-attachment-annots'
import { flattenAnnots } from './flattening'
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
