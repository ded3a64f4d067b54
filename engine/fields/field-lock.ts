// A signature field's lock dictionary: the fields that signing it makes read-only (ISO 32000-1, 12.7.4.5).
import { FIELD } from '../../common/annot-subtypes'
import { FIELD_FLAGS, isAmong } from '../../common/forms/form-types'
import type { EditedFile } from '../file/edited-file'
import type { PdfDict } from '../file/pdf-syntax'
import {
  type Field,
  type FieldTree,
  fieldEntry,
  flagsOf,
  setFieldEntry,
  textOf
} from './field-tree'

export const lockOf = (file: EditedFile, signature: Field): PdfDict =>
  file.dict(fieldEntry(file, signature, 'Lock'))

/** Those that can still be filled in. Other people's signature fields stay open. */
export function fieldsLockedBy(file: EditedFile, { fields }: FieldTree, signature: Field): Field[] {
  const lock = lockOf(file, signature)
  const listed = file.list(lock.get('Fields')).map(name => textOf(file, name))
  const action = file.resolve(lock.get('Action'))
  const isLocked = (name: string) =>
    action === '/All' || action === (isAmong(name, listed) ? '/Include' : '/Exclude')
  return [...fields.values()].filter(
    field =>
      field.type !== FIELD.SIGNATURE &&
      isLocked(field.name) &&
      !(flagsOf(file, field) & FIELD_FLAGS.READONLY)
  )
}

export function lockFields(file: EditedFile, fields: Field[]): void {
  for (const field of fields)
    setFieldEntry(file, field, 'Ff', String(flagsOf(file, field) | FIELD_FLAGS.READONLY))
}
