// Redacted words where no page shows them: in bookmarks, tags, tooltips, comments, link addresses, page
// labels, fields that never show, and the names of layers and destinations.
import { changeCatalog } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { nameTreeEntries } from '../file/name-tree'
import {
  isStringToken,
  type PdfDict,
  type PdfValue,
  Ref,
  stringBytes,
  textOfString,
  textString
} from '../file/pdf-syntax'
import { removeActions } from './actions'
import { changeEveryDict } from './dictionaries'

const STAND_IN = '[redacted]'

/** Entries whose strings are there to be read, so that nothing depends on their wording. */
const TEXT_KEYS = [
  ...['Title', 'Alt', 'ActualText', 'E', 'Summary', 'TU', 'Subj', 'RC', 'Desc', 'Name', 'P'],
  ...['Contents', 'DV', 'Author']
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
  count += removeDestinationNames(file, name => mentions(textOf(name)))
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
    if (dict.has('V') && file.inherited(dict, 'FT') === '/Tx' && !shows(file, dict))
      replace(dict, 'V')
  })
  return count
}

/** The annotation flags Hidden and NoView. */
const UNSEEN = 2 | 32

/** An answer that shows is the user's to mark or to leave. */
function shows(file: EditedFile, field: PdfDict): boolean {
  return [field, ...file.list(field.get('Kids')).map(kid => file.dict(kid))].some(widget => {
    const { left, right } = file.box(widget.get('Rect'))
    return right > left && !(Number(file.resolve(widget.get('F'))) & UNSEEN)
  })
}

/** Links and bookmarks that led to such a name get its explicit destination. Answers how many names go. */
function removeDestinationNames(file: EditedFile, goes: (name: PdfValue) => boolean): number {
  const entries = nameTreeEntries(file, file.dict(file.catalog.get('Names')).get('Dests'))
  const keyOf = (name: PdfValue) => stringBytes(String(file.resolve(name)))
  const gone = new Map(
    entries.filter(([name]) => goes(name)).map(([name, to]) => [keyOf(name), to])
  )
  if (!gone.size) return 0
  const kept = dictionary({ Names: entries.filter(([name]) => !goes(name)).flat() })
  changeCatalog(file, ['Names'], names => names.set('Dests', file.add(kept)))
  changeEveryDict(file, dict => {
    const key = dict.get('S') === '/GoTo' ? 'D' : 'Dest'
    const name = dict.get(key)
    const target = name && goes(name) && gone.get(keyOf(name))
    if (target) dict.set(key, file.dict(target).get('D') ?? target)
  })
  return gone.size
}

/** A URI with its percent-encoded bytes read as UTF-8. */
function unescaped(uri: string): string {
  try {
    return decodeURIComponent(uri)
  } catch {
    return uri
  }
}
