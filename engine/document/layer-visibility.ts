// What the document's layers hide (optional content, ISO 32000-1, 8.11), decided as PDFium does, so that
// every part of the program agrees with the pages on the screen and on paper.
import type { EditedFile } from '../file/edited-file'
import type { PdfDict, PdfValue } from '../file/pdf-syntax'

/** Tells whether the content of a group or membership dictionary is hidden. */
export type HiddenTest = (optionalContent: PdfValue | undefined) => boolean

export type LayerUse = 'View' | 'Print'

/** Visibility expressions may lead in circles. */
const MAX_DEPTH = 32

export const layerProperties = (file: EditedFile) => file.dict(file.catalog.get('OCProperties'))

/** A group that isn't meant for viewing is always on. */
export function isForViewing(file: EditedFile, group: PdfDict): boolean {
  const intents = file.items(group.get('Intent')).map(intent => file.resolve(intent))
  return !intents.length || intents.includes('/View') || intents.includes('/All')
}

/** The state that a group's usage dictionary sets for the screen or for paper, as a name. */
export function usageState(file: EditedFile, group: PdfDict, use: LayerUse) {
  const usage = file.dict(file.dict(group.get('Usage')).get(use))
  return file.resolve(usage.get(`${use}State`))
}

/** Tells whether a group is on. */
export function layerStates(file: EditedFile, use: LayerUse = 'View'): (group: PdfDict) => boolean {
  const properties = layerProperties(file)
  const config = file.dict(properties.get('D'))
  const dictsIn = (list: PdfValue | undefined) =>
    new Set(file.list(list).map(one => file.dict(one)))
  const listed = dictsIn(properties.get('OCGs'))
  const [on, off] = ['ON', 'OFF'].map(key => dictsIn(config.get(key)))
  return group => {
    if (!isForViewing(file, group)) return true
    const state =
      (use === 'Print' && usageState(file, group, 'Print')) || usageState(file, group, 'View')
    if (state) return state !== '/OFF'
    if (!listed.has(group)) return true
    return !off.has(group) && (on.has(group) || file.resolve(config.get('BaseState')) !== '/OFF')
  }
}

export function hiddenByLayers(file: EditedFile, use: LayerUse = 'View'): HiddenTest {
  const isOn = layerStates(file, use)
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
