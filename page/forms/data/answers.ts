// Which fields of a form hold data, and who may take it out.
import { FIELD } from '../../../common/annot-subtypes'
import { FIELD_FLAGS, type FieldAnswer } from '../../../common/forms/form-types'
import type { SourceInfo } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { allows } from '../../core/document/permissions'
import { plural } from '../../core/util'

const holdsData = ({ type }: FieldAnswer) => type !== FIELD.BUTTON && type !== FIELD.SIGNATURE

export const isExported = (field: FieldAnswer) =>
  holdsData(field) && !(field.flags & FIELD_FLAGS.NOEXPORT)

/** Answers aren't the author's content: whoever may type them may also keep them. */
export const mayTakeAnswers = (info: SourceInfo | null) =>
  allows(info, 'fill') || allows(info, 'copy')

export async function dataFields(doc: Doc): Promise<FieldAnswer[]> {
  return (await doc.engine.call('fieldAnswers', doc.id)).filter(holdsData)
}

/** A signature locks fields by making them read-only, and a new value in one would invalidate it. */
export const isLocked = (doc: Doc, { flags }: FieldAnswer): boolean =>
  !!doc.info?.signatureCount && !!(flags & FIELD_FLAGS.READONLY)

export const tellNoFields = (): void => app.toast('This PDF has no form fields.')

/** Follows a notice of success; empty when nothing was left out. */
export const leftOutNote = (count: number) =>
  count ? ` Left out ${plural(count, 'answer')} that the form has no choice for.` : ''

export const lockedNote = (count: number) =>
  count ? ` The form is signed, so ${plural(count, 'read-only field')} stayed unchanged.` : ''
