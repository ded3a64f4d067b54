// What has become of a form since a signature was made. `formChanges` lists the steps; a table judges each field.

import { byName } from '../../common/by-name'
import { FIELD_FLAGS } from '../../common/forms/form-types'
import { acroForm, dictAt, textOf } from '../fields/field-tree'
import { NO_VIEW } from '../fields/widget-look'
import type { EditedFile } from '../file/edited-file'
import { isStringToken, type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { xfaChange } from '../xfa/xfa-changes'
import type { Difference, LaterSignatures, Widgets } from './changes'
import { isForSignatures, isSignatureField, signatureReader } from './later-signatures'
import { isLayered, isPlainField, isSubtype, isTrueOf } from './plain-annotations'
import { namesInAnnot, resourceChange } from './resources'
import { fieldNames, lockedFields } from './restrictions'
import type { Change } from './rule'
import {
  hasLook,
  inheritedIn,
  isBlankValue,
  isDrawnAlike,
  showsValue,
  wasBlank
} from './shown-answers'
import type { ValueComparison } from './value-comparison'

/** The forms of both revisions, and what their fields are judged by. */
interface Forms {
  values: ValueComparison
  /** By object number: the names of all fields and widgets, and the pages of the widgets. */
  names: Record<'before' | 'after', Map<number, string>>
  widgets: Widgets
  /** Readers were to draw all fields from their values. */
  wasRedrawn: boolean
  isLocked(name: string): boolean
}

/**
 * `mayRefill`: the signature certifies the file, and lets answers change.
 *
 * 1. Each field and widget of either revision is described by what it was and what differs (`fieldChange`).
 * 2. The first row of `FIELD_RULE` that fits names the change.
 * 3. What only the whole form tells follows: totals that moved by themselves, and fields that changed places.
 * 4. The form's own entries are judged one by one (`entryChanges`).
 */
export function formChanges(
  values: ValueComparison,
  widgets: Widgets,
  signedAnnots: PdfDict[],
  later: LaterSignatures,
  mayRefill: boolean
): Difference[] {
  const { old, now } = values
  const forms: Forms = {
    values,
    names: { before: fieldNames(old), after: fieldNames(now) },
    widgets,
    wasRedrawn: needsAppearances(old),
    isLocked: lockedFields(old)
  }
  const fields = changedFields(forms, signatureReader(old, now, later), mayRefill)
  const isAnswered = fields.some(({ change }) => ANSWERS.includes(change))
  // A read-only total may follow the answers that it is calculated from, but not move by itself.
  const isTotalMoved = !isAnswered && fields.some(({ change }) => change === 'calculated')
  const ofTheWhole: Change[] = [
    ...(isTotalMoved ? (['lockedAnswers'] as const) : []),
    ...(keepsOrder(forms) ? [] : (['form'] as const)),
    ...entryChanges(forms, signedAnnots, isAnswered, mayRefill)
  ]
  return [...fields, ...ofTheWhole.map(change => ({ change }))]
}

const ANSWERS: Change[] = ['answers', 'ticks', 'changedAnswers']

/** Steps 1 and 2. */
function changedFields(
  forms: Forms,
  signatureOf: ReturnType<typeof signatureReader>,
  mayRefill: boolean
): Difference[] {
  const { values, names, widgets } = forms
  const known = [names.before, widgets.before, names.after, widgets.after]
  const numbers = new Set(known.flatMap(byNumber => [...byNumber.keys()]))
  return [...numbers].flatMap(num => {
    const field = fieldChange(forms, num)
    const outcome = field && FIELD_RULE.find(([, fits]) => fits(field, mayRefill))![0]
    if (!outcome) return []
    const place = {
      page: (widgets.after.get(num) ?? widgets.before.get(num))?.[0],
      rect: values.now.numbers(dictAt(values.now, num).get('Rect')),
      name: names.after.get(num) ?? names.before.get(num),
      annot: num
    }
    return { ...place, ...(outcome === 'signature' ? signatureOf(num) : { change: outcome }) }
  })
}

const { READONLY, PUSHBUTTON } = FIELD_FLAGS
/** The annotation flags ReadOnly and Locked. */
const LOCKING_FLAGS = 64 | 128
const PRINT = 4

/** A field or widget that isn't as it was signed. */
interface FieldChange {
  /** It wasn't there, or is no longer where it was, or has another name. */
  isNew: boolean
  isMoved: boolean
  /** A new one that shares its name, and so its value, with a signed one. */
  isNamesake: boolean
  /** It only groups others. */
  isBranch: boolean

  isSignature: boolean
  isButton: boolean
  isTick: boolean
  isCalculated: boolean
  isReadOnly: boolean
  /** A signature has locked it. */
  isLocked: boolean
  /** The signer saw no answer in it. */
  wasBlank: boolean
  wasSigned: boolean
  /** It had no appearance, or one that readers were to make anew. */
  hadNoLook: boolean

  /** Its value isn't what it was. */
  isAnswered: boolean
  /** It got the parent that it lacked, without which some readers show neither its answer nor its appearance. */
  isAdopted: boolean
  /** It got an appearance, and nothing else. */
  isOnlyDrawn: boolean
  /** It was locked, and nothing else. */
  isOnlyLocked: boolean
  /** More than its answer was changed, such as its place or its script. */
  isRebuilt: boolean
  /** It has come to look one way on the screen and another on paper. */
  isTwoFaced: boolean
}

/** "signature": what it is depends on the signature that it holds. */
type Outcome = Change | 'signature' | null

/** The first row that fits says what became of a field. `mayRefill`: the certification allows it. */
const FIELD_RULE: [Outcome, (field: FieldChange, mayRefill: boolean) => boolean][] = [
  ['form', it => it.isNamesake],
  [null, it => it.isNew && it.isBranch && !it.isTwoFaced],
  ['signature', it => it.isNew && it.isSignature && !it.isTwoFaced],
  ['form', it => it.isNew || it.isMoved || it.isRebuilt],
  ['answers', it => it.isAdopted && it.isOnlyLocked],
  ['lockedFields', it => it.isOnlyLocked],

  ['form', it => it.isSignature && (it.wasSigned || !it.isAnswered || it.isTwoFaced)],
  ['signature', it => it.isSignature],

  ['lockedAnswers', it => it.isAnswered && (it.isLocked || (it.isReadOnly && !it.isCalculated))],
  ['form', it => it.isLocked || (it.isReadOnly && !it.isCalculated)],
  ['signedAnswers', (it, mayRefill) => !it.wasBlank && !(mayRefill && it.isAnswered)],
  ['form', it => it.isButton || it.isTwoFaced],
  // A field that looks different without an answer is the mark of a shadow attack. But programs draw those that
  // nobody has drawn yet.
  ['form', it => !it.isAnswered && !(it.hadNoLook && it.isOnlyDrawn)],

  ['calculated', it => it.isReadOnly],
  ['changedAnswers', it => !it.wasBlank],
  ['ticks', it => it.isTick],
  ['answers', () => true]
]

/** The entries that show an answer or a signature, and change with it. */
const SHOWING = 'AP AS DA DS MK BS I TI RV DR Lock'.split(' ')
/** These are compared by themselves, flags as far as they are numbers. */
const [APART, FLAGS] = [
  ['Kids', 'V'],
  ['Ff', 'F']
]
/** Those of them that a field may take from its parent. */
const INHERITABLE = ['DA', 'DS', 'DR']
/** These may come to a field that had none, if they are true: iText and PDFBox complete what they fill in. */
const NEW_IN_FIELD = ['Type', 'P', 'NM']

const flagsOf = (file: EditedFile, dict: PdfDict, key: string) =>
  Number(inheritedIn(file, dict, key)) || 0

const isFlags = (file: EditedFile, dict: PdfDict, key: string) =>
  /^\d+$/.test(String(file.resolve(dict.get(key)) ?? 0))

/** A field with all below it, which may take from it what they lack. */
function withKids(file: EditedFile, field: PdfDict): PdfDict[] {
  const family = new Set([field])
  for (const one of family) for (const kid of file.list(one.get('Kids'))) family.add(file.dict(kid))
  return [...family]
}

/** What has become of a field or widget; null when nothing has. */
function fieldChange({ values, names, widgets, ...forms }: Forms, num: number): FieldChange | null {
  const { old, now } = values
  const [before, after] = [dictAt(old, num), dictAt(now, num)]
  const [oldPages, newPages] = [widgets.before.get(num), widgets.after.get(num)]
  const [oldName, newName] = [names.before.get(num), names.after.get(num)]
  const isNew = oldName === undefined && !oldPages
  const isMoved =
    !isNew &&
    (String(oldPages) !== String(newPages) ||
      (oldName ?? newName) !== newName ||
      !keepsKids(values, num))
  const isAnswered = !values.isSame(old.inherited(before, 'V'), now.inherited(after, 'V'))
  const keys = isNew ? [] : changedEntries(values, num, isAnswered)
  const [oldFlags, newFlags] = [
    [flagsOf(old, before, 'Ff'), Number(old.resolve(before.get('F'))) || 0],
    [flagsOf(now, after, 'Ff'), Number(now.resolve(after.get('F'))) || 0]
  ]
  const isFlagged = String(oldFlags) !== String(newFlags)
  // Here the walk of the form has added a missing /Parent, as Vellumora does in the file when it fills a form in.
  const isAdopted =
    !isNew &&
    old.changed.has(num) !== now.changed.has(num) &&
    (before.has('AP') || !isBlankValue(old, before))
  if (!isNew && !isMoved && !isAnswered && !keys.length && !isFlagged && !isAdopted) return null

  const [file, dict] = isNew ? [now, after] : [old, before]
  const type = inheritedIn(file, dict, 'FT')
  const isSignature = type === '/Sig'
  const isBranch =
    isNew &&
    !newPages &&
    now.list(after.get('Kids')).length > 0 &&
    isForSignatures(now, new Ref(num))
  // Whoever signs in a box that shows has it printed.
  const isPrinted = isSignature && isAnswered && !(oldFlags[1] & NO_VIEW)
  const mayGain = [READONLY, isPrinted ? LOCKING_FLAGS | PRINT : LOCKING_FLAGS]
  const isCalculated = old.dict(old.inherited(before, 'AA')).has('C')
  return {
    isNew,
    isMoved,
    isNamesake: isNew && isNamesake(values, names.before, after, newName ?? '', isBranch),
    isBranch,
    isSignature,
    isButton: type === '/Btn' && (oldFlags[0] & PUSHBUTTON) !== 0,
    isTick: type === '/Btn',
    isCalculated,
    isReadOnly: (oldFlags[0] & READONLY) !== 0,
    isLocked: forms.isLocked(oldName ?? textOf(old, old.inherited(before, 'T'))),
    wasBlank: wasBlank(old, before, isCalculated),
    wasSigned: old.dict(old.inherited(before, 'V')).has('Contents'),
    hadNoLook: !hasLook(old, before) || forms.wasRedrawn,
    isAnswered,
    isAdopted,
    isOnlyDrawn: keys.every(key => key === 'AP' || key === 'AS'),
    isOnlyLocked: !isAnswered && !keys.length,
    isRebuilt:
      (isAdopted && !isBlankValue(old, before) && !showsValue(old, before)) ||
      keys.some(key => !SHOWING.includes(key)) ||
      oldFlags.some((flags, i) => (flags | (newFlags[i] & mayGain[i])) !== newFlags[i]),
    isTwoFaced: isNew
      ? !isPlainField(now, after)
      : isLayered(now, after.get('AP')) && !isLayered(old, before.get('AP'))
  }
}

/** The entries of a field that differ, its value apart, by more than honest programs change beside the answer. */
function changedEntries(values: ValueComparison, num: number, isAnswered: boolean): string[] {
  const { old, now } = values
  const [before, after] = [dictAt(old, num), dictAt(now, num)]
  const usedNames = () => withKids(old, before).flatMap(field => namesInAnnot(old, field))
  const isText = (value: PdfValue | undefined) => isStringToken(String(value ?? '()'))
  const isUpkeep = (key: string): boolean => {
    if (FLAGS.includes(key)) return isFlags(old, before, key) && isFlags(now, after, key)
    if (NEW_IN_FIELD.includes(key))
      return !before.has(key) && isTrueOf(now, new Ref(num), key, now.dict(after.get('P')))
    // Programs add the fonts of the answer.
    if (key === 'DR') {
      const [was, is] = [old.inherited(before, key), now.inherited(after, key)]
      return !resourceChange(values, was, is, usedNames, true)
    }
    // Poppler, pdf.js and iText date each field that they fill in. A page transition has a name there.
    if (key === 'M')
      return [old.resolve(before.get(key)), now.resolve(after.get(key))].every(isText)
    // Some programs blank out the description of each field that they fill in.
    return key === 'TU' && isAnswered && !textOf(now, after.get(key))
  }
  const led = INHERITABLE.filter(
    key => !values.isSame(old.inherited(before, key), now.inherited(after, key))
  )
  const changed = new Set([...values.changedKeys(before, after, APART), ...led])
  return [...changed].filter(key => !isUpkeep(key))
}

/** Fields of one name share their value, so a new one could lend its own to a signed one. */
function isNamesake(
  { old, now }: ValueComparison,
  signedNames: Map<number, string>,
  field: PdfDict,
  name: string,
  isBranch: boolean
): boolean {
  const signed = [...signedNames].filter(([, it]) => it === name)
  if (isBranch && !isSignatureField(now, field)) return signed.length > 0 || field.has('V')
  return field.has('T') && signed.some(([num]) => !isSignatureField(old, dictAt(old, num)))
}

/** Whether readers find the same field under each name: of two, they take the first. */
function keepsOrder({ values, names: { before, after } }: Forms): boolean {
  const firsts = (names: Map<number, string>, other: Map<number, string>) =>
    new Map(
      [...names]
        .filter(([num]) => other.has(num))
        .reverse()
        .map(([num, it]) => [it, num])
    )
  const newFirsts = firsts(after, before)
  return (
    [...firsts(before, after)].every(([name, num]) => newFirsts.get(name) === num) &&
    values.isSame(directFields(values.old, before), directFields(values.now, after))
  )
}

/**
 * Whether a field has the kids that it had. Signing programs such as pyHanko add a field to the end of a group if
 * its name asks for that ("form.Signature2"). Any other kid makes something else of its parent: one that shows on
 * the page itself is no longer drawn. And the place of a radio button among its kin decides what it stands for
 * (ISO 32000-1, 12.7.4.2.4).
 */
function keepsKids({ old, now }: ValueComparison, num: number): boolean {
  const [before, after] = [old, now].map(file => dictAt(file, num))
  const [kids, newKids] = [old.list(before.get('Kids')), now.list(after.get('Kids'))]
  const numbers = (list: PdfValue[]) => list.map(kid => (kid instanceof Ref ? kid.num : 0)).join()
  const added = newKids.slice(kids.length)
  const isGroup = () => kids.length > 0 && kids.every(kid => old.dict(kid).has('T'))
  return (
    before.has('Kids') === after.has('Kids') &&
    numbers(kids) === numbers(newKids.slice(0, kids.length)) &&
    (!added.length ||
      (isGroup() && added.every(kid => now.dict(kid).has('T') && isForSignatures(now, kid))))
  )
}

/** Fields must be indirect objects. Readers take the others too, but `walkFields` doesn't. */
function directFields(file: EditedFile, names: Map<number, string>): PdfValue[] {
  const kids = [...names.keys()].map(num => dictAt(file, num).get('Kids'))
  return [acroForm(file).get('Fields'), ...kids]
    .flatMap(list => file.list(list))
    .filter(field => field instanceof Map)
}

/** Some readers take anything but "false" for "true". */
const needsAppearances = (file: EditedFile) =>
  !['false', 'null', undefined].includes(
    file.resolve(acroForm(file).get('NeedAppearances')) as string | undefined
  )

/** The changes among the entries of the form itself. */
function entryChanges(
  { values, names, wasRedrawn, isLocked }: Forms,
  signedAnnots: PdfDict[],
  isAnswered: boolean,
  mayRefill: boolean
): Change[] {
  const { old, now } = values
  const [before, after] = [old, now].map(acroForm)
  const isRedrawn = needsAppearances(now)
  const answers = signedAnnots.filter(
    annot =>
      ['/Tx', '/Ch'].includes(String(inheritedIn(old, annot, 'FT'))) && !wasBlank(old, annot, false)
  )
  /** Those that readers draw from their values, with what the form states for all fields. */
  const drawn = answers.filter(field => wasRedrawn || isRedrawn || !hasLook(old, field))
  const typed = signedAnnots.filter(
    annot => isSubtype(old, annot, 'FreeText') && !hasLook(old, annot)
  )
  const usedNames = () =>
    signedAnnots.flatMap(annot =>
      namesInAnnot(old, annot, !drawn.includes(annot) && !typed.includes(annot))
    )
  const judge = byName<() => Change | null>({
    Fields: () => null,
    // Whoever signs states that the file has signatures, and is to be appended to.
    SigFlags() {
      const [flags, newFlags] = [before, after].map((form, i) =>
        Number([old, now][i].resolve(form.get('SigFlags')) ?? 0)
      )
      return (flags & newFlags) === flags ? 'upkeep' : 'form'
    },
    // It decides whether a field shows its value or its appearance, and the two may disagree. PDFBox and
    // iText can set it, to leave the drawing of the answers to the reader.
    NeedAppearances: () =>
      isRedrawn === wasRedrawn ||
      (isAnswered && !answers.length && signedAnnots.every(it => isDrawnAlike(old, it)))
        ? 'upkeep'
        : 'form',
    DR() {
      const change = resourceChange(values, before.get('DR'), after.get('DR'), usedNames, true)
      return change === 'pages' ? 'form' : change
    },
    DA: () => (before.has('DA') || drawn.some(it => !old.inherited(it, 'DA')) ? 'form' : 'upkeep'),
    XFA() {
      if (!before.has('XFA') || !after.has('XFA')) return 'form'
      const change = xfaChange(old, now)
      // Its data doesn't tell whose answer a value is: it may be that of a locked field.
      if (change === 'answers' && [...names.before.values()].some(isLocked)) return 'signedAnswers'
      return change === 'signedAnswers' && mayRefill ? 'changedAnswers' : change
    }
  })
  return values.changedKeys(before, after).flatMap(key => {
    const change = judge.get(key)
    return change ? (change() ?? []) : 'form'
  })
}
