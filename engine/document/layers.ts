// The document's layers (optional content groups, ISO 32000-1, 8.11.2): listing them, and writing their
// states into the default configuration, so that every reader opens the document alike.
import { changeCatalog, changeDict, editDocument, readableFile } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import {
  hexString,
  type PdfDict,
  type PdfValue,
  Ref,
  textIfString,
  utf16Bytes,
  writeValue
} from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { removeLayers } from '../sanitizing/optional-content'
import {
  isForViewing,
  type LayerUse,
  layerProperties,
  layerStates,
  usageState
} from './layer-visibility'

export interface Layer {
  /** The group's object reference, such as "12 0 R". */
  id: string
  name: string
  visible: boolean
  /** Readers may not show or hide it. */
  locked: boolean
  /** Whether it prints; null for "as shown". */
  print: boolean | null
  /** Another layer of its radio group shows, and would make way for this one. */
  isAlternative: boolean
}

export interface LayerChange {
  name?: string
  locked?: boolean
  print?: boolean | null
}

export function layers(doc: OpenDocument): Layer[] {
  const file = readableFile(doc)
  const isOn = layerStates(file)
  const config = file.dict(layerProperties(file).get('D'))
  const locked = numbersIn(file.list(config.get('Locked')))
  const rivals = radioGroups(file)
  return groupsOf(file).map(group => {
    const dict = file.dict(group)
    const printState = usageState(file, dict, 'Print')
    return {
      id: writeValue(group),
      name: textIfString(file.resolve(dict.get('Name'))) || 'Layer',
      visible: isOn(dict),
      locked: locked.has(group.num),
      print: printState === undefined ? null : printState !== '/OFF',
      isAlternative: rivals.some(
        set =>
          set.has(group.num) &&
          [...set].some(num => num !== group.num && isOn(file.dict(new Ref(num))))
      )
    }
  })
}

/** Shows or hides the layers with these ids; the others stay, but for those of the same radio group. */
export function setLayers(doc: OpenDocument, states: Map<string, boolean>): void {
  editDocument(doc, file => showLayers(file, states), true)
}

function showLayers(file: EditedFile, states: Map<string, boolean>): void {
  const groups = groupsOf(file)
  if (!groups.length) return
  const isOn = layerStates(file)
  const before = new Set(groups.filter(group => isOn(file.dict(group))))
  const asked = new Set(groups.filter(group => states.get(writeValue(group))))
  const shown = new Set(groups.filter(group => states.get(writeValue(group)) ?? before.has(group)))
  for (const numbers of radioGroups(file)) {
    const rivals = [...shown].filter(({ num }) => numbers.has(num))
    const wanted = rivals.filter(group => asked.has(group))
    if (!wanted.length) continue
    // When all layers were asked for, the one that showed already stays.
    const kept = wanted.length === 1 ? wanted[0] : rivals.find(group => before.has(group))
    for (const group of rivals) if (group !== (kept ?? rivals[0])) shown.delete(group)
  }
  const hidden = groups.filter(group => !shown.has(group))
  changeCatalog(file, ['OCProperties', 'D'], config => {
    config.set('BaseState', '/ON')
    config.delete('ON')
    setList(config, 'OFF', hidden)
  })
  for (const group of groups) {
    const dict = file.dict(group)
    const state = shown.has(group) ? '/ON' : '/OFF'
    // Some readers go by this entry before they look at the configuration.
    if ((usageState(file, dict, 'View') ?? state) !== state) setUsage(file, group, 'View', state)
    if (!shown.has(group) && !isForViewing(file, dict))
      file.set(
        group.num,
        new Map(file.dict(group)).set('Intent', [...file.items(dict.get('Intent')), '/View'])
      )
  }
}

export function changeLayer(
  doc: OpenDocument,
  layer: string,
  { name = '', locked, print }: LayerChange
): void {
  const change = (file: EditedFile) => {
    const group = groupsOf(file).find(one => writeValue(one) === layer)
    if (!group) return
    if (name.trim())
      changeDict(file, group, [], dict => dict.set('Name', hexString(utf16Bytes(name.trim()))))
    if (locked !== undefined) lockLayer(file, group, locked)
    if (print !== undefined) setPrinting(file, group, print)
  }
  editDocument(doc, change, true)
}

function lockLayer(file: EditedFile, group: Ref, locked: boolean): void {
  changeCatalog(file, ['OCProperties', 'D'], config => {
    const others = file.list(config.get('Locked')).filter(other => !isSame(other, group))
    setList(config, 'Locked', locked ? [...others, group] : others)
  })
}

function setPrinting(file: EditedFile, group: Ref, print: boolean | null): void {
  setUsage(file, group, 'Print', print === null ? null : print ? '/ON' : '/OFF')
  const groups = groupsOf(file).filter(one => usageState(file, file.dict(one), 'Print'))
  // A usage application has readers carry the states out when they print (ISO 32000-1, 8.11.4.4).
  const application = dictionary({ Event: '/Print', Category: ['/Print'], OCGs: groups })
  changeCatalog(file, ['OCProperties', 'D'], config => {
    const others = file.list(config.get('AS')).filter(one => !isForPrinting(file, file.dict(one)))
    setList(config, 'AS', groups.length ? [...others, application] : others)
  })
}

function isForPrinting(file: EditedFile, application: PdfDict): boolean {
  const categories = file.items(application.get('Category')).map(one => file.resolve(one))
  return (
    file.resolve(application.get('Event')) === '/Print' && categories.every(it => it === '/Print')
  )
}

/** Gives the group a usage dictionary of its own: several may share one. */
function setUsage(file: EditedFile, group: Ref, use: LayerUse, state: string | null): void {
  const usage = new Map(file.dict(file.dict(group).get('Usage')))
  if (state) usage.set(use, new Map(file.dict(usage.get(use))).set(`${use}State`, state))
  else if (!usage.delete(use)) return
  file.set(group.num, new Map(file.dict(group)).set('Usage', usage))
}

/** Makes all layers page content that always shows. */
export function mergeLayers(doc: OpenDocument): void {
  editDocument(doc, removeLayers, true)
}

/** Adds a group that shows, for content that is about to be added. */
export function addLayer(file: EditedFile, name: string): Ref {
  const group = file.add(dictionary({ Type: '/OCG', Name: hexString(utf16Bytes(name)) }))
  const append = (dict: PdfDict, key: string) => dict.set(key, [...file.list(dict.get(key)), group])
  changeCatalog(file, ['OCProperties'], properties => append(properties, 'OCGs'))
  changeCatalog(file, ['OCProperties', 'D'], config => {
    append(config, 'Order')
    if (file.resolve(config.get('BaseState')) === '/OFF') append(config, 'ON')
  })
  return group
}

/** The groups that are there, each once. */
function groupsOf(file: EditedFile): Ref[] {
  const groups = new Map<number, Ref>()
  for (const group of file.list(layerProperties(file).get('OCGs')))
    if (group instanceof Ref && file.dict(group).size) groups.set(group.num, group)
  return [...groups.values()]
}

/** The object numbers of the layers of which only one shows at a time. */
function radioGroups(file: EditedFile): Set<number>[] {
  const config = file.dict(layerProperties(file).get('D'))
  return file.list(config.get('RBGroups')).map(set => numbersIn(file.list(set)))
}

const numbersIn = (list: PdfValue[]) =>
  new Set(list.flatMap(one => (one instanceof Ref ? one.num : [])))

const isSame = (value: PdfValue, { num }: Ref) => value instanceof Ref && value.num === num

function setList(dict: PdfDict, key: string, items: PdfValue[]): void {
  if (items.length) dict.set(key, items)
  else dict.delete(key)
}
