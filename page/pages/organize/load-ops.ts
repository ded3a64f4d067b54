// The page operations load with their first use, not with the window.
import { attempt } from '../../core/job'

export async function loadOps() {
  const [order, transfer] = await Promise.all([import('./page-ops'), import('./page-transfer')])
  return { ...order, ...transfer }
}

export type PageOps = Awaited<ReturnType<typeof loadOps>>

/** Runs an operation for a button, a key or a drag, and shows its failure. */
export function withOps(work: (ops: PageOps) => unknown): Promise<void> {
  return attempt(async () => work(await loadOps()))
}
