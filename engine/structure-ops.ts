// The operations on the structure tree of tagged documents.
import { tagDocument } from './structure/tagging'
import type { OpTable } from './table'

export const engineStructureOps = { tagDocument } satisfies OpTable
