// Removing scripts and other actions wherever they stand: on the catalog, pages, annotations, fields
// and bookmarks, and anywhere in a /Next chain (ISO 32000-1, 12.6).
import { changeCatalog } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { nameTreeEntries } from '../file/name-tree'
import { type PdfDict, type PdfValue, textIfString } from '../file/pdf-syntax'
import { changeEveryDict, nameIn } from './dictionaries'
import { cutFromXfa } from './xfa-packets'

/** Tells by an action's type, such as "Launch", and its dictionary whether it has to go. */
type ActionTest = (type: string, action: PdfDict) => boolean

/** Entries that hold an action; /Next may hold an array of them. */
const ACTION_KEYS = ['A', 'OpenAction', 'PA', 'NA', 'Next']

/** Removes the actions that pass the test, and answers how many. The others of a chain stay. */
export function removeActions(file: EditedFile, goes: ActionTest): number {
  let count = 0
  const isGoing = (value: PdfValue) => {
    const action = file.dict(value)
    const type = nameIn(file, action, 'S')
    return type !== '' && goes(type, action)
  }
  const survivors = (chain: PdfValue | undefined, seen: Set<PdfDict>): PdfValue[] =>
    file.items(chain).flatMap(item => {
      if (!isGoing(item)) return [item]
      const action = file.dict(item)
      if (seen.has(action)) return []
      count++
      return survivors(action.get('Next'), seen.add(action))
    })
  const prune = (dict: PdfDict, key: string): boolean => {
    if (!dict.has(key) || !file.items(dict.get(key)).some(isGoing)) return false
    const [first, ...others] = survivors(dict.get(key), new Set())
    if (!first) dict.delete(key)
    else if (!others.length) dict.set(key, first)
    else {
      const action = new Map(file.dict(first))
      dict.set(key, action.set('Next', [...file.items(action.get('Next')), ...others]))
    }
    return true
  }
  const pruneAll = (dict: PdfDict) => {
    for (const key of ACTION_KEYS) prune(dict, key)
    // Each entry of an additional-actions dictionary is an action.
    const triggers = new Map(file.dict(dict.get('AA')))
    const pruned = [...triggers.keys()].filter(key => prune(triggers, key))
    if (pruned.length && triggers.size) dict.set('AA', triggers)
    else if (pruned.length) dict.delete('AA')
  }
  changeEveryDict(file, pruneAll, [...ACTION_KEYS, 'AA'])
  return count
}

/** Removes every additional-actions dictionary (/AA). Answers how many triggers they had. */
export function removeTriggers(file: EditedFile): number {
  let count = 0
  const remove = (dict: PdfDict) => {
    count += file.dict(dict.get('AA')).size
    dict.delete('AA')
  }
  changeEveryDict(file, remove, ['AA'])
  return count
}

/** Removes the scripts of the /JavaScript name tree, and answers how many. */
export function removeDocumentScripts(file: EditedFile): number {
  const tree = file.dict(file.catalog.get('Names')).get('JavaScript')
  if (tree === undefined) return 0
  const count = nameTreeEntries(file, tree).length
  changeCatalog(file, ['Names'], names => names.delete('JavaScript'))
  return count
}

/** Removes JavaScript wherever it stands, and answers how much; every other action stays. */
export function removeJavaScript(file: EditedFile): number {
  const isScript: ActionTest = (type, action) =>
    type === 'JavaScript' || (type === 'URI' && isScriptUri(file, action))
  // This walk comes first: it also spells disguised keys plainly.
  return removeActions(file, isScript) + removeDocumentScripts(file) + removeEmbeddedScripts(file)
}

/** The scripts of renditions, 3D models, rich media and XFA forms. */
function removeEmbeddedScripts(file: EditedFile): number {
  let count = 0
  const keys = ['JS', 'OnInstantiate', 'Scripts']
  const remove = (dict: PdfDict) => {
    for (const key of keys) if (dict.delete(key)) count++
  }
  changeEveryDict(file, remove, keys)
  return count + cutFromXfa(file, 'script')
}

/** Actions that run code, or reach files and servers. */
const ACTIVE_TYPES = new Set(['JavaScript', 'Launch', 'ImportData', 'SubmitForm'])

/** Removes all that runs by itself or runs code, and answers how many scripts and actions that were. */
export function removeScripts(file: EditedFile): number {
  // This walk comes first: it also spells disguised keys plainly.
  let count = removeTriggers(file) + removeDocumentScripts(file)
  // Opening at a certain page goes with the rest, but is nothing to report.
  const opening = file.dict(file.catalog.get('OpenAction'))
  if (opening.size && (nameIn(file, opening, 'S') !== 'GoTo' || opening.has('Next'))) count++
  changeCatalog(file, [], catalog => catalog.delete('OpenAction'))
  count += removeActions(
    file,
    (type, action) => ACTIVE_TYPES.has(type) || (type === 'URI' && isScriptUri(file, action))
  )
  return count + removeEmbeddedScripts(file)
}

function isScriptUri(file: EditedFile, action: PdfDict): boolean {
  return /^\s*javascript:/i.test(textIfString(file.resolve(action.get('URI'))))
}
