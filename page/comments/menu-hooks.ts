// What other features add to a page's context menu. A row shows once its hook is set.
import type { Annot } from '../../engine/types'
import type { MenuItem } from '../core/controls'
import type { Doc } from '../core/document/doc'

export const menuHooks: {
  /** The assistant's rows for the selected text. */
  aiMenu?: (doc: Doc) => MenuItem[]
  repeatRedaction?: (doc: Doc, page: number, mark: Annot) => unknown
} = {}
