// The operations on colours.
import { convertColors } from './colour/conversion'
import { grayscale } from './colour/grayscale'
import { inkPlates } from './colour/ink-plates'
import type { EngineHost } from './host'
import type { OpTable } from './table'

export const engineColourOps = {
  convertColors,
  grayscale,
  inkPlates,
  /** The document with all its changes, for work in another engine. */
  workingFile: (host: EngineHost, id: string) => ({
    bytes: host.version(id).copy(),
    password: host.peek(id).pw
  }),
  /** Goes on with what that engine has made of it; the pages' sizes and labels must be the same. */
  takeWorkingFile: (host: EngineHost, id: string, bytes: Uint8Array<ArrayBuffer>) =>
    host.reload(id, bytes, true)
} satisfies OpTable
