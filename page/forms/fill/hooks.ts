// What filling in leaves to other features.
import type { FieldWidget } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { hook } from '../../core/hook'

/** A click on a signature field, signed or not. */
export const signField = hook<(doc: Doc, page: number, widget: FieldWidget) => unknown>('signField')
