// Which annotations are comments and nothing else: they do nothing, and look the same wherever they show.
import { HIDDEN, NO_VIEW } from '../fields/widget-look'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'

const REMARKS = 'Text Popup Highlight Underline Squiggly StrikeOut Caret FileAttachment Sound'
const DRAWINGS = 'FreeText Stamp Ink Line Square Circle Polygon PolyLine Redact'
const COMMENTS = `${REMARKS} ${DRAWINGS}`.split(' ')

/** What comments are made of (ISO 32000-2, 12.5.2 and 12.5.6). */
const ENTRIES = new Set(
  `Type Subtype Rect Contents P NM M F AP AS Border C StructParent BM CA ca Lang
  T Popup RC CreationDate IRT Subj RT IT Open Name State StateModel FS Sound
  DA Q DS CL BE BS RD LE L LL LLE LLO Cap CP CO Measure IC Vertices Path InkList QuadPoints Sy
  RO OverlayText Repeat`.split(/\s+/)
)

/** The same of a signature field and its widget (ISO 32000-2, 12.5.6.19 and 12.7.5.5). */
const FIELD_ENTRIES = new Set(
  `Type Subtype Rect Contents P NM M F AP AS Border BS C StructParent Lang MK H
  FT Parent Kids T TU TM Ff V DV Lock SV DA DR Q DS RV`.split(/\s+/)
)

/** ToggleNoView shows what was hidden, or hides it, under the pointer. */
const TOGGLE_NO_VIEW = 256

export const isSubtype = (file: EditedFile, annot: PdfDict, subtype: string) =>
  file.resolve(annot.get('Subtype')) === `/${subtype}`

export const isComment = (file: EditedFile, annot: PdfDict) =>
  COMMENTS.some(subtype => isSubtype(file, annot, subtype))

/** Data that a program keeps for itself (ISO 32000-1, annex E), also under a name without its prefix. */
const PRIVATE = /^([A-Z]{4}[:_]|XX|TrnCustomData$)/

/** An entry that only some program knows can't do anything if it leads nowhere. */
const isSimple = (file: EditedFile, value: PdfValue) =>
  file.items(value).every(item => typeof file.resolve(item) === 'string')

/** Its looks have no states to choose from. */
const hasSingleLooks = (file: EditedFile, annot: PdfDict) =>
  [...file.dict(annot.get('AP')).values()].every(look => file.stream(look))

export function isPlainComment(file: EditedFile, annot: PdfDict): boolean {
  const isPopup = isSubtype(file, annot, 'Popup')
  // Only a note's window has a parent. Any other annotation would become a part of a form field.
  const isKnown = (key: string) =>
    key === 'Parent' ? isPopup : key === 'AP' ? !isPopup : ENTRIES.has(key)
  return (
    isComment(file, annot) &&
    hasOnly(file, annot, isKnown) &&
    hasSingleLooks(file, annot) &&
    hasPlainLook(file, annot)
  )
}

/** Whether an entry that came to a signed annotation says only what was so before. `page` has both. */
export function isTrueOf(file: EditedFile, annot: Ref, key: string, page: PdfDict): boolean {
  const value = file.dict(annot).get(key)
  const held = file.dict(value)
  const names = (other: PdfValue | undefined, num: number) =>
    other instanceof Ref && other.num === num
  const isListed = (num: number, owner: PdfDict) =>
    file.list(owner.get('Annots')).some(it => names(it, num))
  if (key === 'Type') return file.resolve(value) === '/Annot'
  if (key === 'P') return isListed(annot.num, held)
  // Readers leave a note's text to its window, be that there or not.
  if (key === 'Popup')
    return (
      isSubtype(file, held, 'Popup') &&
      names(held.get('Parent'), annot.num) &&
      value instanceof Ref &&
      isListed(value.num, page)
    )
  return typeof file.resolve(value) === 'string'
}

/** Whether a signature field does nothing but hold its signature. */
export const isPlainField = (file: EditedFile, field: PdfDict): boolean =>
  hasOnly(file, field, key => FIELD_ENTRIES.has(key)) && hasPlainLook(file, field)

const hasOnly = (file: EditedFile, annot: PdfDict, isKnown: (key: string) => boolean): boolean =>
  [...annot].every(([key, value]) => isKnown(key) || PRIVATE.test(key) || isSimple(file, value))

/** Whether it shows on paper what it shows on the screen. */
function hasPlainLook(file: EditedFile, annot: PdfDict): boolean {
  const flags = Number(file.resolve(annot.get('F'))) || 0
  const isOnlyPrinted = (flags & (NO_VIEW | HIDDEN)) === NO_VIEW
  return !isOnlyPrinted && !(flags & TOGGLE_NO_VIEW) && !isLayered(file, annot.get('AP'))
}

const LAYER_KEYS = ['OC', 'OCGs', 'Usage']

/** Whether optional content is in it, which may show only on paper or at some zoom. */
export function isLayered(file: EditedFile, look: PdfValue | undefined): boolean {
  const met = new Set([file.resolve(look)])
  for (const value of met) {
    if (value === '/OCG' || value === '/OCMD') return true
    if (value instanceof Map && LAYER_KEYS.some(key => value.has(key))) return true
    if (value instanceof Map || Array.isArray(value))
      for (const item of value.values()) met.add(file.resolve(item))
  }
  return false
}
