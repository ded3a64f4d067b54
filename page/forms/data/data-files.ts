// A form's answers as XFDF, FDF, JSON, CSV and tab-separated text. The engine reads FDF.
import type { FieldValue } from '../../../common/forms/form-types'
import { decodeText } from '../../../common/text-decoding'
import { escapeXml, escapeXmlData } from '../../../common/xml'
import {
  childrenNamed,
  childrenOf,
  localName,
  readXml,
  textIn,
  type XmlElement
} from '../../../common/xml-reader'
import { isRecord } from '../../core/settings-checks'
import { parseCsv, separatedText, withoutFormulaGuard } from '../../core/tables/csv'

export type Values = Map<string, FieldValue>

const lines = (all: string[]) => `${all.join('\n')}\n`

function toXfdf(values: Map<string, string>, pdfName: string): string {
  const field = ([name, value]: string[]) =>
    `<field name="${escapeXml(name)}"><value>${escapeXmlData(value)}</value></field>`
  return lines([
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<xfdf xmlns="http://ns.adobe.com/xfdf/" xml:space="preserve">',
    '<fields>',
    ...Array.from(values, field),
    '</fields>',
    `<f href="${escapeXml(pdfName)}"/>`,
    '</xfdf>'
  ])
}

function pdfString(text: string): string {
  if (/^[ -~]*$/.test(text)) return `(${text.replace(/[\\()]/g, '\\$&')})`
  const units = text.split('').map(unit => unit.charCodeAt(0).toString(16).padStart(4, '0'))
  return `<FEFF${units.join('')}>`
}

function toFdf(values: Map<string, string>, pdfName: string): string {
  const field = ([name, value]: string[]) =>
    `<< /T ${pdfString(name)} /V ${/^(Off|Yes)$/.test(value) ? `/${value}` : pdfString(value)} >>`
  return lines([
    '%FDF-1.2',
    '1 0 obj',
    '<< /FDF << /Fields [',
    ...Array.from(values, field),
    `] /F ${pdfString(pdfName)} >> >>`,
    'endobj',
    'trailer',
    '<< /Root 1 0 R >>',
    '%%EOF'
  ])
}

/** Member by member, because an object would put names such as "12" first. */
function toJson(values: Map<string, string>): string {
  const members = Array.from(values, pair => `  ${pair.map(t => JSON.stringify(t)).join(': ')}`)
  return `{\n${members.join(',\n')}\n}`
}

/** `extension` is in lower case, without its dot. */
export function writeFormData(values: Map<string, string>, extension: string, pdfName: string) {
  if (extension === 'xfdf') return toXfdf(values, pdfName)
  if (extension === 'fdf') return toFdf(values, pdfName)
  if (extension === 'json') return toJson(values)
  return separatedText([[...values.keys()], [...values.values()]], extension === 'csv' ? ',' : '\t')
}

function fieldsElement(element: XmlElement): XmlElement | undefined {
  if (localName(element) === 'fields') return element
  return childrenOf(element).map(fieldsElement).find(Boolean)
}

function fromXfdf(bytes: Uint8Array): Values {
  const values: Values = new Map()
  const visit = (parent: XmlElement | null | undefined, above: string) => {
    for (const field of childrenNamed(parent, 'field')) {
      const name = above + (field.attributes.get('name') ?? '')
      const texts = childrenNamed(field, 'value').map(textIn)
      if (texts.length) values.set(name, texts.length > 1 ? texts : texts[0])
      visit(field, `${name}.`)
    }
  }
  const root = readXml(bytes)
  visit(root && fieldsElement(root), '')
  return values
}

function fromJson(text: string): Values {
  const values: Values = new Map()
  const visit = (record: object, above: string) => {
    for (const [name, value] of Object.entries(record))
      if (isRecord(value)) visit(value, `${above}${name}.`)
      else values.set(above + name, Array.isArray(value) ? value.map(String) : String(value ?? ''))
  }
  const data: unknown = JSON.parse(text)
  if (isRecord(data)) visit(data, '')
  return values
}

function fromTable(text: string, extension: string): Values {
  const [heading, ...rest] = text.replace(/^[\r\n]+/, '').split(/\r?\n/)
  // Names alone are a file that was cut off, and must not empty the form.
  if (rest.length < 2 && !rest[0]) return new Map()
  const hasTabs = extension !== 'csv' && heading.includes('\t')
  const table = parseCsv(text, hasTabs ? '\t' : undefined)
  const [names = [], cells = []] = table.slice(0, 2).map(row => row.map(withoutFormulaGuard))
  return new Map(names.flatMap((name, i) => (name ? [[name, cells[i] ?? '']] : [])))
}

/** Fails on broken JSON; any other file that isn't understood has no values. */
export function parseFormData(bytes: Uint8Array, extension: string): Values {
  if (extension === 'xfdf' || extension === 'xml') return fromXfdf(bytes)
  const text = decodeText(bytes)
  return extension === 'json' ? fromJson(text) : fromTable(text, extension)
}
