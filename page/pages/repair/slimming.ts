// Removing what a file doesn't need, and saying how much that saved.
import type { SpaceReport } from '../../../engine/document/space-report'
import type { SlimChoices } from '../../../engine/sanitizing/slimming'
import type { Doc } from '../../core/document/doc'
import { engineJob } from '../../core/document/engine-job'
import { mayBreakSignatures, mustAllow } from '../../core/document/permissions'
import { cancelled } from '../../core/errors'
import type { Job } from '../../core/job'

/** What takes room in the file as it would be saved now. */
export function spaceAudit(doc: Doc): Promise<SpaceReport> {
  const { id, engine } = doc
  return doc.inTurn(async () => {
    await doc.syncXfa()
    const { incremental } = doc.protection
    return engine.call('spaceReport', id, { incremental })
  })
}

interface Slimmed {
  /** The file's lengths in bytes. */
  before: number
  after: number
}

/** One undo step; null, and no step, when there was nothing to remove. */
export async function slimDown(doc: Doc, chosen: SlimChoices, job: Job): Promise<Slimmed | null> {
  mustAllow(doc, 'modify')
  if (doc.protection.incremental && !(await mayBreakSignatures(doc))) throw cancelled()
  const before = (await doc.inTurn(() => doc.saveBytes())).length
  const nothing = new Error('Nothing more to remove.')
  const remove = async (): Promise<Slimmed> => {
    doc.giveUpSignatures()
    const hadSome = await engineJob(doc, job, 'slimDown', doc.id, chosen)
    const after = (await doc.saveBytes()).length
    if (!hadSome && after >= before) throw nothing
    return { before, after }
  }
  return doc.change('Remove extras', remove).catch(failure => {
    if (failure !== nothing) throw failure
    return null
  })
}
