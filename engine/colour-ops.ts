// The operations on print colours.
import { convertColors } from './colour/conversion'
import { inkPlates } from './colour/ink-plates'
import type { OpTable } from './table'

export const engineColourOps = { convertColors, inkPlates } satisfies OpTable
