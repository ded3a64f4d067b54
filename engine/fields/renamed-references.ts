// What refers to form fields by name: scripts, the lists of reset, submit and hide actions, signature locks.

import type { EditedFile } from '../file/edited-file'
import { nameTreeEntries, setNameTreeEntry } from '../file/name-tree'
import { type PdfDict, type PdfValue, Ref, textString } from '../file/pdf-syntax'
import { dictAt, type FieldTree, textOf } from './field-tree'
import { type Renaming, renameInScript, renamingOf } from './renaming'

/** Makes fields, other annotations, pages, bookmarks and the catalog use the new names of fields. */
export function renameReferences(
  file: EditedFile,
  holders: Iterable<number>,
  renaming: Renaming
): void {
  for (const num of holders) {
    const dict = dictAt(file, num)
    const renamed = inHolder(file, dict, renaming)
    if (renamed !== dict) file.set(num, renamed)
  }
}

/** The same for one field of the document, in all that the document has. */
export function followRenaming(
  file: EditedFile,
  { names }: FieldTree,
  pages: number[],
  from: string,
  to: string
): void {
  const renaming = renamingOf(new Map([[from, to]]))
  const annots = pages.flatMap(page => file.list(dictAt(file, page).get('Annots')))
  const others = [file.trailer.get('Root'), ...annots, ...bookmarks(file)]
  const nums = others.flatMap(other => (other instanceof Ref ? other.num : []))
  renameReferences(file, new Set([...names.keys(), ...pages, ...nums]), renaming)
  const scripts = file.dict(file.catalog.get('Names')).get('JavaScript')
  for (const [key, action] of nameTreeEntries(file, scripts)) {
    const renamed = inAction(file, action, renaming)
    if (renamed !== action)
      setNameTreeEntry(file, ['Names', 'JavaScript'], String(file.resolve(key)), renamed)
  }
}

function bookmarks(file: EditedFile): Ref[] {
  const found = new Map<number, Ref>()
  const waiting = [file.dict(file.catalog.get('Outlines')).get('First')]
  while (waiting.length) {
    const item = waiting.pop()
    if (!(item instanceof Ref) || found.has(item.num)) continue
    found.set(item.num, item)
    waiting.push(file.dict(item).get('Next'), file.dict(item).get('First'))
  }
  return [...found.values()]
}

/** The dictionary itself when nothing in it changes; so do the functions below. */
function inHolder(file: EditedFile, holder: PdfDict, renaming: Renaming): PdfDict {
  const changes: PdfDict = new Map()
  const change = (key: string, renamed: (value: PdfValue) => PdfValue) => {
    const value = holder.get(key)
    const result = value && renamed(value)
    if (result && result !== value) changes.set(key, result)
  }
  const action = (value: PdfValue) => inAction(file, value, renaming)
  for (const key of ['A', 'OpenAction', 'Lock']) change(key, action)
  change('AA', triggers => inEach(file.dict(triggers), action) ?? triggers)
  change('Annots', annots => {
    // Those that are objects of their own are holders too.
    const direct = (annot: PdfValue) =>
      annot instanceof Map ? inHolder(file, annot, renaming) : annot
    return mapped(file.list(annots), direct) ?? annots
  })
  return changes.size ? new Map([...holder, ...changes]) : holder
}

function mapped(list: PdfValue[], change: (value: PdfValue) => PdfValue): PdfValue[] | undefined {
  const result = list.map(change)
  return result.some((value, i) => value !== list[i]) ? result : undefined
}

function inEach(dict: PdfDict, change: (value: PdfValue) => PdfValue): PdfDict | undefined {
  const values = mapped([...dict.values()], change)
  return values && new Map([...dict.keys()].map((key, i) => [key, values[i]]))
}

function inAction(
  file: EditedFile,
  value: PdfValue,
  renaming: Renaming,
  seen = new Set<unknown>()
): PdfValue {
  const action = file.dict(value)
  const id = value instanceof Ref ? value.num : value
  // A chain of actions may lead back to itself.
  if (seen.has(id)) return value
  seen.add(id)
  const changes: PdfDict = new Map()
  const script = textOf(file, action.get('JS'))
  const renamed = renameInScript(script, renaming)
  if (renamed !== script) changes.set('JS', textString(renamed))
  const key = file.resolve(action.get('S')) === '/Hide' ? 'T' : 'Fields'
  const targets = file.items(action.get(key)).map((target): [PdfValue, string[]] => {
    const name = textOf(file, target)
    const names = name ? renaming.listed(name) : [name]
    return [target, names.length > 1 || names[0] !== name ? names : []]
  })
  if (targets.some(([, names]) => names.length))
    changes.set(
      key,
      targets.flatMap(([target, names]) => (names.length ? names.map(textString) : [target]))
    )
  const next = file.items(action.get('Next'))
  const followed = mapped(next, one => inAction(file, one, renaming, seen))
  if (followed) changes.set('Next', followed)
  return changes.size ? new Map([...action, ...changes]) : value
}
