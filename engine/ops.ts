// Every operation of the engine worker, joined from the tables of its subjects.
import { engineAnnotOps } from './annot-ops'
import { engineColourOps } from './colour-ops'
import { engineCommentOps } from './comment-ops'
import { engineContentOps } from './content-ops'
import { engineDocOps } from './doc-ops'
import { engineFormOps } from './form-ops'
import { engineMediaOps } from './media-ops'
import { engineOpenOps } from './open-ops'
import { enginePageOps } from './page-ops'
import { enginePreflightOps } from './preflight-ops'
import { enginePrintingOps } from './printing-ops'
import { engineProtectionOps } from './protection-ops'
import { engineReadingOps } from './reading-ops'
import { engineScanOps } from './scan-ops'
import { engineSignatureOps } from './signature-ops'
import { engineStructureOps } from './structure-ops'
import { type Fact, type PageCalls, runnableOps } from './table'

const ROWS = {
  ...engineAnnotOps,
  ...engineColourOps,
  ...engineCommentOps,
  ...engineContentOps,
  ...engineDocOps,
  ...engineFormOps,
  ...engineMediaOps,
  ...engineOpenOps,
  ...enginePageOps,
  ...enginePreflightOps,
  ...enginePrintingOps,
  ...engineProtectionOps,
  ...engineReadingOps,
  ...engineScanOps,
  ...engineSignatureOps,
  ...engineStructureOps
}

/** The operations as the worker runs them, on one of its open documents. */
export const OPS = runnableOps(ROWS)

/** What a page must know of the operations. */
export type OpFacts = Record<string, Fact[]>
export const OP_FACTS: OpFacts = Object.fromEntries(
  Object.entries(ROWS).map(([name, { facts }]) => [name, facts])
)

/** The operations as a page calls them. */
export type EngineOps = PageCalls<typeof OPS> & {
  /**
   * Starts the engine; the first request of every worker. The bases are addresses ending in "/". The answer
   * tells of the operations.
   */
  init(wasm: WebAssembly.Module, bundleBase: string, dataBase: string): Promise<OpFacts>
}
