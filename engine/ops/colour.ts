// The operations on colours.
import { convertColors } from '../colour/conversion'
import { grayscale } from '../colour/grayscale'
import { inkPlates } from '../colour/ink-plates'
import type { OpenDocument } from '../open-document'
import { atOnce, inSteps } from './table'

export const engineColourOps = {
  ...inSteps({ inkPlates, convertColors, grayscale }),
  ...atOnce({
    /** The document with all its changes, for work in another engine. */
    workingFile: (doc: OpenDocument) => ({
      bytes: doc.version().copy(),
      password: doc.password
    }),
    /** Goes on with what that engine has made of it; the pages' sizes and labels must be the same. */
    takeWorkingFile: (doc: OpenDocument, bytes: Uint8Array<ArrayBuffer>) => doc.reload(bytes, true)
  })
}
