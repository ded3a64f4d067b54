// Redacted words where no page shows them: in bookmarks, tags, tooltips, comments, link addresses, page
// labels and the names of layers.
import type { EditedFile } from '../file/edited-file'
import {
  isStringToken,
  type PdfDict,
  type PdfValue,
  Ref,
  textOfString,
  textString
} from '../file/pdf-syntax'
import { removeActions } from './actions'
import { changeEveryDict } from './dictionaries'

const STAND_IN = '[redacted]'

/** Entries whose strings are there to be read, so that nothing depends on their wording. */
const TEXT_KEYS = [
  ...['Title', 'Alt', 'ActualText', 'E', 'Summary', 'TU', 'Subj', 'RC', 'Desc', 'Name', 'P'],
  ...['Contents', 'DV']
]

/** Replaces what the global expression matches, and answers in how many places. */
export function removeMentions(file: EditedFile, words: RegExp): number {
  const textOf = (value: PdfValue | undefined) => {
    const token = file.resolve(value)
    return typeof token === 'string' && isStringToken(token) ? textOfString(token) : ''
  }
  const mentions = (text: string) => text.search(words) >= 0
  // Half of an address leads nowhere, or to somebody else.
  let count = removeActions(file, (_, action) => mentions(unescaped(textOf(action.get('URI')))))
  const replace = (dict: PdfDict, key: string) => {
    const value = dict.get(key)
    const text = textOf(value)
    if (!mentions(text)) return
    dict.set(key, textString(text.replace(words, STAND_IN)))
    if (value instanceof Ref) file.set(value.num, dict.get(key)!)
    count++
  }
  changeEveryDict(file, dict => {
    // A signature's /Contents is binary.
    for (const key of TEXT_KEYS) if (key !== 'Contents' || dict.has('Rect')) replace(dict, key)
    // The title of a structure element and the author of a comment; a field is known by its /T.
    if (dict.has('S') || (dict.has('Rect') && dict.get('Subtype') !== '/Widget')) replace(dict, 'T')
  })
  return count
}

/** A URI with its percent-encoded bytes read as UTF-8. */
function unescaped(uri: string): string {
  try {
    return decodeURIComponent(uri)
  } catch {
    return uri
  }
}
