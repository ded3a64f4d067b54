// How the fields of an XFA form read and show numbers, dates and times: by the type of their value, their
// picture clauses and their locale.
import { byName } from '../../common/by-name'
import type { XfaLocale } from '../../common/forms/xfa/pictures'
import type { XfaFormat } from '../../common/forms/xfa/values'
import {
  childNamed,
  childrenNamed,
  childrenOf,
  localName,
  textIn,
  type XmlElement
} from '../../common/xml-reader'
import type { EditedFile } from '../file/edited-file'
import type { TemplateNode } from './xfa-binding'
import { localeOf } from './xfa-locale'
import { readLocales } from './xfa-packets'

const KINDS = byName<XfaFormat['kind']>({
  decimal: 'number',
  float: 'number',
  integer: 'integer',
  date: 'date',
  time: 'time',
  dateTime: 'dateTime'
})
/** What a field without a typed value holds, by the category of its picture clause. */
const CATEGORIES = byName<XfaFormat['kind']>({
  num: 'number',
  date: 'date',
  time: 'time',
  datetime: 'dateTime'
})
const TYPED_IN = ['textEdit', 'numericEdit', 'dateTimeEdit', 'defaultUi']

const contentOf = (holder: XmlElement | undefined) =>
  holder && childrenOf(holder).find(child => !/^(picture|extras)$/.test(localName(child)))

/** The element that says what kind of control a field has. */
export const controlOf = (field: XmlElement): XmlElement | undefined =>
  contentOf(childNamed(field, 'ui'))

function kindOf(
  field: XmlElement,
  pictures: (string | undefined)[]
): XfaFormat['kind'] | undefined {
  const [control, value] = [controlOf(field), contentOf(childNamed(field, 'value'))].map(
    element => element && localName(element)
  )
  if (localName(field) !== 'field' || (control && !TYPED_IN.includes(control))) return undefined
  if (value) return KINDS.get(value)
  if (control === 'numericEdit') return 'number'
  const category = /^\s*(\w+)[.({]/.exec(pictures.find(Boolean) ?? '')?.[1]
  return control === 'dateTimeEdit' ? CATEGORIES.get(category ?? '') : undefined
}

/** Answers a function that tells a field's format; undefined for a field that holds text. */
export function formatsIn(file: EditedFile): (node: TemplateNode) => XfaFormat | undefined {
  const described = childrenNamed(readLocales(file), 'locale')
  const locales = new Map<string, XfaLocale>()
  const localeNamed = (name: string) => {
    const own = described.find(({ attributes }) => attributes.get('name') === name)
    const locale = locales.get(name) ?? localeOf(name, own)
    locales.set(name, locale)
    return locale
  }
  return ({ element, locale }) => {
    const [shown, edited, stored, tested] = ['format', 'ui', 'bind', 'validate'].map(holder => {
      const picture = childNamed(childNamed(element, holder), 'picture')
      return (picture && textIn(picture).trim()) || undefined
    })
    const kind = kindOf(element, [shown, edited, tested])
    if (!kind) return undefined
    // A picture clause can name a locale of its own: "num(en_GB){z,zz9.99}".
    const named = /^\s*[\w.]+\((\w+)\)/.exec(shown ?? edited ?? '')?.[1]
    return { kind, locale: localeNamed(named ?? locale), shown, edited, stored, tested }
  }
}
