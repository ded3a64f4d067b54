// Saving a tidy copy of a damaged document that could be opened.
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { engineJob } from '../../core/document/engine-job'
import { PDF_FILTER } from '../../core/files/filters'
import { folderOf, safeName } from '../../core/files/results'
import { writeCopy } from '../../core/files/saving'
import { attempt, type Job, runJob } from '../../core/job'
import { basename, joinPath, stripExt } from '../../core/util'
import { velm } from '../../core/velm'

/** The document with every object written afresh. It keeps its password, but no signature. */
async function repairedBytes(doc: Doc, job: Job): Promise<Uint8Array> {
  await doc.syncXfa()
  return engineJob(doc, job, 'repairedCopy', doc.id)
}

/** Answers the path of the copy; null when the user cancelled. */
export async function repairCopy(doc: Doc): Promise<string | null> {
  const name = safeName(`${stripExt(doc.name)} (repaired).pdf`)
  const path = await velm.saveDialog({
    title: 'Save a repaired copy',
    defaultPath: joinPath(folderOf(doc), name),
    filters: PDF_FILTER
  })
  if (!path) return null
  await runJob('Repairing', job => writeCopy(doc, path, () => repairedBytes(doc, job)))
  const note = doc.info?.signatureCount ? ' Its signatures are no longer valid.' : ''
  const open = { label: 'Open', run: () => attempt(() => app.openPath(path)) }
  app.toast(`Saved ${basename(path)}.${note}`, 'ok', open)
  return path
}
