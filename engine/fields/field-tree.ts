// The one walk of a form's field tree (ISO 32000-1, 12.7.3), and access to the entries of its fields.
import { FIELD } from '../../common/annot-subtypes'
import { FIELD_FLAGS } from '../../common/forms/form-types'
import { changeDict } from '../file/document-edit'
import { decodeName, type EditedFile } from '../file/edited-file'
import {
  hexString,
  isStringToken,
  type PdfDict,
  type PdfValue,
  Ref,
  textOfString,
  toBytes
} from '../file/pdf-syntax'

export interface Widget {
  num: number
  /** -1 when no page has it. */
  page: number
}

/** A terminal field. It holds object numbers only, so it stays true while values change. */
export interface Field {
  /** Fully qualified. */
  name: string
  /** One of `FIELD`; 0 when it states none. */
  type: number
  /** Its dictionaries. Some programs write one for each widget, all with the same name. */
  nums: number[]
  widgets: Widget[]
}

export interface FieldTree {
  fields: Map<string, Field>
  /** The fully qualified name of every node and widget, by object number. */
  names: Map<number, string>
}

const MOST_LEVELS = 50

/** `pages` are the object numbers of the document's pages. */
export function walkFields(
  file: EditedFile,
  pages: number[],
  roots = file.list(acroForm(file).get('Fields'))
): FieldTree {
  const tree: FieldTree = { fields: new Map(), names: new Map() }
  const pageOf = widgetPages(file, pages)
  const listed = formRoots(file)
  const visit = (node: PdfValue, above: string, holder: number, level: number) => {
    if (!(node instanceof Ref) || tree.names.has(node.num) || level > MOST_LEVELS) return
    const dict = file.dict(node)
    const own = textOf(file, dict.get('T'))
    const name = above && own ? `${above}.${own}` : own || above
    const num = own ? node.num : holder
    tree.names.set(node.num, name)
    const kids = file.list(dict.get('Kids'))
    for (const kid of kids) {
      // A named field that the form lists itself is no part of another.
      if (isParentless(file, kid) && listed.has(kid.num) && file.dict(kid).has('T')) continue
      adopt(file, node, kid)
      visit(kid, name, num, level + 1)
    }
    if (kids.length || !name || !dict.size) return
    const field = tree.fields.get(name) ?? { name, type: typeOf(file, dict), nums: [], widgets: [] }
    tree.fields.set(name, field)
    if (!field.nums.includes(num)) field.nums.push(num)
    if (dict.has('Rect')) field.widgets.push({ num: node.num, page: pageOf.get(node.num) ?? -1 })
  }
  for (const root of roots) visit(root, '', 0, 0)
  // Readers also show widgets that the tree doesn't lead to.
  for (const num of pageOf.keys()) {
    if (tree.names.has(num)) continue
    const named = ancestors(file, new Ref(num)).filter(ref => file.dict(ref).has('T'))
    const above = named.map(ref => textOf(file, file.dict(ref).get('T'))).reverse()
    visit(new Ref(num), above.join('.'), named[0]?.num ?? num, 0)
  }
  return tree
}

/** The object numbers of the fields that the form itself lists. */
export const formRoots = (file: EditedFile): Set<number> =>
  new Set(
    file.list(acroForm(file).get('Fields')).flatMap(root => (root instanceof Ref ? root.num : []))
  )

export const isParentless = (file: EditedFile, node: PdfValue): node is Ref =>
  node instanceof Ref && file.dict(node).size > 0 && !file.dict(node).has('Parent')

/**
 * Some programs leave out the /Parent of a field's kids, without which readers take them for fields of their
 * own. The buttons of a radio group have no names but the group's.
 */
function adopt(file: EditedFile, parent: Ref, kid: PdfValue): void {
  if (!isParentless(file, kid)) return
  const isButton = file.dict(kid).has('Rect') && typeOf(file, file.dict(parent)) === FIELD.RADIO
  setEntries(file, kid.num, { Parent: parent, ...(isButton && { T: undefined }) })
}

/** The page of each widget. One that is a direct object becomes an indirect one, to have a number. */
function widgetPages(file: EditedFile, pages: number[]): Map<number, number> {
  const pageOf = new Map<number, number>()
  const isWidget = (annot: PdfValue) => file.dict(annot).get('Subtype') === '/Widget'
  for (const [page, num] of pages.entries()) {
    const stored = file.list(file.dict(new Ref(num)).get('Annots'))
    const annots = stored.map(one => (one instanceof Map && isWidget(one) ? file.add(one) : one))
    if (annots.some((annot, i) => annot !== stored[i])) setEntries(file, num, { Annots: annots })
    for (const annot of annots)
      if (annot instanceof Ref && isWidget(annot)) pageOf.set(annot.num, page)
  }
  return pageOf
}

/** From the parent up. */
export function ancestors(file: EditedFile, node: PdfValue): Ref[] {
  const refs: Ref[] = []
  let parent = file.dict(node).get('Parent')
  while (parent instanceof Ref && refs.length < MOST_LEVELS) {
    refs.push(parent)
    parent = file.dict(parent).get('Parent')
  }
  return refs
}

function typeOf(file: EditedFile, dict: PdfDict): number {
  const flags = numberOf(file, file.inherited(dict, 'Ff'))
  switch (file.resolve(file.inherited(dict, 'FT'))) {
    case '/Btn':
      if (flags & FIELD_FLAGS.RADIO) return FIELD.RADIO
      return flags & FIELD_FLAGS.PUSHBUTTON ? FIELD.BUTTON : FIELD.CHECKBOX
    case '/Ch':
      return flags & FIELD_FLAGS.COMBO ? FIELD.COMBO : FIELD.LIST
    case '/Tx':
      return FIELD.TEXT
    case '/Sig':
      return FIELD.SIGNATURE
    default:
      return 0
  }
}

export const isToggle = ({ type }: Field) => type === FIELD.CHECKBOX || type === FIELD.RADIO
export const isChoice = ({ type }: Field) => type === FIELD.COMBO || type === FIELD.LIST
/** Whether it shows its value as text. */
export const isTyped = (field: Field) => field.type === FIELD.TEXT || isChoice(field)

export const acroForm = (file: EditedFile): PdfDict => file.dict(file.catalog.get('AcroForm'))

export const dictAt = (file: EditedFile, num: number): PdfDict => file.dict(new Ref(num))

/** An inheritable entry. Some programs write it into the widget, below the field. */
export function fieldEntry(file: EditedFile, field: Field, key: string): PdfValue | undefined {
  const own = file.inherited(dictAt(file, field.nums[0]), key)
  return own ?? (field.widgets[0] && file.inherited(dictAt(file, field.widgets[0].num), key))
}

export const flagsOf = (file: EditedFile, field: Field): number =>
  numberOf(file, fieldEntry(file, field, 'Ff'))

/** Undefined removes an entry. */
export type Entries = Record<string, PdfValue | undefined>

/** Changes entries of an object, or of the dictionary at this path below it. */
export function setEntries(file: EditedFile, num: number, entries: Entries, ...path: string[]) {
  changeDict(file, new Ref(num), [], dict => {
    // What lies below may be shared with other widgets, so this one gets a copy.
    const target = path.reduce((above, key) => {
      const copy = new Map(file.dict(above.get(key)))
      above.set(key, copy)
      return copy
    }, dict)
    for (const [key, value] of Object.entries(entries))
      if (value === undefined) target.delete(key)
      else target.set(key, value)
  })
}

/** Sets an entry of the field, and of each widget whose own entry would hide it. */
export function setFieldEntry(file: EditedFile, field: Field, key: string, value?: PdfValue): void {
  const widgets = field.widgets.map(({ num }) => num).filter(num => dictAt(file, num).has(key))
  for (const num of new Set([...field.nums, ...widgets])) setEntries(file, num, { [key]: value })
}

/** The same, where removing it must not bring out an ancestor's: that is handed down to the other kids. */
export function setInheritable(
  file: EditedFile,
  field: Field,
  key: string,
  value?: PdfValue
): void {
  if (value === undefined)
    for (const { num } of field.nums.flatMap(own => ancestors(file, new Ref(own)).reverse())) {
      const handed = dictAt(file, num).get(key)
      if (handed === undefined) continue
      for (const kid of file.list(dictAt(file, num).get('Kids')))
        if (kid instanceof Ref && !file.dict(kid).has(key))
          setEntries(file, kid.num, { [key]: handed })
      setEntries(file, num, { [key]: undefined })
    }
  setFieldEntry(file, field, key, value)
}

export function numberOf(file: EditedFile, value: PdfValue | undefined, otherwise = 0): number {
  const number = Number(file.resolve(value))
  return Number.isFinite(number) ? number : otherwise
}

/** What a text string, text stream or name says; "" for anything else. */
export function textOf(file: EditedFile, value: PdfValue | undefined): string {
  const token = file.stream(value) ? hexString(file.joined(value)) : file.resolve(value)
  if (typeof token !== 'string') return ''
  if (token.startsWith('/')) return nameText(token.slice(1))
  return isStringToken(token) ? textOfString(token) : ''
}

/** Names are UTF-8 today; older programs wrote Latin-1. */
export function nameText(name: string): string {
  const bytes = decodeName(name)
  const text = /^[ -~]*$/.test(bytes) ? bytes : new TextDecoder().decode(toBytes(bytes))
  return text.includes('\ufffd') ? bytes : text
}
