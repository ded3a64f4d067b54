// What other features add to a page's context menu.
import type { Annot } from '../../engine/types'
import type { MenuItem } from '../core/controls'
import type { Doc } from '../core/document/doc'
import { hook } from '../core/hook'

/** The assistant's rows for the selected text. */
export const assistantItems = hook<(doc: Doc) => MenuItem[]>('assistantItems')

export const repeatRedaction =
  hook<(doc: Doc, page: number, mark: Annot) => unknown>('repeatRedaction')
