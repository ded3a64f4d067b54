// Every operation of the engine worker, joined from the tables of its subjects.
import { engineAnnotOps } from './ops/annot'
import { engineColourOps } from './ops/colour'
import { engineCommentOps } from './ops/comment'
import { engineContentOps } from './ops/content'
import { engineDocOps } from './ops/doc'
import { engineFormOps } from './ops/form'
import { engineMediaOps } from './ops/media'
import { engineOpenOps } from './ops/open'
import { enginePageOps } from './ops/page'
import { enginePreflightOps } from './ops/preflight'
import { enginePrintingOps } from './ops/printing'
import { engineProtectionOps } from './ops/protection'
import { engineReadingOps } from './ops/reading'
import { engineScanOps } from './ops/scan'
import { engineSignatureOps } from './ops/signature'
import { engineStructureOps } from './ops/structure'
import { type Fact, type PageCalls, runnableOps } from './ops/table'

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
  init(
    wasm: WebAssembly.Module,
    bundleBase: string,
    dataBase: string,
    idPrefix: string
  ): Promise<OpFacts>
}
