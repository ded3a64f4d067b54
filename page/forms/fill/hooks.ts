// What filling in leaves to other features.
import type { FieldWidget } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'

export const fieldHooks: {
  /** A click on a signature field, signed or not. */
  signField?: (doc: Doc, page: number, widget: FieldWidget) => unknown
} = {}
