// Every operation of the engine worker, joined from the tables of its subjects.
import { engineAnnotOps } from './annot-ops'
import { engineContentOps } from './content-ops'
import { engineDocOps } from './doc-ops'
import { engineFormOps } from './form-ops'
import { engineHostOps } from './host-ops'
import { enginePageOps } from './page-ops'
import type { PageCalls } from './table'

export const OPS = {
  ...engineHostOps,
  ...engineAnnotOps,
  ...enginePageOps,
  ...engineContentOps,
  ...engineFormOps,
  ...engineDocOps
}

/** The operations as a page calls them. */
export type EngineOps = PageCalls<typeof OPS> & {
  /** Starts the engine; the first request of every worker. The bases are addresses ending in "/". */
  init(wasm: WebAssembly.Module, bundleBase: string, dataBase: string): Promise<true>
}
