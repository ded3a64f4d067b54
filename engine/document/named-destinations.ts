// Named destinations (ISO 32000-1, 12.3.2.3): listing them, and changing one without touching the others.

import { byName } from '../../common/by-name'
import { changeCatalog, changeDict, editDocument, readableFile } from '../file/document-edit'
import { type EditedFile, textOfName } from '../file/edited-file'
import { nameTreeEntries, setNameTreeEntry } from '../file/name-tree'
import {
  decimal,
  isStringToken,
  type PdfDict,
  type PdfValue,
  Ref,
  stringBytes,
  textOfString,
  textString
} from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import type { NamedDest } from '../types'
import { outlineItems } from './bookmarks'

const TREE = ['Names', 'Dests']

/** Where the left edge and the top stand among the numbers of a destination. */
const PLACES = byName<[left: number | null, top: number | null]>({
  '/XYZ': [0, 1],
  '/FitH': [null, 0],
  '/FitBH': [null, 0],
  '/FitV': [0, null],
  '/FitBV': [0, null],
  '/FitR': [0, 3]
})

/** In the order that people expect, whatever order the file keeps them in. */
export function namedDests(doc: OpenDocument): NamedDest[] {
  const file = readableFile(doc)
  const pages = new Map(pageNumbers(doc).map((num, page) => [num, page]))
  const found = new Map<string, NamedDest>()
  for (const { name, value } of entries(file)) {
    const [target, kind, ...numbers] = explicit(file, value)
    const page = target instanceof Ref ? pages.get(target.num) : undefined
    // A destination's page may have been deleted.
    if (page === undefined || !name) continue
    const [left = null, top = null] = PLACES.get(String(file.resolve(kind))) ?? []
    const numberAt = (at: number | null) => {
      const number = at === null ? Number.NaN : Number.parseFloat(String(file.resolve(numbers[at])))
      return Number.isNaN(number) ? null : number
    }
    found.set(name, { name, page, x: numberAt(left), y: numberAt(top) })
  }
  const { compare } = new Intl.Collator(undefined, { numeric: true })
  return [...found.values()].sort((a, b) => compare(a.name, b.name))
}

interface Entry {
  name: string
  /** Its key in the name tree, or in the dictionary of PDF 1.1, whose keys are names. */
  key: string
  value: PdfValue
}

function entries(file: EditedFile): Entry[] {
  const old = [...file.dict(file.catalog.get('Dests'))].map(([key, value]): Entry => {
    return { name: textOfName(key), key: `/${key}`, value }
  })
  const tree = file.dict(file.catalog.get('Names')).get('Dests')
  const named = nameTreeEntries(file, tree).map(([name, value]): Entry => {
    const key = String(file.resolve(name))
    return { name: isStringToken(key) ? textOfString(key) : '', key, value }
  })
  return [...old, ...named]
}

/** The array of an explicit destination; empty when it is something else. */
function explicit(file: EditedFile, value: PdfValue | undefined): PdfValue[] {
  const dest = file.resolve(value)
  return file.list(dest instanceof Map ? dest.get('D') : dest)
}

/** The array of a destination that is given itself or by its name. */
export function findDestination(file: EditedFile, value: PdfValue | undefined): PdfValue[] {
  const dest = file.resolve(value)
  if (typeof dest !== 'string') return explicit(file, dest)
  return explicit(file, entries(file).findLast(({ key }) => isSameKey(key, dest))?.value)
}

const isSameKey = (a: string, b: string) =>
  isStringToken(a) && isStringToken(b) ? stringBytes(a) === stringBytes(b) : a === b

/** Where a new destination leads: only one of its numbers is given, so that the reader keeps the rest. */
interface Spot {
  page: number
  x: number | null
  y: number | null
}

export function addNamedDest(doc: OpenDocument, name: string, spot: Spot): void {
  const num = pageNumbers(doc)[spot.page]
  editDocument(
    doc,
    file => {
      mustBeFree(file, name)
      const numbers = [spot.x, spot.y, null].map(number =>
        number === null ? 'null' : decimal(number)
      )
      const value = [new Ref(num, file.object(num)?.gen), '/XYZ', ...numbers]
      setNameTreeEntry(file, TREE, textString(name), value)
    },
    true
  )
}

export function removeNamedDest(doc: OpenDocument, name: string): void {
  editDocument(doc, file => void remove(file, name), true)
}

/** Gives a destination another name, in the links and bookmarks that use it too. */
export function renameNamedDest(doc: OpenDocument, name: string, newName: string): void {
  const pages = pageNumbers(doc)
  const write = (file: EditedFile) => {
    mustBeFree(file, newName)
    const { key, value } = remove(file, name)
    setNameTreeEntry(file, TREE, textString(newName), value)
    const renamed = (dest: PdfValue | undefined) => {
      const token = file.resolve(dest)
      return typeof token === 'string' && isSameKey(token, key) ? textString(newName) : undefined
    }
    const isGoTo = (action: PdfDict) => file.resolve(action.get('S')) === '/GoTo'
    const follow = (owner: PdfValue) => {
      const dest = renamed(file.dict(owner).get('Dest'))
      if (dest) changeDict(file, owner, [], dict => dict.set('Dest', dest))
      const action = file.dict(file.dict(owner).get('A'))
      // The name in a link to another file means a place there.
      const goTo = isGoTo(action) && renamed(action.get('D'))
      if (goTo) changeDict(file, owner, ['A'], dict => dict.set('D', goTo))
    }
    for (const page of pages) {
      const annots = file.dict(new Ref(page)).get('Annots')
      for (const annot of file.list(annots)) if (annot instanceof Ref) follow(annot)
    }
    for (const item of outlineItems(file)) follow(item)
    const opening = file.dict(file.catalog.get('OpenAction'))
    const goTo = isGoTo(opening) && renamed(opening.get('D'))
    if (goTo) changeCatalog(file, ['OpenAction'], dict => dict.set('D', goTo))
  }
  editDocument(doc, write, true)
}

function mustBeFree(file: EditedFile, name: string): void {
  if (entries(file).some(entry => entry.name === name))
    throw new Error(`There is already a named place called ${name}.`)
}

/** Takes a destination out, and answers what it was. */
function remove(file: EditedFile, name: string): Entry {
  const entry = entries(file).findLast(entry => entry.name === name)
  if (!entry) throw new Error(`There is no named place called ${name} any more.`)
  const { key } = entry
  if (key.startsWith('/')) changeCatalog(file, ['Dests'], dests => dests.delete(key.slice(1)))
  else setNameTreeEntry(file, TREE, key)
  return entry
}
