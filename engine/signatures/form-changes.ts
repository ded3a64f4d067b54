// What was changed in the form after a signature, and what the signatures before allow
// (ISO 32000-1, 12.8.2.2 DocMDP and 12.8.2.4 FieldMDP).

import { FIELD_FLAGS } from '../../common/forms/form-types'
import { acroForm, dictAt, textOf, walkFields } from '../fields/field-tree'
import type { EditedFile } from '../file/edited-file'
import {
  isStringToken,
  type PdfDict,
  type PdfValue,
  textOfString,
  tokens
} from '../file/pdf-syntax'
import type { Change, Widgets } from './changes'
import type { Overlay } from './covering'
import type { ValueComparison } from './value-comparison'

const { READONLY, PUSHBUTTON, COMBO } = FIELD_FLAGS
const [HIDDEN, NO_VIEW] = [2, 32]
/** The annotation flags Print, ReadOnly and Locked, which signing and locking set. */
const LOCKING_FLAGS = 4 | 64 | 128

const UPKEEP = ['M', 'P', 'NM', 'StructParent', 'Type', 'Kids', 'V', 'Ff', 'F']
/** The entries that show an answer, and change with it. */
const SHOWING = ['AP', 'AS', 'DA', 'MK', 'I', 'TI', 'RV', 'DR', 'Lock']

const inheritedIn = (file: EditedFile, dict: PdfDict, key: string) =>
  file.resolve(file.inherited(dict, key))

const isSignatureField = (file: EditedFile, dict: PdfDict) =>
  inheritedIn(file, dict, 'FT') === '/Sig'

/** It does nothing, and prints nothing that the screen doesn't show. */
export function isPlainAnnotation(file: EditedFile, annot: PdfDict): boolean {
  const isOnlyPrinted = (Number(file.resolve(annot.get('F'))) & (NO_VIEW | HIDDEN)) === NO_VIEW
  return !isOnlyPrinted && !['A', 'AA', 'OC'].some(key => annot.has(key))
}

/** `intact` has the byte ranges, joined by commas, of the later signatures that verify. */
export function formChanges(
  old: EditedFile,
  now: EditedFile,
  values: ValueComparison,
  widgets: Widgets,
  intact: Set<string>
): { changes: Change[]; overlays: Overlay[] } {
  const [oldForm, newForm] = [old, now].map(acroForm)
  const [oldNames, newNames] = [old, now].map(file => walkFields(file, []).names)
  const wasRedrawn = old.resolve(oldForm.get('NeedAppearances')) === 'true'
  const isLocked = lockedFields(old)
  const changes: Change[] = []
  const overlays: Overlay[] = []

  const unclaimed = new Set(intact)
  const newSignature = (dict: PdfDict): Change => {
    const signature = now.dict(inheritedIn(now, dict, 'V'))
    const byteRange = now.numbers(signature.get('ByteRange')).join()
    // One signature answers for one box.
    const isSigned = takesRoom(now, dict) ? unclaimed.delete(byteRange) : intact.has(byteRange)
    if (!isSigned) return 'emptySignatureFields'
    const isStamp = now.resolve(signature.get('SubFilter')) === '/ETSI.RFC3161'
    return isStamp && !takesRoom(now, dict) ? 'timeStamps' : 'signatures'
  }

  const added = (dict: PdfDict, isWidget: boolean): Change | null => {
    if (!isWidget && dict.has('Kids')) return null
    if (!isSignatureField(now, dict) || !isPlainAnnotation(now, dict)) return 'form'
    return newSignature(dict)
  }

  const changed = (before: PdfDict, after: PdfDict, name: string): Change | null => {
    const flags = (file: EditedFile, dict: PdfDict, key: string) =>
      Number(inheritedIn(file, dict, key)) || 0
    const hasOnlyGained = (key: string, bits: number) =>
      (flags(old, before, key) | (flags(now, after, key) & bits)) === flags(now, after, key)
    const keys = values.changedKeys(before, after, UPKEEP)
    const isTampered =
      !hasOnlyGained('Ff', READONLY) ||
      !hasOnlyGained('F', LOCKING_FLAGS) ||
      keys.some(key => !SHOWING.includes(key))
    const oldValue = old.inherited(before, 'V')
    const isAnswered = !values.isSame(oldValue, now.inherited(after, 'V'))
    if (!isAnswered && !keys.length) return isTampered ? 'form' : null
    if (isSignatureField(old, before)) {
      const isSigned = isAnswered && !isTampered && !old.dict(oldValue).has('Contents')
      return isSigned ? newSignature(after) : 'form'
    }
    const fieldFlags = flags(old, before, 'Ff')
    const isCalculated = old.dict(old.inherited(before, 'AA')).has('C')
    const isReadOnly = (fieldFlags & READONLY) !== 0
    if (isLocked(name) || (isReadOnly && !isCalculated))
      return isAnswered ? 'lockedAnswers' : 'form'
    if (!wasBlank(old, before, isCalculated)) return 'signedAnswers'
    if (isTampered || (inheritedIn(old, before, 'FT') === '/Btn' && fieldFlags & PUSHBUTTON))
      return 'form'
    // A field that looks different without an answer is the mark of a shadow attack.
    if (!isAnswered && before.has('AP') && !wasRedrawn) return 'form'
    return isReadOnly ? 'calculated' : 'answers'
  }

  const known = [oldNames, widgets.before, newNames, widgets.after]
  for (const num of new Set(known.flatMap(numbers => [...numbers.keys()]))) {
    const [before, after] = [dictAt(old, num), dictAt(now, num)]
    const [oldPages, newPages] = [widgets.before.get(num), widgets.after.get(num)]
    const [oldName, newName] = [oldNames.get(num), newNames.get(num)]
    const change =
      oldName === undefined && !oldPages
        ? added(after, !!newPages)
        : String(oldPages) !== String(newPages) || (oldName ?? newName) !== newName
          ? 'form'
          : changed(before, after, oldName ?? textOf(old, old.inherited(before, 'T')))
    if (!change) continue
    changes.push(change)
    const box = now.box(after.get('Rect'))
    if (takesRoom(now, after))
      for (const page of newPages ?? []) overlays.push({ page, box, isNew: !oldPages })
  }
  // A read-only total may follow the answers that it is calculated from, but not move by itself.
  if (changes.includes('calculated') && !changes.includes('answers')) changes.push('lockedAnswers')

  for (const key of values.changedKeys(oldForm, newForm, ['Fields', 'SigFlags'])) {
    const [before, after] = [oldForm.get(key), newForm.get(key)]
    const isNew = before === undefined
    if (key === 'NeedAppearances') {
      const isRedrawn = now.resolve(after) === 'true'
      if (isRedrawn && !wasRedrawn && !changes.includes('answers')) changes.push('form')
    } else if (key === 'DR') {
      if (!isNew && values.compare(before, after, true) === 'different') changes.push('form')
    } else if (key !== 'DA' || !isNew) changes.push('form')
  }
  return { changes, overlays }
}

/** Whether the signer saw no answer in the field. A total of nothing yet counts as none. */
function wasBlank(file: EditedFile, field: PdfDict, isCalculated: boolean): boolean {
  const isNothing = (text: string) => (isCalculated ? /^[^1-9\p{L}]*$/u : /^[\s\0]*$/).test(text)
  const isBlank = (token: PdfValue | undefined) =>
    typeof token === 'string' &&
    (isStringToken(token) ? isNothing(textOfString(token)) : ['/Off', '/', 'null'].includes(token))
  if (!file.items(file.inherited(field, 'V')).every(item => isBlank(file.resolve(item) ?? 'null')))
    return false
  if (inheritedIn(file, field, 'FT') === '/Btn')
    return isBlank(file.resolve(field.get('AS')) ?? '/')
  // Its appearance may show what its value doesn't say. A list box shows its choices, though.
  const isList = field.has('Opt') && !(Number(inheritedIn(file, field, 'Ff')) & COMBO)
  const shown = isList ? [] : [...tokens(file.joined(file.dict(field.get('AP')).get('N')))]
  return shown.every(token => token !== 'Do' && (!/^(\(|<[^<])/.test(token) || isBlank(token)))
}

function takesRoom(file: EditedFile, widget: PdfDict): boolean {
  const [left, bottom, right, top] = file.numbers(widget.get('Rect'))
  return left !== right && bottom !== top
}

/** The transform parameters of this method, and the lock dictionaries, of all signed fields. */
function restrictions(file: EditedFile, method: string): PdfDict[] {
  return [...walkFields(file, []).names.keys()].flatMap(num => {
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
function lockedFields(file: EditedFile): (name: string) => boolean {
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
