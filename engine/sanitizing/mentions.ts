// Redacted words where no page shows them: in bookmarks, tags, tooltips, comments, link addresses, page
// labels, choice options, fields that never show, and the names of layers and destinations.
import { HIDDEN, NO_VIEW } from '../fields/widget-look'
import { changeCatalog } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { nameTreeEntries } from '../file/name-tree'
import {
  type PdfDict,
  type PdfValue,
  Ref,
  stringBytes,
  textIfString,
  textString
} from '../file/pdf-syntax'
import { removeActions } from './actions'
import { changeEveryDict } from './dictionaries'

export const STAND_IN = '[redacted]'

/** Entries whose strings are there to be read, so that nothing depends on their wording. */
const TEXT_KEYS = [
  ...['Title', 'Alt', 'ActualText', 'E', 'Summary', 'TU', 'Subj', 'RC', 'Desc', 'Name', 'P'],
  ...['Contents', 'DV', 'Author']
]

/** Replaces what the global expression matches, and answers in how many places. */
export function removeMentions(file: EditedFile, words: RegExp): number {
  const textOf = (value: PdfValue | undefined) => textIfString(file.resolve(value))
  const mentions = (text: string) => text.search(words) >= 0
  // Half of an address leads nowhere, or to somebody else.
  let count = removeActions(file, (_, action) => mentions(unescaped(textOf(action.get('URI')))))
  count += removeDestinationNames(file, name => mentions(textOf(name)))
  /** A string or an array of strings; the value itself when it has none of the words. */
  const replaced = (value: PdfValue): PdfValue => {
    const texts = file.items(value).map(textOf)
    if (!texts.some(mentions)) return value
    const items = file
      .items(value)
      .map((item, i) => (mentions(texts[i]) ? textString(texts[i].replace(words, STAND_IN)) : item))
    const rest = Array.isArray(file.resolve(value)) ? items : items[0]
    if (value instanceof Ref) file.set(value.num, rest)
    count++
    return rest
  }
  const replace = (dict: PdfDict, key: string) => {
    if (dict.has(key)) dict.set(key, replaced(dict.get(key)!))
  }
  changeEveryDict(file, dict => {
    // A signature's /Contents is binary.
    for (const key of TEXT_KEYS) if (key !== 'Contents' || dict.has('Rect')) replace(dict, key)
    // The title of a structure element and the author of a comment; a field is known by its /T.
    if (dict.has('S') || (dict.has('Rect') && dict.get('Subtype') !== '/Widget')) replace(dict, 'T')
    const type = file.inherited(dict, 'FT')
    if (type !== '/Tx' && type !== '/Ch') return
    const isShown = shows(file, dict)
    if (!isShown) for (const key of ['V', 'RV']) replace(dict, key)
    // An answer that stays has to remain one of the options.
    const answers = isShown ? file.items(file.inherited(dict, 'V')).map(textOf) : []
    const isChosen = (option: PdfValue) =>
      file.items(option).some(part => answers.includes(textOf(part)))
    const options = file.list(dict.get('Opt'))
    const rest = options.map(option => (isChosen(option) ? option : replaced(option)))
    if (rest.some((option, i) => option !== options[i])) dict.set('Opt', rest)
  })
  return count
}

/** An answer that shows is the user's to mark or to leave. */
function shows(file: EditedFile, field: PdfDict): boolean {
  return [field, ...file.list(field.get('Kids')).map(kid => file.dict(kid))].some(widget =>
    annotShows(file, widget)
  )
}

export function annotShows(file: EditedFile, annot: PdfDict): boolean {
  const { left, right } = file.box(annot.get('Rect'))
  return right > left && !(Number(file.resolve(annot.get('F'))) & (HIDDEN | NO_VIEW))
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

/** A URI with its percent-encoded bytes read as UTF-8. Those that aren't, and a lone "%", stay as they are. */
export const unescaped = (uri: string): string =>
  uri.replace(/(?:%[\da-f]{2})+/gi, bytes => {
    try {
      return decodeURIComponent(bytes)
    } catch {
      return bytes
    }
  })
