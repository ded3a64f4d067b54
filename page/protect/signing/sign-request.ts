// What the signer has chosen for a certificate signature.
import { FIELD } from '../../../common/annot-subtypes'
import { FIELD_FLAGS, type FieldAnswer } from '../../../common/forms/form-types'
import type { Doc } from '../../core/document/doc'
import type { DigitalId } from '../ids/digital-id'

export interface SignLook {
  /** The lines of the signature's box. */
  show: Record<'name' | 'date' | 'reason' | 'location', boolean>
  /** "" for no picture, "name", "logo", or the id of a saved signature. */
  pic: string
  /** The path of a picture file. */
  logo: string
}

export interface BoxText extends Pick<SignLook, 'show'> {
  reason: string
  location: string
}

export interface SignRequest extends BoxText {
  id: DigitalId
  contact: string
  invisible: boolean
  /** A PNG data URL. */
  image?: string
  overwrite: boolean
  /** The DocMDP level. */
  certify?: 1 | 2 | 3
  lockFields: boolean
  /** The names of the fields to lock, when not all are chosen. */
  lockOnly?: string[]
  /** The address of a time-stamp server. */
  tsa?: string
  ltv: boolean
}

export function boxLines({ show, reason, location }: BoxText, name: string, date: string) {
  return [
    show.name && `Digitally signed by ${name}`,
    show.date && `Date: ${date}`,
    show.reason && reason && `Reason: ${reason}`,
    show.location && location && `Location: ${location}`
  ].filter((line): line is string => !!line)
}

export async function lockableFields(doc: Doc): Promise<FieldAnswer[]> {
  return (await doc.engine.call('fieldAnswers', doc.id)).filter(
    ({ name, type, flags }) => name && type !== FIELD.SIGNATURE && !(flags & FIELD_FLAGS.READONLY)
  )
}
