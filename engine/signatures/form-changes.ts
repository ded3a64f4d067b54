// What was changed in the form after a signature, and what the signatures before allow
// (ISO 32000-1, 12.8.2.2 DocMDP and 12.8.2.4 FieldMDP).

import { FIELD_FLAGS } from '../../common/forms/form-types'
import { acroForm, dictAt, textOf, walkFields } from '../fields/field-tree'
import { HIDDEN, NO_VIEW } from '../fields/widget-look'
import type { EditedFile } from '../file/edited-file'
import {
  isStringToken,
  type PdfDict,
  type PdfValue,
  textOfString,
  tokens
} from '../file/pdf-syntax'
import { xfaChange } from '../xfa/xfa-changes'
import type { Change, Widgets } from './changes'
import type { ValueComparison } from './value-comparison'

const { READONLY, PUSHBUTTON, COMBO } = FIELD_FLAGS
/** The annotation flags Print, ReadOnly and Locked, which signing and locking set. */
const LOCKING_FLAGS = 4 | 64 | 128

const UPKEEP = ['M', 'P', 'NM', 'StructParent', 'Type', 'Kids', 'V', 'Ff', 'F']
/** The entries that show an answer, and change with it. */
const SHOWING = ['AP', 'AS', 'DA', 'MK', 'I', 'TI', 'RV', 'DR', 'Lock']

/** The entries that lead to an optional content group, or say when it shows. */
const LAYER_KEYS = ['OC', 'OCGs', 'Usage']

const inheritedIn = (file: EditedFile, dict: PdfDict, key: string) =>
  file.resolve(file.inherited(dict, key))

export const isSignatureField = (file: EditedFile, dict: PdfDict) =>
  inheritedIn(file, dict, 'FT') === '/Sig'

/** It does nothing, and always looks as it does on the screen now. */
export function isPlainAnnotation(file: EditedFile, annot: PdfDict): boolean {
  const isOnlyPrinted = (Number(file.resolve(annot.get('F'))) & (NO_VIEW | HIDDEN)) === NO_VIEW
  const looks = file.dict(annot.get('AP'))
  return (
    !isOnlyPrinted &&
    !['A', 'AA', 'OC'].some(key => annot.has(key)) &&
    // Another look under the pointer, or in another state, could say something else.
    (!looks.size || (looks.size === 1 && !!file.stream(looks.get('N')))) &&
    !isBlended(file, annot) &&
    !hasOtherLooks(file, annot)
  )
}

/** The blend modes of which two pictures, on white and on black, tell the look on every colour. */
const PLAIN_BLENDING = ['/Normal', '/Compatible', '/Multiply']

const isBlended = (file: EditedFile, dict: PdfDict) =>
  file.items(dict.get('BM')).some(mode => !PLAIN_BLENDING.includes(String(file.resolve(mode))))

/** Optional content in an appearance may show only on paper or at some zoom, and blending on some colours. */
function hasOtherLooks(file: EditedFile, annot: PdfDict): boolean {
  const met = new Set<PdfValue | undefined>([file.resolve(annot.get('AP'))])
  for (const value of met) {
    if (value === '/OCG') return true
    if (value instanceof Map && (LAYER_KEYS.some(key => value.has(key)) || isBlended(file, value)))
      return true
    if (value instanceof Map || Array.isArray(value))
      for (const item of value.values()) met.add(file.resolve(item))
  }
  return false
}

interface FormDifference {
  changes: Change[]
  /** The widgets that were added or changed, from both revisions. */
  differing: PdfDict[]
  /** The pages whose signed answers are drawn from a form that has changed. */
  doubtful: number[]
}

/** `intact` has the byte ranges, joined by commas, of the later signatures that verify. */
export function formChanges(
  old: EditedFile,
  now: EditedFile,
  values: ValueComparison,
  widgets: Widgets,
  intact: Set<string>
): FormDifference {
  const [oldForm, newForm] = [old, now].map(acroForm)
  const [oldNames, newNames] = [old, now].map(file => walkFields(file, []).names)
  const wasRedrawn = old.resolve(oldForm.get('NeedAppearances')) === 'true'
  const isLocked = lockedFields(old)
  const changes: Change[] = []
  const differing: PdfDict[] = []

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

  const takenNames = new Set(oldNames.values())
  const isEverySignatureField = (name: string) =>
    [...oldNames].every(([num, it]) => it !== name || isSignatureField(old, dictAt(old, num)))
  const added = (dict: PdfDict, isWidget: boolean, name = ''): Change | null => {
    // Fields of one name share their value, so a new one could lend its own to a signed one.
    const isBranch = !isWidget && dict.has('Kids')
    if (isBranch && !isSignatureField(now, dict))
      return takenNames.has(name) || dict.has('V') ? 'form' : null
    if (dict.has('T') && takenNames.has(name) && !isEverySignatureField(name)) return 'form'
    if (isBranch) return null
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
    if (isTampered || (hasOtherLooks(now, after) && !hasOtherLooks(old, before))) return 'form'
    if (inheritedIn(old, before, 'FT') === '/Btn' && fieldFlags & PUSHBUTTON) return 'form'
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
        ? added(after, !!newPages, newName)
        : String(oldPages) !== String(newPages) || (oldName ?? newName) !== newName
          ? 'form'
          : changed(before, after, oldName ?? textOf(old, old.inherited(before, 'T')))
    if (!change) continue
    changes.push(change)
    if (takesRoom(now, after)) differing.push(after)
    if (oldPages && takesRoom(old, before)) differing.push(before)
  }
  // A read-only total may follow the answers that it is calculated from, but not move by itself.
  if (changes.includes('calculated') && !changes.includes('answers')) changes.push('lockedAnswers')

  const inOrder = (names: Map<number, string>, other: Map<number, string>) =>
    [...names].filter(([num]) => other.has(num))
  // Of two fields with one name, readers take the first.
  const firsts = (names: [number, string][]) =>
    new Map(names.reverse().map(([num, it]) => [it, num]))
  const newFirsts = firsts(inOrder(newNames, oldNames))
  if (
    [...firsts(inOrder(oldNames, newNames))].some(([name, num]) => newFirsts.get(name) !== num) ||
    !values.isSame(directFields(old, oldNames), directFields(now, newNames))
  )
    changes.push('form')

  const formKeys = values.changedKeys(oldForm, newForm, ['Fields', 'SigFlags'])
  const signedAnswers = () =>
    [...widgets.before].filter(([num]) => {
      const widget = dictAt(old, num)
      const isTyped = ['/Tx', '/Ch'].includes(String(inheritedIn(old, widget, 'FT')))
      return isTyped && !wasBlank(old, widget, false)
    })
  const isRedrawn = now.resolve(newForm.get('NeedAppearances')) === 'true'
  for (const key of formKeys) {
    const [before, after] = [oldForm.get(key), newForm.get(key)]
    const isNew = before === undefined
    if (key === 'NeedAppearances') {
      // It decides whether a field shows its value or its appearance, and the two may disagree.
      const isIdle = isRedrawn && !changes.includes('answers')
      if (isRedrawn !== wasRedrawn && (isIdle || signedAnswers().length)) changes.push('form')
    } else if (key === 'DR') {
      if (!isNew && values.compare(before, after, true) === 'different') changes.push('form')
    } else if (key === 'XFA') {
      const change = xfaChange(old, now)
      // Its data doesn't tell whose answer a value is: it may be that of a locked field.
      const isInDoubt = change === 'answers' && [...oldNames.values()].some(isLocked)
      changes.push(isInDoubt ? 'signedAnswers' : change)
    } else if (key !== 'DA' || !isNew) changes.push('form')
  }
  const mayRedraw = isRedrawn === wasRedrawn && (formKeys.length || changes.includes('answers'))
  const doubtful = (mayRedraw ? signedAnswers() : [])
    .filter(([num]) => wasRedrawn || !dictAt(old, num).has('AP'))
    .flatMap(([, pages]) => pages)
  return { changes, differing, doubtful }
}

/** Fields must be indirect objects. Readers take the others too, but `walkFields` doesn't. */
function directFields(file: EditedFile, names: Map<number, string>): PdfValue[] {
  const kids = [...names.keys()].map(num => dictAt(file, num).get('Kids'))
  return [acroForm(file).get('Fields'), ...kids]
    .flatMap(list => file.list(list))
    .filter(field => field instanceof Map)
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
