// Exporting a form's answers to a data file, and filling the form from one.
import { FIELD } from '../../../common/annot-subtypes'
import { choicesIn } from '../../../common/forms/choices'
import type { FieldAnswer, FormLogic } from '../../../common/forms/form-types'
import { readInput } from '../../../common/forms/formats'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { mustAllow } from '../../core/document/permissions'
import { endTyping } from '../../core/document/typing'
import { folderOf, safeName, unprotectedNote } from '../../core/files/results'
import { type Job, runJob } from '../../core/job'
import { noticeMissing } from '../../core/missing-characters'
import { decimalSignOf } from '../../core/tables/decimal-signs'
import { basename, joinPath, plural, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { readLogic } from '../logic/form-logic'
import {
  dataFields,
  isExported,
  isLocked,
  leftOutNote,
  lockedNote,
  mayTakeAnswers,
  tellNoFields
} from './answers'
import { type Values, writeFormData } from './data-files'
import { readFormData } from './sheet'

const FORMATS = [
  { name: 'XFDF (XML form data)', extensions: ['xfdf'] },
  { name: 'FDF (form data)', extensions: ['fdf'] },
  { name: 'JSON', extensions: ['json'] },
  { name: 'Text, tab-separated (opens in Excel)', extensions: ['txt'] },
  { name: 'CSV', extensions: ['csv'] }
]

const extensionOf = (path: string) => /\.(\w+)$/.exec(path)?.[1].toLowerCase() ?? ''

/** Other PDF programs name a choice by its export value; in tables and JSON, people name it by its label. */
const goesByLabel = (extension: string) => !['fdf', 'xfdf', 'xml'].includes(extension)

/** What a data file says of each field: texts, the labels of choices, and on states or "Off". */
export async function formValues(doc: Doc, byLabel = true): Promise<Map<string, string>> {
  const logic = await readLogic(doc)
  const written = ({ name, type, text, exported, value }: FieldAnswer) => {
    if (type === FIELD.CHECKBOX || type === FIELD.RADIO) {
      const meant = (logic.widgets.get(name) ?? []).filter(({ answer }) => answer === text)
      const isClear = new Set(meant.map(({ state }) => state)).size === 1
      return (byLabel && isClear ? text : exported) || 'Off'
    }
    const options = logic.fields.get(name)?.look.opts ?? []
    const meant = choicesIn(options, text, { isMultiple: Array.isArray(value), byLabel })
    const stored = [value].flat().join(', ')
    // A label that would be read as another option gives way to the export value.
    return meant && meant.join(', ') !== stored ? stored : text
  }
  return new Map((await dataFields(doc)).filter(isExported).map(one => [one.name, written(one)]))
}

export async function exportFormData(doc: Doc): Promise<void> {
  if (!mayTakeAnswers(doc.info)) mustAllow(doc, 'copy')
  await endTyping(doc)
  if (!(await doc.inTurn(() => dataFields(doc))).some(isExported)) return tellNoFields()
  const defaultPath = joinPath(folderOf(doc), safeName(`${stripExt(doc.name)}-data.xfdf`))
  const path = await velm.saveDialog({ title: 'Export form data', defaultPath, filters: FORMATS })
  if (!path) return
  const values = await doc.inTurn(() => formValues(doc, goesByLabel(extensionOf(path))))
  const text = writeFormData(values, extensionOf(path), doc.name)
  await velm.writeFile(path, new TextEncoder().encode(text))
  const count = plural(values.size, 'field')
  app.toast(`Exported ${count} to ${basename(path)}.${unprotectedNote(doc)}`, 'ok')
}

async function readValues(doc: Doc, path: string, job: Job): Promise<Values> {
  const bytes = await velm.readFile(path)
  const extension = extensionOf(path)
  return extension === 'fdf'
    ? doc.engine.call('fdfValues', bytes)
    : readFormData(bytes, extension, job)
}

/** A number as programs write it into such files. People write "1.250", where they mean a thousand. */
const PLAIN_NUMBER = /^-?(?!\d{1,3}\.\d\d0$)\d*\.?\d*$/

/** Amounts that people wrote into the file count as if they were typed into their fields. */
function storedValues(values: Values, { fields }: FormLogic): Values {
  const formatOf = (name: string) => {
    const { fmt } = fields.get(name) ?? {}
    return fmt && 'sep' in fmt ? fmt : undefined
  }
  const amounts = [...values].filter(([name]) => formatOf(name)).map(([, value]) => String(value))
  const isTyped = decimalSignOf(amounts) === ','
  return new Map(
    Array.from(values, ([name, value]) => {
      const fmt = formatOf(name)
      const isPlain = !isTyped && PLAIN_NUMBER.test(String(value))
      const input = fmt && !isPlain ? readInput({ fmt }, String(value)) : { raw: value }
      return [name, 'raw' in input ? input.raw : value]
    })
  )
}

export async function importFormData(doc: Doc): Promise<void> {
  await endTyping(doc)
  const filters = [{ name: 'Form data', extensions: ['xfdf', 'fdf', 'xml', 'json', 'txt', 'csv'] }]
  const [path] = await velm.openDialog({ title: 'Import form data', filters })
  if (!path) return
  const given = await runJob('Reading the form data', job => readValues(doc, path, job)).catch(
    failure => app.error(failure, 'Vellumora could not read that file.')
  )
  if (!given) return
  const fields = (await dataFields(doc)).filter(({ name }) => given.has(name))
  if (!fields.length) return app.toast('None of the names in that file match fields in this PDF.')
  const open = fields.filter(field => !isLocked(doc, field))
  const typed = new Map(open.map(({ name }) => [name, given.get(name)!]))
  const values = storedValues(typed, await readLogic(doc))
  const kept = lockedNote(fields.length - open.length)
  if (!values.size) return app.toast(kept.trim())
  const options = { keepsTotals: true, byLabel: goesByLabel(extensionOf(path)) }
  const { filled, unshown } = await app.working('Importing form data', () =>
    doc.fillIn('Import form data', () => doc.engine.call('fillFields', doc.id, values, options))
  )
  noticeMissing(unshown)
  const note = leftOutNote(values.size - filled.length) + kept
  const count = plural(filled.length, 'field')
  app.toast(`Filled ${count} from ${basename(path)}.${note}`, note ? 'info' : 'ok')
}
