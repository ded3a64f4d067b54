// Hands the ground floor what it needs of the features to open and save files.
import * as hooks from '../core/files/hooks'
import { isCertLocked, lockForCerts, openForMe } from '../protect/recipients/cert-lock'
import { drawEarly } from '../viewer/drawing/pictures'

hooks.createFromFiles.answer(async paths =>
  (await import('../convert/create/create')).createFromFiles(paths)
)
hooks.isCertLocked.answer(isCertLocked)
hooks.openForMe.answer(openForMe)
hooks.lockForCerts.answer(lockForCerts)
hooks.beforeSave.answer(
  async doc => !doc.filled.size || (await import('../forms/data/required')).maySave(doc)
)
hooks.forgetFileText.answer(async path =>
  (await import('../viewer/folder-search/search-folder')).forgetFileText(path)
)
hooks.drawEarly.answer(drawEarly)
