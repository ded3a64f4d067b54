// Hands the ground floor what it needs of the features to open and save files.
import { type FileHooks, fileHooks } from '../core/files/hooks'
import { isCertLocked, lockForCerts, openForMe } from '../protect/recipients/cert-lock'
import { drawEarly } from '../viewer/drawing/pictures'

Object.assign(fileHooks, {
  createFromFiles: async paths => (await import('../convert/create/create')).createFromFiles(paths),
  isCertLocked,
  openForMe,
  lockForCerts,
  forgetFileText: async path =>
    (await import('../viewer/folder-search/search-folder')).forgetFileText(path),
  drawEarly
} satisfies FileHooks)
