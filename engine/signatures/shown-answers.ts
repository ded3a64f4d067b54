// What a field showed to the signer: its answer, and its appearance.
import { FIELD_FLAGS } from '../../common/forms/form-types'
import { textOf } from '../fields/field-tree'
import type { EditedFile } from '../file/edited-file'
import {
  isStringToken,
  type PdfDict,
  type PdfValue,
  textOfString,
  tokens
} from '../file/pdf-syntax'
import { isSubtype } from './plain-annotations'

const { COMBO } = FIELD_FLAGS

export const inheritedIn = (file: EditedFile, dict: PdfDict, key: string) =>
  file.resolve(file.inherited(dict, key))

export const hasLook = (file: EditedFile, annot: PdfDict) =>
  file.dict(file.dict(annot.get('AP')).get('N')).size > 0

const stateOf = (file: EditedFile, field: PdfDict) =>
  String(file.resolve(field.get('AS')) ?? '/').slice(1)

/** What the appearance of a field draws, in its present state. */
function shownIn(file: EditedFile, field: PdfDict): string[] {
  const look = file.dict(field.get('AP')).get('N')
  const shown = file.stream(look) ? look : file.dict(look).get(stateOf(file, field))
  return [...tokens(file.joined(shown))]
}

const wordsOf = (shown: string[]) =>
  shown.flatMap(token => (isStringToken(token) ? textOfString(token) : [])).join('')

export const showsValue = (file: EditedFile, field: PdfDict): boolean => {
  const value = textOf(file, file.inherited(field, 'V'))
  return value === stateOf(file, field) || value === wordsOf(shownIn(file, field))
}

/** Whether a field without an answer, or a button, shows the same when readers draw it anew from its /MK. */
export function isDrawnAlike(file: EditedFile, field: PdfDict): boolean {
  const type = inheritedIn(file, field, 'FT')
  if (!isSubtype(file, field, 'Widget') || type === '/Sig') return true
  const state = stateOf(file, field)
  const shown = shownIn(file, field)
  const frame = file.dict(field.get('MK'))
  const words = wordsOf(shown)
  const isTicked = type === '/Btn' && !['', 'Off'].includes(state)
  const isFilled = shown.some(token => ['f', 'F', 'f*', 'B', 'B*', 'b', 'b*'].includes(token))
  return (
    !shown.some(token => ['Do', 'BI', 'sh'].includes(token)) &&
    (words.trim().length <= 1 || words === textOf(file, frame.get('CA'))) &&
    (!isFilled || isTicked || frame.has('BG'))
  )
}

/** Operators that paint more than the frame of a field: images, shadings, and curves such as those of letters. */
const DRAWING = ['Do', 'BI', 'sh', 'c', 'v', 'y']

/** A total of nothing yet counts as blank. */
function isBlankToken(token: PdfValue | undefined, isCalculated = false): boolean {
  const isNothing = (text: string) => (isCalculated ? /^[^1-9\p{L}]*$/u : /^[\s\0]*$/).test(text)
  return (
    typeof token === 'string' &&
    (isStringToken(token) ? isNothing(textOfString(token)) : ['/Off', '/', 'null'].includes(token))
  )
}

export const isBlankValue = (file: EditedFile, field: PdfDict, isCalculated?: boolean): boolean =>
  file
    .items(file.inherited(field, 'V'))
    .every(item => isBlankToken(file.resolve(item) ?? 'null', isCalculated))

/** Whether the signer saw no answer in the field. */
export function wasBlank(file: EditedFile, field: PdfDict, isCalculated: boolean): boolean {
  const isBlank = (token: PdfValue | undefined) => isBlankToken(token, isCalculated)
  if (!isBlankValue(file, field, isCalculated)) return false
  if (inheritedIn(file, field, 'FT') === '/Btn')
    return isBlank(file.resolve(field.get('AS')) ?? '/')
  // Its appearance may show what its value doesn't say. A list box shows its choices, though.
  const isList = field.has('Opt') && !(Number(inheritedIn(file, field, 'Ff')) & COMBO)
  const shown = isList ? [] : [...tokens(file.joined(file.dict(field.get('AP')).get('N')))]
  return shown.every(
    token => !DRAWING.includes(token) && (!/^(\(|<[^<])/.test(token) || isBlank(token))
  )
}
