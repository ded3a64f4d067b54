// Reading comments from their dictionaries.
import type { EditedFile } from '../file/edited-file'
import { isStringToken, type PdfDict, type PdfValue, textOfString } from '../file/pdf-syntax'

/** The annotation flag. */
export const HIDDEN = 2

const NO_COMMENTS = new Set<PdfValue | undefined>(['/Link', '/Widget', '/Popup', undefined])

export function isComment(file: EditedFile, annot: PdfValue): boolean {
  return !NO_COMMENTS.has(file.resolve(file.dict(annot).get('Subtype')))
}

export function commentsOn(file: EditedFile, page: PdfValue): PdfValue[] {
  return file.list(file.dict(page).get('Annots')).filter(annot => isComment(file, annot))
}

/** A text string, or a name without its slash; "" for anything else. */
export function textAt(file: EditedFile, dict: PdfDict, key: string): string {
  const value = file.resolve(dict.get(key))
  if (typeof value !== 'string') return ''
  if (isStringToken(value)) return textOfString(value)
  return value.startsWith('/') ? value.slice(1) : ''
}

/** How the names begin that `fingerprint` makes. */
export const FINGERPRINT = 'comment-'

/** A name for a comment that follows from where it is and what it says. */
export function fingerprint(file: EditedFile, dict: PdfDict, page: number): string {
  const texts = ['T', 'Contents', 'M'].map(key => textAt(file, dict, key))
  const corners = file.numbers(dict.get('Rect')).map(Math.round)
  let hash = 0xcbf29ce484222325n
  // FNV-1a.
  for (const char of JSON.stringify([page, dict.get('Subtype'), corners, texts]))
    hash = BigInt.asUintN(64, (hash ^ BigInt(char.codePointAt(0)!)) * 0x100000001b3n)
  return FINGERPRINT + hash.toString(36)
}
