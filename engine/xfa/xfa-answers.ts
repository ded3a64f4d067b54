// Writes answers into the data of an XFA form, as an incremental update that changes nothing else.
import { FIELD } from '../../common/annot-subtypes'
import type { FieldValue, XfaAnswer, XfaStored } from '../../common/forms/form-types'
import { answerInData, readAnswer, type XfaFormat } from '../../common/forms/xfa/values'
import { writeXml } from '../../common/xml'
import {
  childNamed,
  childrenNamed,
  childrenOf,
  localName,
  textIn,
  type XmlElement
} from '../../common/xml-reader'
import { type Field, isToggle } from '../fields/field-tree'
import { answerText, OFF, storedValue } from '../fields/field-values'
import { fillForm } from '../fields/open-form'
import { editDocument, readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import type { OpenDocument } from '../open-document'
import { type Binding, bindingOf, isXmlName, type TemplateNode, templateRoot } from './xfa-binding'
import { controlOf, formatsIn } from './xfa-formats'
import { readDatasets, readTemplate, writeDatasets } from './xfa-packets'

/**
 * Fields that are bound to no data would lose their answers. These are kept beside the data, in an
 * element that other programs pass over.
 */
const UNBOUND = 'unboundAnswers'
const UNBOUND_NAMESPACE = 'urn:vellumora:xfa'

const UNREADABLE = 'The data of this form is damaged.'

function append(parent: XmlElement, name: string, attributes = {}): XmlElement {
  const child: XmlElement = { name, attributes: new Map(Object.entries(attributes)), content: [] }
  parent.content.push(child)
  return child
}

function firstValueNamed(group: XmlElement, name: string): XmlElement | undefined {
  const own = childrenNamed(group, name).find(child => !childrenOf(child).length)
  return (
    own ??
    childrenOf(group)
      .map(child => firstValueNamed(child, name))
      .find(Boolean)
  )
}

/** The data of a form while answers are put into it. */
class XfaData {
  private readonly before: string
  private readonly record: XmlElement
  /** Data nodes that were made for what comes after them, and say nothing yet. */
  private readonly blank = new Set<XmlElement>()

  private constructor(
    private readonly file: EditedFile,
    private readonly datasets: XmlElement,
    readonly root: TemplateNode
  ) {
    this.before = writeXml(datasets)
    const data =
      childNamed(datasets, 'data') ?? append(datasets, datasets.name.replace(/sets$/, ''))
    this.record = childrenOf(data)[0] ?? append(data, isXmlName(root) ? root.name : 'root')
  }

  /** Null when the form can't be read. */
  static of(file: EditedFile): XfaData | null {
    const [template, datasets] = [readTemplate(file), readDatasets(file)]
    return template && datasets && new XfaData(file, datasets, templateRoot(template))
  }

  /** The answer in the data, or else the template's own; several choices stand on lines of their own. */
  answerTo({ node, steps }: Binding): string {
    const global = node.match === 'global' && firstValueNamed(this.record, node.name)
    const element = steps?.reduce<XmlElement | undefined>(
      (above, { name, index }) => above && childrenNamed(above, name)[index],
      this.record
    )
    const stored = global || element || childNamed(node.element, 'value')
    if (!stored) return ''
    const values = childrenOf(stored)
    return values.length ? values.map(textIn).join('\n') : textIn(stored)
  }

  put({ node, steps }: Binding, value: FieldValue, replaces: boolean): void {
    if (!steps) return
    let element = node.match === 'global' && firstValueNamed(this.record, node.name)
    if (!element) {
      element = this.record
      for (const [level, { name, index }] of steps.entries()) {
        if (level === steps.length - 1 && element.attributes.has(name)) {
          if (replaces) element.attributes.set(name, String(value))
          return
        }
        const alike = childrenNamed(element, name)
        while (alike.length <= index) {
          alike.push(append(element, name))
          this.blank.add(alike.at(-1)!)
        }
        element = alike[index]
      }
    }
    if (!this.blank.delete(element) && !replaces) return
    element.content = typeof value === 'string' && value ? [value] : []
    if (Array.isArray(value)) for (const one of value) append(element, 'value').content.push(one)
    // Such marks would hide the new text.
    for (const name of element.attributes.keys())
      if (/:(nil|contentType|dataNode)$/.test(name)) element.attributes.delete(name)
  }

  putUnbound(path: string, value: string): void {
    const list =
      childNamed(this.datasets, UNBOUND) ??
      append(this.datasets, UNBOUND, { xmlns: UNBOUND_NAMESPACE })
    const known = childrenOf(list).find(({ attributes }) => attributes.get('path') === path)
    const answer = known ?? append(list, 'answer', { path })
    answer.content = value ? [value] : []
  }

  write(): void {
    if (writeXml(this.datasets) !== this.before) writeDatasets(this.file, this.datasets)
  }
}

function isMultiSelect({ element }: TemplateNode): boolean {
  const control = controlOf(element)
  return control?.attributes.get('open') === 'multiSelect'
}

const isNumericEdit = ({ element }: TemplateNode) =>
  localName(controlOf(element) ?? element) === 'numericEdit'

/**
 * For a form that builds its own pages. It takes the untouched answers too, because a form that has
 * data builds only the rows that are in it. Several choices of a list stand on lines of their own.
 */
export function setXfaAnswers(doc: OpenDocument, answers: XfaAnswer[]): void {
  const change = (file: EditedFile) => {
    const data = XfaData.of(file)
    if (!data) throw new Error(UNREADABLE)
    for (const { path, value, touched } of answers) {
      const binding = bindingOf(data.root, path, true)
      if (binding?.steps) {
        const isList = value && isMultiSelect(binding.node)
        data.put(binding, isList ? value.split('\n') : value, touched)
      } else if (touched) data.putUnbound(path, value)
    }
    data.write()
  }
  editDocument(doc, change, true)
}

/** By SOM expression. Fails for a form whose answers could not be saved. */
export function unboundXfaAnswers(doc: OpenDocument): Map<string, string> {
  const file = readableFile(doc)
  const datasets = readDatasets(file)
  if (!datasets || !readTemplate(file)) throw new Error(UNREADABLE)
  const answers = childrenNamed(childNamed(datasets, UNBOUND), 'answer')
  return new Map(answers.map(answer => [answer.attributes.get('path') ?? '', textIn(answer)]))
}

/**
 * Of these fields, those whose answers the renderer doesn't tell: it knows only one choice of a list, and of
 * "1,234.50" only the 1.
 */
export function xfaStored(doc: OpenDocument, paths: string[]): Map<string, XfaStored> {
  const file = readableFile(doc)
  const data = XfaData.of(file)
  const formatOf = data && formatsIn(file)
  return new Map(
    paths.flatMap((path): [string, XfaStored][] => {
      const binding = data && bindingOf(data.root, path, true)
      if (!binding) return []
      const format = formatOf!(binding.node)
      const isKnown = format || isNumericEdit(binding.node) || isMultiSelect(binding.node)
      return isKnown ? [[path, { value: data!.answerTo(binding), format }]] : []
    })
  )
}

/** The template has its own words for on and off, and the data their own form for numbers and dates. */
function dataValue(
  file: EditedFile,
  field: Field,
  { element }: TemplateNode,
  format?: XfaFormat
): FieldValue {
  const value = storedValue(file, field)
  if (format && typeof value === 'string') {
    const answer = readAnswer(format, value)
    return 'raw' in answer ? answerInData(format, answer.raw) : value
  }
  if (!isToggle(field)) return value
  const itemsOf = (button: XmlElement) =>
    childrenNamed(button, 'items').flatMap(childrenOf).map(textIn)
  if (field.type === FIELD.CHECKBOX && localName(element) === 'field') {
    const [on = '1', off = ''] = itemsOf(element)
    return value === OFF ? off : on
  }
  return answerText(file, field, value)
}

/**
 * For an ordinary form that also carries XFA. Programs that know XFA show its data in place of the fields'
 * values, so the answers to these fields go there too. Their names are SOM expressions.
 */
export function copyAnswersToXfa(doc: OpenDocument, names: string[]): void {
  fillForm(doc, ({ file, fields }) => {
    const data = XfaData.of(file)
    if (!data) return
    const formatOf = formatsIn(file)
    for (const field of names.flatMap(name => fields.get(name) ?? [])) {
      const binding = bindingOf(data.root, field.name, false)
      if (binding)
        data.put(binding, dataValue(file, field, binding.node, formatOf(binding.node)), true)
    }
    data.write()
  })
}
