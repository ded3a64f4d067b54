// Exporting a form's answers to a data file, and filling the form from one.
import { FIELD } from '../../../common/annot-subtypes'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { mustAllow } from '../../core/document/permissions'
import { endTyping } from '../../core/document/typing'
import { folderOf, safeName, unprotectedNote } from '../../core/files/results'
import { basename, joinPath, plural, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { xfaOf } from '../xfa/xfa-state'
import { dataFields, isExported, mayTakeAnswers, tellNoFields } from './answers'
import { parseFormData, writeFormData } from './data-files'

const FORMATS = [
  { name: 'XFDF (XML form data)', extensions: ['xfdf'] },
  { name: 'FDF (form data)', extensions: ['fdf'] },
  { name: 'JSON', extensions: ['json'] },
  { name: 'Text, tab-separated (opens in Excel)', extensions: ['txt'] },
  { name: 'CSV', extensions: ['csv'] }
]

const extensionOf = (path: string) => /\.(\w+)$/.exec(path)?.[1].toLowerCase() ?? ''

/** What a data file says of each field: texts, the labels of choices, and on states or "Off". */
export async function formValues(doc: Doc): Promise<Map<string, string>> {
  const fields = (await dataFields(doc)).filter(isExported)
  return new Map(
    fields.map(({ name, type, text }) => {
      const isToggle = type === FIELD.CHECKBOX || type === FIELD.RADIO
      return [name, text || (isToggle ? 'Off' : '')]
    })
  )
}

export async function exportFormData(doc: Doc): Promise<void> {
  if (!mayTakeAnswers(doc.info)) mustAllow(doc, 'copy')
  await endTyping()
  const values = await doc.inTurn(() => formValues(doc))
  if (!values.size) return tellNoFields(doc)
  const defaultPath = joinPath(folderOf(doc), safeName(`${stripExt(doc.name)}-data.xfdf`))
  const path = await velm.saveDialog({ title: 'Export form data', defaultPath, filters: FORMATS })
  if (!path) return
  const text = writeFormData(values, extensionOf(path), doc.name)
  await velm.writeFile(path, new TextEncoder().encode(text))
  const count = plural(values.size, 'field')
  app.toast(`Exported ${count} to ${basename(path)}.${unprotectedNote(doc)}`, 'ok')
}

export async function importFormData(doc: Doc): Promise<void> {
  if (xfaOf(doc)) return tellNoFields(doc)
  await endTyping()
  const filters = [{ name: 'Form data', extensions: ['xfdf', 'fdf', 'xml', 'json', 'txt', 'csv'] }]
  const [path] = await velm.openDialog({ title: 'Import form data', filters })
  if (!path) return
  const given = await parseFormData(doc.engine, await velm.readFile(path), extensionOf(path)).catch(
    failure => app.error(failure, 'Vellumora could not read that file.')
  )
  if (!given) return
  const names = new Set((await dataFields(doc)).map(({ name }) => name))
  const values = new Map([...given].filter(([name]) => names.has(name)))
  if (!values.size) return app.toast('None of the names in that file match fields in this PDF.')
  const { filled } = await app.working('Importing form data', () =>
    doc.fillIn('Import form data', () => doc.engine.call('fillFields', doc.id, values, true))
  )
  const unfit = values.size - filled.length
  const note = unfit ? ` Left out ${plural(unfit, 'answer')} that the form has no choice for.` : ''
  const count = plural(filled.length, 'field')
  app.toast(`Filled ${count} from ${basename(path)}.${note}`, unfit ? 'info' : 'ok')
}
