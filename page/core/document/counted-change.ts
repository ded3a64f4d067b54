// Changes that may find nothing to do.
import type { Doc } from './doc'
import type { ChangeScope } from './doc-changes'
import type { ChangeAct } from './permissions'

const NOTHING_TO_DO = new Error('Nothing was changed.')

/** Runs the work as one undo step. When it answers 0 there is no step, and the document counts as unchanged. */
export async function countedChange(
  doc: Doc,
  label: string,
  work: () => Promise<number>,
  scope?: ChangeScope,
  act?: ChangeAct
): Promise<number> {
  const counted = async () => (await work()) || Promise.reject(NOTHING_TO_DO)
  try {
    return await doc.change(label, counted, scope, act)
  } catch (failure) {
    if (failure === NOTHING_TO_DO) return 0
    throw failure
  }
}
