// What the signatures of a file allow to be changed after them (ISO 32000-1, 12.8.2.2 DocMDP and
// 12.8.2.4 FieldMDP).
import { dictAt, textOf, walkFields } from '../fields/field-tree'
import type { EditedFile } from '../file/edited-file'
import type { PdfDict } from '../file/pdf-syntax'

const knownNames = new WeakMap<EditedFile, Map<number, string>>()

/** The names of all fields and widgets, by object number. */
export function fieldNames(file: EditedFile): Map<number, string> {
  const names = knownNames.get(file) ?? walkFields(file, []).names
  knownNames.set(file, names)
  return names
}

/** The transform parameters of this method, and the lock dictionaries, of all signed fields. */
function restrictions(file: EditedFile, method: string): PdfDict[] {
  return [...fieldNames(file).keys()].flatMap(num => {
    const dict = dictAt(file, num)
    const signature = file.dict(dict.get('V'))
    if (!signature.has('Contents')) return []
    const parameters = file
      .list(signature.get('Reference'))
      .map(reference => file.dict(reference))
      .filter(reference => file.resolve(reference.get('TransformMethod')) === method)
      .map(reference => new Map([['P', '2'], ...file.dict(reference.get('TransformParams'))]))
    return [...parameters, file.dict(dict.get('Lock'))]
  })
}

/** The strictest DocMDP level that the file's signatures state; 3 allows what no level does too. */
export function permittedLevel(file: EditedFile): number {
  const levels = restrictions(file, '/DocMDP').map(dict => Number(file.resolve(dict.get('P'))))
  return Math.min(3, ...levels.filter(level => level >= 1))
}

/** Whether a signature has locked the field of this name. */
export function lockedFields(file: EditedFile): (name: string) => boolean {
  const locks = restrictions(file, '/FieldMDP').map(lock => ({
    action: file.resolve(lock.get('Action')),
    names: file.list(lock.get('Fields')).map(name => textOf(file, name))
  }))
  return name =>
    locks.some(({ action, names }) => {
      const isListed = names.some(listed => name === listed || name.startsWith(`${listed}.`))
      return action === '/All' || action === (isListed ? '/Include' : '/Exclude')
    })
}
