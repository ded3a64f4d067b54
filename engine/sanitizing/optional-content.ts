// Optional content, which users know as layers (ISO 32000-1, 8.11): what shows, and taking the layers
// out of a document.
import { changeCatalog } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { removeActions } from './actions'
import { changeEveryDict } from './dictionaries'

/** Tells whether the content of a group or membership dictionary is hidden. */
export type HiddenTest = (optionalContent: PdfValue | undefined) => boolean

/** Visibility expressions may lead in circles. */
const MAX_DEPTH = 32

const propertiesOf = (file: EditedFile) => file.dict(file.catalog.get('OCProperties'))

export function countLayers(file: EditedFile): number {
  return file.list(propertiesOf(file).get('OCGs')).filter(group => file.dict(group).size).length
}

/** What is hidden on the screen, decided as PDFium does, so that the pages go on looking the same. */
export function hiddenOnScreen(file: EditedFile): HiddenTest {
  const config = file.dict(propertiesOf(file).get('D'))
  const dictsIn = (list: PdfValue | undefined) =>
    new Set(file.list(list).map(one => file.dict(one)))
  const listed = dictsIn(propertiesOf(file).get('OCGs'))
  const [on, off] = ['ON', 'OFF'].map(key => dictsIn(config.get(key)))
  const isOn = (group: PdfDict): boolean => {
    const intents = file.items(group.get('Intent')).map(intent => file.resolve(intent))
    if (intents.length && !intents.includes('/View') && !intents.includes('/All')) return true
    const state = file.resolve(
      file.dict(file.dict(group.get('Usage')).get('View')).get('ViewState')
    )
    if (state) return state !== '/OFF'
    if (!listed.has(group)) return true
    return !off.has(group) && (on.has(group) || file.resolve(config.get('BaseState')) !== '/OFF')
  }
  const holds = (expression: PdfValue | undefined, depth: number): boolean => {
    const [operator, ...operands] = file.list(expression)
    if (!operator || depth > MAX_DEPTH) return isOn(file.dict(expression))
    const values = operands.map(operand => holds(operand, depth + 1))
    if (operator === '/Not') return !values[0]
    return operator === '/Or' ? values.includes(true) : !values.includes(false)
  }
  return value => {
    const dict = file.dict(value)
    if (file.resolve(dict.get('Type')) !== '/OCMD') return dict.size > 0 && !isOn(dict)
    if (file.list(dict.get('VE')).length) return !holds(dict.get('VE'), 0)
    const groups = file.items(dict.get('OCGs')).map(group => file.dict(group))
    const states = groups.filter(({ size }) => size).map(isOn)
    const [anyOn, anyOff] = [states.includes(true), states.includes(false)]
    const policies = { '/AllOn': !anyOff, '/AnyOff': anyOff, '/AllOff': !anyOn }
    const policy = file.resolve(dict.get('P')) as keyof typeof policies
    return states.length > 0 && !(policies[policy] ?? anyOn)
  }
}

/** Removes the groups and all that speaks of them. What they hide has to be deleted first. */
export function removeLayers(file: EditedFile): void {
  const groups = file.list(propertiesOf(file).get('OCGs'))
  changeCatalog(file, [], catalog => {
    catalog.delete('OCProperties')
    if (catalog.get('PageMode') === '/UseOC') catalog.delete('PageMode')
  })
  removeActions(file, type => type === 'SetOCGState')
  changeEveryDict(file, dict => dict.delete('OC'))
  // Resource dictionaries may list groups that no content uses.
  for (const group of groups)
    if (group instanceof Ref && file.dict(group).has('Name')) file.set(group.num, 'null')
}
